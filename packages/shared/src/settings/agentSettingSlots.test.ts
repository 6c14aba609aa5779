/*
 * Checks how stored agent slots are cleaned up, first for a whole state and then for single
 * snapshots. The tests feed malformed input through the normalizers and compare the outcome with
 * literal values. They share one `defaults` object, so a fallback shows up as its values in the
 * result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  getFirstAvailableAgentSettingSlotNumber,
  normalizeAgentSettingSnapshot,
  normalizeAgentSettingState,
} from './agentSettingSlots.ts';

/**
 * Two flags differ from `DEFAULT_EXPERIMENTAL_FLAGS`, so a normalizer that ignored the passed
 * defaults would fail here.
 */
const experimental = {
  runtimeThinkingCorrectionEnabled: true,
  taskFinishGuardEnabled: false,
  firstTurnThinkingModelEnabled: true,
  execCommandActionModelEnabled: true,
  writeStdinActionModelEnabled: true,
};
const defaults = { recursionLimit: 200, experimental };
/**
 * Valid as it stands for slots 1 to 5; `more` overrides single members.
 */
const slot = (slotNumber: unknown, more: object = {}) => ({
  id: `agent-setting-slot-${slotNumber}`,
  slotNumber,
  createdAt: 1,
  updatedAt: 2,
  snapshot: {},
  ...more,
});

test('an entry that is dropped leaves its slot to a later one', () => {
  const state = normalizeAgentSettingState(
    {
      profiles: [
        slot(3, { createdAt: '5' }),
        slot(2, { snapshot: [] }),
        slot(2, { id: 'agent-setting-slot-1' }),
        slot(2, { updatedAt: 7 }),
        slot(2, { updatedAt: 8 }),
        slot(0),
        slot(6),
        slot(2.5),
        slot('1'),
        null,
      ],
      activeProfileId: 'agent-setting-slot-1',
    },
    defaults,
    99,
  );
  // Slot 2 goes to the fourth entry: the two before it lack a usable snapshot or the matching id,
  // and the one after it comes too late. The text '5' is no timestamp, so slot 3 gets 99.
  assert.deepEqual(
    state.profiles.map(({ id, createdAt, updatedAt }) => [id, createdAt, updatedAt]),
    [
      ['agent-setting-slot-2', 1, 7],
      ['agent-setting-slot-3', 99, 2],
    ],
  );
  // The id is well formed, but no profile for slot 1 survived.
  assert.equal(state.activeProfileId, null);
  assert.equal(getFirstAvailableAgentSettingSlotNumber(state.profiles), 1);
});

test('a snapshot keeps what is usable and takes the rest from the document', () => {
  const snapshot = normalizeAgentSettingSnapshot(
    {
      version: 9,
      security: {
        commandPolicyMode: 'SAFE',
        commandPolicyLists: { denylist: ['b', ' a ', 'a', '', null, 7] },
      },
      tools: { builtIn: { ' x ': false, y: 'no', '': true }, mcp: [true] },
      memory: { enabled: 0 },
      workflow: { recursionLimit: '150.7', experimental: { taskFinishGuardEnabled: 1 } },
      model: { activeProfileId: ' p ', activeProfileName: ' ' },
    },
    defaults,
  );
  assert.deepEqual(snapshot, {
    version: 1,
    security: {
      commandPolicyMode: 'safe',
      commandPolicyLists: { allowlist: [], denylist: ['7', 'a', 'b'], asklist: [] },
    },
    tools: { builtIn: { x: false }, mcp: {} },
    skills: {},
    memory: { enabled: true },
    workflow: { recursionLimit: 150, experimental },
    model: { activeProfileId: 'p' },
  });
  for (const recursionLimit of [0, -3, 'many', null]) {
    const { workflow } = normalizeAgentSettingSnapshot({ workflow: { recursionLimit } }, defaults) ?? {};
    assert.equal(workflow?.recursionLimit, 200);
  }
});
