/*
 * Describes three providers that want the thoughts of earlier answers back, each in its own way.
 * Gemini wants a signature for the calls of an answer, and both forms of Kimi want the reasoning
 * text wherever an answer has calls. What `think` and `sign` attach to an answer is what `refuse`
 * looks for in later requests, so a client that returns these members unchanged passes.
 */
import { answersOf, type Provider, type Refusal, refuse } from './Provider.ts';

const FORMAT = 'google-gemini-v1';
/** What Google takes in place of a signature for the calls of other models. */
const NO_SIGNATURE = 'skip_thought_signature_validator';
/**
 * Derived from the call id alone, so `refuse` can work out the expected value without a record of
 * past answers: `call_1` gives `signature-of-call_1`.
 */
const signatureOf = (callId: string) => `signature-of-${callId}`;

/**
 * The router's own message stays general, and the words of the provider behind it travel in
 * `metadata.raw`.
 */
function refuseUpstream(raw: string, provider_name: string): Refusal {
  return refuse('Provider returned error', { code: 400, metadata: { raw, provider_name } });
}

/** Gemini 3 by OpenRouter: the calls of each answer want their signature back. */
export const geminiByOpenRouter: Provider = {
  refuse(body) {
    for (const [index, { tool_calls: calls = [], reasoning_details: details = [] }] of answersOf(body)) {
      // Only the first call of an answer needs a signature; parallel calls behind it pass without
      // one.
      const [first] = calls;
      if (!first) continue;
      // Entries with readable thoughts are left out, since they cannot stand in for a signature.
      const signatures = (details as { type: string; data?: string }[])
        .filter(({ type }) => type === 'reasoning.encrypted')
        .map(({ data }) => data);
      if (signatures.includes(signatureOf(first.id)) || signatures.includes(NO_SIGNATURE)) continue;
      const upstream = {
        error: {
          code: 400,
          message: `Function call is missing a thought_signature in functionCall parts. Additional data, function call \`${first.function.name}\`, position ${index}.`,
          status: 'INVALID_ARGUMENT',
        },
      };
      const raw = `Gemini models require OpenRouter reasoning details to be preserved in each request. Please refer to our docs: https://openrouter.ai/docs/use-cases/reasoning-tokens#preserving-reasoning-blocks. Upstream error: ${JSON.stringify(upstream)}`;
      return refuseUpstream(raw, 'Google AI Studio');
    }
    return undefined;
  },
  think: (text) => ({
    reasoning: text,
    reasoning_details: [{ type: 'reasoning.text', text, format: FORMAT, index: 0 }],
  }),
  sign: (id) => ({
    reasoning_details: [{ type: 'reasoning.encrypted', data: signatureOf(id), id, format: FORMAT, index: 0 }],
  }),
};

/** Kimi K2.5 by OpenRouter, which hands on thoughts that come as `reasoning`. */
export const kimiByOpenRouter: Provider = {
  refuse(body) {
    // An empty `reasoning` counts as missing. Answers with text alone may come without it.
    const silent = answersOf(body).find(([, answer]) => answer.tool_calls?.length && !answer.reasoning);
    // The index is the place among all messages, not among the answers.
    return silent && refuseUpstream(describeSilence(silent[0]), 'Moonshot AI');
  },
  think: (text) => ({
    reasoning: text,
    reasoning_details: [{ type: 'reasoning.text', text, format: 'unknown', index: 0 }],
  }),
};

const describeSilence = (index: number) =>
  `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${index}`;

/** Kimi K2.5 and its successors at their maker's. */
export const kimi: Provider = {
  refuse(body) {
    // An object forces one certain tool and 'required' forces some tool; other strings, such as
    // 'auto', pass.
    if (typeof body.tool_choice === 'object' || body.tool_choice === 'required') {
      return refuse(`tool_choice 'specified' is incompatible with thinking enabled`);
    }
    if (body.temperature !== undefined && body.temperature !== 1) {
      return refuse('invalid temperature: only 1 is allowed for this model');
    }
    // The same rule as by OpenRouter, but the thought is expected as `reasoning_content`, the name
    // that `think` uses here.
    const silent = answersOf(body).find(
      ([, answer]) => answer.tool_calls?.length && !answer.reasoning_content,
    );
    return silent && refuse(describeSilence(silent[0]));
  },
  think: (text) => ({ reasoning_content: text }),
};
