import { NEW_CHAT_TITLE } from '@tovrel/shared/chat/chatTitles.ts';
import type {
  GatewaySessionSnapshot,
  GatewaySessionSummary,
  UiSession,
  UiSessionSummary,
} from '@tovrel/shared/chat/chatView.ts';
import { singleLine } from '../../../util/text/singleLine.ts';
import type { GatewaySessionContext } from './GatewaySessionContext.ts';

const PREVIEW_LENGTH = 160;
/** A conversation whose title is lost. */
const UNTITLED = 'Recovered Session';

/** What the stores and the gateway know of one session; at least one of the three is there. */
export interface SessionSources {
  view?: Pick<UiSession, 'id' | 'title' | 'updatedAt'> | null;
  stored?: { id: string; title: string; updatedAt: number } | null;
  context?: GatewaySessionContext;
}

interface SummarySources {
  views: readonly UiSessionSummary[];
  stored: readonly { id: string; title: string; updatedAt: number; messagesCount: number }[];
  contexts: ReadonlyMap<string, GatewaySessionContext>;
}

/** Every session that anybody knows, latest update first. */
export function buildSessionSummaries({ views, stored, contexts }: SummarySources): GatewaySessionSummary[] {
  const viewsById = new Map(views.map((view) => [view.id, view]));
  const storedById = new Map(stored.map((session) => [session.id, session]));
  // A title alone is no session: somebody may have renamed what another client has deleted.
  const written = views.filter(({ messagesCount }) => messagesCount > 0).map(({ id }) => id);
  const ids = new Set([...written, ...storedById.keys(), ...contexts.keys()]);
  return [...ids]
    .map((id) => {
      const view = viewsById.get(id);
      const session = storedById.get(id);
      const head = describeSession({ view, stored: session, context: contexts.get(id) });
      return {
        id,
        ...head,
        messagesCount: view?.messagesCount ?? session?.messagesCount ?? 0,
        lastMessagePreview: singleLine(view?.lastMessagePreview ?? '').slice(0, PREVIEW_LENGTH),
      };
    })
    .sort((a, b) => b.updatedAt - a.updatedAt);
}

export function describeSession({
  view,
  stored,
  context,
}: SessionSources): Omit<GatewaySessionSnapshot, 'id' | 'messages'> {
  const title = [view?.title, stored?.title].find((candidate) => candidate?.trim());
  // A task that waits for the end of the one before has its profile already, and clients have heard of it.
  const isBusy = context !== undefined && (context.status !== 'idle' || context.lockedProfileId !== null);
  return {
    title: title ?? (context ? NEW_CHAT_TITLE : UNTITLED),
    updatedAt: view?.updatedAt ?? stored?.updatedAt ?? context?.metadata.createdAt ?? Date.now(),
    isBusy,
    lockedProfileId: isBusy ? context.lockedProfileId : null,
  };
}
