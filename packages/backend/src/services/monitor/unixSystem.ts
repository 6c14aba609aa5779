import { type CollectedSystemInfo, sanitizeSystemInfo } from './monitorSystem.ts';

/** Host name, system, release, architecture and shell, a line each. */
export function parseUnixSystemSection(text: string): CollectedSystemInfo {
  const [hostname, osName, release, arch, shell] = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return sanitizeSystemInfo({ hostname, osName, release, arch, shell });
}
