/** What happens to a command that no rule names: "safe" refuses it, "standard" asks, "smart" lets it run. */
export const COMMAND_POLICY_MODES = ['safe', 'standard', 'smart'] as const;

export type CommandPolicyMode = (typeof COMMAND_POLICY_MODES)[number];

export type CommandPolicyDecision = 'allow' | 'deny' | 'ask';

export const COMMAND_POLICY_LIST_NAMES = ['allowlist', 'denylist', 'asklist'] as const;

export type CommandPolicyListName = (typeof COMMAND_POLICY_LIST_NAMES)[number];

/** Wildcard rules in the order of the file: `*` stands for any run of characters, `?` for exactly one. */
export type CommandPolicyLists = Record<CommandPolicyListName, string[]>;

/** Letter case does not matter, since people write modes as the window shows them. */
export function findCommandPolicyMode(name: unknown): CommandPolicyMode | undefined {
  const known = typeof name === 'string' ? name.trim().toLowerCase() : undefined;
  return COMMAND_POLICY_MODES.find((mode) => mode === known);
}

/** The mode that is in force: a slip of typing must not let the agent run more than its writer meant. */
export function normalizeCommandPolicyMode(name: unknown = 'smart'): CommandPolicyMode {
  return findCommandPolicyMode(name) ?? 'safe';
}

/** What to tell somebody whose settings name a mode that does not exist. */
export function describeUnknownMode(name: unknown): string | undefined {
  if (name === undefined || findCommandPolicyMode(name)) return undefined;
  return `The settings name the command policy mode ${JSON.stringify(name)}, which does not exist. It is Safe now: the agent runs only what your rules allow.`;
}
