/** A decision is "allow", "deny" or "escalate", and is passed on as the file words it. */
export interface PolicyDocument {
  name: string;
  version: string;
  defaultDecision: string;
  /** The first that matches decides. */
  rules: PolicyRule[];
}

export interface PolicyRule {
  name: string;
  /** Without one the rule matches nothing. */
  actionPattern?: string;
  /** Without one the rule holds for any target. */
  targetPattern?: string;
  /** Without one the rule denies. */
  decision?: string;
  reason?: string;
}

export interface PolicyEvaluation {
  decision: string;
  /** The name of the rule that decided, or "default". */
  rule: string;
  reason: string;
  policyVersion: string;
  action: string;
  target?: string;
}

/** @public */
export type ActionPolicyDocument = PolicyDocument;
/** @public */
export type ActionPolicyRule = PolicyRule;
/** @public */
export type ActionPolicyDecision = PolicyEvaluation;
