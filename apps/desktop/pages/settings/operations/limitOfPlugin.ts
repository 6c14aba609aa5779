import type { AppStore } from '../../stores/AppStore.ts';

/** Why a plugin's settings change nothing here; nothing for one that has brought its tools. */
export function limitOfPlugin(store: AppStore, block: string): string | undefined {
  const { limits } = store.i18n.t.settings;
  if (block === 'nats') return limits.mesh;
  const isInstalled = store.pluginTools.some(({ plugin }) => lettersOf(plugin).includes(lettersOf(block)));
  return isInstalled ? undefined : limits.plugin;
}

/** "web-intel" has its settings in "webIntel". */
function lettersOf(name: string): string {
  return name.toLowerCase().replace(/[^a-z]/g, '');
}
