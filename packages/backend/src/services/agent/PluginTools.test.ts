import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PluginTools } from './PluginTools.ts';

test('of two tools with one name the first counts, and no plugin takes the name of a built-in tool', async () => {
  const pluginTools = new PluginTools();
  const tool = (name: string, answer: string) => ({ name, handler: () => answer });
  pluginTools.install([tool('get_cost', 'free'), tool('check', 'first'), tool('check', 'second')]);
  assert.deepEqual(
    pluginTools.getSchemas().map((schema) => schema.function.name),
    ['check'],
  );
  assert.equal(pluginTools.has('get_cost'), false);
  assert.equal(await pluginTools.run('check', {}), 'first');
});
