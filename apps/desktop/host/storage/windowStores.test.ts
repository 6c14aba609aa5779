/*
 * Runs the stores behind a window against real files in temporary directories. Most cases write a
 * damaged, outdated or foreign file, run the migration or open a store on it, and then check three
 * things: the settings that result, the notices for the user and what is left on the disk. A
 * migration goes before the SettingsService that reads its result, as it does when the application
 * opens its windows.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { DEFAULT_UI_SETTINGS } from '@tovrel/shared/settings/uiSettings.ts';
import { MAX_SCROLLBACK } from '@tovrel/shared/terminals/scrollback.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { DesktopAppSettingsMigration } from './DesktopAppSettingsMigration.ts';
import { migrateUiSettings } from './migrateUiSettings.ts';
import { SettingsService } from './SettingsService.ts';
import { ThemeConfigStore } from './ThemeConfigStore.ts';
import { UiSettingsStore } from './UiSettingsStore.ts';

// The stored document wins over the former one: its scrollback of 0 holds against 9, while
// themeId, which it lacks, comes from there. The font size 5 and the line height 0.9 lie below
// their minimums of 6 and 1 and fall back to the defaults. The unknown member of chat vanishes
// with its block, the one of runtime stays.
test('UI settings are repaired value by value; unknown keys stay within a block and go at the top', () => {
  const stored = {
    uiSchemaVersion: 7,
    unknown: 1,
    terminal: { fontSize: 5, lineHeight: 0.9, scrollback: 0, commandDraftShortcut: 3, ligatures: true },
    panelTabs: 'wide',
    commandDraft: null,
    chat: { displayMode: 'other', extra: 1 },
    runtime: { preventSleepWhileRunning: 'no', extra: 1 },
    monitorEnabledSources: 'all',
  };
  assert.deepEqual(migrateUiSettings(stored, { themeId: 'tovrel-light', terminal: { scrollback: 9 } }), {
    ...DEFAULT_UI_SETTINGS,
    themeId: 'tovrel-light',
    terminal: { ...DEFAULT_UI_SETTINGS.terminal, scrollback: 0, ligatures: true },
    runtime: { preventSleepWhileRunning: true, extra: 1 },
  });
  // One line above the limit is cut to the limit and not reset to the default.
  const { terminal } = migrateUiSettings({ terminal: { scrollback: MAX_SCROLLBACK + 1 } });
  assert.equal(terminal.scrollback, MAX_SCROLLBACK);
});

test('a byte-order mark is taken off, a file of nothing else is set aside, and no backup replaces another', (t) => {
  for (const level of ['warn', 'log'] as const) t.mock.method(console, level, () => {});
  // The clock stands still, so both migrations below fall into the same second and would choose
  // the same backup name.
  t.mock.timers.enable({ apis: ['Date'], now: new Date(2025, 2, 7, 9, 5, 1) });
  const directory = temporaryDirectory(t);
  const write = (name: string, text: string) => writeFileSync(join(directory, name), text);
  write('korvash-backend-settings.json', '\uFEFF {"recursionLimit": 300} ');
  // After the mark nothing is left, and an empty text is no JSON, so this file is set aside.
  write('korvash-ui-settings.json', '\uFEFF');
  // The second round leaves a broken combined file behind the good one. What the first round took
  // over must survive it.
  for (const legacy of ['{"language": "zh-CN", "debugMode": true}', 'not JSON']) {
    write('korvash-settings.json', legacy);
    new DesktopAppSettingsMigration(directory).run();
  }
  // The combined file is split: debugMode arrives in the backend settings beside the
  // recursionLimit already there, and language in the UI settings.
  assert.partialDeepStrictEqual(new SettingsService(directory).getSettings(), {
    recursionLimit: 300,
    debugMode: true,
  });
  assert.equal(new UiSettingsStore(directory).getSettings().language, 'zh-CN');
  // The second backup of the same second gets the suffix -1. It sorts first because a hyphen comes
  // before a full stop.
  assert.deepEqual(
    readdirSync(directory)
      .filter((name) => /backup|corrupt/.test(name))
      .sort(),
    [
      'korvash-settings.backup-20250307-090501-1.json',
      'korvash-settings.backup-20250307-090501.json',
      `korvash-ui-settings.json.corrupt-${Date.now()}`,
    ],
  );
});

test('settings that cannot be read leave the agent with no more than the rules allow', (t) => {
  t.mock.method(console, 'warn', () => {});
  for (const mark of ['', '\uFEFF']) {
    const directory = temporaryDirectory(t);
    // The comma before the closing brace makes this invalid JSON, with the mark or without it. The
    // file asks for the standard mode, so a result of safe shows that nothing was taken from the
    // broken text.
    const text = `${mark}{"commandPolicyMode": "standard",}`;
    writeFileSync(join(directory, 'korvash-backend-settings.json'), text);
    const migration = new DesktopAppSettingsMigration(directory);
    migration.run();
    assert.match(migration.notices.join(), /is kept as .* mode is Safe now/);
    assert.equal(new SettingsService(directory).getSettings().commandPolicyMode, 'safe');
  }
});

test('a mode counts in any letter case, and one that does not exist as the strictest, with a notice', (t) => {
  // An empty pattern between the anchors demands that there be no notice at all. The last case is
  // no string, and the notice has to quote it as it stands.
  for (const [written, mode, notice] of [
    ['Standard', 'standard', /^$/],
    ['paranoid', 'safe', /"paranoid", which does not exist\. It is Safe now/],
    [true, 'safe', /mode true/],
  ] as const) {
    const directory = temporaryDirectory(t);
    writeFileSync(
      join(directory, 'korvash-backend-settings.json'),
      JSON.stringify({ commandPolicyMode: written }),
    );
    const migration = new DesktopAppSettingsMigration(directory);
    migration.run();
    assert.match(migration.notices.join(), notice);
    assert.equal(new SettingsService(directory).getSettings().commandPolicyMode, mode);
  }
});

test('a settings file whose blocks this version cannot use is kept and told of, once', (t) => {
  const directory = temporaryDirectory(t);
  // Here ssh is an object where a list belongs, and the entry of fleet has nothing but an id.
  const text = JSON.stringify({ connections: { ssh: { id: 'db', password: 'p' } }, fleet: [{ id: 1 }] });
  writeFileSync(join(directory, 'korvash-backend-settings.json'), text);
  // Both migrations run one after the other on the same directory. The second finds what the first
  // left and must stay silent.
  const [first, second] = [1, 2].map(() => {
    const migration = new DesktopAppSettingsMigration(directory);
    migration.run();
    return migration.notices;
  });
  assert.match(first?.join() ?? '', /cannot use all of .* \(connections\.ssh, fleet\)/);
  assert.deepEqual(second, []);
  const kept = readdirSync(directory).filter((name) => name.includes('.backup-'));
  // One backup exists after two runs. It holds the text byte for byte and, since it contains a
  // password, is open to its owner alone; the mask leaves the permission bits of the mode.
  assert.deepEqual(
    kept.map((name) => [
      readFileSync(join(directory, name), 'utf8'),
      statSync(join(directory, name)).mode & 0o777,
    ]),
    [[text, 0o600]],
  );
});

test('saved passwords whose key is gone are told of, and can be read again with it', (t) => {
  t.mock.method(console, 'warn', () => {});
  const directory = temporaryDirectory(t);
  const connections = { ssh: [{ id: 'db', host: 'db', port: 22, username: 'ops', password: 'hunter2' }] };
  // Saving a password also creates the key file, which is moved away below.
  new SettingsService(directory).setSettings({ connections } as never);
  const key = join(directory, 'credentials.key');
  renameSync(key, `${key}.away`);
  const notices = () => {
    const migration = new DesktopAppSettingsMigration(directory);
    migration.run();
    return migration.notices.join();
  };
  assert.match(notices(), /^Some saved passwords or keys cannot be read/);
  renameSync(`${key}.away`, key);
  // With the key back there is nothing to report, and the password can be read. The run without
  // the key must therefore have left the stored value in place.
  assert.equal(notices(), '');
  assert.equal(new SettingsService(directory).getSettings().connections.ssh[0]?.password, 'hunter2');
});

test('a settings file that could not be read is never written over', (t) => {
  t.mock.method(console, 'warn', () => {});
  const directory = temporaryDirectory(t);
  const path = join(directory, 'korvash-backend-settings.json');
  writeFileSync(path, '{"connections": ');
  // Writing the patch over the broken file would lose whatever a person could still rescue from
  // it, so the change is refused with an error.
  assert.throws(() => new SettingsService(directory).setSettings({ debugMode: true }), /left as it is/);
  assert.equal(readFileSync(path, 'utf8'), '{"connections": ');
});

test('a Zavio key goes to the tool and not into the settings', async (t) => {
  const directory = temporaryDirectory(t);
  const binaryPath = join(directory, 'zavio');
  writeFileSync(binaryPath, '#!/bin/sh\necho "$@" > "$0.arguments"\n', { mode: 0o755 });
  const settings = new SettingsService(directory);
  settings.setSettings({ zavio: { binaryPath } });
  const patch = { zavio: { apiKey: ' key-1 ', keyLabel: 'mine' } as object };
  settings.setSettings(patch);
  // The tool runs after setSettings has returned, so its record can be read only once this has
  // resolved.
  await settings.settled(patch);
  // The quoted "$@" would keep blanks around the key, so the exact text also shows that ' key-1 '
  // was trimmed.
  assert.equal(readFileSync(`${binaryPath}.arguments`, 'utf8'), 'keys add -k key-1 -l mine\n');
  assert.doesNotMatch(JSON.stringify(settings.getSettings()), /key-1/);
});

test('only complete custom themes count, and a file that cannot be read gives none', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const store = new ThemeConfigStore(temporaryDirectory(t), async () => {});
  const scheme = {
    name: 'Mine',
    foreground: '#fff',
    background: '#000',
    cursor: '#f00',
    colors: Array(16).fill('#111'),
  };
  // Three entries fall away: one is null, one has an empty cursor and one has 15 colours. The
  // fourth is tidied: its name is trimmed, the 17th colour cut off, and the empty cursorAccent and
  // the unknown member are dropped.
  const listed = [
    null,
    { ...scheme, cursor: '' },
    { ...scheme, colors: scheme.colors.slice(1) },
    {
      ...scheme,
      name: ' Mine ',
      colors: [...scheme.colors, '#222'],
      selection: '#333',
      cursorAccent: '',
      extra: 1,
    },
  ];
  writeFileSync(store.getCustomThemesPath(), JSON.stringify(listed));
  assert.deepEqual(await store.loadCustomThemes(), [{ ...scheme, selection: '#333' }]);
  // The reason names the first fault in the list, and themes are counted from 1.
  assert.equal(store.file.unreadable?.reason, 'Theme 1 is no object.');
  // Without its first colour the list has 15, so the gap is at the last place, brightWhite. A
  // background has to be opaque hex: a name, an rgba() form and eight digits are refused.
  const faults: [change: object, reason: string][] = [
    [{ cursor: '' }, 'Theme 1 ("Mine") lacks cursor.'],
    [{ colors: scheme.colors.slice(1) }, 'Theme 1 ("Mine") lacks the colour brightWhite.'],
    [{ background: '#12345g' }, 'Theme 1 ("Mine") names no colour as background: #12345g.'],
    ...['blurple', 'rgba(0, 0, 0, 0.2)', '#12345678'].map((background): [object, string] => [
      { background },
      `Theme 1 ("Mine") has a background that is not written as #rrggbb: ${background}.`,
    ]),
  ];
  for (const [change, reason] of faults) {
    writeFileSync(store.getCustomThemesPath(), JSON.stringify([{ ...scheme, ...change }]));
    assert.deepEqual(await store.loadCustomThemes(), []);
    assert.equal(store.file.unreadable?.reason, reason);
  }
  writeFileSync(store.getCustomThemesPath(), '[{');
  assert.deepEqual([await store.loadCustomThemes(), store.getCustomThemes()], [[], []]);
});
