import type { AgentSettingResult } from '@tovrel/shared/settings/agentSettingResult.ts';
import { COMMAND_POLICY_MODES, findCommandPolicyMode } from '@tovrel/shared/tools/commandPolicy.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { SettingsReplacement } from '../../settings/SettingsBackupService.ts';
import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import { methodsOf } from './GatewayMethod.ts';
import {
  badRequest,
  type RequestParameters,
  readObjectParam,
  readOptionalChoiceParam,
  readPolicyListNameParam,
  readStringParam,
} from './requestParameters.ts';
import { maskSettingsSecrets, restoreSettingsSecrets, restoreSettingsText } from './secretMask.ts';

const settings = methodsOf('settingsBridge');
const agentSettings = methodsOf('agentSettingsBridge');
const commandPolicy = methodsOf('commandPolicyBridge');

const backupsRefusal = 'settings backups are not available on this gateway.';

const profileId = (params: RequestParameters) => readStringParam(params, 'profileId');

const maskResult = (result: AgentSettingResult) => ({
  ...result,
  settings: maskSettingsSecrets(result.settings),
});

/** No credential leaves through these methods, and a client may send back what it got. */
export const settingsMethods = {
  'settings:get': settings('getSettings', () => [], { answer: maskSettingsSecrets }),
  'settings:set': settings('setSettings', (params, bridges) => [readSettingsPatch(params, bridges)], {
    answer: maskSettingsSecrets,
  }),
  'settings:listBackups': settings('listBackups', () => [], {
    answer: (backups) => ({ backups }),
    refusal: backupsRefusal,
  }),
  'settings:restoreBackup': settings('restoreBackup', (params) => [readStringParam(params, 'name')], {
    answer: (outcome, [name]) => {
      requireSuccess(outcome, 'restore failed');
      return { restored: name };
    },
    refusal: backupsRefusal,
  }),
  'settings:export': settings('export', () => [], {
    answer: (content) => ({ content }),
    refusal: 'settings export is not available on this gateway.',
  }),
  'settings:import': settings('import', (params, bridges) => [readSettingsText(params, bridges)], {
    answer: (outcome) => {
      requireSuccess(outcome, 'import failed');
      return { imported: true };
    },
    refusal: 'settings import is not available on this gateway.',
  }),

  'settings:getCommandPolicyLists': commandPolicy('getLists', () => []),
  'settings:addCommandPolicyRule': commandPolicy('addRule', (params) => [
    readPolicyListNameParam(params, 'listName'),
    readStringParam(params, 'rule'),
  ]),
  'settings:deleteCommandPolicyRule': commandPolicy('deleteRule', (params) => [
    readPolicyListNameParam(params, 'listName'),
    readStringParam(params, 'rule'),
  ]),

  'agentSettings:get': agentSettings('get', () => []),
  'agentSettings:saveCurrent': agentSettings('saveCurrent', () => [], { answer: maskResult }),
  'agentSettings:apply': agentSettings('apply', (params) => [profileId(params)], { answer: maskResult }),
  'agentSettings:overwrite': agentSettings('overwrite', (params) => [profileId(params)], {
    answer: maskResult,
  }),
  'agentSettings:delete': agentSettings('delete', (params) => [profileId(params)], { answer: maskResult }),
};

function readSettingsPatch(params: RequestParameters, { settingsBridge }: ServiceBridges): PlainObject {
  const patch = readObjectParam(params, 'settings');
  const { commandPolicyMode: mode } = patch;
  readOptionalChoiceParam(
    { commandPolicyMode: findCommandPolicyMode(mode) ?? mode },
    'commandPolicyMode',
    COMMAND_POLICY_MODES,
  );
  const stored = settingsBridge?.getSettings?.();
  if (!stored) return patch;
  requireSameKinds(patch, stored, '');
  return restoreSettingsSecrets(patch, stored);
}

/** A block or list that is replaced by something else would be empty afterwards: one connection in place of the list costs all. */
function requireSameKinds(patch: object, stored: object, path: string): void {
  const known = new Map<string, unknown>(Object.entries(stored));
  for (const [name, value] of Object.entries(patch)) {
    const before = known.get(name);
    // Null says that the client means it.
    if (value === null || typeof before !== 'object' || before === null) continue;
    const place = path + name;
    if (Array.isArray(before)) {
      if (!Array.isArray(value)) throw badRequest(`${place} must be a list.`);
    } else if (isPlainObject(value)) requireSameKinds(value, before, `${place}.`);
    else throw badRequest(`${place} must be an object.`);
  }
}

function readSettingsText(params: RequestParameters, { settingsBridge }: ServiceBridges): string {
  const content = readStringParam(params, 'content');
  const stored = settingsBridge?.getSettings?.();
  return stored ? restoreSettingsText(content, stored) : content;
}

function requireSuccess(outcome: SettingsReplacement | undefined, fallback: string): void {
  if (outcome?.ok === false) throw badRequest(outcome.error || fallback);
}
