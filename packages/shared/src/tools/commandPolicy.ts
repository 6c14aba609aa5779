/** What happens to a command that no rule names: "safe" refuses it, "standard" asks, "smart" lets it run. */
export type CommandPolicyMode = 'safe' | 'standard' | 'smart';

export type CommandPolicyDecision = 'allow' | 'deny' | 'ask';

export const COMMAND_POLICY_LIST_NAMES = ['allowlist', 'denylist', 'asklist'] as const;

export type CommandPolicyListName = (typeof COMMAND_POLICY_LIST_NAMES)[number];

/** Wildcard rules in the order of the file: `*` stands for any run of characters, `?` for exactly one. */
export type CommandPolicyLists = Record<CommandPolicyListName, string[]>;
