import { createTerminalBridge } from '@tovrel/backend/services/Gateway/bridges/createTerminalBridge.ts';
import type { TerminalRequests } from '@tovrel/shared/desktop/terminal.ts';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import { nameMachines } from '../windows/nameMachines.ts';
import type { RequestContext } from './Collaborators.ts';

/** More tabs than close while one request of a window is on its way. */
const REMEMBERED_CLOSED_TABS = 1000;

export function terminalRequests({
  terminalService: terminals,
  terminalCommandDraftService,
}: RequestContext): RequestHandlers<keyof TerminalRequests> {
  const bridge = createTerminalBridge(terminals, terminalCommandDraftService);
  const closedIds: string[] = [];
  terminals.onTerminalClosed((id) => {
    if (closedIds.push(id) > REMEMBERED_CLOSED_TABS) closedIds.shift();
  });
  return {
    'terminal:list': () => nameMachines(terminals, terminals.listRenderableTerminals()),
    async 'terminal:listRunningCommands'() {
      const described = terminals.getDisplayTerminals().map(async ({ id }) => {
        const command = await terminals.describeRunningCommand(id);
        return command === undefined ? [] : { terminalId: id, command };
      });
      return (await Promise.all(described)).flat();
    },
    async 'terminal:createTab'(_page, config) {
      // A window attaches to each tab that it hears of, and a short run has closed its tab again by then.
      if (!terminals.getTerminalById(config.id) && closedIds.includes(config.id)) return { id: config.id };
      // An outline is enough for a tab that exists, and a window has no less than that of any other.
      const { id } = await terminals.createTerminal(config as TerminalConfig);
      return { id };
    },
    async 'terminal:holdWork'(_page, terminalIds) {
      return (await Promise.all(terminalIds.map((id) => terminals.holdsWork(id)))).includes(true);
    },
    // Unlike a remote client, a window may close the last tab.
    'terminal:kill': (_page, terminalId) => terminals.kill(terminalId),
    'terminal:writeBroadcast': (_page, ...args) => terminals.writeBroadcast(...args),
    'terminal:startWaiting': (_page, shownIds) => terminals.startWaitingTerminals(shownIds),
    'terminal:reconnect': (_page, ...args) => bridge.reconnect(...args),
    'terminal:write': (_page, ...args) => bridge.write(...args),
    'terminal:writePaths': (_page, ...args) => bridge.writePaths(...args),
    'terminal:resize': (_page, ...args) => bridge.resize(...args),
    'terminal:setTitle': (_page, ...args) => bridge.setTitle(...args),
    'terminal:setSelection': (_page, ...args) => bridge.setSelection(...args),
    'terminal:getScreen': (_page, terminalId) => terminals.getScreen(terminalId),
    'terminal:getBufferDelta': (_page, ...args) => bridge.getBufferDelta(...args),
    'terminal:generateCommandDraft': (_page, ...args) => bridge.generateCommandDraft(...args),
  };
}
