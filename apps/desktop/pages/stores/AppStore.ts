// biome-ignore-all format: a table, one member a line
import type { LayoutSettings } from '@tovrel/shared/settings/settings.ts';
import { LayoutStore } from '../layout/store/LayoutStore.ts';
import { I18nStore } from '../shell/i18n/I18nStore.ts';
import { buildStoreAreas } from './StoreAreas.ts';
import { WindowStartup } from './WindowStartup.ts';
import { readWindowContext } from './windows/windowContext.ts';

/**
 * The state of one window, as its views see it. This is only the front: each member stands, with its comment, in
 * the area that its line names. Every value is observable, and every operation can be handed on as a callback.
 */
export class AppStore {
  /**
   * Field initialisers run from top to bottom, and those below read fields set above them, so the
   * order of this first block matters. The context is read once, and the same object goes to the
   * areas and to the startup, so they cannot disagree about the window's role.
   */
  readonly #context = readWindowContext();
  readonly windowRole = this.#context.role;
  readonly windowClientId = this.#context.clientId;
  readonly detachedSourceClientId = this.#context.sourceClientId;
  readonly isDetachedWindow = this.windowRole === 'detached';
  /**
   * A function, not a flag: it has to be called, as a bare `store.shouldPersistLayout` in a
   * condition is true in every window. A detached window answers false.
   */
  readonly shouldPersistLayout = () => !this.isDetachedWindow;

  readonly i18n = new I18nStore();
  /**
   * The layout store gets this object while it is half built: only the context fields and i18n are
   * set by then. Its constructor must not touch the members further down, since a getter such as
   * terminalTabs would read #areas before it exists and throw. It can use them once construction
   * is over.
   */
  readonly layout: LayoutStore = new LayoutStore(this);
  /**
   * Has to stand after i18n and layout, which it hands on, and before everything below, which
   * copies functions out of the areas while the store is being constructed.
   */
  readonly #areas = buildStoreAreas(this.#context, this.i18n, this.layout);
  readonly #startup = new WindowStartup(this.#context, this.#areas);
  readonly chat = this.#areas.chat;
  readonly fileEditor = this.#areas.editor.fileEditor;
  readonly closing = this.#areas.closing;

  /**
   * Values are getters and operations are fields, throughout the class. A getter asks the area on
   * each read; a field set to `this.#startup.isBootstrapped` would keep the value from
   * construction for good.
   */
  get isBootstrapped() { return this.#startup.isBootstrapped; }
  get historyMigrationState() { return this.#startup.historyMigrationState; }
  /**
   * Copied as a bare function, like many operations below, so it is called with the store as
   * `this`, or with none when handed on as a callback. The area's function must therefore keep
   * hold of its own object, for instance as an arrow function field; a plain method would look for
   * its fields here.
   */
  readonly bootstrap = this.#startup.bootstrap;

  get view() { return this.#areas.overlays.view; }
  get settingsSection() { return this.#areas.overlays.settingsSection; }
  readonly setSettingsSection = this.#areas.overlays.setSettingsSection;
  /**
   * The three flags compare one value, so no two can be true at once, and with the view at 'main'
   * all are false.
   */
  get isSettings() { return this.view === 'settings'; }
  get isConnections() { return this.view === 'connections'; }
  get isDashboard() { return this.view === 'dashboard'; }
  readonly openSettings = () => this.#areas.overlays.show('settings');
  readonly openConnections = () => this.#areas.overlays.show('connections');
  readonly openDashboard = () => this.#areas.overlays.show('dashboard');
  readonly closeOverlay = () => this.#areas.overlays.show('main');
  /**
   * Decided when called, not when built. From 'settings' it goes to 'main'; from 'main' it goes to
   * 'settings', and so it does from 'connections', where it switches overlays and closes nothing.
   */
  readonly toggleSettings = () => this.#areas.overlays.show(this.isSettings ? 'main' : 'settings');
  /**
   * The same function under a second name, so it also leaves the connections or the dashboard
   * view. It must stay below closeOverlay, or it would copy undefined.
   */
  readonly closeSettings = this.closeOverlay;

  /**
   * Can be null, even after isBootstrapped has turned true: a window whose settings could not be
   * read starts all the same. Readers need `?.` or a check, as buildStoreAreas has for the
   * connections and the active profile.
   */
  get settings() { return this.#areas.copy.settings; }
  /**
   * One flag for the one settings copy, which the preferences, connections, catalogue, models and
   * other areas share, so it is not tied to the area whose view shows it.
   */
  get isSavingSettings() { return this.#areas.copy.isWriting; }
  readonly fetchCombinedSettings = this.#areas.copy.fetchCombinedSettings;
  readonly rereadSettings = this.#areas.copy.reread;
  readonly applyBackendSettingsUpdate = this.#areas.copy.applyBackendSettingsUpdate;
  /** For the layout store, which writes its own entry. */
  readonly applyLayoutSettings = (layout: Partial<LayoutSettings>) => this.#areas.copy.note(() => ({ layout }));

  get unreadableFiles() { return this.#areas.facts.unreadableFiles; }
  get gatewayInForce() { return this.#areas.facts.gatewayInForce; }
  readonly loadHostFacts = this.#areas.facts.load;
  readonly rereadFile = this.#areas.facts.rereadFile;
  readonly describeUnreadableFile = this.#areas.facts.describe;

  get customThemes() { return this.#areas.appearance.customThemes; }
  get terminalWidgetTheme() { return this.#areas.appearance.terminalWidgetTheme; }
  readonly setLanguage = this.#areas.appearance.setLanguage;
  readonly setThemeId = this.#areas.appearance.setThemeId;
  readonly ensureThemeExists = this.#areas.appearance.ensureThemeExists;
  readonly reloadCustomThemes = this.#areas.appearance.reloadCustomThemes;
  readonly openCustomThemeFile = this.#areas.appearance.openCustomThemeFile;

  get panelTabDisplayMode() { return this.#areas.preferences.panelTabDisplayMode; }
  get chatDisplayMode() { return this.#areas.preferences.chatDisplayMode; }
  get preventSleepWhileRunning() { return this.#areas.preferences.preventSleepWhileRunning; }
  get commandDraftProfileId() { return this.#areas.preferences.commandDraftProfileId; }
  readonly setPanelTabDisplayMode = this.#areas.preferences.setPanelTabDisplayMode;
  readonly setChatDisplayMode = this.#areas.preferences.setChatDisplayMode;
  readonly setPreventSleepWhileRunning = this.#areas.preferences.setPreventSleepWhileRunning;
  readonly setCommandDraftProfileId = this.#areas.preferences.setCommandDraftProfileId;
  readonly setTerminalSettings = this.#areas.preferences.setTerminalSettings;
  readonly setCommandPolicyMode = this.#areas.preferences.setCommandPolicyMode;
  readonly setMemoryEnabled = this.#areas.preferences.setMemoryEnabled;
  readonly setRecursionLimit = this.#areas.preferences.setRecursionLimit;
  readonly setDebugMode = this.#areas.preferences.setDebugMode;
  readonly setSessionLoggingEnabled = this.#areas.preferences.setSessionLoggingEnabled;
  readonly getExperimentalSettingsSnapshot = this.#areas.preferences.getExperimentalSettingsSnapshot;
  readonly updateExperimentalSettings = this.#areas.preferences.updateExperimentalSettings;
  /**
   * The seven operations from here on belong to the operations area, not to preferences. Both are
   * built on the same settings copy, so they work from the same state.
   */
  readonly saveCostSettings = this.#areas.operations.saveCostSettings;
  readonly saveAlertChannels = this.#areas.operations.saveAlertChannels;
  readonly saveOncallChannels = this.#areas.operations.saveOncallChannels;
  readonly saveCloudAccounts = this.#areas.operations.saveCloudAccounts;
  readonly savePluginSettings = this.#areas.operations.savePluginSettings;
  readonly addZavioApiKey = this.#areas.operations.addZavioApiKey;
  readonly savePellamarSettings = this.#areas.operations.savePellamarSettings;
  /**
   * experimentalSwitch is called once here, with the name of the setting, and what it returns is
   * kept as the setter. Callers therefore get the same function each time and pass no name. The
   * string, not the member's name, picks the setting, so the two have to be kept in step by hand.
   */
  readonly setRuntimeThinkingCorrectionEnabled = this.#areas.preferences.experimentalSwitch('runtimeThinkingCorrectionEnabled');
  readonly setTaskFinishGuardEnabled = this.#areas.preferences.experimentalSwitch('taskFinishGuardEnabled');
  readonly setFirstTurnThinkingModelEnabled = this.#areas.preferences.experimentalSwitch('firstTurnThinkingModelEnabled');
  readonly setExecCommandActionModelEnabled = this.#areas.preferences.experimentalSwitch('execCommandActionModelEnabled');
  readonly setWriteStdinActionModelEnabled = this.#areas.preferences.experimentalSwitch('writeStdinActionModelEnabled');

  get mcpTools() { return this.#areas.tools.mcpTools; }
  get builtInTools() { return this.#areas.tools.builtInTools; }
  get pluginTools() { return this.#areas.tools.pluginTools; }
  readonly loadTools = this.#areas.tools.loadTools;
  readonly reloadPluginTools = this.#areas.tools.reloadPluginTools;
  readonly reloadMcpTools = this.#areas.tools.reloadMcpTools;
  readonly setMcpToolEnabled = this.#areas.tools.setMcpToolEnabled;
  readonly setBuiltInToolEnabled = this.#areas.tools.setBuiltInToolEnabled;
  readonly openMcpConfig = this.#areas.tools.openMcpConfig;

  get skills() { return this.#areas.skills.skills; }
  readonly loadSkills = this.#areas.skills.loadSkills;
  readonly reloadSkills = this.#areas.skills.reloadSkills;
  readonly setSkillEnabled = this.#areas.skills.setSkillEnabled;
  readonly createSkill = this.#areas.skills.createSkill;
  readonly editSkill = this.#areas.skills.editSkill;
  readonly deleteSkill = this.#areas.skills.deleteSkill;
  readonly openSkillsFolder = this.#areas.skills.openSkillsFolder;

  /**
   * The agent area was built with the settings copy and with the tools and skills areas read
   * above. They are the same objects, so a change that it makes in them shows in mcpTools or
   * skills, with no copy here to bring up to date.
   */
  get commandPolicyLists() { return this.#areas.agent.commandPolicyLists; }
  get memoryFilePath() { return this.#areas.agent.memoryFilePath; }
  get memoryContent() { return this.#areas.agent.memoryContent; }
  get agentSettingState() { return this.#areas.agent.agentSettingState; }
  get agentSettingWarnings() { return this.#areas.agent.agentSettingWarnings; }
  readonly loadCommandPolicyLists = this.#areas.agent.loadCommandPolicyLists;
  readonly addCommandPolicyRule = this.#areas.agent.addCommandPolicyRule;
  readonly deleteCommandPolicyRule = this.#areas.agent.deleteCommandPolicyRule;
  readonly openCommandPolicyFile = this.#areas.agent.openCommandPolicyFile;
  readonly loadMemory = this.#areas.agent.loadMemory;
  readonly saveMemoryContent = this.#areas.agent.saveMemoryContent;
  readonly openMemoryFile = this.#areas.agent.openMemoryFile;
  readonly saveCurrentAgentSetting = this.#areas.agent.saveCurrentAgentSetting;
  readonly applyAgentSetting = this.#areas.agent.applyAgentSetting;
  readonly overwriteAgentSetting = this.#areas.agent.overwriteAgentSetting;
  readonly deleteAgentSetting = this.#areas.agent.deleteAgentSetting;
  readonly clearAgentSettingWarnings = this.#areas.agent.clearAgentSettingWarnings;

  /**
   * Access tokens, the gateway's settings and mobile web sit in one area, which works on the
   * shared settings copy. gatewayInForce, by contrast, comes from the host facts, so the gateway
   * as set and the gateway in force are read from different places.
   */
  get accessTokens() { return this.#areas.remote.accessTokens; }
  get mobileWebStatus() { return this.#areas.remote.mobileWebStatus; }
  readonly loadAccessTokens = this.#areas.remote.loadAccessTokens;
  readonly createAccessToken = this.#areas.remote.createAccessToken;
  readonly deleteAccessToken = this.#areas.remote.deleteAccessToken;
  readonly setWsGatewayAccess = this.#areas.remote.setWsGatewayAccess;
  readonly setWsGatewayPort = this.#areas.remote.setWsGatewayPort;
  readonly setWsGatewayCidrs = this.#areas.remote.setWsGatewayCidrs;
  readonly setWsGatewayCustomCidrs = this.#areas.remote.setWsGatewayCustomCidrs;
  readonly parseWsGatewayCidrsInput = this.#areas.remote.parseWsGatewayCidrsInput;
  readonly updateWsGatewaySettings = this.#areas.remote.updateWsGatewaySettings;
  readonly loadMobileWebStatus = this.#areas.remote.loadMobileWebStatus;
  readonly startMobileWeb = this.#areas.remote.startMobileWeb;
  readonly stopMobileWeb = this.#areas.remote.stopMobileWeb;
  readonly setMobileWebPort = this.#areas.remote.setMobileWebPort;

  get versionInfo() { return this.#areas.version.versionInfo; }
  get versionCheckInProgress() { return this.#areas.version.versionCheckInProgress; }
  /**
   * Any difference between the versions raises it, not only a newer one: with 2.0.0 running and
   * 1.0.0 reported as the latest, it turns true.
   */
  get showVersionUpdateDialog() { return this.#areas.version.showVersionUpdateDialog; }
  readonly loadVersionState = this.#areas.version.loadVersionState;
  /**
   * One check runs at a time. A call during a running check sends no second request and returns
   * without waiting for the first, so a caller has to watch versionInfo for the result and cannot
   * rely on the promise alone.
   */
  readonly checkVersion = this.#areas.version.checkVersion;
  readonly closeVersionUpdateDialog = this.#areas.version.closeVersionUpdateDialog;
  readonly openVersionDownload = this.#areas.version.openVersionDownload;

  readonly importPuttySessions = this.#areas.connections.importPuttySessions;
  /**
   * saver and deleter are called once for each kind, and the functions they return are kept. The
   * key picks the kind, so both lines of a pair have to carry the same one. The keys are not
   * uniform: 'ssh', 'winrm' and 'serial', but the plurals 'proxies' and 'tunnels'.
   */
  readonly saveSshConnection = this.#areas.connections.saver('ssh');
  readonly deleteSshConnection = this.#areas.connections.deleter('ssh');
  readonly saveWinrmConnection = this.#areas.connections.saver('winrm');
  readonly deleteWinrmConnection = this.#areas.connections.deleter('winrm');
  readonly saveSerialConnection = this.#areas.connections.saver('serial');
  readonly deleteSerialConnection = this.#areas.connections.deleter('serial');
  readonly saveProxy = this.#areas.connections.saver('proxies');
  readonly deleteProxy = this.#areas.connections.deleter('proxies');
  readonly saveTunnel = this.#areas.connections.saver('tunnels');
  readonly deleteTunnel = this.#areas.connections.deleter('tunnels');

  readonly saveAutomationSlice = this.#areas.catalogue.saveAutomationSlice;
  /**
   * Groups have a removal of their own, where the other kinds below use deleter with a key, so a
   * rule added to deleter need not hold for groups.
   */
  readonly deleteGroup = this.#areas.catalogue.deleteGroup;
  readonly saveGroup = this.#areas.catalogue.saver('groups');
  readonly saveScript = this.#areas.catalogue.saver('scripts');
  readonly deleteScript = this.#areas.catalogue.deleter('scripts');
  readonly saveScheduledTask = this.#areas.catalogue.saver('scheduledTasks');
  readonly deleteScheduledTask = this.#areas.catalogue.deleter('scheduledTasks');
  readonly saveTemplate = this.#areas.catalogue.saver('templates');
  readonly deleteTemplate = this.#areas.catalogue.deleter('templates');
  readonly savePlaybook = this.#areas.catalogue.saver('playbooks');
  readonly deletePlaybook = this.#areas.catalogue.deleter('playbooks');
  readonly saveTrigger = this.#areas.catalogue.saver('triggers');
  readonly deleteTrigger = this.#areas.catalogue.deleter('triggers');

  readonly saveModel = this.#areas.models.saveModel;
  readonly deleteModel = this.#areas.models.deleteModel;
  readonly saveProfile = this.#areas.models.saveProfile;
  readonly deleteProfile = this.#areas.models.deleteProfile;
  readonly setActiveProfile = this.#areas.models.setActiveProfile;

  get terminalTabs() { return this.#areas.inventory.terminalTabs; }
  get terminalTabsHydrated() { return this.#areas.inventory.terminalTabsHydrated; }
  get activeTerminalId() { return this.#areas.inventory.activeTerminalId; }
  get activeTerminal() { return this.#areas.inventory.activeTerminal; }
  get pickedTerminalId() { return this.#areas.inventory.pickedTerminalId; }
  get fileSystemTabs() { return this.#areas.inventory.fileSystemTabs; }
  /**
   * The number of entries in the monitor's own map, not in the inventory that the lines around it
   * read, so it can differ from terminalTabs.length. Only the size is handed out, so views cannot
   * change the map through it.
   */
  get sampledTabCount() { return this.#areas.monitor.monitorStateByTerminalId.size; }
  get monitorTabs() { return this.#areas.inventory.monitorTabs; }
  readonly getTerminalTab = this.#areas.inventory.getTerminalTab;
  readonly setActiveTerminal = this.#areas.inventory.setActiveTerminal;
  readonly pickTerminal = this.#areas.inventory.pickTerminal;
  readonly supportsFilesystemForTabId = this.#areas.inventory.supportsFilesystemForTabId;
  readonly getPreferredLocalTerminalId = this.#areas.inventory.getPreferredLocalTerminalId;
  readonly getUniqueTerminalTitle = this.#areas.inventory.getUniqueTerminalTitle;

  readonly setTabWindowOpener = this.#areas.tabs.setWindowOpener;
  readonly createLocalTab = this.#areas.tabs.createLocalTab;
  readonly createSshTab = this.#areas.tabs.createSshTab;
  readonly createWinrmTab = this.#areas.tabs.createWinrmTab;
  readonly createSerialTab = this.#areas.tabs.createSerialTab;
  readonly startTerminalRuntime = this.#areas.tabs.startTerminalRuntime;
  readonly startWaitingTabs = this.#areas.tabs.startWaitingTabs;
  readonly isKnownToHost = this.#areas.tabs.isKnownToHost;
  readonly reconcileTerminalTabs = this.#areas.tabs.reconcileTerminalTabs;
  readonly reconnectTerminal = this.#areas.tabs.reconnectTerminal;
  readonly holdWork = this.#areas.tabs.holdWork;
  readonly closeTab = this.#areas.tabs.closeTab;

  readonly getOwnedTabIds = this.#areas.visibility.getOwnedTabIds;
  readonly getLayoutBindableTabIds = this.#areas.visibility.getLayoutBindableTabIds;
  readonly collectAssignedTabsByKind = this.#areas.visibility.collectAssignedTabsByKind;
  readonly hideTabsFromLayout = this.#areas.visibility.hideTabsFromLayout;
  readonly showTabsInLayout = this.#areas.visibility.showTabsInLayout;
  readonly suppressTabs = this.#areas.visibility.suppressTabs;
  readonly unsuppressTabs = this.#areas.visibility.unsuppressTabs;

  /**
   * Besides being called from here, this area is set as the chat's listener for changed sessions,
   * so it also acts without a call from a view.
   */
  readonly materializeTransferredTabs = this.#areas.arrivals.materializeTransferredTabs;
  readonly hydrateTransferredTabs = this.#areas.arrivals.hydrateTransferredTabs;
  readonly openChatSessionFromHistory = this.#areas.arrivals.openChatSessionFromHistory;

  /**
   * Goes through an area of its own and not through store.chat, since sending also draws on the
   * active profile, which the chat store is not given.
   */
  readonly sendChatMessage = this.#areas.sender.sendChatMessage;

  get monitorEnabledSources() { return this.#areas.monitor.monitorEnabledSources; }
  readonly getMonitorTerminalState = this.#areas.monitor.getMonitorTerminalState;
  readonly isMonitorSourceEnabled = this.#areas.monitor.isMonitorSourceEnabled;
  readonly setMonitorEnabled = this.#areas.monitor.setMonitorEnabled;

  get fileTransferTasks() { return this.#areas.transfers.fileTransferTasks; }
  readonly startFileTransfer = this.#areas.transfers.startFileTransfer;
  readonly cancelFileTransferTask = this.#areas.transfers.cancelFileTransferTask;

  get fileSystemClipboard() { return this.#areas.clipboards.fileSystemClipboard; }
  readonly setFileSystemClipboard = this.#areas.clipboards.setFileSystemClipboard;
  readonly clearFileSystemClipboard = this.#areas.clipboards.clearFileSystemClipboard;
  readonly setTerminalSelection = this.#areas.clipboards.setTerminalSelection;
  readonly getTerminalSelection = this.#areas.clipboards.getTerminalSelection;

  /**
   * These come from EditorRouting, which has the layout, the inventory and this window's client id
   * to hand. fileEditor above is the editor itself, and going to it directly passes by that
   * routing.
   */
  readonly openFileEditorFromFileSystem = this.#areas.editor.openFileEditorFromFileSystem;
  readonly openDetachedFileEditorForPath = this.#areas.editor.openDetachedFileEditorForPath;
  readonly canClosePanel = this.#areas.editor.canClosePanel;
  readonly onPanelRemoved = this.#areas.editor.onPanelRemoved;
}
