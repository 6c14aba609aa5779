/*
 * Builds the table of operations methods, each from a zod shape and a function that calls the ops
 * service. A call looks the service up, checks the parameters against the shape and only then runs
 * the function, so an absent service is reported before bad input. Bad input becomes a BAD_REQUEST
 * for the client, whereas an absent service or record is thrown as a plain Error. Time spans come
 * in as seconds and are multiplied by 1000 for the service.
 */
import {
  DEFAULT_APPROVAL_TTL_SECONDS,
  DEFAULT_BREAK_GLASS_TTL_SECONDS,
} from '@tovrel/shared/operations/operations.ts';
import { z } from 'zod';
import type { OpsService } from '../../ops/OpsService.ts';
import { toReplayStep } from '../../ops/replayWithStubs.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import type { NamedOperations, OperationCaller } from './serviceBridges.ts';

/** Clients in many languages write null for what they leave out. */
const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? undefined);

const text = z.string();
/**
 * Null ends up as undefined, which matters further down: a default in a destructured parameter
 * applies to undefined but not to null.
 */
const maybeText = optional(text);
/**
 * The schema sets no lower limit. approvalRequest raises small values itself: 0 becomes 1 and
 * reaches the service as 1000.
 */
const seconds = optional(z.number());
/**
 * Lets any value through, so its users must judge it. approvalRequest compares twoPerson with
 * true, and neither 1 nor 'true' counts.
 */
const anything = z.unknown().optional();
const hop = z.object({ host: text, user: maybeText, port: optional(z.number()) });
const operatorInSession = { sessionId: text, operator: text };
const commandOutput = { connection: text, command: text, output: text };

/** The "ops:" methods. The service is looked up at each call, since a host may open its port before it stands. */
export function createOpsBridge({ ops }: { ops: () => OpsService | null | undefined }): NamedOperations {
  // Ties a shape to its function, so the type of params follows from the shape and the two cannot
  // drift apart. Keys that the shape does not name are dropped by z.object and do not reach the
  // function.
  function method<Shape extends z.ZodRawShape>(
    shape: Shape,
    run: (service: OpsService, params: z.output<z.ZodObject<Shape>>, caller?: OperationCaller) => unknown,
  ): NamedOperations[string] {
    // Built once for each method when the table is made, not at each call.
    const schema = z.object(shape);
    return (params, caller) => {
      const service = requireOps(ops());
      // With safeParse the failure can be turned into the gateway's own error with a code, and all
      // issues go into one message.
      const parsed = schema.safeParse(params);
      if (!parsed.success)
        throw new WebSocketRpcError('BAD_REQUEST', parsed.error.issues.map(describeIssue).join(' '));
      return run(service, parsed.data, caller);
    };
  }

  // Names differ in places between client and service: incidentOpen passes chatId on as sessionId
  // and terminals as tabIds.
  return {
    collabJoin: method(operatorInSession, (ops, { sessionId, operator }) =>
      ops.joinCollab(sessionId, operator),
    ),
    collabTakeConn: method(operatorInSession, (ops, { sessionId, operator }) =>
      ops.takeConn(sessionId, operator),
    ),
    collabWhoHasConn: method({ sessionId: text }, (ops, { sessionId }) => ops.whoHasConn(sessionId)),
    collabList: method({}, (ops) => ({ sessions: ops.listCollabSessions() })),

    incidentOpen: method(
      {
        title: text,
        chatId: maybeText,
        terminals: optional(z.array(text)),
        recordingId: maybeText,
        runId: maybeText,
        notes: maybeText,
      },
      (ops, { title, chatId, terminals, ...parts }) =>
        ops.openIncident(title, { sessionId: chatId, tabIds: terminals, ...parts }),
    ),
    incidentGet: method({ id: text }, (ops, { id }) => found(ops.getIncident(id), `incident ${id}`)),
    incidentList: method({ status: maybeText }, (ops, { status }) => ({
      incidents: ops.listIncidents(status),
    })),
    incidentClose: method({ id: text, notes: maybeText }, (ops, { id, notes }) =>
      found(ops.closeIncident(id, notes), `incident ${id}`),
    ),

    jumpPathDefine: method({ name: text, hops: z.array(hop) }, (ops, { name, hops }) =>
      ops.defineJumpPath(name, hops),
    ),
    jumpPathList: method({}, (ops) => ({ paths: ops.listJumpPaths() })),
    jumpPathBreakGlass: method({ name: text, ttlSeconds: seconds }, (ops, { name, ttlSeconds }) =>
      ops.grantBreakGlass(name, (ttlSeconds ?? DEFAULT_BREAK_GLASS_TTL_SECONDS) * 1000),
    ),
    jumpPathAllowed: method({ name: text }, (ops, { name }) => ops.pathAllowed(name)),

    snapshotRemember: method(commandOutput, (ops, { connection, command, output }) =>
      ops.rememberOutput(connection, command, output),
    ),
    snapshotList: method({ connection: maybeText }, (ops, { connection }) => ({
      snapshots: ops.listSnapshots(connection),
    })),
    snapshotDiff: method(commandOutput, (ops, { connection, command, output }) =>
      ops.diffOutput(connection, command, output),
    ),

    approvalRequest: method(
      { command: text, ttlSeconds: seconds, twoPerson: anything },
      (ops, { command, ttlSeconds = DEFAULT_APPROVAL_TTL_SECONDS, twoPerson }) =>
        ops.requestApproval(command, Math.max(1, ttlSeconds) * 1000, twoPerson === true),
    ),
    approvalList: method({ state: maybeText }, (ops, { state }) => ({ approvals: ops.listApprovals(state) })),
    approvalGet: method({ id: text }, (ops, { id }) => found(ops.getApproval(id), `approval ${id}`)),
    approvalDecide: method(
      { id: text, who: maybeText, approve: z.boolean() },
      async (ops, { id, who, approve }, caller) => {
        // One token is one person, whatever names its holder gives.
        const approver = (await caller?.tokenName?.()) ?? who;
        // Reached with no name when neither the token nor the who parameter gives one. An empty
        // name is refused too, so no decision is made without an approver.
        if (!approver) throw new WebSocketRpcError('BAD_REQUEST', 'who must name the approver.');
        return ops.decideApproval(id, approver, approve);
      },
    ),
    approvalSweep: method({}, (ops) => ({ expired: ops.sweepExpiredApprovals() })),

    replayRun: method(
      { runId: text, steps: z.array(z.object({ tool: text, args: anything, output: anything })) },
      (ops, { runId, steps }) => ops.replay(runId, steps.map(toReplayStep)),
    ),
    djoinPlan: method(
      { domain: text.default(''), machine: text.default(''), dcConnection: text, memberConnection: text },
      (ops, request) => ops.planOfflineJoin(request),
    ),
    netParseCdp: method({ output: text }, (ops, { output }) => ({ neighbors: ops.parseCdp(output) })),
    netConfigDiff: method({ running: text, startup: text }, (ops, { running, startup }) =>
      ops.configDiff(running, startup),
    ),
    netInConfigMode: method({ prompt: text }, (ops, { prompt }) => ({
      inConfigMode: ops.inConfigMode(prompt),
    })),
  };
}

/**
 * For collabJoin, { sessionId: 5 } gives "sessionId must be string. operator must be string." A
 * wrong tool in the first replay step is reported as steps.0.tool. Issues other than a wrong type
 * just say that the value must be valid.
 */
function describeIssue(issue: z.core.$ZodIssue): string {
  return `${issue.path.join('.')} must be ${issue.code === 'invalid_type' ? issue.expected : 'valid'}.`;
}

function requireOps(service: OpsService | null | undefined): OpsService {
  if (!service) throw new Error('ops service is not available on this runtime');
  return service;
}

/**
 * Turns the undefined of a lookup into an error such as "no incident 7". Only undefined counts as
 * not found; null would be returned as a record.
 */
function found<Found>(record: Found | undefined, what: string): Found {
  if (record === undefined) throw new Error(`no ${what}`);
  return record;
}
