import type { FileSystemEntry } from '@tovrel/shared/terminals/terminals.ts';
import { Copy, Link, Pencil, Scissors, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Menu, MenuItem, MenuSeparator } from '../shell/kit/Menu.tsx';
import type { FilePanelModel } from './state/FilePanelModel.ts';

export interface FileContextMenu {
  anchor: { x: number; y: number };
  entries: readonly FileSystemEntry[];
}

interface EntryMenuProps extends FileContextMenu {
  model: FilePanelModel;
  onClose(): void;
}

export const EntryMenu = observer(function EntryMenu({ model, anchor, entries, onClose }: EntryMenuProps) {
  const { store, browser, actions, transfers } = model;
  const { filesystem: t, common } = store.i18n.t;
  const { isBusy } = browser;
  const isSingle = entries.length === 1;
  return (
    <Menu anchor={anchor} maxHeight={280} aria-label={entries[0].name} onClose={onClose}>
      <MenuItem
        icon={Copy}
        disabled={isBusy}
        onSelect={() => transfers.setClipboardFromEntries(entries, 'copy')}
      >
        {t.copyPath}
      </MenuItem>
      <MenuItem
        icon={Scissors}
        disabled={isBusy}
        onSelect={() => transfers.setClipboardFromEntries(entries, 'move')}
      >
        {t.cutPath}
      </MenuItem>
      <MenuItem icon={Pencil} disabled={isBusy || !isSingle} onSelect={() => actions.startRename(entries[0])}>
        {t.renamePath}
      </MenuItem>
      <MenuItem icon={Link} disabled={isBusy} onSelect={() => void actions.copyFullPaths(entries)}>
        {isSingle ? t.copyFullPath : t.copyFullPaths}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} danger disabled={isBusy} onSelect={() => actions.askToDelete(entries)}>
        {common.delete}
      </MenuItem>
    </Menu>
  );
});
