import { logger } from '@tovrel/shared/util/logger.ts';
import { useEffect, useState } from 'react';
import { PromptTextModal, type PromptTextModalState } from '../shell/kit/PromptTextModal.tsx';
import { listenForTerminalRename } from './runtime/terminalRename.ts';

const log = logger('Terminal');

/** Asks for the new name when "Rename" is chosen in a terminal's menu. */
export function TerminalRenamePrompt() {
  const [prompt, setPrompt] = useState<PromptTextModalState | null>(null);
  useEffect(
    () =>
      listenForTerminalRename(({ terminalId, currentTitle }) =>
        setPrompt({
          title: currentTitle,
          onDone: (name) => {
            if (name) log.inBackground('Renaming a tab', korvash.terminal.setTitle(terminalId, name));
          },
        }),
      ),
    [],
  );
  return <PromptTextModal state={prompt} onClose={() => setPrompt(null)} />;
}
