import { promisify } from 'node:util';
import { WINDOW_CLASS } from './Browser.ts';

/** X counts lengths in words of four bytes. */
const WORD_BYTES = 4;
/** Of the list of windows and of a window's class. */
const MAX_ANSWER_WORDS = 4096;
/** A single request holds 65,535, its own head among them, and the icon has more. */
const MAX_REQUEST_WORDS = 65_000;
const REPLACE = 0;
const APPEND = 2;

/**
 * Gives the program's windows their icon under X, now and whenever the browser sets its own, which panels and switchers
 * have to enlarge from 16 by 16 points. `icon` holds the words of the window property.
 */
export async function keepIcons(icon: readonly number[]): Promise<void> {
  const { default: x11 } = await import('x11');
  // For shared memory it would reach into Node.js.
  const { client, screen } = await promisify(x11.createClient)({ shm: false });
  // A window may be gone before it is asked or changed.
  client.on('error', () => {});
  const intern = promisify(client.InternAtom.bind(client, false));
  const [windowList, windowIcon] = await Promise.all([intern('_NET_CLIENT_LIST'), intern('_NET_WM_ICON')]);
  const { WM_CLASS, STRING, WINDOW, CARDINAL } = client.atoms;
  const [{ root }] = screen;

  const watch = (window: number) =>
    client.ChangeWindowAttributes(window, { eventMask: x11.eventMask.PropertyChange });
  const setIcon = (window: number) =>
    client.GetProperty(0, window, windowIcon, CARDINAL, 0, 0, (_gone, present) => {
      // Our own change is told as well.
      if (!present || present.bytesAfter === icon.length * WORD_BYTES) return;
      for (let at = 0; at < icon.length; at += MAX_REQUEST_WORDS) {
        const words = icon.slice(at, at + MAX_REQUEST_WORDS);
        const mode = at === 0 ? REPLACE : APPEND;
        client.ChangeProperty(mode, window, windowIcon, CARDINAL, 8 * WORD_BYTES, words);
      }
    });
  const setIcons = () =>
    client.GetProperty(0, root, windowList, WINDOW, 0, MAX_ANSWER_WORDS, (_gone, list) => {
      for (let at = 0; at < (list?.data.length ?? 0); at += WORD_BYTES) {
        const window = list!.data.readUInt32LE(at);
        client.GetProperty(0, window, WM_CLASS, STRING, 0, MAX_ANSWER_WORDS, (_closed, names) => {
          if (!names?.data.toString('latin1').endsWith(`\0${WINDOW_CLASS}\0`)) return;
          watch(window);
          setIcon(window);
        });
      }
    });

  client.on('event', ({ wid, atom }) => {
    if (atom === windowList) setIcons();
    if (atom === windowIcon) setIcon(wid);
  });
  watch(root);
  setIcons();
}
