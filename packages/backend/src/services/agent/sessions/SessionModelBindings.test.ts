/*
 * Checks how the roles of a profile are resolved to models, limits and fallbacks, using settings
 * built in memory. `item` makes a model entry that is usable unless a test overrides a member, and
 * `settings` wraps the entries in one profile "p" whose global model is "main".
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { ModelItem, ModelProfile } from '@tovrel/shared/settings/settings.ts';
import {
  getEffectiveMaxTokensFromBinding,
  type ModelSettingsSource,
  resolveFallbackModelItem,
  SessionModelBindings,
} from './SessionModelBindings.ts';

const item = (id: string, members: Partial<ModelItem> = {}): ModelItem => ({
  id,
  name: id,
  model: id,
  apiKey: 'key',
  baseUrl: 'http://localhost',
  maxTokens: 100,
  structuredOutputMode: 'auto',
  supportsStructuredOutput: false,
  supportsObjectToolChoice: false,
  ...members,
});

const settings = (items: ModelItem[], profile: Partial<ModelProfile> = {}): ModelSettingsSource => ({
  models: {
    items,
    profiles: [{ id: 'p', name: 'p', globalModelId: 'main', ...profile }],
    activeProfileId: 'p',
  },
});

test('a role without a usable model of its own falls to the next one, with its abilities', () => {
  const items = [
    item('main', { supportsObjectToolChoice: true }),
    item('action', { apiKey: '', supportsStructuredOutput: true, maxTokens: 20 }),
    item('thinking', { supportsStructuredOutput: true, maxTokens: 50 }),
  ];
  const source = settings(items, { actionModelId: 'action', thinkingModelId: 'thinking' });
  const bindings = new SessionModelBindings();
  const binding = bindings.ensure('s', 'p', source);
  // The action entry has no key, so the global model answers, and the abilities are those of the
  // global entry too.
  assert.equal(binding.actionModel, binding.model);
  assert.equal(binding.actionModelSupportsObjectToolChoice, true);
  // No compaction model is named, so the role goes to the thinking model before the global one.
  assert.equal(binding.compactionModel, binding.thinkingModel);
  assert.equal(binding.compactionModelSupportsStructuredOutput, true);
  // The smallest of global 100, thinking 50 and compaction 50. The action model's 20 does not
  // count.
  assert.equal(getEffectiveMaxTokensFromBinding(binding), 50);
  assert.equal(bindings.ensure('s', 'p', source), binding);

  // The limit of a model holds although another one answers in its place.
  items[2]!.apiKey = '';
  // A new session id is needed here, because "s" would get its earlier binding back without a look
  // at the changed key.
  assert.equal(getEffectiveMaxTokensFromBinding(bindings.ensure('other', 'p', source)), 50);
});

test('only known models with a key are fallbacks, each once', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const items = [item('main'), item('spare', { name: 'Spare' }), item('keyless', { apiKey: '' })];
  // "main" is the global model, the blank is no id and the second "spare" is a repeat; these are
  // skipped silently. Only "keyless" causes the one warning.
  const fallbackModels = ['main', 'spare', ' ', 'spare', 'keyless'];
  const binding = new SessionModelBindings().ensure('s', 'p', settings(items, { fallbackModels }));
  assert.deepEqual(binding.fallbackModels, [{ model: 'spare', label: 'Spare', itemId: 'spare' }]);
  assert.equal(warn.mock.callCount(), 1);
  // Both entries match by model, and the later one wins because it has a key.
  const twins = [item('a', { model: 'x', apiKey: '' }), item('b', { model: 'x' })];
  assert.equal(resolveFallbackModelItem('x', settings(twins))?.id, 'b');
  mock.restoreAll();
});
