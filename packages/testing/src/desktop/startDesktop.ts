import { bootstrapPatchFromEnv } from '@tovrel/backend/services/settings/bootstrapPatchFromEnv.ts';
import { deepMerge } from '@tovrel/backend/services/settings/deepMerge.ts';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import type { UiSettingsPatch } from '@tovrel/shared/settings/uiSettings.ts';
import { requirePrograms } from '../lacks.ts';
import { startScriptedModel } from '../model/scriptedModel.ts';
import { findFreePort } from '../network/findFreePort.ts';
import { BACKEND_SETTINGS_FILE, DesktopHome, UI_SETTINGS_FILE } from './DesktopHome.ts';
import { buildPages, type HostProcessOptions } from './HostProcess.ts';
import { TestDesktop } from './TestDesktop.ts';
import { VirtualDisplay } from './VirtualDisplay.ts';

await requirePrograms('chromium');

export interface DesktopOptions extends HostProcessOptions {
  /** Laid over settings in which the scripted model is the active one and the gateway has a free port. */
  settings?: SettingsPatch;
  uiSettings?: UiSettingsPatch;
  /** Real windows under a window manager, in place of a headless browser. */
  display?: boolean;
  /** Puts files in place before the host starts. */
  prepare?(home: DesktopHome): unknown;
}

/** Starts the real host with a real browser, and resolves when its main window is ready. It ends with the test. */
export async function startDesktop(
  t: { after(cleanUp: () => unknown): void; passed?: boolean },
  options: DesktopOptions = {},
): Promise<TestDesktop> {
  await buildPages();
  const [model, port, display] = await Promise.all([
    startScriptedModel(),
    findFreePort(),
    options.display ? VirtualDisplay.start() : undefined,
  ]);
  const home = new DesktopHome(display?.name);
  const desktop = new TestDesktop({ home, model, display }, options);
  t.after(() => desktop.close(t.passed === false));

  const { models } = bootstrapPatchFromEnv({
    KORBACKEND_MODEL: 'scripted',
    KORBACKEND_API_KEY: model.apiKey,
    KORBACKEND_BASE_URL: model.baseUrl,
  });
  home.write(BACKEND_SETTINGS_FILE, deepMerge({ models, gateway: { ws: { port } } }, options.settings));
  if (options.uiSettings) home.write(UI_SETTINGS_FILE, options.uiSettings);
  await options.prepare?.(home);
  await desktop.start();
  return desktop;
}
