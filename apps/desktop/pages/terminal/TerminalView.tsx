import { memo, useEffect, useRef } from 'react';
import type { AppStore } from '../stores/AppStore.ts';
import type { TerminalTab } from '../stores/terminals/TerminalTab.ts';
import { BroadcastBar } from './BroadcastBar.tsx';
import { type CommandDraftHandle, CommandDraftHost } from './draft/CommandDraftHost.tsx';
import { PasteQuestion } from './PasteQuestion.tsx';
import { runtimePool } from './runtime/runtimePool.ts';
import { TerminalRenamePrompt } from './TerminalRenamePrompt.tsx';
import {
  createTerminalSearchHandle,
  NO_SEARCH_RESULTS,
  type TerminalSearchHandle,
  type TerminalSearchResults,
} from './terminalSearch.ts';
import { useTerminalRuntime } from './useTerminalRuntime.ts';
import '@xterm/xterm/css/xterm.css';
import './TerminalView.css';

export type TerminalViewHandle = TerminalSearchHandle & CommandDraftHandle;

interface TerminalViewProps {
  store: AppStore;
  tab: TerminalTab;
  isActive: boolean;
  /** The panel's views by tab id, where this one enters itself. */
  handles: Map<string, TerminalViewHandle>;
  /** Called only while the view is active. */
  onSearchResultsChange(results: TerminalSearchResults): void;
}

/** One tab's terminal. Its output never passes through React. */
export const TerminalView = memo(function TerminalView(props: TerminalViewProps) {
  const { store, tab, isActive, handles, onSearchResultsChange } = props;
  const host = useRef<HTMLDivElement>(null);
  const draft = useRef<CommandDraftHandle>(null);
  const runtime = useTerminalRuntime(store, tab, host, isActive);

  useEffect(() => {
    handles.set(tab.id, {
      ...createTerminalSearchHandle(tab.id, () => onSearchResultsChange(NO_SEARCH_RESULTS)),
      openCommandDraft: () => draft.current?.openCommandDraft(),
    });
    return () => void handles.delete(tab.id);
  }, [handles, tab.id, onSearchResultsChange]);

  useEffect(() => {
    if (!isActive) return;
    const subscription = runtimePool.get(tab.id)?.searchAddon.onDidChangeResults(onSearchResultsChange);
    return () => subscription?.dispose();
  }, [tab.id, isActive, onSearchResultsChange]);

  return (
    <div className="terminal-view" data-terminal-id={tab.id} hidden={!isActive}>
      <div ref={host} className="terminal-host" />
      <BroadcastBar store={store} terminalId={tab.id} />
      {runtime && (
        <CommandDraftHost ref={draft} store={store} runtime={runtime} host={host} isActive={isActive} />
      )}
      {runtime && isActive && <PasteQuestion store={store} gate={runtime.pasteGate} />}
      <TerminalRenamePrompt />
    </div>
  );
});
