import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { SCREEN } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import x11 from 'x11';

/** In the middle of the screen, where all windows open. */
const [X, Y] = [SCREEN.width / 2, SCREEN.height / 2];
const WHOLE_POINTS = 2;
const ALL_PLANES = 0xffffffff;
/** Shorter than any colour that a person would see. */
const INTERVAL_MS = 10;

/** Tells the colour of one point of a display again and again, until the display closes. */
export async function watchColor(display: string, tell: (color: string) => void): Promise<void> {
  const { client, screen } = await promisify(x11.createClient)({ shm: false, display });
  let isOpen = true;
  const end = () => {
    isOpen = false;
  };
  client.on('error', end);
  client.on('end', end);
  const look = promisify(client.GetImage.bind(client));
  const watch = async () => {
    while (isOpen) {
      const { data } = await look(WHOLE_POINTS, screen[0].root, X, Y, 1, 1, ALL_PLANES);
      const [blue, green, red] = data;
      tell(`#${Buffer.from([red!, green!, blue!]).toString('hex')}`);
      await delay(INTERVAL_MS);
    }
  };
  watch().catch(end);
}
