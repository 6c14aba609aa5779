import { observer } from 'mobx-react-lite';
import { useCallback, useState } from 'react';
import { createPortal } from 'react-dom';
import Markdown from 'react-markdown';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';

/** Two minutes of speech; the whole answer stands in the transcript. */
const SPOKEN_LENGTH = 2_000;
/** Nothing in here may take the focus. */
const SILENT_ELEMENTS = ['a', 'img', 'input'];

/**
 * What the agent has said last, for a screen reader: it reads out only what changes in a region that was there before,
 * and the transcript's rows come whole. The closed tree keeps the text from being found, selected and copied twice.
 */
export const SpokenAnswer = observer(function SpokenAnswer({ session }: { session: UiChatSession }) {
  const [tree, setTree] = useState<ShadowRoot | null>(null);
  const attach = useCallback((region: HTMLElement | null) => {
    if (region) setTree(region.attachShadow({ mode: 'closed' }));
  }, []);
  const said = session.lastSaidId && session.messagesById.get(session.lastSaidId);
  return (
    <div ref={attach} className="visually-hidden" aria-live="polite">
      {tree &&
        said &&
        createPortal(
          <Markdown key={said.id} skipHtml unwrapDisallowed disallowedElements={SILENT_ELEMENTS}>
            {said.content.slice(0, SPOKEN_LENGTH)}
          </Markdown>,
          tree,
        )}
    </div>
  );
});
