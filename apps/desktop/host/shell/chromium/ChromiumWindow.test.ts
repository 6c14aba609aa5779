import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { ChromiumPage } from './ChromiumPage.ts';
import { ChromiumWindow } from './ChromiumWindow.ts';
import { DevToolsPipe } from './DevToolsPipe.ts';

const sessionId = 'session';
const bounds = { left: 0, top: 0, width: 900, height: 600, windowState: 'normal' };
const ANSWERS: Record<string, object> = {
  'Target.attachToTarget': { sessionId },
  'Emulation.getScreenInfos': { screenInfos: [] },
  'Browser.getWindowBounds': { bounds },
};

test('a crashed page is loaded again although its first load was told in one piece with the answer', async () => {
  const [commands, answers] = [new PassThrough(), new PassThrough()];
  const { promise: reloaded, resolve: noteReload } = Promise.withResolvers<void>();
  commands.setEncoding('utf8').on('data', (text: string) => {
    for (const command of text.split('\0').slice(0, -1)) {
      const { id, method, sessionId } = JSON.parse(command);
      if (method === 'Page.reload') noteReload();
      const isAsked = method === 'Page.addScriptToEvaluateOnNewDocument';
      const frame = { url: 'http://tovrel.localhost/' };
      const opened = { method: 'Page.documentOpened', sessionId, params: { frame } };
      const load = isAsked ? [opened, { method: 'Page.loadEventFired', sessionId }] : [];
      tell({ id, sessionId, result: ANSWERS[method] ?? {} }, ...load);
    }
  });
  const tell = (...messages: object[]) =>
    answers.write(messages.map((message) => `${JSON.stringify(message)}\0`).join(''));
  const page = new ChromiumPage(1, { answer: () => undefined, offerDownload: () => '' });
  const window = new ChromiumWindow(new DevToolsPipe(commands, answers), 'target', page, {
    kind: 'main',
    query: {},
    place: () => ({ width: 900, height: 600 }),
    minWidth: 400,
    minHeight: 300,
    scheme: Tovrel_DARK,
    chrome: {},
  });
  await window.open();
  tell({ method: 'Inspector.targetCrashed', sessionId });
  await reloaded;
});
