import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';

/** The agent-setting profile whose memory file the agent uses; null means the main one. */
export function getActiveMemoryProfileId(settings: BackendSettings | null): string | null {
  return settings?.agentSettings?.activeProfileId || null;
}
