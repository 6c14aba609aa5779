import { findUnknownField, type Provider, refuse } from './Provider.ts';

const MESSAGE_FIELDS = ['role', 'content', 'name', 'tool_calls', 'tool_call_id', 'reasoning'];

/** Hosts of open models. Groq words the same refusal a little differently. */
export const cerebras: Provider = {
  refuse({ messages }) {
    for (const [index, message] of messages.entries()) {
      const field = findUnknownField(message, MESSAGE_FIELDS);
      if (field) return refuse(`property 'messages.${index}.${message.role}.${field}' is unsupported`);
    }
    return undefined;
  },
  think: (text) => ({ reasoning: text }),
};

/** Hugging Face's router and Fireworks do the same. */
export const together: Provider = {
  refuse: () => undefined,
  think: (text) => ({ reasoning: text }),
  answerLimit: 2048,
};
