import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import type { TerminalRecord, TerminalRuntimeSnapshot } from '@tovrel/shared/terminals/terminals.ts';

interface ConfiguredTab {
  record: TerminalRecord;
  config: TerminalConfig;
}

/** A local shell reads what was typed before its first prompt; any other tab takes input only when it is ready. */
export function canWrite({ type, runtimeState }: TerminalRecord): boolean {
  return type === 'local' ? runtimeState !== 'exited' : runtimeState === 'ready';
}

export function canUseFilesystem(record: TerminalRecord): boolean {
  return record.capabilities.supportsFilesystem && canWrite(record);
}

/** Only SSH tabs are opened again under their id. */
export function isReconnectable({ record, config }: ConfiguredTab): boolean {
  return record.type === 'ssh' && record.runtimeState === 'exited' && config.type === 'ssh';
}

export function runtimeSnapshot(tab: ConfiguredTab): TerminalRuntimeSnapshot {
  const { id, title, type, runtimeState, isInitializing, lastExitCode } = tab.record;
  return {
    id,
    title,
    type,
    runtimeState,
    isInitializing,
    ...(lastExitCode !== undefined && { lastExitCode }),
    reconnectable: isReconnectable(tab),
    canRunCommand: runtimeState === 'ready',
    canWrite: canWrite(tab.record),
    canUseFilesystem: canUseFilesystem(tab.record),
  };
}
