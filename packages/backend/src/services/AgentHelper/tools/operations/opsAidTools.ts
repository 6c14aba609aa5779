/*
 * Offers three aids that work on given text and names: replaying a run from stubbed outputs,
 * writing down an offline domain join, and reading network-device output. The handlers pass their
 * arguments to the ops service and turn the result into text. The commands of the join plan are
 * returned for someone to run, not run here.
 */
import { z } from 'zod';
import { toReplayStep } from '../../../ops/replayWithStubs.ts';
import { linesOr } from '../toolAnswers.ts';
import { serviceTool } from './serviceTool.ts';

/**
 * The caller supplies the output of each step, since the run id alone does not bring the steps
 * along.
 */
export const replayAgentRunSchema = z.object({
  runId: z.string().describe('Run id from the run ledger to replay.'),
  steps: z
    .array(
      z.object({
        tool: z.string(),
        args: z.unknown().meta({ type: 'object' }).optional(),
        output: z.string().optional().describe('The stubbed output; the real tool is NOT called.'),
      }),
    )
    .describe('Steps with stubbed outputs, so that a replay never touches live hosts.'),
});

export const replayAgentRun = serviceTool(
  'replay_agent_run',
  'opsService',
  replayAgentRunSchema,
  (ops, args) => {
    // toReplayStep brings each step into the shape that replay expects. With no tool names in the
    // result, the joined string is empty and "(none)" is shown in its place.
    const { runId, steps, wouldHaveCalled } = ops.replay(args.runId, args.steps.map(toReplayStep));
    const tools = wouldHaveCalled.join(', ') || '(none)';
    return `Replay ${runId}: ${steps.length} step(s) completed. Tools that would have been called: ${tools}. No live tool was called.`;
  },
);

export const planOfflineJoinSchema = z.object({
  domain: z.string().describe('Target Active Directory domain, e.g. "corp.internal".'),
  machine: z.string().describe('Machine name to join, e.g. "VM-7K2Q9XA".'),
  dcConnection: z.string().describe('Saved connection name of the domain controller.'),
  memberConnection: z.string().describe('Saved connection name of the member.'),
});

/**
 * The steps depend on their order: the domain controller makes the blob, the member takes it in,
 * and the join is verified after the reboot. The blob carries what the member needs, which is why
 * djoinRequest gets neither the domain nor the machine name.
 */
export const planOfflineJoin = serviceTool(
  'plan_offline_join',
  'opsService',
  planOfflineJoinSchema,
  (ops, args) => {
    const { domain, machine, dcConnection, memberConnection } = args;
    // For its check of the names only.
    ops.planOfflineJoin(args);
    // Built only once the check above has returned; as its result is dropped, a bad name can stop
    // the plan by throwing and in no other way. The doubled backslashes in the last line print as
    // \\DC\IPC$.
    return [
      `Offline join plan for ${machine} into ${domain}:`,
      `1. on ${dcConnection}: ${ops.djoinProvision(domain, machine)}`,
      `2. copy the blob to ${memberConnection} (no SMB required)`,
      `3. on ${memberConnection}: ${ops.djoinRequest()}`,
      `4. reboot ${memberConnection}, then verify with estate_facts / collect_facts`,
      'Use this INSTEAD of Add-Computer when NetUseAdd \\\\DC\\IPC$ fails with 64 (network name no longer available).',
    ].join('\n');
  },
);

export const netDeviceSchema = z.object({
  action: z.enum(['parseCdp', 'configDiff', 'inConfigMode']).describe('Which network-device operation.'),
  output: z
    .string()
    .optional()
    .describe('Text to parse (parseCdp) or the device prompt to test (inConfigMode).'),
  running: z.string().optional().describe('running-config text (configDiff).'),
  startup: z.string().optional().describe('startup-config text (configDiff).'),
});

export const netDevice = serviceTool('net_device', 'opsService', netDeviceSchema, (ops, args) => {
  // Missing texts become empty strings, so the parsers are not handed undefined. An omitted output
  // for parseCdp thus ends in the "No CDP neighbors" answer unless the parser finds something in
  // an empty text.
  const { action, output = '', running = '', startup = '' } = args;
  if (action === 'parseCdp') {
    return linesOr(
      ops.parseCdp(output),
      'No CDP neighbors parsed (empty or unrecognised output).',
      ({ device, localIntf, remoteIntf }) => `- ${device} local=${localIntf} remote=${remoteIntf}`,
    );
  }
  // The output field has a second use here: it holds the device prompt, not command output.
  if (action === 'inConfigMode') {
    return ops.inConfigMode(output) ? 'Device prompt looks like CONFIG mode.' : 'Not in config mode.';
  }
  // The schema allows three actions, so what reaches this line is configDiff. Two omitted configs
  // are compared as two empty texts.
  const { changed, unified } = ops.configDiff(running, startup);
  return changed
    ? `running-config DIFFERS from startup-config:\n${unified}`
    : 'running-config matches startup-config.';
});
