/*
 * Handles permissions that run out: break-glass windows on named jump paths, and approvals that
 * one or two people must give. State and time checks live in the ops service; the handlers check
 * that the needed arguments are there, convert units and write the answer. Lifetimes arrive in
 * seconds and go to the service in milliseconds, while the end times it returns are printed
 * through isoTime. A path has to be defined before a window can be granted on it.
 */
import {
  APPROVAL_STATES,
  DEFAULT_APPROVAL_TTL_SECONDS,
  DEFAULT_BREAK_GLASS_TTL_SECONDS,
  type JumpHop,
} from '@tovrel/shared/operations/operations.ts';
import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { isoTime, serviceTool } from './serviceTool.ts';

export const manageJumpPathSchema = z.object({
  action: z
    .enum(['define', 'list', 'breakGlass', 'allowed'])
    .describe('Named jump paths and time-boxed break-glass.'),
  name: z.string().optional().describe('Path name (define, breakGlass, allowed).'),
  hops: z
    .array(z.object({ host: z.string(), user: z.string().optional(), port: z.number().optional() }))
    .optional()
    .describe('Ordered hops for define, e.g. [{"host":"jump"},{"host":"target","user":"admin"}].'),
  ttlSeconds: z
    .number()
    .optional()
    .describe(
      `Break-glass time-to-live in seconds (breakGlass; default ${DEFAULT_BREAK_GLASS_TTL_SECONDS}).`,
    ),
});

export const manageJumpPath = serviceTool(
  'manage_jump_path',
  'opsService',
  manageJumpPathSchema,
  (ops, args) => {
    // The default applies to undefined only, so an explicit 0 stays 0 and gives a window that is
    // over at once.
    const { action, name, hops, ttlSeconds = DEFAULT_BREAK_GLASS_TTL_SECONDS } = args;
    const hostsOf = (path: JumpHop[]) => path.map(({ host }) => host);
    if (action === 'list') {
      return linesOr(ops.listJumpPaths(), 'No jump paths defined.', (path) => {
        // A path that was never opened has no end time and shows "none"; one that has run out
        // still shows when it ended.
        const until = path.breakGlassUntil ? isoTime(path.breakGlassUntil) : 'none';
        return `- ${path.name} hops=${hostsOf(path.hops).join('->')} breakGlassUntil=${until}`;
      });
    }
    if (action === 'define') {
      // An empty hops array is refused as well as a missing one, since a path without hops leads
      // nowhere.
      if (!name || !hops?.length) return 'define requires name and hops';
      // Defining an existing name again replaces its hops but leaves an open break-glass window as
      // it is.
      ops.defineJumpPath(name, hops);
      return `Defined jump path ${name} with ${hops.length} hop(s): ${hostsOf(hops).join(' -> ')}`;
    }
    if (!name) return `${action} requires name`;
    // Gives an empty string without an end time, so the answers below need no case for a path
    // without a window.
    const until = (end?: number) => (end ? ` until ${isoTime(end)}` : '');
    if (action === 'breakGlass') {
      // Seconds become milliseconds here: 90 is passed as 90,000. An undefined path makes the
      // service throw, and that error is not caught.
      return `Break-glass granted on ${name}${until(ops.grantBreakGlass(name, ttlSeconds * 1000).breakGlassUntil)}`;
    }
    // Three outcomes are told apart: never opened gives "allowed=false", an open window
    // "allowed=true until …", and a closed one "allowed=false (break-glass expired) until …".
    const { allowed, expired, breakGlassUntil } = ops.pathAllowed(name);
    return `${name}: allowed=${allowed}${expired ? ' (break-glass expired)' : ''}${until(breakGlassUntil)}`;
  },
);

export const manageApprovalSchema = z.object({
  action: z
    .enum(['request', 'list', 'get', 'decide', 'sweep'])
    .describe('Time-boxed approvals; two-person approvals need two distinct approvers.'),
  id: z.string().optional().describe('Approval id (get, decide).'),
  command: z.string().optional().describe('The command awaiting approval (request).'),
  ttlSeconds: z
    .number()
    .optional()
    .describe(`Time-to-live in seconds (request; default ${DEFAULT_APPROVAL_TTL_SECONDS}).`),
  twoPerson: z.boolean().optional().describe('Require two distinct approvers (request).'),
  who: z.string().optional().describe('Approver name (decide).'),
  approve: z.boolean().optional().describe('true approves, false denies (decide).'),
  state: z.enum(APPROVAL_STATES).optional().describe('Filter for list.'),
});

export const manageApproval = serviceTool(
  'manage_approval',
  'opsService',
  manageApprovalSchema,
  (ops, args) => {
    // An id that is left out becomes an empty string, which serves both the lookup in get and the
    // check in decide.
    const {
      id = '',
      command,
      ttlSeconds = DEFAULT_APPROVAL_TTL_SECONDS,
      twoPerson = false,
      who,
      approve,
    } = args;
    switch (args.action) {
      case 'request': {
        if (!command) return 'request requires command';
        // The same conversion to milliseconds as for break-glass.
        const approval = ops.requestApproval(command, ttlSeconds * 1000, twoPerson);
        return [
          `Approval ${approval.id} requested for: ${command}`,
          `twoPerson=${twoPerson} expires=${isoTime(approval.expiresAt)}`,
          twoPerson ? 'Two DISTINCT approvers are required before this may run.' : 'One approver suffices.',
        ].join('\n');
      }
      case 'get': {
        const approval = ops.getApproval(id);
        return approval ? JSON.stringify(approval) : `No approval ${id || '(missing id)'}`;
      }
      case 'sweep':
        return `Expired ${ops.sweepExpiredApprovals()} approval(s).`;
      case 'decide': {
        // approve is compared with undefined because false is a valid vote, namely a denial.
        if (!id || !who || approve === undefined) return 'decide requires id, who and approve';
        // The state after the vote comes from the service, which may turn the vote down without an
        // error: a second vote by "a" stays "pending", with the reason in brackets.
        const { approval, reason } = ops.decideApproval(id, who, approve);
        return `approval ${id}: state=${approval.state}${reason ? ` (${reason})` : ''}`;
      }
      case 'list':
        // Without a state the filter is undefined, and approvals of differing states are listed
        // together.
        return linesOr(ops.listApprovals(args.state), 'No approvals.', (approval) => {
          const rule = approval.twoPerson ? ' (2-person)' : '';
          return `- ${approval.id} [${approval.state}]${rule} ${approval.command} expires=${isoTime(approval.expiresAt)}`;
        });
    }
  },
);
