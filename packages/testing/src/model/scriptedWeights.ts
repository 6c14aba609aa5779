import { writeFileSync } from 'node:fs';
import { createBaseSystemPromptText } from '@tovrel/backend/services/AgentHelper/prompts/baseSystemPrompt.ts';
import { type Tensor, writeModelFile } from './modelFile.ts';

/** What a model says in its own format, and by which marks its chat template begins a turn. */
export interface ModelScript {
  user: string;
  result: string;
  /** Said to a user, and to a result that holds `ASKS_FOR_MORE`. */
  call: string;
  /** Said to any other result. */
  answer: string;
}

/** A word of its own in every script. */
export const ASKS_FOR_MORE = 'and-then';

const WIDTH = 64;
const CONTEXT = 65_536;

/** In which calls and answers are said. Each piece is there once, so the two are cut in different places. */
const PIECES = [/.{1,15}/gs, /.{1,14}/gs];

/** The places in the stream of numbers that runs through the model. */
const [CALL_IS_DUE, ANSWER_IS_DUE, FIRST_MARK, FIRST_PIECE] = [0, 1, 2, 5];

/**
 * The pair of numbers that turns slowest with a token's place: less than a quarter within the whole context, so that it
 * tells how far away a mark is.
 */
const SLOW = WIDTH / 2 - 1;
const FREQUENCY_BASE = CONTEXT ** (WIDTH / 2 / SLOW);

/**
 * Writes a model for the engine whose weights are a script. Its one layer looks for the latest mark, which decides what
 * the model begins to say; every piece then calls for the next.
 */
export function writeScriptedWeights(path: string, { user, result, call, answer }: ModelScript): void {
  const marks = [user, ASKS_FOR_MORE, result];
  const scripts = [call, answer].map((text, index) => text.match(PIECES[index]!)!);
  const pieces = scripts.flat();
  const letters = byteLetters();
  const blanks = letters[32]!.repeat(2);
  const spell = (text: string) => [...Buffer.from(text)].map((byte) => letters[byte]).join('');
  // The time that the engine takes to read a request grows with the square of its tokens.
  const words = new Set(createBaseSystemPromptText().match(/ ?[a-z]{2,}/gi));
  const [firstMark, firstPiece] = [257, 257 + marks.length];
  const end = firstPiece + pieces.length;
  const tokens = [...letters, blanks, ...marks, ...pieces.map(spell), '<end>', ...words];

  const tensors: Tensor[] = [];
  const addTensor = (name: string, ...shape: number[]) => {
    const values = new Float32Array(shape.reduce((size, length) => size * length));
    tensors.push({ name, shape, values });
    return values;
  };
  const embedding = addTensor('token_embd.weight', WIDTH, tokens.length);
  const output = addTensor('output.weight', WIDTH, tokens.length);
  const [, key, value, attention] = ['attn_q', 'attn_k', 'attn_v', 'attn_output'].map((name) =>
    addTensor(`blk.0.${name}.weight`, WIDTH, WIDTH),
  );
  const [queryBias] = ['attn_q', 'attn_k', 'attn_v'].map((name) => addTensor(`blk.0.${name}.bias`, WIDTH));
  for (const name of ['ffn_gate', 'ffn_up', 'ffn_down']) addTensor(`blk.0.${name}.weight`, WIDTH, WIDTH);
  for (const name of ['output_norm', 'blk.0.attn_norm', 'blk.0.ffn_norm']) {
    addTensor(`${name}.weight`, WIDTH).fill(1);
  }

  // Each mark is worth a look, and a later one more.
  queryBias![SLOW] = 20_000;
  queryBias![SLOW + WIDTH / 2] = 10_000;
  for (const [index] of marks.entries()) {
    const place = FIRST_MARK + index;
    embedding[(firstMark + index) * WIDTH + place] = 1;
    key![SLOW * WIDTH + place] = 1000;
    const due = index === 2 ? ANSWER_IS_DUE : CALL_IS_DUE;
    value![due * WIDTH + place] = 1;
  }
  for (const due of [CALL_IS_DUE, ANSWER_IS_DUE]) attention![due * WIDTH + due] = 1;

  let token = firstPiece;
  for (const [due, script] of scripts.entries()) {
    output[token * WIDTH + due] = 10;
    for (const index of script.keys()) {
      const place = FIRST_PIECE + token - firstPiece;
      embedding[token * WIDTH + place] = 100;
      token++;
      output[(index === script.length - 1 ? end : token) * WIDTH + place] = 10;
    }
  }

  const isWhole = (index: number) => (index >= firstMark && index < firstPiece) || index > end;
  writeFileSync(
    path,
    writeModelFile(
      {
        'general.architecture': 'qwen2',
        'qwen2.context_length': CONTEXT,
        'qwen2.embedding_length': WIDTH,
        'qwen2.block_count': 1,
        'qwen2.feed_forward_length': WIDTH,
        'qwen2.attention.head_count': 1,
        'qwen2.attention.head_count_kv': 1,
        'qwen2.rope.freq_base': { float: FREQUENCY_BASE },
        'qwen2.attention.layer_norm_rms_epsilon': { float: 1e-6 },
        'tokenizer.ggml.model': 'gpt2',
        'tokenizer.ggml.pre': 'qwen2',
        'tokenizer.ggml.tokens': tokens,
        // 1: text, 3: a sign for the engine, 4: found as a whole wherever it stands.
        'tokenizer.ggml.token_type': tokens.map((_, index) => (index === end ? 3 : isWhole(index) ? 4 : 1)),
        'tokenizer.ggml.merges': [`${letters[32]} ${letters[32]}`],
        'tokenizer.ggml.eos_token_id': end,
      },
      tensors,
    ),
  );
}

/** How this kind of vocabulary writes bytes: those that cannot be seen stand behind the others. */
function byteLetters(): string[] {
  let hidden = 256;
  return Array.from({ length: 256 }, (_, byte) => {
    const isShown = (byte > 32 && byte < 127) || (byte > 160 && byte !== 173);
    return String.fromCodePoint(isShown ? byte : hidden++);
  });
}
