import { randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import type {
  BackgroundExecCommandInput,
  QueuedInsertionInput,
  ToolExecutionContext,
} from '@tovrel/backend/services/AgentHelper/ToolExecutionContext.ts';
import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { createTerminalService } from './createTerminalService.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

/** Everything that a tool call tells the rest of the system. */
export class ToolRecords {
  readonly events: AgentEvent[] = [];
  readonly notices: QueuedInsertionInput[] = [];
  readonly registered: BackgroundExecCommandInput[] = [];
  readonly completed: BackgroundExecCommandInput[] = [];
  readonly #waiting = new Set<() => void>();

  /** Adds to one of the lists and lets those who wait look again. */
  add<T>(list: T[], record: T): void {
    list.push(record);
    for (const look of this.#waiting) look();
  }

  /** Resolves once the records satisfy the condition. */
  until(condition: (records: this) => boolean): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (!condition(this)) return;
        this.#waiting.delete(look);
        resolve();
      };
      this.#waiting.add(look);
      look();
    });
  }
}

/** The context of one tool call of a run whose user allows everything. */
export function createToolContext(
  terminalService: TerminalService,
  overrides: Partial<ToolExecutionContext> = {},
): { context: ToolExecutionContext; records: ToolRecords } {
  const records = new ToolRecords();
  const context: ToolExecutionContext = {
    sessionId: 'session',
    messageId: randomUUID(),
    terminalService,
    hasUsedTab: () => true,
    sendEvent: (_sessionId, event) => records.add(records.events, event),
    commandPolicyService: { evaluate: async () => 'allow', requestApproval: async () => true },
    commandPolicyMode: 'smart',
    ownFiles: { includes: async () => false },
    agentRunId: 'run',
    savedSshConnections: [],
    savedWinrmConnections: [],
    savedSerialConnections: [],
    savedProxies: [],
    savedTunnels: [],
    background: {
      enqueueQueuedInsertion: (notice) => records.add(records.notices, notice),
      registerBackgroundExecCommand: (command) => records.add(records.registered, command),
      sendEvent: (event) => records.add(records.events, event),
      completeBackgroundExecCommand: (command) => records.add(records.completed, command),
    },
    ...overrides,
  };
  return { context, records };
}

/** A terminal service with one bash tab, whose home and working directory are empty and the test's own. */
export async function openBashTab(
  t: TestContext,
): Promise<{ terminalService: TerminalService; tab: TerminalRecord; directory: string }> {
  const directory = temporaryDirectory(t);
  process.env.HOME = directory;
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  const tab = await terminalService.createTerminal({
    type: 'local',
    id: randomUUID(),
    title: 'Local',
    cols: 100,
    rows: 30,
    shell: '/bin/bash',
    cwd: directory,
  });
  t.after(() => terminalService.kill(tab.id));
  // A shell that is still starting shows what is typed, but answers nothing yet.
  await untilOutput(terminalService, () => terminalService.getBufferDelta(tab.id, 0) !== '');
  return { terminalService, tab, directory };
}

/** Resolves once the tab has printed the text. */
export function untilPrinted(
  terminalService: TerminalService,
  terminalId: string,
  text: string,
): Promise<void> {
  return untilOutput(terminalService, () => terminalService.getBufferDelta(terminalId, 0).includes(text));
}

function untilOutput(terminalService: TerminalService, condition: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!condition()) return;
      stopListening();
      resolve();
    };
    const stopListening = terminalService.onTerminalData(look);
    look();
  });
}
