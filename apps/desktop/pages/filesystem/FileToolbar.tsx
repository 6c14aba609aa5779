import {
  ArrowUp,
  ArrowUpDown,
  ClipboardPaste,
  ClipboardX,
  Copy,
  FilePlus,
  FolderPlus,
  type LucideIcon,
  Pencil,
  RefreshCw,
  Scissors,
  Trash2,
} from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Input } from '../shell/kit/Input.tsx';
import { MenuItem } from '../shell/kit/Menu.tsx';
import { MenuButton } from '../shell/kit/MenuButton.tsx';
import { Toolbar, ToolbarSeparator } from '../shell/kit/Toolbar.tsx';
import { FILESYSTEM_SORT_MODE_VALUES } from './rules/entryOrder.ts';
import type { FilePanelModel } from './state/FilePanelModel.ts';

const SORT_LABELS = {
  'name-asc': 'sortNameAsc',
  'name-desc': 'sortNameDesc',
  'modified-desc': 'sortModifiedNewest',
  'modified-asc': 'sortModifiedOldest',
  'size-desc': 'sortSizeLargest',
  'size-asc': 'sortSizeSmallest',
  'type-asc': 'sortTypeAsc',
  'type-desc': 'sortTypeDesc',
} as const;

export const FileToolbar = observer(function FileToolbar({ model }: { model: FilePanelModel }) {
  const { store, listings, browser, actions, transfers } = model;
  const { filesystem: t, common } = store.i18n.t;
  const { isBusy, currentPath, selectedEntries: selected, state } = browser;
  const hasSelection = selected.length > 0;

  const button = (icon: LucideIcon, label: string, act: () => void, enabled = true) => (
    <IconButton icon={icon} label={label} disabled={isBusy || !enabled} onClick={act} />
  );
  return (
    <Toolbar className="filesystem-toolbar">
      <div className="filesystem-toolbar__navigation">
        {button(ArrowUp, t.openParent, browser.openParent, currentPath !== '' && currentPath !== '/')}
        {button(RefreshCw, common.refresh, () => browser.navigateDirectory(currentPath))}
        <Input
          compact
          mono
          value={state.pathInput}
          title={state.pathInput}
          placeholder={t.pathPlaceholder}
          aria-label={t.pathPlaceholder}
          readOnly={isBusy}
          onChange={(event) => browser.setPathInput(event.target.value)}
          onBlur={() => state.pathInput.trim() || browser.setPathInput(currentPath)}
          onKeyDown={({ key }) => {
            if (key === 'Enter' && !isBusy) browser.openTypedPath();
            if (key === 'Escape') browser.setPathInput(currentPath);
          }}
        />
      </div>
      <div className="filesystem-toolbar__actions">
        {button(FolderPlus, t.createDirectory, () => actions.startCreate('createDirectory'))}
        {button(FilePlus, t.createFile, () => actions.startCreate('createFile'))}
        {button(Pencil, t.renamePath, () => actions.startRename(selected[0]), selected.length === 1)}
        {button(Trash2, common.delete, () => actions.askToDelete(selected), hasSelection)}
        <ToolbarSeparator />
        {store.fileSystemClipboard ? (
          <>
            {button(ClipboardPaste, t.pastePath, transfers.handlePasteClipboard)}
            {button(ClipboardX, t.cancelClipboard, transfers.clearClipboard)}
          </>
        ) : (
          <>
            {button(Copy, t.copyPath, () => transfers.setClipboardFromSelection('copy'), hasSelection)}
            {button(Scissors, t.cutPath, () => transfers.setClipboardFromSelection('move'), hasSelection)}
          </>
        )}
        <MenuButton
          icon={ArrowUpDown}
          label={t[SORT_LABELS[listings.sortMode]]}
          disabled={isBusy || state.entries.length <= 1}
        >
          {FILESYSTEM_SORT_MODE_VALUES.map((mode) => (
            <MenuItem
              key={mode}
              role="menuitemradio"
              checked={mode === listings.sortMode}
              onSelect={() => void listings.setSortMode(mode)}
            >
              {t[SORT_LABELS[mode]]}
            </MenuItem>
          ))}
        </MenuButton>
      </div>
    </Toolbar>
  );
});
