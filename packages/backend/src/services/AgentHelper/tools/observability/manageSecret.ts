import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool } from './observabilityTool.ts';

export const manageSecretSchema = z.object({
  action: z
    .enum(['list', 'set', 'delete', 'has'])
    .describe('List metadata without values, set a secret, delete one, or check whether one exists'),
  key: z.string().optional().describe("The secret's key (set, delete, has)"),
  value: z.string().optional().describe("The secret's value, which is never echoed back (set)"),
  labels: z
    .record(z.string(), z.string())
    .optional()
    .describe('Labels such as service, scope or connection id (set)'),
});

export const manageSecret = observabilityTool({
  name: 'manage_secret',
  schema: manageSecretSchema,
  shown: ({ value, ...others }) => others,
  answer({ action, key, value, labels }, { secrets }, { onSecretStored }) {
    if (!secrets.unlocked())
      return 'Secrets vault is locked — start Tovrel with TOVREL_SECRETS_MASTER_KEY set.';
    switch (action) {
      case 'list':
        return linesOr(
          secrets.list(),
          'No secrets stored.',
          (entry) =>
            `- ${entry.key}${entry.labels ? ` ${JSON.stringify(entry.labels)}` : ''} (updated ${new Date(entry.updatedAt).toISOString()})`,
        );
      case 'set':
        if (!key || value === undefined) return 'set requires key + value.';
        secrets.set(key, value, labels);
        onSecretStored?.(value);
        return `Stored secret '${key}'.`;
      case 'delete':
        if (!key) return 'delete requires key.';
        return secrets.delete(key) ? `Deleted secret '${key}'.` : `No secret '${key}'.`;
      case 'has':
        if (!key) return 'has requires key.';
        return secrets.has(key) ? `'${key}' exists.` : `'${key}' does not exist.`;
      default:
        return `Unknown action: ${action}.`;
    }
  },
});
