import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { UiSettings } from '@tovrel/shared/settings/uiSettings.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator, Page } from 'playwright-core';

/** What saving a model asks of it: text, image, structured output and tool choice. */
export const PROBE_REQUESTS = 4;

export const NO_MODELS = { items: [], profiles: [], activeProfileId: '' };

/** Fills in and saves the form of a new model named "Own". The section must be shown. */
export async function addModel(
  page: Page,
  { baseUrl, apiKey }: { baseUrl: string; apiKey: string },
): Promise<void> {
  await page.getByRole('button', { name: 'Add Model', exact: true }).click();
  for (const text of ['Own', 'scripted', baseUrl, apiKey]) {
    await page.keyboard.insertText(text);
    await page.keyboard.press('Tab');
  }
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
}

/** Opens the settings, as the gear does, and shows the section of that name. Answers the overlay's content. */
export async function openSection(page: Page, name: string): Promise<Locator> {
  await page.evaluate(() => appStore.openSettings());
  await page.getByRole('navigation').getByRole('button', { name, exact: true }).click();
  return page.locator('.settings-content');
}

/** Picks an option of the select that has that label. */
export async function choose(scope: Locator, label: string, option: string): Promise<void> {
  await scope.getByRole('combobox', { name: label, exact: true }).click();
  await scope.page().getByRole('option', { name: option, exact: true }).click();
}

/** Answers the open question with the button of that text. */
export async function answer(page: Page, button: string): Promise<void> {
  await page.getByRole('alertdialog').getByRole('button', { name: button, exact: true }).last().click();
}

export function skillText(name: string, description = `How to ${name}`): string {
  return `---\nname: ${name}\ndescription: ${description}\n---\nSteps.`;
}

/** The host's settings, once they are as the test expects. */
export function storedSettings(page: Page, isExpected: (settings: BackendSettings & UiSettings) => boolean) {
  return waitFor(`settings with ${isExpected}`, async () => {
    const settings = await page.evaluate(() => appStore.fetchCombinedSettings());
    return isExpected(settings) && settings;
  });
}
