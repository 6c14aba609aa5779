import {
  CONFLICT_STRATEGIES,
  type FileTransferMode,
  type FileTransferOrigin,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import { present } from '../../../util/present.ts';
import { methodsOf, ok } from './GatewayMethod.ts';
import {
  badRequest,
  type RequestParameters,
  readOptionalBooleanParam,
  readOptionalChoiceParam,
  readOptionalPositiveIntegerParam,
  readOptionalStringParam,
  readStringListParam,
  readStringParam,
} from './requestParameters.ts';
import { readSaveImageAttachmentPayload } from './startTaskInput.ts';

const MODES: readonly FileTransferMode[] = ['copy', 'move'];
const ORIGINS: readonly FileTransferOrigin[] = ['user', 'agent'];

const filesystem = methodsOf('filesystemBridge');

const terminalId = (params: RequestParameters) => readStringParam(params, 'terminalId');
const filePath = (params: RequestParameters) => readStringParam(params, 'filePath');

const cancelTransfer = filesystem('cancelTransfer', (params) => [readStringParam(params, 'transferId')]);

export const filesystemMethods = {
  'filesystem:list': filesystem('listDirectory', (params) => [terminalId(params), readDirPath(params)]),
  'filesystem:readTextFile': filesystem('readTextFile', (params) => [
    terminalId(params),
    filePath(params),
    readByteLimit(params),
  ]),
  'filesystem:readFileBase64': filesystem('readFileBase64', (params) => [
    terminalId(params),
    filePath(params),
    readByteLimit(params),
  ]),
  'filesystem:writeTextFile': filesystem(
    'writeTextFile',
    (params) => [terminalId(params), filePath(params), readContent(params, 'content')],
    { answer: ok },
  ),
  'filesystem:writeFileBase64': filesystem(
    'writeFileBase64',
    (params) => [
      terminalId(params),
      filePath(params),
      readContent(params, 'contentBase64'),
      readByteLimit(params),
    ],
    { answer: ok },
  ),
  'filesystem:transferEntries': filesystem('transferEntries', (params) => {
    const { sourceTerminalId, sourcePaths, targetTerminalId, targetDirPath } = readEndpoints(params);
    const options = present({
      mode: readOptionalChoiceParam(params, 'mode', MODES),
      transferId: readOptionalStringParam(params, 'transferId'),
      overwrite: readOptionalBooleanParam(params, 'overwrite'),
      conflictStrategy: readOptionalChoiceParam(params, 'conflictStrategy', CONFLICT_STRATEGIES),
      chunkSize: readOptionalPositiveIntegerParam(params, 'chunkSize'),
    });
    return [sourceTerminalId, sourcePaths, targetTerminalId, targetDirPath, options];
  }),
  'filesystem:startTransfer': filesystem('startTransfer', (params) => [
    present({
      ...readEndpoints(params),
      origin: readOptionalChoiceParam(params, 'origin', ORIGINS) ?? 'user',
      mode: readOptionalChoiceParam(params, 'mode', MODES) ?? 'copy',
      transferId: readOptionalStringParam(params, 'transferId'),
      overwrite: readOptionalBooleanParam(params, 'overwrite'),
      requireDistinctMachine: readOptionalBooleanParam(params, 'requireDistinctMachine'),
      conflictStrategy: readOptionalChoiceParam(params, 'conflictStrategy', CONFLICT_STRATEGIES),
      chunkSize: readOptionalPositiveIntegerParam(params, 'chunkSize'),
      sessionId: readOptionalStringParam(params, 'sessionId'),
      agentRunId: readOptionalStringParam(params, 'agentRunId'),
      toolMessageId: readOptionalStringParam(params, 'toolMessageId'),
    }),
  ]),
  'filesystem:getTransfer': filesystem('getTransfer', (params) => [readStringParam(params, 'transferId')]),
  'filesystem:listTransfers': filesystem('listTransfers', (params) => [
    present({
      includeCompleted: readOptionalBooleanParam(params, 'includeCompleted'),
      origin: readOptionalChoiceParam(params, 'origin', ORIGINS),
      terminalId: readOptionalStringParam(params, 'terminalId'),
      sessionId: readOptionalStringParam(params, 'sessionId'),
      agentRunId: readOptionalStringParam(params, 'agentRunId'),
    }),
  ]),
  'filesystem:cancelTransfer': cancelTransfer,
  'filesystem:cancelTransferTask': cancelTransfer,
  'filesystem:createDirectory': filesystem(
    'createDirectory',
    (params) => [terminalId(params), readStringParam(params, 'dirPath')],
    { answer: ok },
  ),
  'filesystem:createFile': filesystem('createFile', (params) => [terminalId(params), filePath(params)], {
    answer: ok,
  }),
  'filesystem:deletePath': filesystem(
    'deletePath',
    (params) => [terminalId(params), readStringParam(params, 'targetPath'), readRecursion(params)],
    { answer: ok },
  ),
  'filesystem:renamePath': filesystem(
    'renamePath',
    (params) => [
      terminalId(params),
      readStringParam(params, 'sourcePath'),
      readStringParam(params, 'targetPath'),
    ],
    { answer: ok },
  ),
  'system:saveImageAttachment': methodsOf('systemBridge')('saveImageAttachment', ({ payload }) => [
    readSaveImageAttachmentPayload(payload),
  ]),
};

/** Nothing at all empties the file. */
function readContent(params: RequestParameters, name: string): string {
  return params[name] === '' ? '' : readStringParam(params, name);
}

/** Null asks for the tab's own directory, as no path does. */
function readDirPath({ dirPath }: RequestParameters): string | undefined {
  if (dirPath === undefined || dirPath === null) return undefined;
  if (typeof dirPath !== 'string') throw badRequest('dirPath must be string when provided.');
  return dirPath;
}

function readByteLimit(params: RequestParameters): { maxBytes: number } | undefined {
  const maxBytes = readOptionalPositiveIntegerParam(params, 'maxBytes');
  return maxBytes === undefined ? undefined : { maxBytes };
}

function readRecursion(params: RequestParameters): { recursive: boolean } | undefined {
  const recursive = readOptionalBooleanParam(params, 'recursive');
  return recursive === undefined ? undefined : { recursive };
}

function readEndpoints(params: RequestParameters) {
  return {
    sourceTerminalId: readStringParam(params, 'sourceTerminalId'),
    targetTerminalId: readStringParam(params, 'targetTerminalId'),
    targetDirPath: readStringParam(params, 'targetDirPath'),
    sourcePaths: readStringListParam(params, 'sourcePaths', 'sourcePaths must be string[].'),
  };
}
