import { logger } from '@tovrel/shared/util/logger.ts';
import { present } from '../../../util/present.ts';
import type { HistorySqliteStore } from '../../history/HistorySqliteStore.ts';
import type { CommandDraftRequest } from '../../models/TerminalCommandDraftService.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { createAutoTerminalConfig } from '../../terminal/terminalConnectionSupport.ts';
import type { TerminalBridge } from './serviceBridges.ts';

const log = logger('Gateway');

const LAST_NUMBER_KEY = 'last-tab-number';

interface CommandDrafts {
  generateCommandDraft(request: CommandDraftRequest): Promise<{ command: string }>;
}

export function createTerminalBridge(
  terminals: TerminalService,
  commandDrafts: CommandDrafts,
  store?: Pick<HistorySqliteStore, 'getMeta' | 'setMeta'>,
): TerminalBridge {
  /** Tabs that are being opened: not listed yet, but their generated ids are taken. */
  const opening = new Set<{ id: string; type: string }>();
  /**
   * The highest in the generated id of a closed tab: whoever still means that one would reach another machine by the same
   * id, also after the host was started anew. Clients may choose ids of their own, with any number.
   */
  let lastNumber = Number(store?.getMeta(LAST_NUMBER_KEY) ?? 0);
  terminals.onTerminalClosed((id) => {
    const number = Number(/^[a-z]+-(\d{1,9})$/.exec(id)?.[1] ?? 0);
    if (number <= lastNumber) return;
    lastNumber = number;
    log.attempt('Storing the last tab number', undefined, () =>
      store?.setMeta(LAST_NUMBER_KEY, String(number)),
    );
  });

  return {
    listTerminals: () =>
      terminals.getDisplayTerminals().map(({ id, title, type, cols, rows, runtimeState, lastExitCode }) =>
        present({
          id,
          title,
          type,
          cols,
          rows,
          runtimeState,
          lastExitCode,
          monitorIdentity: terminals.getMonitorIdentity(id) ?? undefined,
        }),
      ),
    hasTerminal: (terminalId) => terminals.hasTerminal(terminalId),
    async createTab(partial) {
      const open = [...terminals.getDisplayTerminals(), ...opening];
      const config = createAutoTerminalConfig(open, partial, lastNumber);
      opening.add(config);
      try {
        const { id } = await terminals.createTerminal(config);
        return { id };
      } finally {
        opening.delete(config);
      }
    },
    kill(terminalId) {
      if (terminals.getDisplayTerminals().length <= 1) {
        throw new Error('Cannot close the last terminal tab.');
      }
      terminals.kill(terminalId);
    },
    async reconnect(terminalId) {
      const { id } = await terminals.reconnectTerminal(terminalId);
      return { id };
    },
    getBufferDelta(terminalId, fromOffset) {
      const data = terminals.getBufferDelta(terminalId, fromOffset);
      const offset = terminals.getCurrentOffset(terminalId);
      const modes = terminals.getMissedModes(terminalId, fromOffset, data);
      return { data, offset, ...(modes && { modes }) };
    },
    write: (terminalId, data) => terminals.write(terminalId, data),
    writePaths: (terminalId, paths) => terminals.writePaths(terminalId, paths),
    resize: (terminalId, cols, rows) => terminals.resize(terminalId, cols, rows),
    setTitle: (terminalId, title) => terminals.setTitle(terminalId, title),
    setSelection: (terminalId, selectionText) => terminals.setSelection(terminalId, selectionText),
    generateCommandDraft: (terminalId, prompt, profileId) =>
      commandDrafts.generateCommandDraft({ terminalId, prompt, profileId }),
  };
}
