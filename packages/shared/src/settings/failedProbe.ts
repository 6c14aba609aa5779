import type { ModelCapabilityRecord } from './settings.ts';

/** The record of a model that could not be asked what it can do. */
export function failedProbe(testedAt: number, error: string): ModelCapabilityRecord {
  return {
    imageInputs: false,
    textOutputs: false,
    supportsStructuredOutput: false,
    supportsObjectToolChoice: false,
    testedAt,
    ok: false,
    error,
  };
}
