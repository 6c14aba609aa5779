import type { MonitorGpuInfo } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { ERSMI_GPU_COMMAND, parseErsmiGpuOutput } from './ersmiGpus.ts';
import { NVIDIA_GPU_COMMAND, parseNvidiaSmiOutput } from './nvidiaGpus.ts';

export const LINUX_GPU_COMMAND = `${NVIDIA_GPU_COMMAND}; ${ERSMI_GPU_COMMAND}`;

export function parseLinuxGpuOutput(text: string): MonitorGpuInfo[] {
  return [...parseNvidiaSmiOutput(text), ...parseErsmiGpuOutput(text)];
}
