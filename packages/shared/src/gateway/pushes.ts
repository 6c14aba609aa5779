import type { BuiltInToolStatus, PluginToolStatus, SkillStatus } from '../settings/agentSettingResult.ts';
import type { BackendSettings } from '../settings/settings.ts';
import type { FileTransferTaskSnapshot } from '../terminals/fileTransfers.ts';
import type { RenderableTerminal } from '../terminals/terminals.ts';
import type { CommandPolicyLists } from '../tools/commandPolicy.ts';
import type { McpServerSummary } from '../tools/mcpServers.ts';
import type { MemorySnapshot } from '../tools/memory.ts';

/** What the backend tells every window and every remote client unasked, by channel. */
export interface Pushes {
  /** `offset` is where the tab's output ends with this chunk. */
  'terminal:data': { terminalId: string; data: string; offset: number };
  'terminal:tabs': { terminals: RenderableTerminal[] };
  'terminal:exit': { terminalId: string; code: number };
  'terminal:resized': { terminalId: string; cols: number; rows: number };
  'filesystem:transferTaskUpdated': FileTransferTaskSnapshot;
  'filesystem:transferTaskRemoved': { transferId: string };
  'settings:updated': BackendSettings;
  'settings:commandPolicyListsUpdated': CommandPolicyLists;
  'tools:mcpUpdated': McpServerSummary[];
  'tools:builtInUpdated': BuiltInToolStatus[];
  'tools:pluginsUpdated': PluginToolStatus[];
  'skills:updated': SkillStatus[];
  'memory:updated': MemorySnapshot;
}

export type PushChannel = keyof Pushes;

/** Hands a push to whoever carries it on. */
export type RawEventPublisher = <Channel extends PushChannel>(
  channel: Channel,
  data: Pushes[Channel],
) => void;
