import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import { WebSocketRpcError } from '../WebSocketRpcError.ts';
import { methodsOf, ok } from './GatewayMethod.ts';
import {
  badRequest,
  type RequestParameters,
  readAnyStringParam,
  readIntegerParam,
  readObjectParam,
  readStringListParam,
  readStringParam,
} from './requestParameters.ts';
import { restoreConnectionSecrets } from './secretMask.ts';

const MAX_TERMINAL_SIZE = 1000;

const terminal = methodsOf('terminalBridge');

const terminalId = (params: RequestParameters) => readStringParam(params, 'terminalId');

/** What is typed into a tab that is gone reaches nobody, and its client has to hear of that. */
function ofOpenTab<Arguments extends [terminalId: string, ...unknown[]]>(
  read: (params: RequestParameters) => Arguments,
) {
  return (params: RequestParameters, { terminalBridge }: ServiceBridges): Arguments => {
    const args = read(params);
    if (terminalBridge?.hasTerminal?.(args[0]) !== false) return args;
    throw new WebSocketRpcError('NOT_FOUND', `Terminal not found: ${args[0]}`);
  };
}

export const terminalMethods = {
  'terminal:list': terminal('listTerminals', () => [], {
    answer: (terminals) => ({ terminals }),
    refusal: 'Terminal listing is not available on this websocket gateway.',
  }),
  'terminal:createTab': terminal('createTab', (params, bridges) => [readTabConfig(params, bridges)], {
    answer: ({ id }) => ({ id }),
    refusal: 'Terminal creation is not available on this websocket gateway.',
  }),
  'terminal:write': terminal(
    'write',
    ofOpenTab((params) => [terminalId(params), readStringParam(params, 'data')]),
    { answer: ok, refusal: 'Terminal write is not available on this websocket gateway.' },
  ),
  'terminal:writePaths': terminal(
    'writePaths',
    ofOpenTab((params) => [
      terminalId(params),
      readStringListParam(params, 'paths', 'paths must be string array.'),
    ]),
    { answer: ok },
  ),
  'terminal:resize': terminal(
    'resize',
    (params) => [
      terminalId(params),
      readIntegerParam(params, 'cols', 1, MAX_TERMINAL_SIZE),
      readIntegerParam(params, 'rows', 1, MAX_TERMINAL_SIZE),
    ],
    { answer: ok, refusal: 'Terminal resize is not available on this websocket gateway.' },
  ),
  'terminal:kill': terminal('kill', (params) => [terminalId(params)], {
    answer: ok,
    refusal: 'Terminal close is not available on this websocket gateway.',
  }),
  'terminal:setTitle': terminal(
    'setTitle',
    (params) => [terminalId(params), readStringParam(params, 'title')],
    { answer: ok, refusal: 'Terminal rename is not available on this websocket gateway.' },
  ),
  'terminal:reconnect': terminal('reconnect', (params) => [terminalId(params)]),
  'terminal:setSelection': terminal(
    'setSelection',
    (params) => [terminalId(params), readAnyStringParam(params, 'selectionText')],
    { answer: ok },
  ),
  'terminal:getBufferDelta': terminal(
    'getBufferDelta',
    ofOpenTab((params) => [
      terminalId(params),
      readIntegerParam(params, 'fromOffset', 0, Number.MAX_SAFE_INTEGER),
    ]),
  ),
  'terminal:generateCommandDraft': terminal('generateCommandDraft', (params) => [
    terminalId(params),
    readStringParam(params, 'prompt'),
    readStringParam(params, 'profileId'),
  ]),
};

/** Where a tab connects and as whom: without these it would open, and then fail in words of its own. */
const REQUIRED_TEXTS: ReadonlyMap<string, readonly string[]> = new Map([
  ['ssh', ['host', 'username']],
  ['winrm', ['host', 'username']],
  ['serial', ['path']],
]);

function readTabConfig(params: RequestParameters, { settingsBridge, terminalBridge }: ServiceBridges) {
  const config = readObjectParam(params, 'config');
  for (const side of ['cols', 'rows']) {
    // The screen is allocated whole: a size out of all proportion would take the machine's memory.
    if (Number(config[side]) > MAX_TERMINAL_SIZE) throw badRequest(`Parameter out of range: ${side}`);
  }
  checkConfigTexts(config);
  // A tab that is open already is only named.
  const isOpen = terminalBridge?.listTerminals?.().some(({ id }) => id === config.id);
  const required = isOpen ? undefined : REQUIRED_TEXTS.get(optionalText(config.type) ?? 'local');
  for (const name of required ?? []) readStringParam(config, name);
  const settings = settingsBridge?.getSettings?.();
  return settings ? restoreConnectionSecrets(config, settings.connections) : config;
}

/** Everybody takes these members for texts, in the connection as in its proxy and in the hops before it. */
const CONFIG_TEXTS = new Set(['host', 'username', 'password', 'privateKey', 'passphrase', 'cwd', 'shell']);

function checkConfigTexts(config: object): void {
  for (const [name, member] of Object.entries(config)) {
    if (CONFIG_TEXTS.has(name) && typeof (member ?? '') !== 'string') {
      throw badRequest(`config.${name} must be string when provided.`);
    }
    if (typeof member === 'object' && member !== null) checkConfigTexts(member);
  }
}
