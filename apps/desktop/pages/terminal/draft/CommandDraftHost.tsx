import { observer } from 'mobx-react-lite';
import { type Ref, type RefObject, useEffect, useImperativeHandle, useMemo } from 'react';
import { getDefaultCommandDraftShortcut, matchesCommandDraftShortcut } from '../../shell/shortcuts.ts';
import type { AppStore } from '../../stores/AppStore.ts';
import { isForFullScreenProgram } from '../isForFullScreenProgram.ts';
import type { TerminalRuntime } from '../runtime/TerminalRuntime.ts';
import { CommandDraftBadge } from './CommandDraftBadge.tsx';
import { CommandDraftFlow, type CommandDraftPosition, type DraftTarget } from './CommandDraftFlow.ts';
import { TerminalCommandDraft } from './TerminalCommandDraft.tsx';
import './commandDraft.css';

export interface CommandDraftHandle {
  openCommandDraft(): void;
}

interface CommandDraftHostProps {
  store: AppStore;
  runtime: TerminalRuntime;
  /** The element in which the shortcut works. */
  host: RefObject<HTMLElement | null>;
  isActive: boolean;
  ref: Ref<CommandDraftHandle>;
}

function toDraftTarget({ terminalId, pasteGate }: TerminalRuntime): DraftTarget {
  return {
    terminalId,
    generate: (prompt, profileId) => korvash.terminal.generateCommandDraft(terminalId, prompt, profileId),
    // The keys stay where they are: the user may type elsewhere by now, and their next Enter would run the command.
    paste: (command) => pasteGate.paste(command, true),
  };
}

/** The command draft of one terminal: its shortcut, popover and badge. */
export const CommandDraftHost = observer(function CommandDraftHost(props: CommandDraftHostProps) {
  const { store, runtime, host, isActive } = props;
  const { t } = store.i18n;
  const shortcut = store.settings?.terminal?.commandDraftShortcut ?? getDefaultCommandDraftShortcut();
  const flow = useMemo(() => new CommandDraftFlow(toDraftTarget(runtime)), [runtime]);
  useEffect(() => flow.mount(), [flow]);
  useEffect(() => (isActive ? flow.deactivate : undefined), [flow, isActive]);
  useImperativeHandle(props.ref, () => flow, [flow]);

  useEffect(() => {
    let pointer: CommandDraftPosition | undefined;
    const notePointer = ({ clientX, clientY }: MouseEvent) => {
      pointer = { left: clientX, top: clientY };
    };
    const openOnShortcut = (event: KeyboardEvent) => {
      if (!matchesCommandDraftShortcut(event, shortcut)) return;
      if (isForFullScreenProgram(event, runtime.term)) return;
      // Also when it opens nothing: to a shell Ctrl+O means "run this line".
      event.preventDefault();
      event.stopPropagation();
      if (!event.repeat && !flow.isPending) flow.openCommandDraft(pointer);
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    host.current?.addEventListener('mousemove', notePointer, options);
    host.current?.addEventListener('keydown', openOnShortcut, options);
    return () => listening.abort();
  }, [flow, host, shortcut, runtime]);

  return (
    <>
      {(flow.isPending || flow.hasFailed) && (
        <CommandDraftBadge hasFailed={flow.hasFailed}>
          {flow.hasFailed ? t.terminal.commandDraftFailed : t.terminal.commandDraftPending}
        </CommandDraftBadge>
      )}
      {flow.isOpen && (
        <TerminalCommandDraft
          store={store}
          shortcut={shortcut}
          position={flow.position}
          firstPrompt={flow.unansweredPrompt}
          onSubmit={flow.submitCommandDraft}
          onCancel={flow.close}
        />
      )}
    </>
  );
});
