import { type CollectedSystemInfo, sanitizeSystemInfo } from './monitorSystem.ts';

/** Host name, system, release, architecture and shell, a line each. */
export function parseUnixSystemSection(text: string): CollectedSystemInfo | undefined {
  const [hostname, osName, release, arch, shell] = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  const info = sanitizeSystemInfo({ hostname, osName, release, arch, shell });
  return Object.keys(info).length > 0 ? info : undefined;
}
