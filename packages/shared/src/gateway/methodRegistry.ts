/** A parameter as the catalogue shows it; no method checks its parameters by this. */
export interface GatewayMethodParam {
  /**
   * A coarse kind: `sessionIds` of `agent:deleteChatSessions` shows as `array`, with no word on
   * what its elements are.
   */
  type: 'string' | 'number' | 'boolean' | 'object' | 'array';
  /**
   * Either `true` or absent, so a parameter without this member is a required one.
   */
  optional?: true;
}

/** One method as the gateway describes it to its clients. */
export interface GatewayMethodInfo {
  /**
   * An area and an action with a colon between them. `filterMethods` compares its prefix with this
   * text, so `skills:` finds that whole area.
   */
  name: string;
  /**
   * `gateway:createSession` stands under `session` and the `agentSettings` methods under
   * `settings`, so filtering by category and by name prefix can give different lists.
   */
  category: GatewayMethodCategory;
  /**
   * Text for a reader. For some methods it is also the one place that names the parameters, as
   * with `history:search`, so keep them in it when rewording.
   */
  description: string;
  /** The version that introduced the method. */
  since: string;
  /**
   * Keyed by parameter name. Absence means that the catalogue lists none, not that the method
   * takes none: `settings:import` names its `content` in the description alone.
   */
  params?: Record<string, GatewayMethodParam>;
  /** Present where the running gateway has no service behind the method. */
  available?: false;
}

/** By purpose, which is not always the area in the method's name. */
export const METHOD_CATEGORIES = [
  'gateway',
  'session',
  'agent',
  'terminal',
  'filesystem',
  'system',
  'models',
  'skills',
  'memory',
  'settings',
  'tools',
  'observability',
] as const;

/**
 * Derived from the array, so a new category is added there and nowhere else. Without the `as
 * const` on the array this would widen to `string`, and a misspelt category would compile.
 */
export type GatewayMethodCategory = (typeof METHOD_CATEGORIES)[number];

/**
 * These descriptors are shared: many entries point to the same object, so a change to one at run
 * time would show in all of them. `as const` makes that a compile error here, and keeps `type` a
 * literal, which `GatewayMethodParam` demands.
 */
const STRING = { type: 'string' } as const;
/**
 * Says nothing of range or of whole numbers, though it describes `cols`, `rows` and `fromOffset`.
 */
const NUMBER = { type: 'number' } as const;
/**
 * Describes the `enabled` switch of skills and of built-in tools.
 */
const BOOLEAN = { type: 'boolean' } as const;
/**
 * The members of such an object are not described: a client sees that `config`, `model` or
 * `settings` is an object and no more.
 */
const OBJECT = { type: 'object' } as const;
/**
 * Stands for `sessionIds` and `paths`; the kind of element is left out.
 */
const ARRAY = { type: 'array' } as const;
/**
 * For parameters that may be left out: `dirPath` of `filesystem:list`, and both filters of
 * `gateway:describe`.
 */
const OPTIONAL_STRING = { type: 'string', optional: true } as const;

/**
 * `Name` is inferred from the argument, so the entry for `gateway:ping` has that very text as the
 * type of its `name`. The element type of `CORE_METHODS` is thereby a union from which the known
 * names can be derived. Taking `name` as a plain `string`, or annotating the array as
 * `GatewayMethodInfo[]`, would lose them. A name known only at run time, as in
 * `buildDescribePayload`, simply gives `string`.
 */
function method<Name extends string>(
  name: Name,
  category: GatewayMethodCategory,
  description: string,
  since: string,
  params?: Record<string, GatewayMethodParam>,
): GatewayMethodInfo & { name: Name } {
  // Spreading `undefined` adds nothing, so `gateway:ping` gets no `params` key at all, while
  // `session:get` gets one. An empty object is truthy and would be kept as `params: {}`.
  // `available` is not set here; whoever knows the running services has to add it.
  return { name, category, description, since, ...(params && { params }) };
}

/** The methods of the catalogue, in the order in which clients see them. */
export const CORE_METHODS = [
  method('gateway:ping', 'gateway', 'Liveness check (pong).', '1.0.0'),
  method(
    'gateway:isSameMachine',
    'gateway',
    'Whether the caller is on the same machine as the backend.',
    '1.0.0',
  ),
  method('gateway:createSession', 'session', 'Create an agent session (returns sessionId).', '1.0.0'),
  method('session:list', 'session', 'List chat sessions.', '1.0.0'),
  method(
    'history:search',
    'session',
    'Full-text search across ALL stored chat sessions (v3.2.18). Params: {query, wholeWord?, includeTitles?, sessionLimit?, snippetLimit?}. Returns matching sessions ranked by match count with snippets.',
    '3.2.18',
  ),
  method(
    'settings:listBackups',
    'settings',
    'List timestamped settings backups (v3.2.18). Returns [{name, at, size}] newest-first.',
    '3.2.18',
  ),
  method(
    'settings:restoreBackup',
    'settings',
    'Restore settings from a named backup (v3.2.18). Takes a SAFETY backup of the current state first. Params: {name}.',
    '3.2.18',
  ),
  method(
    'settings:export',
    'settings',
    'Export the current settings.json content as a portable JSON string (v3.2.18).',
    '3.2.18',
  ),
  method(
    'settings:import',
    'settings',
    'Import settings JSON (v3.2.18). Validates it is a JSON object; takes a SAFETY backup before replacing. Params: {content}.',
    '3.2.18',
  ),
  method('session:get', 'session', 'Get one chat session by id.', '1.0.0', { sessionId: STRING }),
  method(
    'agent:startTask',
    'agent',
    'Start an AI agent task and answer once the run has finished (blocking).',
    '1.0.0',
    { sessionId: STRING, userInput: STRING },
  ),
  method(
    'agent:startTaskAsync',
    'agent',
    'Start an AI agent task (async; watch events for progress).',
    '1.0.0',
    { sessionId: STRING, userInput: STRING },
  ),
  method('agent:stopTask', 'agent', 'Stop a running agent task.', '1.0.0', { sessionId: STRING }),
  method('agent:replyMessage', 'agent', 'Reply to a pending agent message (feedback).', '1.0.0'),
  method('agent:replyCommandApproval', 'agent', 'Approve/deny a pending command-approval request.', '1.0.0'),
  method('agent:deleteChatSession', 'agent', 'Delete one chat session.', '1.0.0', { sessionId: STRING }),
  method('agent:deleteChatSessions', 'agent', 'Delete many chat sessions.', '1.0.0', { sessionIds: ARRAY }),
  method('agent:renameSession', 'agent', 'Rename a chat session.', '1.0.0', {
    sessionId: STRING,
    newTitle: STRING,
  }),
  method('agent:branchFromMessage', 'agent', 'Branch a session from a message.', '1.0.0'),
  method('agent:rollbackToMessage', 'agent', 'Rollback a session to a message.', '1.0.0'),
  method('agent:exportHistory', 'agent', 'Export a session history (markdown).', '1.0.0', {
    sessionId: STRING,
  }),
  method('agent:getAllChatHistory', 'agent', 'List all chat history.', '1.0.0'),
  method('agent:loadChatSession', 'agent', 'Load a chat session into the UI.', '1.0.0', { id: STRING }),
  method('agent:getUiMessages', 'agent', 'Get UI messages for a session.', '1.0.0', { id: STRING }),
  method('terminal:list', 'terminal', 'List terminal tabs with runtime state.', '1.0.0'),
  method(
    'terminal:createTab',
    'terminal',
    'Open a terminal tab (ssh/winrm/serial/local) from a config or saved connection.',
    '1.0.0',
    { config: OBJECT },
  ),
  method('terminal:write', 'terminal', 'Write data/keystrokes to a terminal.', '1.0.0', {
    terminalId: STRING,
    data: STRING,
  }),
  method(
    'terminal:writePaths',
    'terminal',
    'Type file paths into the tab, shell-escaped and separated by spaces.',
    '1.0.0',
    { terminalId: STRING, paths: ARRAY },
  ),
  method('terminal:resize', 'terminal', 'Resize a terminal (cols/rows).', '1.0.0', {
    terminalId: STRING,
    cols: NUMBER,
    rows: NUMBER,
  }),
  method('terminal:kill', 'terminal', 'Kill/close a terminal tab.', '1.0.0', { terminalId: STRING }),
  method('terminal:reconnect', 'terminal', 'Reconnect a disconnected SSH tab in place.', '1.0.0', {
    terminalId: STRING,
  }),
  method('terminal:setTitle', 'terminal', 'Rename a terminal tab.', '1.0.0', {
    terminalId: STRING,
    title: STRING,
  }),
  method('terminal:setSelection', 'terminal', 'Record the text that is selected in the tab.', '1.0.0', {
    terminalId: STRING,
    selectionText: STRING,
  }),
  method('terminal:getBufferDelta', 'terminal', 'Read terminal output from an offset (delta).', '1.0.0', {
    terminalId: STRING,
    fromOffset: NUMBER,
  }),
  method(
    'terminal:generateCommandDraft',
    'terminal',
    'Draft a command for a tab from its recent output (paste-before-run).',
    '1.0.0',
    { terminalId: STRING, prompt: STRING, profileId: STRING },
  ),
  method('filesystem:list', 'filesystem', 'List a directory on a host.', '1.0.0', {
    terminalId: STRING,
    dirPath: OPTIONAL_STRING,
  }),
  method('filesystem:readTextFile', 'filesystem', 'Read a text file on a host.', '1.0.0', {
    terminalId: STRING,
    filePath: STRING,
  }),
  method('filesystem:writeTextFile', 'filesystem', 'Write a text file on a host.', '1.0.0', {
    terminalId: STRING,
    filePath: STRING,
    content: STRING,
  }),
  method(
    'filesystem:transferEntries',
    'filesystem',
    'Prepare entries for a cross-host file transfer.',
    '1.0.0',
  ),
  method('filesystem:startTransfer', 'filesystem', 'Start a cross-host file transfer.', '1.0.0'),
  method('filesystem:getTransfer', 'filesystem', 'Get a transfer status.', '1.0.0', { transferId: STRING }),
  method('filesystem:listTransfers', 'filesystem', 'List transfers.', '1.0.0'),
  method('filesystem:cancelTransfer', 'filesystem', 'Cancel a transfer.', '1.0.0', { transferId: STRING }),
  method('filesystem:cancelTransferTask', 'filesystem', 'Cancel a transfer task.', '1.0.0', {
    transferId: STRING,
  }),
  method('filesystem:createDirectory', 'filesystem', 'Create a directory on a host.', '1.0.0', {
    terminalId: STRING,
    dirPath: STRING,
  }),
  method('filesystem:createFile', 'filesystem', 'Create a file on a host.', '1.0.0', {
    terminalId: STRING,
    filePath: STRING,
  }),
  method('filesystem:deletePath', 'filesystem', 'Delete a path on a host.', '1.0.0', {
    terminalId: STRING,
    targetPath: STRING,
  }),
  method('filesystem:renamePath', 'filesystem', 'Rename/move a path on a host.', '1.0.0', {
    terminalId: STRING,
    sourcePath: STRING,
    targetPath: STRING,
  }),
  method('system:saveImageAttachment', 'system', 'Attach an image to the chat.', '1.0.0'),
  method('models:getProfiles', 'models', 'List model profiles.', '1.0.0'),
  method('models:setActiveProfile', 'models', 'Switch the active model profile.', '1.0.0', {
    profileId: STRING,
  }),
  method('models:probe', 'models', 'Probe a model (connectivity/capability).', '1.0.0', { model: OBJECT }),
  method('skills:reload', 'skills', 'Reload skills from disk.', '1.0.0'),
  method('skills:getAll', 'skills', 'List all skills.', '1.0.0'),
  method('skills:getEnabled', 'skills', 'List enabled skills.', '1.0.0'),
  method('skills:create', 'skills', 'Create a skill.', '1.0.0'),
  method('skills:delete', 'skills', 'Delete a skill.', '1.0.0', { fileName: STRING }),
  method('skills:list', 'skills', 'List skills.', '1.0.0'),
  method('skills:setEnabled', 'skills', 'Enable/disable a skill.', '1.0.0', {
    name: STRING,
    enabled: BOOLEAN,
  }),
  method('memory:get', 'memory', 'Get global memory content.', '1.0.0'),
  method('memory:setContent', 'memory', 'Set global memory content.', '1.0.0', { content: STRING }),
  method('agentSettings:get', 'settings', 'Get agent setting profiles.', '1.0.0'),
  method('agentSettings:saveCurrent', 'settings', 'Save current agent settings to a profile slot.', '1.0.0'),
  method('agentSettings:apply', 'settings', 'Apply an agent setting profile.', '1.0.0'),
  method('agentSettings:overwrite', 'settings', 'Overwrite an agent setting profile.', '1.0.0'),
  method('agentSettings:delete', 'settings', 'Delete an agent setting profile.', '1.0.0', {
    profileId: STRING,
  }),
  method(
    'settings:get',
    'settings',
    'Get the full backend settings (incl. connections, automation, observability blocks).',
    '1.0.0',
  ),
  method(
    'settings:set',
    'settings',
    'Patch backend settings (deep-merged + persisted + live-reloaded).',
    '1.0.0',
    { settings: OBJECT },
  ),
  method('settings:getCommandPolicyLists', 'settings', 'Get command-policy allow/ask/deny lists.', '1.0.0'),
  method('settings:addCommandPolicyRule', 'settings', 'Add a rule to a command-policy list.', '1.0.0', {
    listName: STRING,
    rule: STRING,
  }),
  method(
    'settings:deleteCommandPolicyRule',
    'settings',
    'Remove a rule from a command-policy list.',
    '1.0.0',
    { listName: STRING, rule: STRING },
  ),
  method('tools:reloadMcp', 'tools', 'Reload MCP tool servers.', '1.0.0'),
  method('tools:getMcp', 'tools', 'List MCP tools.', '1.0.0'),
  method('tools:setMcpEnabled', 'tools', 'Enable/disable an MCP tool.', '1.0.0'),
  method('tools:getBuiltIn', 'tools', 'List built-in agent tools with enabled state.', '1.0.0'),
  method('tools:getPlugins', 'tools', 'List plugin agent tools (name, plugin, description).', '3.4.0'),
  method('tools:setBuiltInEnabled', 'tools', 'Enable/disable a built-in tool.', '1.0.0', {
    name: STRING,
    enabled: BOOLEAN,
  }),
];

/**
 * Kept outside `CORE_METHODS`, so code that walks that array does not meet it;
 * `buildDescribePayload` puts it in behind the core methods. Its two parameters are the ones that
 * `filterMethods` takes, and both may be left out.
 */
export const DESCRIBE_METHOD = method(
  'gateway:describe',
  'gateway',
  'Self-discovery: return the gateway method registry (this list) — names, categories, descriptions, params, and the version each was introduced. Optionally filter by category or a name prefix.',
  '3.0.0',
  { category: OPTIONAL_STRING, prefix: OPTIONAL_STRING },
);

/**
 * The whole catalogue as one answer. `filterMethods` returns just a list, so a caller that narrows
 * `methods` has to set `count` anew to keep the two in step.
 */
export interface DescribePayload {
  /**
   * A fixed text from `buildDescribePayload`. It does not follow the entries' `since`, which can
   * be later, as the 3.4.0 of `tools:getPlugins` is.
   */
  version: string;
  /**
   * The length of `methods` as built, with `gateway:describe` counted in.
   */
  count: number;
  /**
   * The full list of twelve, whether or not a method falls under each. Without extra methods
   * `observability` is still named here, though no core method belongs to it.
   */
  categories: GatewayMethodCategory[];
  /**
   * Core methods first, then `gateway:describe`, then the extra ones in the order in which they
   * were handed in.
   */
  methods: GatewayMethodInfo[];
}

/** The catalogue with the methods of the observability and operations areas behind it. */
export function buildDescribePayload(
  extraMethods: readonly { name: string; description?: string; since?: string }[],
): DescribePayload {
  // An extra method given as a name alone gets the general description, the category
  // `observability` and the version 2.9.0. The defaults step in for `undefined` only, so an empty
  // description stays empty. Members other than these three are dropped, `params` among them.
  // Names are not compared, so an extra method named like a core one appears twice. The array is
  // new, but the core entries in it are the shared objects: copy an entry before marking it, or
  // the mark stays in the catalogue for later calls.
  const methods = [
    ...CORE_METHODS,
    DESCRIBE_METHOD,
    ...extraMethods.map(({ name, description = 'Observability/SRE RPC method.', since = '2.9.0' }) =>
      method(name, 'observability', description, since),
    ),
  ];
  // The categories are copied because the constant is readonly and the payload's array is not; a
  // caller may change its copy without touching the constant. With two extra methods, `count` is
  // the length of `CORE_METHODS` plus three.
  return { version: '3.0.0', count: methods.length, categories: [...METHOD_CATEGORIES], methods };
}

/** The methods of one category whose names begin with the prefix; what is no text, or an empty one, keeps all. */
export function filterMethods(
  methods: readonly GatewayMethodInfo[],
  { category, prefix }: { category?: unknown; prefix?: unknown },
): GatewayMethodInfo[] {
  // Both conditions must hold: category `session` with prefix `gateway:` leaves just
  // `gateway:createSession` of the core methods. The comparisons are exact and mind upper and
  // lower case, and an unknown category gives an empty list, not an error. An empty category needs
  // its own test because no method has it, whereas every name starts with an empty prefix. The
  // order is kept and the given list is not changed. Inside the callbacks `method` is the entry,
  // not the function above.
  return methods
    .filter((method) => typeof category !== 'string' || category === '' || method.category === category)
    .filter((method) => typeof prefix !== 'string' || method.name.startsWith(prefix));
}
