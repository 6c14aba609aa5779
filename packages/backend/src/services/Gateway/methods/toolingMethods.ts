import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import { type GatewayMethod, methodsOf } from './GatewayMethod.ts';
import {
  badRequest,
  type RequestParameters,
  readAnyStringParam,
  readBooleanParam,
  readStringParam,
} from './requestParameters.ts';
import { restoreModelSecret } from './secretMask.ts';

const profiles = methodsOf('profileBridge');
const skills = methodsOf('skillBridge');
const memory = methodsOf('memoryBridge');
const tools = methodsOf('toolsBridge');

const profilesRefusal = 'Model profile APIs are not available on this websocket gateway.';

const readSwitch = (params: RequestParameters): [name: string, enabled: boolean] => [
  readStringParam(params, 'name'),
  readBooleanParam(params, 'enabled'),
];

export const toolingMethods = {
  'models:getProfiles': profiles('getProfiles', () => [], { refusal: profilesRefusal }),
  'models:setActiveProfile': refusingAsBadRequest(
    profiles('setActiveProfile', (params) => [readStringParam(params, 'profileId')], {
      refusal: profilesRefusal,
    }),
    'Failed to set active profile.',
  ),
  'models:probe': profiles('probeModel', ({ model }, bridges) => [readModel(model, bridges)]),

  'skills:reload': skills('reload', () => []),
  'skills:getAll': skills('getAll', () => []),
  'skills:getEnabled': skills('getEnabled', () => []),
  'skills:create': skills('create', () => []),
  'skills:delete': skills('delete', (params) => [readStringParam(params, 'fileName')]),
  'skills:list': skills('listSkills', () => [], {
    answer: (list) => ({ skills: list }),
    refusal: 'Skill APIs are not available on this websocket gateway.',
  }),
  'skills:setEnabled': skills('setSkillEnabled', readSwitch, {
    answer: (list) => ({ skills: list }),
    refusal: 'Skill mutation APIs are not available on this websocket gateway.',
  }),

  'memory:get': memory('get', () => []),
  'memory:setContent': memory('setContent', (params) => [readAnyStringParam(params, 'content')]),
  'memory:search': memory(
    'search',
    (params) => [
      readAnyStringParam(params, 'query'),
      typeof params.limit === 'number' ? params.limit : undefined,
    ],
    { answer: (results) => ({ results }) },
  ),
  'memory:append': memory('append', (params) => [readNote(params)]),

  'tools:reloadMcp': tools('reloadMcp', () => []),
  'tools:getMcp': tools('getMcp', () => []),
  'tools:setMcpEnabled': tools('setMcpEnabled', readSwitch),
  'tools:getBuiltIn': tools('getBuiltIn', () => []),
  'tools:getPlugins': tools('getPlugins', () => []),
  'tools:setBuiltInEnabled': tools('setBuiltInEnabled', readSwitch),
};

/** A client probes a model as it got it from the settings, with its key masked. */
function readModel(model: unknown, { settingsBridge }: ServiceBridges): unknown {
  const stored = settingsBridge?.getSettings?.();
  return stored ? restoreModelSecret(model, stored) : model;
}

function readNote({ note }: RequestParameters): string {
  if (typeof note === 'string' && note.trim() !== '') return note;
  throw badRequest('note must be a non-empty string.');
}

/** The client has asked for something that is not there: no failure of the server. */
function refusingAsBadRequest(method: GatewayMethod, fallback: string): GatewayMethod {
  return {
    ...method,
    async run(params, context) {
      try {
        return await method.run(params, context);
      } catch (error) {
        if (error instanceof WebSocketRpcError) throw error;
        throw badRequest((error instanceof Error && error.message) || fallback);
      }
    },
  };
}
