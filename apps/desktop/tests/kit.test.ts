/*
 * Builds the gallery page with Vite once, serves it on the local machine and works its controls in
 * a real browser by keyboard, mouse and made events. All tests share the server and the browser,
 * but each opens its own page through openGallery, so no state passes from one to the next. Focus
 * and layers change a little after the key that causes them, so most steps wait for a state
 * through a locator before the next key is sent.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { chromium, type Locator, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import { findBrowsers } from '../host/shell/chromium/findBrowsers.ts';

const outDir = mkdtempSync(join(tmpdir(), 'tovrel-kit-'));
/**
 * Build and preview take the same object, so the server finds its files in the outDir that the
 * build has filled. Port 0 lets the system pick a free port, which is why openGallery reads the
 * address from resolvedUrls.
 */
const config = {
  configFile: join(import.meta.dirname, '../pages/vite.config.ts'),
  root: join(import.meta.dirname, '../pages/shell/gallery'),
  logLevel: 'error',
  build: { outDir },
  preview: { host: '127.0.0.1', port: 0 },
} as const;
await build(config);
const server = await preview(config);
/**
 * playwright-core brings no browser of its own, so the first one found on this machine is used.
 */
const browser = await chromium.launch({
  executablePath: findBrowsers()[0],
});
// The folder goes last, when nothing serves from it any more.
after(async () => {
  await browser.close();
  await server.close();
  rmSync(outDir, { recursive: true });
});

async function openGallery(t: TestContext, query = '', viewport = { width: 1000, height: 700 }) {
  const page = await browser.newPage({ viewport });
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  // An exception that the page leaves uncaught fails the test here, even if all its own assertions
  // passed. The recorder test relies on this.
  t.after(async () => {
    await page.close();
    assert.deepEqual(errors, []);
  });
  await page.goto(`${server.resolvedUrls!.local[0]}?${query}`);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  return { page, button, press };
}

/**
 * Waits until the element is the focused one and fails by timeout, so it also serves to hold back
 * the next key until the focus has moved.
 */
const hasFocus = (element: Locator) => element.and(element.page().locator(':focus')).waitFor();
const toast = (page: Page, text: string) => page.locator('.toast', { hasText: text });

/**
 * Leaves a composition open with the caret at its end and never commits it, so an Enter pressed
 * next falls into the input method's work. It goes through the DevTools protocol, as the keyboard
 * methods only send plain keys.
 */
async function compose(page: Page, text: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', {
    text,
    selectionStart: text.length,
    selectionEnd: text.length,
  });
}

for (const theme of ['tovrel-dark', 'tovrel-light']) {
  test(`axe finds nothing serious in ${theme}, on the page or in its layers`, async (t) => {
    const { page, button, press } = await openGallery(t, `theme=${theme}`, { width: 1000, height: 3400 });
    await button('Find').click();
    await button('Toasts').click();
    await button('More').click();
    // The find bar, the toasts and the menu are open together here, so one scan covers them along
    // with the page.
    assert.deepEqual(await seriousViolations(page), []);
    await press('Escape');
    await button('Dialog').click();
    await page.getByRole('dialog').getByRole('combobox').click();
    assert.deepEqual(await seriousViolations(page), []);
    // The first Escape closes the list of the select, the second the dialog around it.
    await press('Escape', 'Escape');
    await button('Palette').click();
    assert.deepEqual(await seriousViolations(page), []);
  });
}

test('in Chinese at the least window size nothing is cut off or leaves the window', async (t) => {
  const { page, button, press } = await openGallery(t, 'locale=zh-CN', { width: 520, height: 340 });
  // Lists each element that crosses the left or right edge or whose content is wider than its box.
  // Top and bottom count only for menus and modals, since the rest may lie further down a
  // scrolling page. In a window 520 wide, a button that ends at 530 is listed with its class and
  // text.
  const misfits = () =>
    page
      .locator('.kit-nav-layout__content, .kit-card, .kit-form-row, .kit-button, .kit-menu, .kit-modal')
      .evaluateAll((elements) =>
        elements
          .filter((element) => {
            const { left, right, top, bottom } = element.getBoundingClientRect();
            const floatsOut = element.matches('.kit-menu, .kit-modal') && (top < 0 || bottom > innerHeight);
            return floatsOut || left < 0 || right > innerWidth || element.scrollWidth > element.clientWidth;
          })
          .map((element) => `${element.className}: ${element.textContent}`),
      );
  await button('More').click();
  assert.deepEqual(await misfits(), []);
  // The last entry of the menu is the one that asks a question. End reaches it here; other tests
  // get there with ArrowUp, which goes round from the top.
  await press('End', 'Enter');
  await page.getByRole('alertdialog').waitFor();
  assert.deepEqual(await misfits(), []);
});

test('a button keeps its width while it loads', async (t) => {
  const { page } = await openGallery(t);
  // The gallery shows "Allow" both loading and at rest, and evaluate insists on exactly one match,
  // so the state in the selector has to tell them apart.
  const widthOf = (state: string) =>
    page
      .locator(`.kit-button--primary.kit-button--md${state}`, { hasText: 'Allow' })
      .evaluate((button: HTMLElement) => button.offsetWidth);
  assert.equal(await widthOf('[aria-busy]'), await widthOf(':not([aria-busy])'));
});

test('a number field shows what is typed, reports it within its bounds and refuses the rest', async (t) => {
  const { page, press } = await openGallery(t);
  const size = page.getByRole('textbox', { name: 'Font Size' });
  await size.fill('');
  await press('5', 'a', '.', '-');
  // Only the 5 is taken. It lies below the least size, so it stays visible while typing but is
  // marked invalid, and leaving the field raises it to 6.
  assert.deepEqual([await size.inputValue(), await size.getAttribute('aria-invalid')], ['5', 'true']);
  await size.blur();
  assert.equal(await size.inputValue(), '6');
  await size.fill('99');
  await press('ArrowUp', 'ArrowUp');
  // The first ArrowUp goes from 99 to 100, and the second changes nothing because 100 is the upper
  // bound.
  assert.equal(await size.inputValue(), '100');

  const height = page.getByRole('textbox', { name: 'Line Height' });
  await height.fill('');
  await press('1', ',', '2', '5', 'ArrowUp');
  // The comma counts as a decimal sign: 1,25 is read as 1.25, and the step up ends on a single
  // decimal.
  assert.equal(await height.inputValue(), '1.4');
});

test('a select works by keyboard, follows a scroll, closes when its window is left, and its Escape leaves the dialog around it open', async (t) => {
  const { page, button, press } = await openGallery(t);
  await page.getByRole('combobox', { name: 'Language' }).press('Enter');
  await page.locator('.kit-nav-layout__content').evaluate((content) => content.scrollBy(0, 40));
  // The list has to follow its field after the scroll and end up 4 pixels below it. Rounding
  // forgives fractions of a pixel, and polling gives the page time to move the list.
  await page.waitForFunction(() => {
    const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect();
    return Math.round(box('[role="listbox"]').top - box('[aria-expanded="true"]').bottom) === 4;
  });
  await press('Tab', 'Space');
  // The label proves the choice: picking Chinese renames the field, and typing "en" in the open
  // list finds English and brings the old name back.
  await hasFocus(page.getByRole('combobox', { name: '语言' }));
  await press('Enter', 'e', 'n', 'Space');
  await hasFocus(page.getByRole('combobox', { name: 'Language' }));
  await press('Enter');
  await page.getByRole('listbox').waitFor();
  // The user has gone to another window.
  await page.evaluate(() => void dispatchEvent(new FocusEvent('blur')));
  await hasFocus(page.getByRole('combobox', { name: 'Language' }));

  await button('Dialog').click();
  await press('Tab', 'Enter');
  await hasFocus(page.getByRole('option', { selected: true }));
  // Escape may close only the innermost layer. The list goes first and the focus returns to its
  // field; the next one closes the dialog and returns it to the button.
  await press('Escape');
  await hasFocus(page.getByRole('dialog').getByRole('combobox'));
  await press('Escape');
  await hasFocus(button('Dialog'));
});

test('a question keeps the focus, no stray key or click destroys anything, and Escape gives the focus back through the menu', async (t) => {
  const { page, button, press } = await openGallery(t);
  await button('More').press('Enter');
  await press('ArrowUp', 'Enter');
  const question = page.getByRole('alertdialog');
  await hasFocus(question);
  // The dangerous button carries aria-disabled until the question accepts answers, so this locator
  // matches only once it can be pressed.
  const ready = question.locator('.kit-button--danger:not([aria-disabled])');
  await ready.waitFor();
  await page.mouse.click(5, 5);
  // The palette comes up inert while a question is open, so it cannot take the focus. The second
  // call removes it again.
  await page.evaluate('__tovrelTogglePalette()');
  await page.locator('.command-palette[inert]').waitFor();
  await page.evaluate('__tovrelTogglePalette()');
  await page.locator('.command-palette').waitFor({ state: 'detached' });
  await ready.waitFor();
  // The focus goes round inside the question: backwards from the card to its last button, then
  // forwards past the end to the first.
  await press('Shift+Tab');
  await hasFocus(button('Overwrite and Paste'));
  await press('Tab');
  await hasFocus(question.getByTitle('Cancel'));
  await press('Escape');
  await hasFocus(button('More'));
});

test('the first Enter shows the button of a question that the second one presses, and typed text reaches neither', async (t) => {
  const { page, button, press } = await openGallery(t);
  await button('More').press('Enter');
  await press('ArrowUp', 'Enter');
  const question = page.getByRole('alertdialog');
  const confirm = button('Overwrite and Paste');
  const isReady = () => confirm.and(page.locator(':not([aria-disabled])')).waitFor();
  await isReady();
  // Without a release in between, the second and third down are sent as repeats, as from a held
  // key. All three together may only move the focus to the button, not press it.
  for (const _ of ['pressed', 'held', 'held']) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await hasFocus(confirm);
  // Typed text takes the focus off the button and back to the card, so the Enter after it presses
  // nothing. The question then has to become ready again before it counts an Enter.
  await press('l', 'Space', 'Enter');
  await hasFocus(question);
  await isReady();
  await press('Enter');
  await hasFocus(confirm);
  await press('Enter');
  await question.waitFor({ state: 'detached' });
  await hasFocus(button('More'));
});

test('a question that has just come up or moved takes no answer, but Tab and Escape', async (t) => {
  const { page, button, press } = await openGallery(t);
  const question = page.getByRole('alertdialog');
  const ask = async () => {
    await button('More').press('Enter');
    await press('ArrowUp', 'Enter');
  };
  /** In the very moment in which the question comes up, and later when it moves. */
  const pressAtOnce = (...keys: string[]) =>
    page.evaluate((keys) => {
      const pressAll = () => {
        const card = document.querySelector('[role="alertdialog"]');
        if (!card) return false;
        for (const button of card.querySelectorAll('button')) button.click();
        for (const key of keys) {
          // The target is looked up for each key, as a Tab may have moved the focus. Made events
          // have no default action, so any move comes from the page's own handler.
          const target = card.contains(document.activeElement) ? document.activeElement! : card;
          target.dispatchEvent(
            new KeyboardEvent('keydown', { key, shiftKey: key === 'Tab', bubbles: true, cancelable: true }),
          );
        }
        return true;
      };
      // The observer's callback runs as a microtask right after the card is added, before it is
      // painted, and stops after the first card. The resize listener stays and repeats the presses
      // at each later resize.
      new MutationObserver((_, observer) => pressAll() && observer.disconnect()).observe(document.body, {
        childList: true,
      });
      addEventListener('resize', pressAll);
    }, keys);
  await pressAtOnce('Tab', 'Enter');
  await ask();
  // Shift+Tab was obeyed, while the clicks and the Enter of the same moment were not, or the
  // question would be gone.
  await hasFocus(button('Overwrite and Paste'));
  const confirm = button('Overwrite and Paste').and(page.locator(':not([aria-disabled])'));
  await confirm.waitFor();
  // The new size moves the card, which has to disarm its button again and arm it only after
  // another wait.
  await page.setViewportSize({ width: 900, height: 600 });
  await question.locator('.kit-button--danger[aria-disabled]').waitFor();
  await confirm.click();
  await question.waitFor({ state: 'detached' });
  await pressAtOnce('Escape');
  await ask();
  await hasFocus(button('More'));
});

test('a press on a question counts by when it was made, however late a busy page hears of it', async (t) => {
  const { page, button, press } = await openGallery(t);
  // An event gets its time stamp when it is created, so this one is older than the question
  // although it is dispatched long after it.
  const early = await page.evaluateHandle(() => new MouseEvent('click', { bubbles: true, cancelable: true }));
  await button('More').press('Enter');
  await press('ArrowUp', 'Enter');
  const confirm = button('Overwrite and Paste');
  const isStillAsked = await confirm.evaluate(async (button: HTMLElement, early) => {
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    const end = performance.now() + 600;
    // The loop blocks the page for 600 ms, so no timer or frame can run before the old click
    // arrives. By the clock the question has been up long enough; only the time stamp tells that
    // the click is early.
    while (performance.now() < end);
    button.dispatchEvent(early);
    await Promise.resolve();
    // Read before the next click, since that one is meant to close the question and remove the
    // button.
    const { isConnected } = button;
    // As a font does that has just come.
    button.style.marginRight = '2px';
    // This click is created now and therefore counts, even though the margin has just shifted the
    // layout a little.
    button.click();
    return isConnected;
  }, early);
  assert.ok(isStillAsked);
  await confirm.waitFor({ state: 'detached' });
});

test('a key in a layer reaches the window, but not the panel that opened the layer', async (t) => {
  const { page, button, press } = await openGallery(t);
  await button('More').click();
  // The title records the last key that reached the window, and a toast would show that the panel
  // had heard it too.
  await page.evaluate(() =>
    addEventListener('keydown', ({ key }) => {
      document.title = key;
    }),
  );
  await press('Delete');
  assert.deepEqual([await page.title(), await page.locator('.toast').count()], ['Delete', 0]);
  // With the menu closed, the same key gets to the panel, which shows that the silence before was
  // due to the layer.
  await press('Escape', 'Delete');
  await toast(page, 'Delete reached the panel').waitFor();
});

test('a text prompt ignores the Enter of an input method and the end of a selection beside it', async (t) => {
  const { page, button, press } = await openGallery(t);
  await button('More').click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  const field = page.getByRole('textbox', { name: 'Rename' });
  await compose(page, 'pei');
  await press('Enter');
  // The button goes down in the field and up outside the prompt, as when a selection is dragged
  // too far. That must not count as a click beside the prompt and close it.
  await field.hover();
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  assert.equal(await page.locator('.toast').count(), 0);
  // The blanks around the name are cut off before it is reported.
  await field.fill('  site.conf ');
  await button('Save').last().click();
  await toast(page, 'Renamed to site.conf').waitFor();
  await hasFocus(button('More'));
});

test('the recorder takes the next real key for itself, and a press elsewhere ends it', async (t) => {
  const { page, press } = await openGallery(t);
  // This listener runs in the capture phase at the document and turns each key that gets there
  // into an uncaught error, which openGallery's cleanup reports. The recorder has to stop its keys
  // before that.
  await page.evaluate(() =>
    document.addEventListener('keydown', () => reportError(new Error('A key got through.')), true),
  );
  const recorder = page.locator('.shortcut-recorder');
  await recorder.click();
  // Shift alone does not end the recording; it waits for a key that is more than a modifier.
  await press('Shift', 'Alt+Shift+K');
  assert.equal(await recorder.textContent(), 'Alt+Shift+K');
  await recorder.click();
  await page.getByRole('heading', { name: 'General' }).click();
  assert.equal(await recorder.textContent(), 'Alt+Shift+K');
  await recorder.click();
  // While recording, Escape does not cancel but clears the shortcut, whereas the press elsewhere
  // kept the old one.
  await press('Escape');
  assert.equal(await recorder.textContent(), 'Disabled');
});

test('the palette filters, stops at its ends, runs the highlighted command and opens afresh', async (t) => {
  const { page, button, press } = await openGallery(t);
  const highlighted = page.getByRole('option', { selected: true });
  await button('Palette').press('Enter');
  await page.keyboard.type('group');
  // More steps than there are matches: the highlight has to stay on the last one instead of going
  // round.
  await press('ArrowDown', 'ArrowDown', 'ArrowDown');
  assert.equal(await highlighted.getAttribute('title'), 'Broadcast group: web-01');
  await press('Enter');
  await hasFocus(button('Palette'));

  // The focus is back on the button, so Enter opens the palette again. Its first command is
  // highlighted and nothing of the old filter is left, while the tick shows that the command ran.
  await press('Enter');
  assert.equal(await highlighted.textContent(), 'Open Connections');
  await page.getByText('✓ Broadcast group: web-01').waitFor();
  await compose(page, 'dash');
  // This Enter belongs to the open composition. If it ran a command, the palette would close and
  // the search field below would not be found.
  await press('Enter');
  await page.getByRole('combobox', { name: 'Search' }).fill('zzz');
  // With nothing to choose, both keys do nothing and the palette stays open.
  await press('ArrowDown', 'Enter');
  await page.getByText('No matches').waitFor();
  await press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('the find bar opens by its shortcut and steps both ways', async (t) => {
  const { page, button, press } = await openGallery(t);
  await button('Find').press('Control+f');
  await hasFocus(page.locator('[data-panel-find-input]'));
  await page.keyboard.type('proxy');
  const counts = [];
  // The search starts at the first of three matches, so Shift+Enter goes round to 3/3 and Enter
  // back to 1/3. The x is typed into the field, makes it "proxyx" and leaves no match.
  for (const key of ['Shift+Enter', 'Enter', 'ArrowDown', 'ArrowUp', 'x']) {
    await press(key);
    counts.push(await page.locator('output').textContent());
  }
  assert.deepEqual(counts, ['3/3', '1/3', '2/3', '1/3', 'No results']);
  assert.ok(await button('Next match').isDisabled());
  await press('Escape');
  await hasFocus(button('Find'));
});

test("a toast's action runs once, however fast it is clicked", async (t) => {
  const { page, button } = await openGallery(t);
  await button('Toasts').click();
  // Both clicks are made within one call in the page, with just a microtask between them. Two
  // calls from the test would give the toast time to disappear.
  await button('Retry').evaluate(async (retry: HTMLElement) => {
    retry.click();
    await Promise.resolve();
    retry.click();
  });
  assert.equal(await toast(page, 'Retried').count(), 1);
  await toast(page, 'Import failed').waitFor({ state: 'detached' });
});
