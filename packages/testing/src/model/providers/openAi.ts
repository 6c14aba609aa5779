/*
 * Imitates the refusals of OpenAI's reasoning models on two interfaces, chosen by the end of the
 * path. For chat completions it checks single parameters, the fields of earlier answers, and tools
 * together with reasoning. For Responses it checks the fields of the request and its tools, then
 * each input item against its neighbours, and last whether a call lacks its output. The pairing of
 * thoughts with what follows them relies on the numbers that `ResponsesEvents` puts into item ids.
 */
import { answersOf, findUnknownField, type Provider, type Refusal, refuse } from './Provider.ts';
import { isSealed, type ResponsesBody, type ResponsesItem } from './responsesApi.ts';

const MESSAGE_FIELDS = ['role', 'content', 'name', 'tool_calls', 'tool_call_id', 'refusal', 'audio'];
const REQUEST_FIELDS = [
  ...['model', 'input', 'instructions', 'tools', 'tool_choice', 'parallel_tool_calls', 'text', 'reasoning'],
  ...['store', 'include', 'stream', 'max_output_tokens', 'metadata', 'service_tier', 'prompt_cache_key'],
  ...['previous_response_id', 'truncation', 'top_logprobs', 'safety_identifier', 'prompt_cache_retention'],
];
/** Where a parameter of the older interface stands in the newer one. */
const MOVED: Record<string, string> = {
  messages: 'input',
  response_format: 'text.format',
  max_tokens: 'max_output_tokens',
  max_completion_tokens: 'max_output_tokens',
  reasoning_effort: 'reasoning.effort',
  verbosity: 'text.verbosity',
};
const PART_TYPES: Record<string, string[]> = {
  user: ['input_text', 'input_image', 'input_file'],
  system: ['input_text'],
  developer: ['input_text'],
  assistant: ['output_text', 'refusal'],
};

/** GPT-5.6 and its successors. */
export const openAi: Provider = {
  refuse(body, path) {
    if (path.endsWith('/responses')) return refuseResponses(body as unknown as ResponsesBody);
    // An absent effort counts as reasoning. Only an explicit 'none' lifts the limits on
    // temperature and tools below.
    const reasons = body.reasoning_effort !== 'none';
    if (body.max_tokens !== undefined) {
      return refuse(
        "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
      );
    }
    if (reasons && body.temperature !== undefined && body.temperature !== 1) {
      return refuse(
        `Unsupported value: 'temperature' does not support ${body.temperature} with this model. Only the default (1) value is supported.`,
      );
    }
    // Only answers are checked here. One that brings back the `reasoning` which `think` attached
    // is refused, as that field is not in the list.
    for (const [index, answer] of answersOf(body)) {
      const field = findUnknownField(answer, MESSAGE_FIELDS);
      if (field) return refuse(`Unknown parameter: 'messages[${index}].${field}'.`);
    }
    if (!reasons || !body.tools?.length) return undefined;
    return refuse(
      `Function tools with reasoning_effort are not supported for ${body.model} in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.`,
    );
  },
  think: (text) => ({ reasoning: text }),
};

function refuseResponses({ input, ...request }: ResponsesBody): Refusal | undefined {
  const field = findUnknownField(request, REQUEST_FIELDS);
  if (field) {
    const advice = MOVED[field]
      ? `In the Responses API, this parameter has moved to '${MOVED[field]}'.`
      : 'It is not supported with this model.';
    return refuse(`Unsupported parameter: '${field}'. ${advice}`);
  }
  // Here the name stands on the tool itself. A tool in the chat form has it below `function` and
  // so counts as nameless; -1 means that there is no such tool.
  const nameless = request.tools?.findIndex(({ name }) => !name) ?? -1;
  if (nameless >= 0) return refuse(`Missing required parameter: 'tools[${nameless}].name'.`);
  const fault = input.map((item, index) => findItemFault(item, index, input, request.model)).find(Boolean);
  if (fault) return fault;
  // Items of other types add `false`, which equals no call id.
  const answered = new Set(input.map((item) => item.type === 'function_call_output' && item.call_id));
  const open = input.find((item) => item.type === 'function_call' && !answered.has(item.call_id));
  return open && refuse(`No tool output found for function call ${open.call_id}.`);
}

function findItemFault(
  item: ResponsesItem,
  index: number,
  input: readonly ResponsesItem[],
  model: string,
): Refusal | undefined {
  // An item without a type is a message, so the short form with just role and content is checked
  // like the long one.
  const { type = 'message', role = '', id, content } = item;
  if (type === 'message' && Array.isArray(content)) {
    // The role decides which parts fit: `input_text` is right for a user but refused for an
    // assistant. Content that is a plain string skips this check.
    const part = content.find((candidate) => !PART_TYPES[role]?.includes(candidate.type));
    if (part) {
      const supported = PART_TYPES[role]?.map((name) => `'${name}'`).join(', ');
      return refuse(`Invalid value: '${part.type}'. Supported values are: ${supported}.`);
    }
  }
  if (type === 'function_call_output') {
    // Only the items before this one count, so an output that stands ahead of its call is refused
    // too.
    const isAsked = input.slice(0, index).some((call) => call.call_id === item.call_id);
    return isAsked
      ? undefined
      : refuse(`No tool call found for function call output with call_id ${item.call_id}.`);
  }
  // Pairing is checked by id alone; an item sent without one passes.
  if (id === undefined) return undefined;
  const number = Number(id.split('_')[1]);
  if (type === 'reasoning') {
    if (!item.encrypted_content) {
      return refuse(
        `Item with id '${id}' not found. Items are not persisted when \`store\` is set to false. Try again with \`store\` set to true, or remove this item from your input.`,
        { status: 404 },
      );
    }
    // The seal covers both id and model, so a thought from another model, or under another id,
    // fails here.
    if (!isSealed(item, model)) {
      return refuse(
        `The encrypted content ${item.encrypted_content.slice(0, 8)} could not be verified. Reason: Encrypted content could not be decrypted or parsed.`,
        { code: 'invalid_encrypted_content' },
      );
    }
    // Its own client sends what follows without an id.
    const next = input[index + 1];
    // Behind `rs_4` there must be a call or an assistant message, whose id is either absent or
    // ends in `_5`.
    const isFollowed = next?.type === 'function_call' || next?.role === 'assistant';
    return isFollowed && (next.id === undefined || next.id.endsWith(`_${number + 1}`))
      ? undefined
      : refuse(`Item '${id}' of type 'reasoning' was provided without its required following item.`);
  }
  // What the model has said or called behind a thought carries an odd number.
  const thought = `rs_${number - 1}`;
  // `msg_5` needs `rs_4` directly before it, while `fc_6` stands for itself. A second call in the
  // same answer has an even number and so needs no thought of its own.
  if (number % 2 === 0 || input[index - 1]?.id === thought) return undefined;
  return refuse(
    `Item '${id}' of type '${type}' was provided without its required 'reasoning' item: '${thought}'.`,
  );
}
