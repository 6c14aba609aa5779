/*
 * Builds the parts of one file panel around a single TabListings, through which they share the
 * state of the tabs, and ties them to the store and the host. start() begins the listening and
 * returns the function that ends it; showTab() passes the active tab on to the browser.
 */
import { compareShallow, compareStructural, reaction } from 'mobx';
import type { AppStore } from '../../stores/AppStore.ts';
import type { TerminalTab } from '../../stores/terminals/TerminalTab.ts';
import { parentPath } from '../rules/paths.ts';
import { EntryActions } from './EntryActions.ts';
import { FileBrowser } from './FileBrowser.ts';
import { followFinishedTransfers } from './followFinishedTransfers.ts';
import { PanelTransfers } from './PanelTransfers.ts';
import { TabListings } from './TabListings.ts';

/** All that one file panel keeps. Nothing of it is stored. */
export class FilePanelModel {
  readonly store: AppStore;
  readonly listings = new TabListings();
  readonly browser: FileBrowser;
  readonly actions: EntryActions;
  readonly transfers: PanelTransfers;

  constructor(store: AppStore, tab: TerminalTab) {
    this.store = store;
    this.browser = new FileBrowser(store, this.listings, tab);
    this.actions = new EntryActions(store, this.listings, this.browser);
    this.transfers = new PanelTransfers(store, this.listings, this.browser);
  }

  /** Answers the way to stop. */
  start(): () => void {
    const stopFollowing = followFinishedTransfers(this.store, this.listings);
    const stopHearing = korvash.filesystem.onFileWritten(({ terminalId, filePath }) =>
      this.listings.scheduleDirectoryReload(terminalId, parentPath(filePath) ?? '.', true),
    );
    const stopFollowingConnections = reaction(
      () => new Map(this.store.terminalTabs.map(({ id, runtimeState }) => [id, runtimeState])),
      (states, before) => {
        // A tab seen for the first time has no earlier state and is expired too. Closed tabs are
        // left to the next reaction.
        for (const [id, state] of states) if (before.get(id) !== state) this.listings.expire(id);
      },
      { equals: compareStructural },
    );
    const stopForgetting = reaction(
      () => this.store.terminalTabs.map(({ id }) => id),
      (ids) => this.listings.forgetOthers(new Set(ids)),
      { equals: compareShallow },
    );
    return () => {
      stopFollowing();
      stopHearing();
      stopFollowingConnections();
      stopForgetting();
      // A reload that is already scheduled would otherwise still run after the panel has stopped.
      this.listings.cancelReloads();
    };
  }

  /** A question that was asked about one tab is never answered for another, and a tab that nobody chose begins afresh. */
  showTab(tab: TerminalTab, isChosen = true): void {
    if (tab.id !== this.browser.tab.id) {
      this.actions.closeInlineAction();
      this.actions.closeDeletion();
      this.transfers.dropPendingPaste();
    }
    // Has to come before the browser shows the tab, because a first listing there takes over the
    // typed path found in the state.
    if (!isChosen) this.listings.forgetUserWork(tab.id);
    this.browser.showTab(tab);
  }
}
