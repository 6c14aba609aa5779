import type { OncallPage } from '@tovrel/shared/operations/oncall.ts';
import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool } from './observabilityTool.ts';

export const manageOncallSchema = z.object({
  action: z
    .enum(['open_pages', 'page', 'ack', 'resolve', 'list_policies', 'tick'])
    .describe(
      'List open pages, raise a page, acknowledge or resolve one, list policies, or advance the escalation clock',
    ),
  pageId: z.string().optional().describe('The page (ack, resolve)'),
  by: z.string().optional().describe('Who acknowledges (ack)'),
  incidentId: z.string().optional().describe('The incident (page)'),
  policyId: z.string().optional().describe('The escalation policy (page)'),
  title: z.string().optional().describe("The page's title (page)"),
  severity: z.string().optional().describe('The severity, such as sev1, sev2 or sev3 (page)'),
});

export const manageOncall = observabilityTool({
  name: 'manage_oncall',
  schema: manageOncallSchema,
  failurePrefix: 'on-call error',
  async answer({ action, pageId, by, incidentId, policyId, title, severity }, { oncall }) {
    switch (action) {
      case 'open_pages':
        return linesOr(
          oncall.openPages(),
          'No open pages.',
          (page) => `- [${page.severity}] ${page.title} (level ${page.levelIndex}, page ${page.id})`,
        );
      case 'list_policies':
        return linesOr(
          oncall.listPolicies(),
          'No escalation policies registered.',
          ({ name, id, levels }) => `- ${name ?? id} (${id}): ${levels.length} level(s)`,
        );
      case 'page': {
        if (!incidentId || !policyId || !title || !severity)
          return 'page requires incidentId, policyId, title, severity.';
        const page = oncall.open({ incidentId, policyId, title, severity });
        // What fails stands in `untold`, among what was skipped.
        await oncall.notifyLevel(page).catch(() => {});
        if (!page.untold?.length) return `Paged (page ${page.id}) at level 0.`;
        // A model that does not know of the open page raises another one.
        throw new Error(`${describeUntold(page)} It stays open at level 0.`);
      }
      case 'ack':
        if (!pageId || !by) return 'ack requires pageId + by.';
        return `Page ${oncall.acknowledge(pageId, by).id} acknowledged by ${by}.`;
      case 'resolve':
        if (!pageId) return 'resolve requires pageId.';
        return `Page ${oncall.resolve(pageId).id} resolved.`;
      case 'tick': {
        const pages = await oncall.tick();
        if (pages.length === 0) return 'No pages needed escalation.';
        const notices = pages
          .filter(({ status, untold }) => status === 'open' && untold?.length)
          .map(describeUntold);
        return [`Escalated ${pages.length} page(s).`, ...notices].join('\n');
      }
      default:
        return `Unknown action: ${action}.`;
    }
  },
});

function describeUntold({ id, untold = [] }: OncallPage): string {
  return `Page ${id} did not go out by ${untold.join('; ')}.`;
}
