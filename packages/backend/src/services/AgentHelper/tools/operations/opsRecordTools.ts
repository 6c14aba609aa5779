/*
 * Keeps records that outlast a single answer: incident bundles, the presence of operators in a
 * session, and baselines of command output. The handlers check arguments, call the ops service and
 * format what it returns. A missing incident is answered in words, while errors thrown by the
 * service pass through. Baselines are kept per connection and command, so a later diff must name
 * the same pair.
 */
import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { isoTime, serviceTool } from './serviceTool.ts';

export const manageIncidentSchema = z.object({
  action: z.enum(['open', 'get', 'list', 'close']).describe('Open a bundle, get one, list, or close one.'),
  id: z.string().optional().describe('Incident id (get, close).'),
  title: z.string().optional().describe('Incident title (open).'),
  notes: z.string().optional().describe('Free-form notes (open, close).'),
  chatId: z.string().optional().describe('Chat session id to attach (open).'),
  terminals: z.array(z.string()).optional().describe('Terminal ids to attach (open).'),
  recordingId: z.string().optional().describe('Recording id to attach (open).'),
  runId: z.string().optional().describe('Agent run id to attach (open).'),
  status: z.enum(['open', 'closed']).optional().describe('Filter for list.'),
});

export const manageIncident = serviceTool(
  'manage_incident',
  'opsService',
  manageIncidentSchema,
  (ops, args) => {
    // terminals defaults to an empty array so that its length can be read below without a check.
    const { id = '', title, notes, chatId, terminals = [], recordingId, runId } = args;
    // Built once because get and close share it; an omitted id shows as "(missing id)".
    const unknown = `No incident ${id || '(missing id)'}`;
    switch (args.action) {
      case 'open': {
        if (!title) return 'open requires a title';
        // Two fields change their names on the way: chatId becomes sessionId and terminals becomes
        // tabIds. An omitted chatId is not filled in from the calling session.
        const incident = ops.openIncident(title, {
          sessionId: chatId,
          tabIds: terminals,
          recordingId,
          runId,
          notes,
        });
        const tabs = terminals.length > 0 ? ` with ${terminals.length} terminal(s)` : '';
        return `Opened incident ${incident.id} "${title}"${tabs}.`;
      }
      case 'get': {
        const incident = ops.getIncident(id);
        return incident ? JSON.stringify(incident) : unknown;
      }
      case 'close':
        // A falsy result is read as an unknown id. The notes go along, so closing can add to what
        // was written at opening.
        return ops.closeIncident(id, notes) ? `Closed incident ${id}.` : unknown;
      case 'list':
        return linesOr(ops.listIncidents(args.status), 'No incidents.', (incident) => {
          // join() without an argument uses commas, giving " tabs=t1,t2"; without tabs the part is
          // dropped.
          const tabs = incident.tabIds.length > 0 ? ` tabs=${incident.tabIds.join()}` : '';
          return `- ${incident.id} [${incident.status}] ${incident.title}${tabs}`;
        });
    }
  },
);

export const manageCollabSchema = z.object({
  action: z.enum(['join', 'takeConn', 'whoHasConn', 'list']).describe('Session presence for two operators.'),
  sessionId: z.string().optional().describe('Session id (join, takeConn, whoHasConn).'),
  operator: z.string().optional().describe('Operator name (join, takeConn).'),
});

export const manageCollab = serviceTool(
  'manage_collab',
  'opsService',
  manageCollabSchema,
  (ops, args, context) => {
    // Both fallbacks use ||, so an empty string counts as missing: the session becomes the calling
    // one and the operator becomes "agent".
    const sessionId = args.sessionId || context.sessionId;
    const operator = args.operator || 'agent';
    // Shared by list and whoHasConn. A null holder and an empty operator list both print as
    // "none".
    const presence = ({ holder, operators }: { holder: string | null; operators: string[] }) =>
      `holder=${holder ?? 'none'} operators=${operators.join() || 'none'}`;
    if (args.action === 'list') {
      return linesOr(
        ops.listCollabSessions(),
        'No shared sessions yet.',
        (room) => `- ${room.sessionId} ${presence(room)}`,
      );
    }
    // Reads the state only and must come before the lines below, which treat whatever is left as
    // join or takeConn.
    if (args.action === 'whoHasConn') return `Session ${sessionId}: ${presence(ops.whoHasConn(sessionId))}`;
    const isJoin = args.action === 'join';
    // takeConn rejects when the operator has no session to take over, as the tests show. The
    // holder is printed for a join as well, because joining need not give the conn to the one who
    // joins.
    const { operators, holder } = isJoin
      ? ops.joinCollab(sessionId, operator)
      : ops.takeConn(sessionId, operator);
    const deed = isJoin ? 'joined' : 'has the conn';
    return `${operator} ${deed} for ${sessionId}; operators=${operators.join()} holder=${holder ?? 'none'}`;
  },
);

export const snapshotOutputSchema = z.object({
  action: z
    .enum(['remember', 'list', 'diff'])
    .describe('Store a baseline of command output and later diff against it (configuration drift).'),
  connection: z.string().describe('Connection or tab name, e.g. "win-ws-01" or "core-router".'),
  command: z.string().optional().describe('The command whose output is baselined (remember, diff).'),
  output: z.string().optional().describe('The output text (remember, diff).'),
});

export const snapshotOutput = serviceTool(
  'snapshot_output',
  'opsService',
  snapshotOutputSchema,
  (ops, args) => {
    const { action, connection, command, output } = args;
    if (action === 'list') {
      return linesOr(
        ops.listSnapshots(connection),
        `No snapshots for ${connection}.`,
        (kept) =>
          `- ${kept.connection} :: ${kept.command} (${kept.output.length} chars @ ${isoTime(kept.at)})`,
      );
    }
    // An empty output is accepted, since a command may print nothing and that is a baseline too.
    // An empty command is refused, as it is part of the key.
    if (!command || output === undefined) return `${action} requires command and output`;
    const subject = `${connection} :: ${command}`;
    if (action === 'remember') {
      ops.rememberOutput(connection, command, output);
      return `Baseline stored for ${subject} (${output.length} chars).`;
    }
    // A null previous marks the first diff for this pair, and it is checked before changed is
    // used. An empty baseline is not null, so it is compared like other text.
    const { previous, changed } = ops.diffOutput(connection, command, output);
    if (previous !== null) return `changed=${changed} for ${subject}`;
    return `No baseline existed — stored this output (${output.length} chars) as the baseline for ${subject}.`;
  },
);
