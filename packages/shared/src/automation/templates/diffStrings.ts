/** Compares two texts line by line, by position alone: one inserted line marks all that follow as changed. */
export function diffStrings(before: string, after: string): string {
  const [old, now] = [before.split('\n'), after.split('\n')];
  const lines: string[] = [];
  for (let index = 0; index < Math.max(old.length, now.length); index++) {
    if (old[index] === now[index]) {
      lines.push(`  ${old[index]}`);
      continue;
    }
    if (index < old.length) lines.push(`- ${old[index]}`);
    if (index < now.length) lines.push(`+ ${now[index]}`);
  }
  return lines.join('\n');
}
