import { encodeClixmlString } from './clixml.ts';

const AUTOMATION = 'System.Management.Automation';
const ENUM_TYPES = ['System.Enum', 'System.ValueType', 'System.Object'];

const APARTMENT_STATE = [`${AUTOMATION}.Runspaces.ApartmentState`, ...ENUM_TYPES];

/** No part of a console exists on this side, so the host uses its own stand-ins. */
const HOST_INFO =
  '<MS><B N="_isHostNull">true</B><B N="_isHostUINull">true</B>' +
  '<B N="_isHostRawUINull">true</B><B N="_useRunspaceHost">true</B></MS>';

/** The types of an object, which later objects of the same types refer to by `refId`. */
function typeNames(refId: number, names: readonly string[]): string {
  return `<TN RefId="${refId}">${names.map((name) => `<T>${name}</T>`).join('')}</TN>`;
}

function typeReference(refId: number): string {
  return `<TNRef RefId="${refId}" />`;
}

function namedObject(refId: number, name: string, content: string): string {
  return `<Obj RefId="${refId}" N="${name}">${content}</Obj>`;
}

function enumObject(refId: number, name: string, types: string, text: string, value: number): string {
  return namedObject(refId, name, `${types}<ToString>${text}</ToString><I32>${value}</I32>`);
}

/** What this side speaks. */
export function sessionCapabilityXml(): string {
  return (
    '<Obj RefId="0"><MS><Version N="protocolversion">2.3</Version><Version N="PSVersion">2.0</Version>' +
    '<Version N="SerializationVersion">1.1.0.1</Version></MS></Obj>'
  );
}

/** Asks for a pool with one runspace, in which scripts run one after another. */
export function initRunspacePoolXml(): string {
  const threadOptions = [`${AUTOMATION}.Runspaces.PSThreadOptions`, ...ENUM_TYPES];
  return [
    '<Obj RefId="0"><MS><I32 N="MinRunspaces">1</I32><I32 N="MaxRunspaces">1</I32>',
    enumObject(1, 'PSThreadOptions', typeNames(0, threadOptions), 'Default', 0),
    enumObject(2, 'ApartmentState', typeNames(1, APARTMENT_STATE), 'UNKNOWN', 2),
    namedObject(3, 'HostInfo', HOST_INFO),
    '<Nil N="ApplicationArguments" /></MS></Obj>',
  ].join('');
}

/** Runs a script without input. */
export function createPipelineXml(script: string): string {
  const streamOptions = [`${AUTOMATION}.Runspaces.RemoteStreamOptions`, ...ENUM_TYPES];
  const commandList = [
    `System.Collections.Generic.List\`1[[${AUTOMATION}.PSObject, ${AUTOMATION}, Version=1.0.0.0, ` +
      'Culture=neutral, PublicKeyToken=31bf3856ad364e35]]',
    'System.Object',
  ];
  const powerShell = [
    '<MS><B N="IsNested">false</B><Nil N="ExtraCmds" />',
    namedObject(5, 'Cmds', `${typeNames(2, commandList)}<LST>${scriptCommand(script)}</LST>`),
    '<S N="History" /><B N="RedirectShellErrorOutputPipe">false</B></MS>',
  ].join('');
  return [
    '<Obj RefId="0"><MS><B N="NoInput">true</B>',
    enumObject(1, 'ApartmentState', typeNames(0, APARTMENT_STATE), 'UNKNOWN', 2),
    enumObject(2, 'RemoteStreamOptions', typeNames(1, streamOptions), 'AddInvocationInfoToErrorRecord', 1),
    '<B N="AddToHistory">false</B>',
    namedObject(3, 'HostInfo', HOST_INFO),
    namedObject(4, 'PowerShell', powerShell),
    '<B N="IsNested">false</B></MS></Obj>',
  ].join('');
}

function scriptCommand(script: string): string {
  const resultTypes = [`${AUTOMATION}.Runspaces.PipelineResultTypes`, ...ENUM_TYPES];
  const mergesNothing = (refId: number, name: string, types = typeReference(3)) =>
    enumObject(refId, name, types, 'None', 0);
  return [
    `<Obj RefId="6"><MS><S N="Cmd">${encodeClixmlString(script)}</S>`,
    '<B N="IsScript">true</B><Nil N="UseLocalScope" />',
    mergesNothing(7, 'MergeMyResult', typeNames(3, resultTypes)),
    mergesNothing(8, 'MergeToResult'),
    mergesNothing(9, 'MergePreviousResults'),
    namedObject(10, 'Args', `${typeReference(2)}<LST />`),
    ...['Error', 'Warning', 'Verbose', 'Debug', 'Information'].map((stream, index) =>
      mergesNothing(11 + index, `Merge${stream}`),
    ),
    '</MS></Obj>',
  ].join('');
}
