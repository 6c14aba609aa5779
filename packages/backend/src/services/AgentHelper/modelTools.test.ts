/*
 * Checks the tool list built for the model against the catalogue and the implementations, and the
 * switches that turn tools off. A tool missing from either side, or described differently, fails
 * by name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isBuiltInToolEnabled } from '@tovrel/shared/tools/toolCapabilities.ts';
import { BUILTIN_TOOL_INFO, findBuiltInTool } from './catalogue/builtInToolInfo.ts';
import { buildToolsForModel } from './modelTools.ts';
import { toolImplementations } from './toolImplementations.ts';

test('the model is offered every tool of the catalogue, as that describes it', () => {
  const tools = buildToolsForModel({ image: false });
  const names = tools.map((tool) => tool.function.name);
  const catalogue = BUILTIN_TOOL_INFO.map(({ name }) => name);
  assert.equal(new Set(catalogue).size, catalogue.length);
  // Both sides are sorted, so this compares membership alone; the order of the first five is
  // pinned separately below.
  assert.deepEqual(names.toSorted(), catalogue.filter((name) => name !== 'create_or_edit').sort());
  assert.deepEqual(names.slice(0, 5), [
    'exec_command',
    'read_terminal_tab',
    'read_command_output',
    'read_file',
    'write_stdin',
  ]);
  // Catches an implementation that the model is never offered.
  for (const name of Object.keys(toolImplementations)) assert.ok(names.includes(name), name);
  for (const { name, description, parameters } of tools.map((tool) => tool.function)) {
    assert.equal(parameters?.type, 'object', name);
    if (name === 'read_file') assert.match(description ?? '', /\nImage: Not supported$/);
    else if (name === 'skill') assert.match(description ?? '', /\n<available_skills>\n<\/available_skills>$/);
    else assert.equal(description, findBuiltInTool(name)?.description, name);
  }
  // Changing one result must not show in the next, since callers may edit what they get.
  tools[0].function.description = 'changed';
  assert.notEqual(buildToolsForModel({ image: false })[0].function.description, 'changed');
});

test('one switch governs both file tools, and only false switches off', () => {
  // The create_or_edit switch overrules write_file: true.
  const switches = { create_or_edit: false, write_file: true, wait: false };
  const cases: [tool: string, enabled: boolean][] = [
    ['write_file', false],
    ['edit_file', false],
    ['wait', false],
    ['read_file', true],
  ];
  for (const [tool, enabled] of cases) assert.equal(isBuiltInToolEnabled(tool, switches), enabled, tool);
  // A switch under edit_file's own name has no effect.
  assert.equal(isBuiltInToolEnabled('edit_file', { edit_file: false }), true);
});
