import type {
  LocalConnectionConfig,
  SshConnectionConfig,
  TerminalConfig,
} from '@tovrel/shared/connectionConfigs.ts';

export function isLocalConnectionConfig(config: TerminalConfig): config is LocalConnectionConfig {
  return config.type === 'local';
}

export function isSshConnectionConfig(config: TerminalConfig): config is SshConnectionConfig {
  return config.type === 'ssh';
}
