import { autorun } from 'mobx';
import { windowStore } from '../../stores/windows/textStores.ts';
import type { Composer } from './Composer.ts';

const KEY_PREFIX = 'korvash.chatDraft:';
const PAUSE_MS = 200;

/**
 * Puts back what stood in the panel's composer when its page was left, and keeps it from then on: a page that has
 * crashed or fallen behind is loaded anew while the user types. Answers what ends it.
 */
export function keepDraft(composer: Composer, panelId: string): () => void {
  const key = KEY_PREFIX + panelId;
  const text = windowStore.get(key);
  if (text && !composer.text) composer.setDraft({ text, images: [] });
  const save = () => windowStore.set(key, composer.text) || windowStore.remove(key);
  const stop = autorun(save, { delay: PAUSE_MS });
  return () => {
    stop();
    save();
  };
}
