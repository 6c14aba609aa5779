/*
 * Wires up the areas of one window's state and returns them as one object, from which the type
 * StoreAreas is inferred. Areas that share data get the same instances: one settings copy runs
 * through the settings areas, one inventory and one visibility through those for tabs. The
 * constants stand in the order in which they need each other, and where a value comes later or may
 * change, a function is passed in its place. The caller makes i18n and layout beforehand and gets
 * them back among the areas.
 */
import type { LayoutStore } from '../layout/store/LayoutStore.ts';
import type { I18nStore } from '../shell/i18n/I18nStore.ts';
import { ChatSender } from './chat/ChatSender.ts';
import { ChatStore } from './chat/ChatStore.ts';
import { EditorRouting } from './editor/EditorRouting.ts';
import { MonitorSessions } from './monitor/MonitorSessions.ts';
import { AgentConfiguration } from './settings/AgentConfiguration.ts';
import { AgentSkills } from './settings/AgentSkills.ts';
import { AgentTools } from './settings/AgentTools.ts';
import { Appearance } from './settings/Appearance.ts';
import { CatalogueActions } from './settings/CatalogueActions.ts';
import { HostFacts } from './settings/HostFacts.ts';
import { ModelActions } from './settings/ModelActions.ts';
import { OperationsBlocks } from './settings/OperationsBlocks.ts';
import { Preferences } from './settings/Preferences.ts';
import { RemoteAccess } from './settings/RemoteAccess.ts';
import { SavedConnectionActions } from './settings/SavedConnectionActions.ts';
import { SettingsCopy } from './settings/SettingsCopy.ts';
import { VersionCheck } from './settings/VersionCheck.ts';
import { TabVisibility } from './terminals/TabVisibility.ts';
import { TerminalInventory } from './terminals/TerminalInventory.ts';
import { TerminalTabActions } from './terminals/TerminalTabActions.ts';
import { FileTransfers } from './transfers/FileTransfers.ts';
import { WindowClipboards } from './transfers/WindowClipboards.ts';
import { Overlays } from './windows/Overlays.ts';
import { TabArrivals } from './windows/TabArrivals.ts';
import { WindowClosing } from './windows/WindowClosing.ts';
import type { WindowContext } from './windows/windowContext.ts';

export type StoreAreas = ReturnType<typeof buildStoreAreas>;

/** Builds the areas of a window's state and gives each its collaborators. Nothing is asked of the host yet. */
export function buildStoreAreas(context: WindowContext, i18n: I18nStore, layout: LayoutStore) {
  const copy = new SettingsCopy(i18n);
  const facts = new HostFacts(i18n, context.role === 'main');
  const tools = new AgentTools(copy);
  const skills = new AgentSkills(copy);

  const chat = new ChatStore();
  const inventory = new TerminalInventory();
  // The written type breaks a circle of inference: the callback returns what a method of monitor
  // returns, and monitor is itself built from visibility.
  const visibility: TabVisibility = new TabVisibility({
    inventory,
    chat,
    layout,
    isDetachedWindow: context.role === 'detached',
    // monitor is declared further down, which works only because this function runs later. Were
    // TabVisibility to call it from its constructor, reading monitor would throw a ReferenceError.
    onOwnershipChanged: () => monitor.syncMonitorSessions(),
  });
  const overlays = new Overlays();
  const monitor = new MonitorSessions(inventory, visibility, overlays);
  // Reads the settings at each call, so the tab actions see later changes; it gives undefined
  // while there are no settings.
  const savedConnections = () => copy.settings?.connections;
  const arrivals = new TabArrivals({ inventory, chat, visibility, layout });
  const sender = new ChatSender(chat, () => copy.settings?.models.activeProfileId);
  // Handed over as a bare function, so it must keep its own `this`. It can be set only here, once
  // both chat and arrivals exist.
  chat.setSessionsChangedListener(arrivals.handleChatSessionsChanged);

  const transfers = new FileTransfers();
  const editor = new EditorRouting({ i18n, layout, inventory, windowClientId: context.clientId });

  return {
    i18n,
    layout,
    overlays,
    copy,
    preferences: new Preferences(copy),
    operations: new OperationsBlocks(copy),
    facts,
    appearance: new Appearance(copy, i18n),
    tools,
    skills,
    agent: new AgentConfiguration(copy, tools, skills),
    remote: new RemoteAccess(copy),
    version: new VersionCheck(),
    connections: new SavedConnectionActions(copy),
    catalogue: new CatalogueActions(copy),
    models: new ModelActions(copy),
    chat,
    sender,
    inventory,
    visibility,
    tabs: new TerminalTabActions({ inventory, visibility, monitor, layout, savedConnections }),
    arrivals,
    monitor,
    transfers,
    clipboards: new WindowClipboards(),
    editor,
    closing: new WindowClosing({
      chat,
      inventory,
      transfers,
      fileEditor: editor.fileEditor,
      recovery: editor.recovery,
      isMainWindow: context.role === 'main',
    }),
  };
}
