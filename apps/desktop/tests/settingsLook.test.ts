/*
 * Walks the settings sections with no data and with crowded, overlong data, and checks each for
 * accessibility faults and sideways overflow. The tests prepare a desktop and set the window size,
 * then hand over to inspect, whose look argument only names the screenshots and failures. fill
 * writes the files that must be there before the desktop starts; what goes through the store is
 * added afterwards.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import type { DesktopHome } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { skillText } from './drivers/settingsDriver.ts';

const SECTIONS = [
  'general',
  'theme',
  'accessTokens',
  'version',
  'security',
  'tools',
  'skills',
  'memory',
  'workflow',
  'models',
] as const;
/**
 * 87 characters without a blank, so a layout that breaks lines only at blanks would be pushed
 * wide.
 */
const LONG = 'the-production-cluster-of-the-northern-region-behind-the-second-bastion-and-its-standby';

/** Walks the sections: none has a serious fault for a screen reader, and none is wider than the window. */
async function inspect(desktop: TestDesktop, look: string): Promise<void> {
  const { page } = desktop;
  await page.evaluate(() => appStore.openSettings());
  for (const section of SECTIONS) {
    await page.evaluate((id) => appStore.setSettingsSection(id), section);
    await desktop.screenshot(`settings-${look}-${section}`);
    assert.deepEqual(await seriousViolations(page), [], `${look} ${section}`);
    // A 530 pixel wide content in a 520 pixel box would give 10; 0 means that nothing sticks out.
    const overflow = await page
      .locator('.settings-content')
      .evaluate((it) => it.scrollWidth - it.clientWidth);
    assert.equal(overflow, 0, `${look} ${section}`);
  }
}

function fill(home: DesktopHome): void {
  // With the two rules written out below this makes 31, more than the 28 that
  // settingsSections.test.ts finds shown before a list is unfolded.
  const rules = Array.from({ length: 29 }, (_, index) => `kubectl get pods -n team-${index} *`);
  home.write('command-policy.json', {
    allowlist: ['ls *', 'df -h', ...rules],
    denylist: ['rm -rf /', LONG],
    asklist: [],
  });
  home.write('custom-themes.json', [{ ...Tovrel_DARK, name: LONG, background: '#10262c' }]);
  home.write('mcp.json', {
    mcpServers: {
      [LONG]: { command: join('/missing', LONG), enable: true },
      search: { command: 'true', enable: false },
    },
  });
  home.write('skills/drain.md', skillText('drain-node'));
  home.write('skills/long/SKILL.md', skillText(LONG, `${LONG} ${LONG}`));
  for (const name of ['review', 'release']) home.write(`../../.agents/skills/${name}.md`, skillText(name));
}

/**
 * probed is spread last and so wins: { ok: false } turns the default ok: true into a failed probe.
 */
const model = (id: string, name: string, probed: object) => ({
  id,
  name,
  model: `${name}-2`,
  apiKey: 'key',
  profile: { testedAt: 1, ok: true, ...probed },
});

test('the empty sections are sound', async (t) => {
  const desktop = await startDesktop(t, {
    settings: { models: { items: [], profiles: [], activeProfileId: '' } },
    uiSettings: { themeId: 'tovrel-light' },
  });
  await desktop.page.setViewportSize({ width: 1440, height: 900 });
  await inspect(desktop, 'empty');
});

test('the full sections are sound, also in Chinese in the narrowest window', async (t) => {
  const items = [
    model('a', 'Large', { textOutputs: true, imageInputs: true, supportsStructuredOutput: true }),
    model('b', LONG, {}),
    model('c', 'Local', { ok: false }),
  ];
  // No model has the id 'gone', so the profile also shows how a dangling reference looks.
  const profiles = [
    { id: 'p', name: 'On call', globalModelId: 'a', actionModelId: 'b', fallbackModels: ['b', 'gone'] },
  ];
  const desktop = await startDesktop(t, {
    prepare: fill,
    settings: {
      models: { items, profiles, activeProfileId: 'p' },
      tools: { skills: { review: false } },
    } as object,
  });
  const { page } = desktop;
  // The function runs in the page and cannot see LONG, hence the argument. Cut to 64 characters
  // the name ends in "second-".
  await page.evaluate(async (name) => {
    await appStore.createAccessToken(name.slice(0, 64));
    await appStore.setMobileWebPort(17889);
    await appStore.saveCurrentAgentSetting();
    await appStore.saveCurrentAgentSetting();
    await appStore.reloadMcpTools();
  }, LONG);
  await page.setViewportSize({ width: 1440, height: 900 });
  await inspect(desktop, 'full');

  // Language and theme have to be in place before the second walk, which covers both along with
  // the narrow window.
  await page.evaluate(() =>
    Promise.all([appStore.setLanguage('zh-CN'), appStore.setThemeId('tovrel-light')]),
  );
  await page.setViewportSize({ width: 520, height: 800 });
  await inspect(desktop, 'narrow');
});
