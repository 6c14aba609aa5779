import { NodeAccessTokenService } from '../../adapters/node/NodeAccessTokenService.ts';
import { NodeCommandPolicyService } from '../../adapters/node/NodeCommandPolicyService.ts';
import { NodeMcpToolService } from '../../adapters/node/NodeMcpToolService.ts';
import { NodeMemoryService } from '../../adapters/node/NodeMemoryService.ts';
import { NodeSettingsService } from '../../adapters/node/NodeSettingsService.ts';
import { NodeSkillService } from '../../adapters/node/NodeSkillService.ts';

export type ServerStores = ReturnType<typeof openServerStores>;

/** The headless server keeps everything in its one data directory. */
export function openServerStores(dataDir: string) {
  const settingsService = new NodeSettingsService(dataDir);
  return {
    settingsService,
    commandPolicyService: new NodeCommandPolicyService(dataDir),
    mcpToolService: new NodeMcpToolService(dataDir),
    skillService: new NodeSkillService(dataDir, settingsService),
    memoryService: new NodeMemoryService(dataDir),
    accessTokenService: new NodeAccessTokenService(dataDir),
  };
}
