import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';

export interface SkillGroup {
  directory: string;
  /** The user's own skills, which are edited and deleted here; the others are shared with other agents. */
  isCustom: boolean;
  skills: SkillInfo[];
}

function isCustomDirectory(path: string): boolean {
  if (path.includes('Korvash')) return true;
  return path.endsWith('skills') && !path.includes('.claude') && !path.includes('.agents');
}

/** The skills by the directory in which they were found, custom directories first. */
export function groupSkills(all: readonly SkillInfo[]): SkillGroup[] {
  return [...Map.groupBy(all, ({ scanRoot }) => scanRoot)]
    .map(([directory, skills]) => ({ directory, isCustom: isCustomDirectory(directory), skills }))
    .sort((a, b) => Number(b.isCustom) - Number(a.isCustom) || a.directory.localeCompare(b.directory));
}
