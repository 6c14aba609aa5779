/*
 * Checks that a called name leads back to the offered tool's own name, with or without marks
 * around it, and that an unknown name such as 'functions.other' comes back whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import { ToolCallAssembler } from './toolCallAssembler.ts';

test('a tool is known by its name, whatever a model leaves around it', () => {
  const tools = ['exec_command', 'docs.search'].map(
    (name): FunctionTool => ({ type: 'function', function: { name, parameters: {} } }),
  );
  for (const [called, found] of [
    ['exec_command', 'exec_command'],
    ['functions.exec_command:0', 'exec_command'],
    ['exec_command<|channel|>commentary', 'exec_command'],
    ['docs_search', 'docs.search'],
    ['functions.other', 'functions.other'],
  ]) {
    // Calls pile up in an assembler, and the check reads the first one, so each name needs a fresh
    // one.
    const calls = new ToolCallAssembler(tools);
    calls.add([{ function: { name: called, arguments: '{}' } }]);
    assert.equal(calls.finish().tool_calls?.[0]?.name, found);
  }
});
