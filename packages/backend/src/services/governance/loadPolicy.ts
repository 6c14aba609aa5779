import { readFile } from 'node:fs/promises';
import type { PolicyDocument } from './PolicyDocument.ts';
import { parsePolicyYaml } from './parsePolicyYaml.ts';

const CHANGES = ['restart', 'patch', 'deploy'];

const ruleOf = (decision: string) => (verb: string) => ({
  name: `${decision}-${verb}`,
  actionPattern: verb,
  decision,
});

const BUILT_IN_POLICY: PolicyDocument = {
  name: 'tovrel-default',
  version: '1.0',
  defaultDecision: 'deny',
  rules: [
    ...['read', 'status', 'list'].map(ruleOf('allow')),
    ...['delete', 'drop', 'format'].map(ruleOf('deny')),
    ...CHANGES.map(ruleOf('escalate')).map((rule) => ({
      ...rule,
      name: `${rule.name}-prod`,
      targetPattern: 'prod-*',
    })),
    ...CHANGES.map(ruleOf('allow')),
  ],
};

/** The policy of the file, or the built-in one where there is none. A file that cannot be read is a failure. */
export async function loadPolicy(path = 'policy.yaml'): Promise<PolicyDocument> {
  try {
    return parsePolicyYaml(await readFile(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return BUILT_IN_POLICY;
    throw error;
  }
}
