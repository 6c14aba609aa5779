/**
 * Keeps the names and descriptions of the operations area in one table, from which both exports
 * are derived when the module loads. The pair for `ops:incidentGet`, for example, becomes an entry
 * with that name, its description and the `since` that all rows share. `describeGateway` lists the
 * entries in this order after the observability names, and a test expects `ops:collabList` at
 * index 3, so moving rows changes what clients see. A row only describes a method: whether it can
 * be called depends on the operations bridge, and one the bridge lacks is still listed, marked as
 * unavailable.
 */
const DESCRIPTIONS: readonly (readonly [name: string, description: string])[] = [
  ['ops:collabJoin', 'Join a shared agent session as an operator (two-operator collab).'],
  ['ops:collabTakeConn', 'Take the conn for a shared session — records who is currently driving.'],
  ['ops:collabWhoHasConn', 'Who currently holds the conn for a session, plus joined operators.'],
  ['ops:collabList', 'List sessions with operators and current holder.'],
  ['ops:incidentOpen', 'Open an incident bundle (chat + terminals + recording + run id). Persisted.'],
  ['ops:incidentGet', 'Fetch one incident bundle by id.'],
  ['ops:incidentList', 'List incident bundles (optionally by status).'],
  ['ops:incidentClose', 'Close an incident bundle with optional notes.'],
  ['ops:jumpPathDefine', 'Define a named multi-hop jump path (laptop → jump → target).'],
  ['ops:jumpPathList', 'List defined jump paths and their break-glass state.'],
  ['ops:jumpPathBreakGlass', 'Grant time-boxed break-glass (TTL seconds) on a jump path.'],
  ['ops:jumpPathAllowed', 'Is a jump path usable right now (break-glass valid) or expired?'],
  ['ops:snapshotRemember', 'Store command output as the baseline for a connection+command.'],
  ['ops:snapshotList', 'List stored output snapshots.'],
  ['ops:snapshotDiff', 'Diff new output against the stored baseline, then update the baseline.'],
  ['ops:approvalRequest', 'Request an approval with a TTL; twoPerson requires two distinct approvers.'],
  ['ops:approvalList', 'List approvals (sweeps expired first).'],
  ['ops:approvalGet', 'Get one approval by id.'],
  ['ops:approvalDecide', 'Approve or deny an approval as a named person.'],
  ['ops:approvalSweep', 'Expire pending approvals past their TTL; returns the count.'],
  ['ops:replayRun', 'Replay agent steps with stubbed tool outputs — debug without touching live hosts.'],
  ['ops:djoinPlan', 'Plan offline domain join (djoin provision + request) across a DC and a member.'],
  ['ops:netParseCdp', 'Parse `show cdp neighbors` output into structured neighbors.'],
  ['ops:netConfigDiff', 'Diff running-config vs startup-config for a network device.'],
  ['ops:netInConfigMode', 'Detect whether a device prompt is in config mode.'],
];

/** The methods of the operations area as the gateway describes them. */
export const OPS_METHOD_INFO = DESCRIPTIONS.map(([name, description]) => ({
  name,
  description,
  since: '3.8.1',
}));

/** @public */
export const OPS_METHODS = OPS_METHOD_INFO.map(({ name }) => name);
