// The management views over a large settings document: what they cost the typing in a terminal.
import { loadavg } from 'node:os';
import type { SettingsPatch } from '@tovrel/shared/settings.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { measureSliderDrag } from './window-settings/sliderDrag.ts';

const CONNECTIONS = 2000;
const CATALOGUE_ENTRIES = 1000;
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

await using resources = new AsyncDisposableStack();
const run = { after: (close: () => unknown) => resources.defer(async () => void (await close())) };
const { calm, dragged } = await measureSliderDrag(await startDesktop(run, { settings: large }));

console.log(`load of the machine: ${loadavg()[0]!.toFixed(1)}
key to glyph (at most ${MAX_RATIO_WHILE_DRAGGED} times): ${calm.toFixed(1)} ms, while the slider is dragged ${dragged.toFixed(1)} ms: ${(dragged / calm).toFixed(2)}`);
if (dragged > MAX_RATIO_WHILE_DRAGGED * calm) process.exitCode = 1;
