/*
 * Creates the parts of one tab and connects them. The screen passes its answers to the input and
 * its backlog to the backend, while the commands get callbacks to refresh the tab's metadata and
 * to display text. Commands, output and input share one record object, so a change to it reaches
 * them all.
 */
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { resolveTerminalConnectionCapabilities } from '@tovrel/shared/terminals/terminalConnections.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { TabCommands } from '../commands/TabCommands.ts';
import { makeRingBuffer } from '../output/ChunkedRingBuffer.ts';
import { HeadlessScreen } from '../output/HeadlessScreen.ts';
import { TabOutput } from '../output/TabOutput.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import { TabInput } from './TabInput.ts';
import type { TabList } from './TabList.ts';
import type { TerminalTab } from './TerminalTab.ts';

/** The output of a tab that stays readable, in UTF-16 code units. */
const MAX_BUFFER_SIZE = 200_000;

/** Puts together the parts of a tab whose session has just been started. */
export function buildTab(
  config: TerminalConfig,
  backend: TerminalBackend,
  ptyId: string,
  list: TabList,
  events: TerminalEvents,
): TerminalTab {
  const { id, title, cols, rows, type } = config;
  const record: TerminalRecord = {
    id,
    ptyId,
    title,
    cols,
    rows,
    type,
    capabilities: resolveTerminalConnectionCapabilities(config),
    isInitializing: false,
    runtimeState: 'ready',
  };
  // The callback reads record.ptyId at each call, so it follows the record if the id changes. The
  // other one names input, which is declared further down: it must not be called before that line
  // has run, or it throws.
  const screen = new HeadlessScreen(
    { cols, rows },
    (isBacklogged) => backend.setOutputPaused?.(record.ptyId, isBacklogged),
    (answer) => input.answer(answer),
  );
  if (list.look) screen.useLook(list.look);
  const ring = makeRingBuffer(MAX_BUFFER_SIZE);
  // Like refresh below, this closes over a constant that is assigned later, so the constructors
  // must only store it.
  const display = (text: string) => output.display(text);
  const refresh = () => list.refreshMetadata(tab);
  const commands = new TabCommands(record, backend, screen, ring, refresh, display);
  const output = new TabOutput(record, screen, ring, commands, events);
  const input = new TabInput(record, backend, commands, events);
  const tab: TerminalTab = {
    record,
    config,
    backend,
    screen,
    commands,
    output,
    input,
    missesLine: false,
    isClosing: false,
    quickEnds: 0,
  };
  return tab;
}
