/*
 * Shows a step's output as preformatted text, freed from the model's frame in the way that suits
 * the message's type.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { memo, useRef } from 'react';
import { useOncePerFrame } from '../useOncePerFrame.ts';
import { unwrapCommandOutput } from './unwrapCommandOutput.ts';
import { unwrapToolAnswer } from './unwrapToolAnswer.ts';

function readOutput({ type, metadata }: UiMessage): string {
  const output = metadata?.output ?? '';
  // A command's output loses its one outer frame; any other answer may hold several, whose lines
  // are marked with a bar instead.
  return type === 'command' ? unwrapCommandOutput(output) : unwrapToolAnswer(output);
}

/** What a step has produced so far. */
export const Output = memo(function Output({ msg }: { msg: UiMessage }) {
  const root = useRef<HTMLPreElement>(null);
  const output = useOncePerFrame(msg, readOutput, root);
  return output && <pre ref={root}>{output}</pre>;
});
