/*
 * Lists skills and built-in tools with their on/off state, taken from switches by name that may be
 * missing.
 */
import type { BuiltInToolStatus, SkillStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { BUILTIN_TOOL_INFO } from '../AgentHelper/catalogue/builtInToolInfo.ts';

type Switches = Readonly<Record<string, boolean>>;

export function buildSkillStatusSummary(
  skills: readonly SkillInfo[],
  switches: Switches = {},
): SkillStatus[] {
  // With `{ a: false }` skill `a` is off and an unlisted `b` is on.
  return skills.map(({ name, description }) => ({ name, description, enabled: switches[name] !== false }));
}

export function buildBuiltInToolStatusSummary(switches: Switches = {}): BuiltInToolStatus[] {
  // An explicit false wins over the tool's default; a missing switch does not.
  return BUILTIN_TOOL_INFO.map(({ name, description, defaultEnabled = true, experimental }) => ({
    name,
    description,
    enabled: switches[name] ?? defaultEnabled,
    ...(experimental && { experimental }),
  }));
}
