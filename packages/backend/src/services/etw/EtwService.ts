import { shortId } from '../../util/shortId.ts';
import { requireShortText } from '../../util/text/requireShortText.ts';
import { ETW_PROVIDERS, type EtwProviderKind, type EtwSession } from './etwCommands.ts';

const DEFAULT_OUT_DIR = 'C:\\temp';
/** Stopping a trace does not remove its session, so the oldest one goes beyond this. */
const MAX_SESSIONS = 1000;
/** What ends a double-quoted text (for PowerShell also typographic quotes), or runs a command inside it. */
const LEAVES_QUOTES = /["\u201c-\u201e\r\n]|\$\(/;

/** The Windows event traces that were planned. Whoever asked for one runs its commands on the machine. */
export class EtwService {
  readonly #now: () => number;
  readonly #sessions = new Map<string, EtwSession>();

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.#now = now;
  }

  createSession(name: string, providers: readonly string[], outDir = DEFAULT_OUT_DIR): EtwSession {
    if (LEAVES_QUOTES.test(requireShortText(outDir, 'The output directory'))) {
      throw new Error('The output directory is invalid: it holds a double quote, a line break or "$(".');
    }
    const cleanName = requireShortText(name, 'The session name').replace(/[^\w-]/g, '');
    const session: EtwSession = {
      id: shortId('etw'),
      name: cleanName,
      providers: [...new Set(providers.map(requireProviderKind))],
      outFile: `${outDir}\\${cleanName}`,
      createdAt: this.#now(),
    };
    this.#sessions.set(session.id, session);
    if (this.#sessions.size > MAX_SESSIONS) this.removeSession(this.#sessions.keys().next().value!);
    return session;
  }

  session(id: string): EtwSession | undefined {
    return this.#sessions.get(id);
  }

  /** The oldest first. */
  sessions_(): EtwSession[] {
    return [...this.#sessions.values()];
  }

  removeSession(id: string): boolean {
    return this.#sessions.delete(id);
  }

  clear(): void {
    this.#sessions.clear();
  }
}

function requireProviderKind(kind: string): EtwProviderKind {
  const kinds = Object.keys(ETW_PROVIDERS) as EtwProviderKind[];
  const known = kinds.find((candidate) => candidate === kind);
  if (!known)
    throw new Error(`The provider kind ${JSON.stringify(kind)} must be one of ${kinds.join(', ')}.`);
  return known;
}
