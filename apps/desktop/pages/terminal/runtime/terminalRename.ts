export interface TerminalRenameRequest {
  terminalId: string;
  currentTitle: string;
}

type RenameListener = (request: TerminalRenameRequest) => void;

/** One for each mounted view. The prompt covers the window, so it does not matter whose it is. */
const listeners = new Set<RenameListener>();

export function listenForTerminalRename(listener: RenameListener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function requestTerminalRename(request: TerminalRenameRequest): void {
  [...listeners].at(-1)?.(request);
}
