import { readFileSync } from 'node:fs';
import { isBrowserShortcut } from '@tovrel/shared/desktop/isBrowserShortcut.ts';
import { PDF_IS_GUARDED } from '@tovrel/shared/desktop/wire.ts';
import type { DevToolsPipe } from './DevToolsPipe.ts';

const GUARD_SCRIPT = `{
  const isMac = ${process.platform === 'darwin'};
  const isBrowserShortcut = ${isBrowserShortcut};
  const PDF_IS_GUARDED = '${PDF_IS_GUARDED}';
  ${readFileSync(new URL('./guardFrame.js', import.meta.url), 'utf8')}
}`;

interface Session {
  sessionId: string;
}

/**
 * Guards the documents inside a page, of whose keys and links the page never hears, and tells the address of each link that
 * is followed there. The browser's viewer of PDFs runs in processes and sessions of its own, which wait for their guard
 * before they load anything.
 */
export async function guardFrames(
  pipe: DevToolsPipe,
  sessionId: string,
  onLink: (url: string) => void,
  parentId?: string,
): Promise<void> {
  const guard = (frame: Session) => {
    const guarded = Promise.all([
      // Else the binding is missing in some documents.
      pipe.call('Runtime.enable', {}, frame.sessionId),
      pipe.call('Runtime.addBinding', { name: 'korvashFollow' }, frame.sessionId),
      guardFrames(pipe, frame.sessionId, onLink, sessionId),
      pipe.call('Runtime.runIfWaitingForDebugger', {}, frame.sessionId),
    ]);
    // It may be gone again.
    guarded.catch(() => {});
  };
  const stopListening = [
    pipe.on('Target.attachedToTarget', guard, sessionId),
    pipe.on<{ payload: string }>('Runtime.bindingCalled', ({ payload }) => onLink(payload), sessionId),
    pipe.on<Session>('Target.detachedFromTarget', (gone) => gone.sessionId === sessionId && stop(), parentId),
  ];
  const stop = () => {
    for (const stopOne of stopListening) stopOne();
  };
  await Promise.all([
    pipe.call('Page.enable', {}, sessionId),
    pipe.call('Page.addScriptToEvaluateOnNewDocument', { source: GUARD_SCRIPT }, sessionId),
    pipe.call(
      'Target.setAutoAttach',
      { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] },
      sessionId,
    ),
  ]);
}
