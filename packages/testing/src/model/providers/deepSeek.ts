import { answersOf, type Provider, refuse } from './Provider.ts';

/** DeepSeek V4: where tools are offered, each answer wants its thoughts back. */
export const deepSeek: Provider = {
  refuse(body) {
    if (!body.tools?.length || answersOf(body).every(([, answer]) => answer.reasoning_content))
      return undefined;
    return refuse('The `reasoning_content` in the thinking mode must be passed back to the API.');
  },
  think: (text) => ({ reasoning_content: text }),
};
