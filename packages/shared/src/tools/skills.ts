/** One discovered skill: a Markdown instruction file, or a directory with a "SKILL.md" in it. */
export interface SkillInfo {
  /** The skill's identity, from the file's frontmatter. */
  name: string;
  description: string;
  /** "SKILL.md" for every nested skill. */
  fileName: string;
  filePath: string;
  /** The directory that holds the skill file. */
  baseDir: string;
  scanRoot: string;
  isNested: boolean;
  /** Nested skills only: the other files of the skill's directory, relative to it. */
  supportingFiles?: string[];
}
