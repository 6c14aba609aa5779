// The management views over a large settings document: what they cost the typing in a form and in a terminal.
import { loadavg } from 'node:os';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { measureFormTyping } from './window-settings/formTyping.ts';
import { measureSliderDrag } from './window-settings/sliderDrag.ts';

const CONNECTIONS = 2000;
const CATALOGUE_ENTRIES = 1000;
const MAX_RATIO_IN_FORM = 1.5;
const MAX_RATIO_WHILE_DRAGGED = 2;

const large: SettingsPatch = {
  connections: {
    ssh: Array.from({ length: CONNECTIONS }, (_, index) => ({
      id: `ssh-${index}`,
      name: `host ${index}`,
      host: `10.0.${index >> 8}.${index & 255}`,
      port: 22,
      username: 'ops',
      authMethod: 'password',
      password: `password ${index}`,
    })),
  },
  automation: {
    scripts: Array.from({ length: CATALOGUE_ENTRIES }, (_, index) => ({
      id: `scr-${index}`,
      name: `script ${index}`,
      command: 'systemctl status nginx && df -h && uptime',
    })),
  },
};

async function inDesktop<Result>(
  settings: SettingsPatch,
  measure: (desktop: TestDesktop) => Promise<Result>,
) {
  await using resources = new AsyncDisposableStack();
  const run = { after: (close: () => unknown) => resources.defer(async () => void (await close())) };
  // The await matters: without it the stack would close the desktop as soon as the measurement had
  // been started.
  return await measure(await startDesktop(run, { settings }));
}

/**
 * The desktops run one after another, each closed before the next starts, so they do not slow each
 * other down.
 */
const empty = await inDesktop({}, measureFormTyping);
const full = await inDesktop(large, measureFormTyping);
const { calm, dragged, stepMs } = await inDesktop(large, measureSliderDrag);

console.log(`load of the machine: ${loadavg()[0]!.toFixed(1)}
key to paint in a form (at most ${MAX_RATIO_IN_FORM} times): ${empty.toFixed(1)} ms, with the large document ${full.toFixed(1)} ms: ${(full / empty).toFixed(2)}
key to glyph (at most ${MAX_RATIO_WHILE_DRAGGED} times): ${calm.toFixed(1)} ms, while the slider moves every ${stepMs.toFixed(0)} ms ${dragged.toFixed(1)} ms: ${(dragged / calm).toFixed(2)}`);
// The limits are ratios, so they carry over between fast and slow machines: if a key takes 20 ms
// in the empty form, the full one may take 30. Setting the exit code, not exiting, lets the
// process end by itself.
if (full > MAX_RATIO_IN_FORM * empty || dragged > MAX_RATIO_WHILE_DRAGGED * calm) process.exitCode = 1;
