import type { PolicyDocument, PolicyRule } from './PolicyDocument.ts';

/**
 * Reads a policy file by its "key: value" lines, and never fails. It only looks like YAML: indentation means
 * nothing, quotes and comments belong to the value, and every value but a reason ends at a second colon.
 */
export function parsePolicyYaml(text: string): PolicyDocument {
  const policy: PolicyDocument = { name: '', version: '1.0', defaultDecision: 'deny', rules: [] };
  let rule: PolicyRule | undefined;
  for (const line of text.split('\n')) {
    const [key, ...parts] = line.trim().split(':');
    const value = parts[0]?.trim();
    if (value === undefined) continue;
    switch (key) {
      case 'name':
        policy.name = value;
        rule = undefined;
        break;
      case 'version':
      case 'defaultDecision':
        policy[key] = value;
        break;
      case '- name':
        rule = { name: value };
        if (value) policy.rules.push(rule);
        break;
      case 'actionPattern':
      case 'targetPattern':
      case 'decision':
        if (rule) rule[key] = value;
        break;
      case 'reason':
        if (rule) rule.reason = parts.join(':').trim();
    }
  }
  return policy;
}
