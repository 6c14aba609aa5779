import type { PolicyDocument, PolicyEvaluation } from './PolicyDocument.ts';

export interface PolicyEngineOptions {
  loadPolicy(): PolicyDocument | Promise<PolicyDocument>;
  agentIdentity?: string;
  /** The person on whose behalf the agent acts. */
  sponsoringPrincipal?: string;
}

/** Decides whether an action of the agent on a target is allowed, denied or a matter for a person. */
export class AgtPolicyEngine {
  readonly #options: PolicyEngineOptions;
  #policy?: PolicyDocument;

  constructor(options: PolicyEngineOptions) {
    this.#options = options;
  }

  /** A failure leaves the policy as it was. */
  async load(): Promise<void> {
    this.#policy = await this.#options.loadPolicy();
  }

  evaluate(action: string, target?: string): PolicyEvaluation {
    if (!this.#policy) throw new Error('Policy not loaded. Call load() first.');
    const { rules, defaultDecision, version } = this.#policy;
    const asked = { policyVersion: version, action, ...(target !== undefined && { target }) };
    const rule = rules.find(
      ({ actionPattern, targetPattern }) =>
        actionPattern &&
        matchPattern(action, actionPattern) &&
        matchPattern(target ?? '', targetPattern || '*'),
    );
    if (!rule) {
      const reason = `no rule matched, using default '${defaultDecision}'`;
      return { decision: defaultDecision, rule: 'default', reason, ...asked };
    }
    const reason = rule.reason ?? `matched rule '${rule.name}'`;
    return { decision: rule.decision || 'deny', rule: rule.name, reason, ...asked };
  }

  getPolicy(): PolicyDocument | undefined {
    return this.#policy;
  }

  getAgentIdentity(): string {
    return this.#options.agentIdentity ?? 'tovrel-agent';
  }

  getSponsoringPrincipal(): string {
    return this.#options.sponsoringPrincipal ?? 'unknown';
  }
}

/** A pattern matches the first whole words of a value or, with a star at its end, any beginning; in any case. */
export function matchPattern(value: string, pattern: string): boolean {
  const beginning = pattern.endsWith('*') ? pattern.slice(0, -1) : `${pattern} `;
  const text = pattern.endsWith('*') ? value : `${value} `;
  return text.toLowerCase().startsWith(beginning.toLowerCase());
}
