import { CLOUD_PROVIDERS } from '@tovrel/shared/settings/settings.ts';
import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool, refusalOfPrograms } from './observabilityTool.ts';

export const manageGitopsSchema = z.object({
  action: z
    .enum(['export', 'drift', 'in_sync'])
    .describe('Export the live desired-state manifest, or diff or verify a manifest against the live state'),
  manifest: z
    .unknown()
    .meta({ type: 'object' })
    .optional()
    .describe('A StateManifest as the export produces it (drift, in_sync)'),
});

export const manageGitops = observabilityTool({
  name: 'manage_gitops',
  schema: manageGitopsSchema,
  failurePrefix: 'gitops error',
  async answer({ action, manifest }, { gitops }) {
    if (action === 'export') {
      const { entities, stateHash } = await gitops.exportLive();
      return `Exported manifest: ${entities.length} entities, stateHash ${stateHash.slice(0, 12)}…`;
    }
    if (action === 'drift') {
      if (!manifest) return 'drift requires a manifest.';
      return linesOr(
        await gitops.drift(manifest),
        'No drift — live matches the manifest.',
        ({ id, kind, drift }) => `- ${id} (${kind}): ${drift}`,
      );
    }
    if (!manifest) return 'in_sync requires a manifest.';
    return (await gitops.inSync(manifest)) ? 'In sync.' : 'Out of sync (drift present).';
  },
});

/** `z.int()` would show the model the bounds of exact numbers. */
const integer = z.number().refine(Number.isInteger, 'Expected an integer').meta({ type: 'integer' });

export const managePlaybookVersionSchema = z.object({
  action: z
    .enum(['lint', 'history', 'rollback', 'diff'])
    .describe('Lint a definition, list the version history, roll back, or diff two versions'),
  playbookId: z.string().optional().describe('The playbook (history, rollback, diff)'),
  def: z.unknown().meta({ type: 'object' }).optional().describe('A playbook definition (lint)'),
  version: integer.optional().describe('The version to roll back to (rollback)'),
  a: integer.optional().describe('The first version (diff)'),
  b: integer.optional().describe('The second version (diff)'),
});

export const managePlaybookVersion = observabilityTool({
  name: 'manage_playbook_version',
  schema: managePlaybookVersionSchema,
  failurePrefix: 'playbook error',
  answer({ action, playbookId, def, version, a, b }, { playbooks: { lint, versioning } }) {
    switch (action) {
      case 'lint':
        if (!def) return 'lint requires a playbook def.';
        return linesOr(
          lint(def),
          'Playbook lints clean.',
          ({ severity, rule, message }) => `- [${severity}] ${rule}: ${message}`,
        );
      case 'history':
        if (!playbookId) return 'history requires playbookId.';
        return linesOr(
          versioning.history(playbookId),
          `No versions for '${playbookId}'.`,
          (saved) => `- v${saved.version} (${saved.hash})${saved.comment ? ` ${saved.comment}` : ''}`,
        );
      case 'rollback':
        if (!playbookId || version === undefined) return 'rollback requires playbookId + version.';
        return `Rolled back to v${version} → new v${versioning.rollback(playbookId, version).version}.`;
      default:
        if (!playbookId || a === undefined || b === undefined) return 'diff requires playbookId + a + b.';
        return versioning.diff(playbookId, a, b);
    }
  },
});

export const getCloudInventorySchema = z.object({
  action: z
    .enum(['summary', 'query', 'sync'])
    .describe('Summary counts, query resources, or pull fresh inventory'),
  provider: z.enum(CLOUD_PROVIDERS).optional().describe('Filter by provider (query)'),
  state: z.string().optional().describe('Filter by state, such as running or stopped (query)'),
  region: z.string().optional().describe('Filter by region (query)'),
});

export const getCloudInventory = observabilityTool({
  name: 'get_cloud_inventory',
  schema: getCloudInventorySchema,
  failurePrefix: 'cloud error',
  async answer({ action, provider, state, region }, { cloud }, call) {
    if (action === 'summary') {
      const { total, byProvider, byState } = cloud.summary();
      return `Cloud inventory: ${total} resources. By provider: ${JSON.stringify(byProvider)}. By state: ${JSON.stringify(byState)}.`;
    }
    if (action === 'query') {
      return linesOr(
        cloud.query({ provider, state, region }),
        'No matching cloud resources.',
        (found) =>
          `- [${found.provider}] ${found.name} (${found.machineType ?? found.kind}) ${found.state ?? ''} ${found.region ?? ''}`,
      );
    }
    const refusal = await refusalOfPrograms(cloud.listCommands(), 'get_cloud_inventory', call);
    if (refusal) return refusal;
    const { added, errors } = await cloud.sync(call.signal);
    return `Synced ${added} resources${errors.length > 0 ? `, ${errors.length} account error(s)` : ''}.`;
  },
});
