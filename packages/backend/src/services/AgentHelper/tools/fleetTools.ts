import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { UNSEEN_END_NOTES } from '@tovrel/shared/terminals/unseenEnds.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError } from '../../../util/async/abort.ts';
import type { CommandPlace } from '../../terminal/commands/CommandPlace.ts';
import type { RunCommandOptions, TerminalCommandResult } from '../../terminal/commands/commandTasks.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { checkCommandPolicy } from './commands/commandPolicyCheck.ts';
import { expectPlace } from './commands/expectPlace.ts';
import { getDefaultHostConcurrency, hostKeyForTab } from './commands/hostConcurrency.ts';
import { classifyTarget, factCommandsFor, TARGET_CLASSES, type TargetClass } from './commands/osFacts.ts';
import { finishSubTool, startSubTool } from './toolEvents.ts';
import { resolveTerminalForTool, terminalDisplayName, toToolTab } from './toolTabs.ts';

const MAX_FLEET_TARGETS = 25;
const MAX_OUTPUT_LENGTH = 2000;
const MAX_FACT_LENGTH = 800;

const targets = z.array(z.string().min(1)).min(1).max(MAX_FLEET_TARGETS);

export const runFleetCommandSchema = z.object({
  targets: targets.describe(
    'Names or ids of open terminal tabs. Each must already be open; duplicates are ignored.',
  ),
  command: z.string().min(1).describe('The command to run on every target'),
});

interface FleetResult {
  target: string;
  /** Whether the command ran and came back; how it ended is in its exit code. */
  ok: boolean;
  exitCode?: number | 'not seen';
  output: string;
}

/** Runs one command in many tabs at once. */
export async function runFleetCommand(
  args: z.infer<typeof runFleetCommandSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { targets, command } = args;
  startSubTool(context, {
    toolName: 'run_fleet_command',
    title: `Fleet: ${targets.length} target(s)`,
    hint: command,
    input: args,
  });
  const { tabs, places, failures } = resolveFleet(targets, context);
  const policy =
    tabs.length > 0 &&
    (await checkCommandPolicy(command, 'run_fleet_command', context, { tabs: tabs.map(toToolTab) }));
  if (policy && !policy.allowed) {
    const output = `Blocked by command policy: ${policy.message}`;
    const blocked = tabs.map((tab) => ({ target: terminalDisplayName(tab), ok: false, output }));
    return finishSubTool(
      context,
      `Fleet command blocked by policy for all ${tabs.length} target(s).\n${serializeResults([...failures, ...blocked])}`,
    );
  }

  const runs = await Promise.allSettled(
    tabs.map((tab, index) => runOnOneTab(tab, command, context, places[index])),
  );
  const results = [
    ...failures,
    ...runs.map((run): FleetResult => {
      if (run.status === 'fulfilled') return run.value;
      return { target: '(unknown)', ok: false, output: truncateForFleet(messageOf(run.reason)) };
    }),
  ];
  return finishSubTool(context, `${summarize(results)}\n${serializeResults(results)}`);
}

/** The tabs that can run commands now, each once, with where they are meant to run, and what is wrong with the others. */
function resolveFleet(
  targets: readonly string[],
  context: ToolExecutionContext,
): { tabs: TerminalRecord[]; places: (CommandPlace | undefined)[]; failures: FleetResult[] } {
  const tabs: TerminalRecord[] = [];
  const places: (CommandPlace | undefined)[] = [];
  const failures: FleetResult[] = [];
  const named = new Set<string>();
  for (const target of targets) {
    const resolution = resolveTerminalForTool(context, target);
    if (!resolution.ok) {
      failures.push({ target, ok: false, output: resolution.message });
      continue;
    }
    const { terminal, snapshot } = resolution;
    if (named.has(terminal.id)) continue;
    named.add(terminal.id);
    const tab = toToolTab(terminal);
    const place = snapshot.canRunCommand
      ? expectPlace(context, { ...tab, place: tab.name })
      : `Tab not ready for commands (${snapshot.runtimeState}).`;
    if (typeof place === 'string') {
      failures.push({ target: tab.name, ok: false, output: place });
    } else {
      tabs.push(terminal);
      places.push(place);
    }
  }
  return { tabs, places, failures };
}

async function runOnOneTab(
  tab: TerminalRecord,
  command: string,
  context: ToolExecutionContext,
  place: CommandPlace | undefined,
): Promise<FleetResult> {
  const target = terminalDisplayName(tab);
  try {
    const { outcome, exitCode, unseen, stdoutDelta } = await runWithinLimits(tab, command, 'fleet', context, {
      place,
      chatId: context.sessionId,
    });
    const isCutOff = unseen === 'session-ended';
    return {
      target,
      // A stop lets go of what runs, and of what was still to be typed.
      ok: !isCutOff && (outcome !== 'aborted' || unseen === 'went-on'),
      exitCode: unseen ? 'not seen' : exitCode,
      output: truncateForFleet(stdoutDelta) + (isCutOff ? `\n${UNSEEN_END_NOTES[unseen]}` : ''),
    };
  } catch (error) {
    if (isAbortError(error)) throw error;
    return { target, ok: false, output: truncateForFleet(messageOf(error)) };
  }
}

/** Runs a command in a tab once its machine has room for it. */
async function runWithinLimits(
  tab: TerminalRecord,
  command: string,
  purpose: 'fleet' | 'facts',
  { terminalService, signal }: ToolExecutionContext,
  options: Pick<RunCommandOptions, 'place' | 'chatId'> = {},
): Promise<TerminalCommandResult> {
  abortIfNeeded(signal);
  const host = hostKeyForTab(tab, terminalService.getTerminalConfig(tab.id));
  const run = async () => {
    abortIfNeeded(signal);
    // Stopping the agent must not kill what it started in the user's tabs.
    return terminalService.runCommandAndWait(tab.id, command, {
      ...options,
      signal,
      interruptOnAbort: false,
    });
  };
  const label = `${purpose}:${terminalDisplayName(tab)}`;
  return getDefaultHostConcurrency().run(host, run, label, { signal });
}

function summarize(results: readonly FleetResult[]): string {
  const ranCount = results.filter(({ ok }) => ok).length;
  const { globalQueuedCount, perHost } = getDefaultHostConcurrency();
  const queued =
    globalQueuedCount > 0
      ? ` (${globalQueuedCount} operation(s) were still queued when this completed — per-host cap ${perHost}.)`
      : '';
  return (
    `Fleet command finished on ${results.length} target(s): ${ranCount} ok, ` +
    `${results.length - ranCount} failed/errored.${queued}`
  );
}

function serializeResults(results: readonly FleetResult[]): string {
  const sections = results.map(({ target, ok, exitCode, output }) => {
    const status = ok ? 'OK' : 'FAIL';
    const exit = exitCode === undefined ? '' : ` exit=${exitCode}`;
    return `### ${target} [${status}${exit}]\n${output || '(no output)'}`;
  });
  return `<fleet_results count="${results.length}">\n${sections.join('\n\n')}\n</fleet_results>`;
}

/** Cuts the middle out of a long text and says how much is missing. */
export function truncateForFleet(text: string, maxLength = MAX_OUTPUT_LENGTH): string {
  if (text.length <= maxLength) return text;
  const half = Math.floor(maxLength / 2);
  const marker = `…[truncated ${text.length - maxLength} chars]…`;
  return `${text.slice(0, half)}\n${marker}\n${text.slice(-half)}`;
}

export const collectFactsSchema = z.object({
  targets: targets
    .optional()
    .describe('Names or ids of open terminal tabs. Left out, all currently open tabs are inventoried.'),
  defaultClass: z
    .enum(TARGET_CLASSES)
    .optional()
    .describe(
      'Class hint for targets whose OS was not detected: "network" means IOS or IOS-XE devices, "linux" a POSIX server, "windows" a Windows server',
    ),
});

type InventoryRecord =
  | { target: string; class: TargetClass; commands: Record<string, string>; facts: Record<string, string> }
  | { target: string; error: string };

/** Asks the machines behind many tabs what they are. */
export async function collectFacts(
  args: z.infer<typeof collectFactsSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { targets, defaultClass } = args;
  const { terminalService } = context;
  const tabs = targets ? resolveTabs(targets, context) : terminalService.getAllTerminals();
  startSubTool(context, {
    toolName: 'collect_facts',
    title: `Inventory ${tabs.length} target(s)`,
    input: args,
  });
  if (tabs.length === 0) {
    return finishSubTool(
      context,
      'No open terminal tabs to inventory. Open tabs first with open_terminal_tab, or pass explicit target names.',
    );
  }
  const records = await Promise.all(
    tabs.map((tab) =>
      collectFactsOfTab(tab, defaultClass, context).catch((error): InventoryRecord => {
        return { target: terminalDisplayName(tab), error: messageOf(error) };
      }),
    ),
  );
  return finishSubTool(
    context,
    `Collected facts from ${records.length} target(s).\n<inventory>\n${JSON.stringify(records, null, 2)}\n</inventory>`,
  );
}

function resolveTabs(targets: readonly string[], context: ToolExecutionContext): TerminalRecord[] {
  const resolutions = targets.map((target) => resolveTerminalForTool(context, target));
  return [...new Set(resolutions.flatMap((resolution) => (resolution.ok ? [resolution.terminal] : [])))];
}

async function collectFactsOfTab(
  tab: TerminalRecord,
  defaultClass: TargetClass | undefined,
  context: ToolExecutionContext,
): Promise<InventoryRecord> {
  const targetClass = classifyTarget(context.terminalService, tab.id, defaultClass);
  const commands = factCommandsFor(tab, targetClass, context.terminalService);
  const facts: string[] = [];
  for (const command of commands) facts.push(await askForFact(tab, command, context));
  return {
    target: terminalDisplayName(tab),
    class: targetClass,
    commands: keyByPosition(commands),
    facts: keyByPosition(facts),
  };
}

async function askForFact(
  tab: TerminalRecord,
  command: string,
  context: ToolExecutionContext,
): Promise<string> {
  const policy = await checkCommandPolicy(command, 'collect_facts', context, { tabs: [toToolTab(tab)] });
  if (!policy.allowed) return `BLOCKED: ${policy.message}`;
  try {
    const { stdoutDelta } = await runWithinLimits(tab, command, 'facts', context);
    return truncateForFleet(stdoutDelta, MAX_FACT_LENGTH);
  } catch (error) {
    if (isAbortError(error)) throw error;
    return `ERROR: ${messageOf(error)}`;
  }
}

function keyByPosition(texts: readonly string[]): Record<string, string> {
  return Object.fromEntries(texts.map((text, index) => [`cmd${index}`, text]));
}
