/*
 * Checks what the settings say when a file behind them cannot be read, and how typed command rules
 * are taken in. The broken files are written straight into the home directory, before the start or
 * while the desktop runs, and the page must then tell both the fault and what is in force because
 * of it. Whether rules had been read before the fault decides which message is right.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { openSection } from './drivers/settingsDriver.ts';

const RULES = { allowlist: [], denylist: ['rm *'], asklist: [] };

test('a slip in the rules is named with its place, and the section says what is in force meanwhile', async (t) => {
  const desktop = await startDesktop(t, { prepare: (home) => home.write('command-policy.json', RULES) });
  const { page, home } = desktop;
  const section = await openSection(page, 'Security');
  const rule = section.getByRole('group', { name: 'Denylist' }).getByRole('listitem');
  const notice = section.getByRole('alert');
  const toast = page.locator('.toast');
  await rule.and(page.getByLabel('rm *')).waitFor();

  // The comma after "dd *" is column 30 of the second line, so the parser stumbles over the
  // bracket in column 31, the place the notice has to name.
  home.write('command-policy.json', '{\n  "denylist": ["rm *", "dd *",]\n}');
  await section.getByRole('button', { name: 'Refresh' }).click();
  await notice
    .getByText('(line 2 column 31). Until it is mended, the rules last read stay in force.')
    .waitFor();
  await toast.getByText('command-policy.json cannot be read').waitFor();
  // Still the one old rule: nothing is taken from the broken file, not even the readable part of
  // its list.
  assert.equal(await rule.count(), 1);
  await desktop.screenshot('settings-broken-policy');
  assert.deepEqual(await seriousViolations(page), []);
  // A toast that was clicked away comes back when a new reading meets the same fault.
  await toast.click();
  await toast.waitFor({ state: 'detached' });
  await section.getByRole('button', { name: 'Refresh' }).click();
  await toast.waitFor();

  // A fresh start has no rules last read to fall back on. So the message changes to asking for
  // every command, and no list is shown that could pass for the rules in force.
  await desktop.restart();
  const restarted = desktop.page;
  await restarted.locator('.toast').getByText('no command runs without asking').waitFor();
  await openSection(restarted, 'Security');
  assert.equal(await restarted.getByRole('group', { name: 'Denylist' }).count(), 0);

  // Who comes back from the editor need not ask.
  home.write('command-policy.json', { ...RULES, denylist: ['dd *'] });
  await restarted.evaluate(() => dispatchEvent(new Event('focus')));
  await restarted.getByLabel('dd *').waitFor();
  await restarted.locator('.toast').waitFor({ state: 'detached' });
  assert.equal(await restarted.getByRole('alert').count(), 0);
});

test('a file of servers or tokens that cannot be read does not pass for an empty one', async (t) => {
  const desktop = await startDesktop(t, {
    // The first text ends too early and the second has a wrong bracket, which gives the two kinds
    // of parser message matched below. The patterns leave the rest of the parser's wording open
    // but insist on the consequence.
    prepare(home) {
      home.write('mcp.json', '{"mcpServers": {');
      home.write('access-tokens.json', '{"tokens": [}');
    },
  });
  const { page } = desktop;
  for (const [name, empty, description] of [
    ['Tools', 'No MCP tools configured', /mcp\.json cannot be read: Expected .* no MCP server runs/],
    [
      'Gateway',
      'No access tokens created',
      /access-tokens\.json cannot be read: Unexpected .* lets anybody in/,
    ],
  ] as const) {
    const section = await openSection(page, name);
    await section.getByRole('alert').getByText(description).waitFor();
    assert.equal(await section.getByText(empty).count(), 0);
    await desktop.screenshot(`settings-broken-${name}`);
  }
});

test('Enter adds the typed rule, but not while an input method composes', async (t) => {
  const { page, home } = await startDesktop(t);
  const section = await openSection(page, 'Security');
  const field = section.getByRole('textbox', { name: 'Denylist' });
  await field.fill('rm *');
  // Browsers report key code 229 while an input method handles a key. Enter then confirms the
  // composed text and must not add the rule.
  await field.dispatchEvent('keydown', { key: 'Enter', isComposing: true, keyCode: 229 });
  assert.equal(await field.inputValue(), 'rm *');
  await field.press('Enter');
  await section.getByRole('listitem', { name: 'rm *' }).waitFor();
  assert.equal(await field.inputValue(), '');
  // Read without waiting: once the list shows the rule, the file must hold it.
  assert.deepEqual(JSON.parse(home.read('command-policy.json')).denylist, ['rm *']);

  // A rule that covers less than it seems to says so.
  const note = (text: string) => section.getByText(text);
  // The rule "rm *" ends in a wildcard and gets no note, so the notes below are not shown for just
  // any rule.
  assert.equal(await note('without arguments only').count(), 0);
  await field.fill('dd');
  await field.press('Enter');
  await note('"dd" covers dd without arguments only; "dd *" covers every use.').waitFor();
  await section.getByRole('textbox', { name: 'Allowlist' }).fill('ls * | grep *');
  await page.keyboard.press('Enter');
  await note('"ls * | grep *" allows nothing').waitFor();
});
