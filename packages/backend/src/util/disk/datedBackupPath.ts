import { existsSync } from 'node:fs';
import { join, parse } from 'node:path';

/** A free name beside the file that says when it was put aside. */
export function datedBackupPath(path: string): string {
  const { dir, name, ext } = parse(path);
  const backup = join(dir, `${name}.backup-${formatStamp(new Date())}`);
  let candidate = backup + ext;
  for (let number = 1; existsSync(candidate); number++) candidate = `${backup}-${number}${ext}`;
  return candidate;
}

/** Local time as YYYYMMDD-HHMMSS. */
function formatStamp(time: Date): string {
  const pad = (value: number) => String(value).padStart(2, '0');
  const day = `${time.getFullYear()}${pad(time.getMonth() + 1)}${pad(time.getDate())}`;
  return `${day}-${pad(time.getHours())}${pad(time.getMinutes())}${pad(time.getSeconds())}`;
}
