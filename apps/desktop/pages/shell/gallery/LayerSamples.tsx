/*
 * Opens the layers that lie over a page: dialogs, a menu, toasts, the palette and a find bar. A
 * single state names the dialog on show, so no two of them can be open together; buttons and menu
 * items set it and close clears it. Most callbacks only report themselves as a toast, which makes
 * it visible that a control has called back. The find sample stands apart, with its own state and
 * a fixed text to search.
 */
import { Copy, EllipsisVertical, Link, Pencil, Scissors, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Highlighted } from '../Highlighted.tsx';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { ConfirmDialog } from '../kit/ConfirmDialog.tsx';
import { Dialog } from '../kit/Dialog.tsx';
import { Input } from '../kit/Input.tsx';
import { MenuHeading, MenuItem, MenuSeparator } from '../kit/Menu.tsx';
import { MenuButton } from '../kit/MenuButton.tsx';
import { optionsOf } from '../kit/Option.ts';
import { PromptTextModal } from '../kit/PromptTextModal.tsx';
import { Section } from '../kit/Section.tsx';
import { Select } from '../kit/Select.tsx';
import { PanelFindBar } from '../PanelFindBar.tsx';
import { toastStore } from '../state/toastStore.ts';
import { cycleSearchIndex, findTextMatches } from '../textFind.ts';
import { findResultLabel, usePanelFind } from '../usePanelFind.ts';
import { type GalleryStore, report } from './GalleryStore.ts';

/**
 * Repeats words on purpose-sized lines: 'proxy' is found three times and 'timeout' twice, so
 * stepping between matches has somewhere to go.
 */
const CONFIG = 'proxy_pass http://api;\nproxy_connect_timeout 2s;\nproxy_read_timeout 30s;';

export const LayerSamples = observer(function LayerSamples({ store }: { store: GalleryStore }) {
  const { common, filesystem, settings } = store.i18n.t;
  const [shown, show] = useState<'confirm' | 'editor' | 'prompt' | null>(null);
  // Kept out here and not in the dialog, so the choice outlives closing it. Text typed in the
  // dialog's input does not, as the dialog is unmounted.
  const [mode, setMode] = useState('localhost');
  // Serves every way out alike: cancel, confirm, the second choice, Escape and a click on the
  // backdrop.
  const close = () => show(null);
  // Pushes two at once to show them stacked. The second has both an actionLabel and an onAction,
  // and Toast draws its button only when it gets both.
  const pushToasts = () => {
    toastStore.push({ kind: 'success', title: 'Connection saved', message: 'web-01' });
    toastStore.push({
      kind: 'danger',
      title: 'Import failed',
      message: 'Could not parse file.',
      duration: 0,
      actionLabel: 'Retry',
      // Toast calls this before it starts to leave, so the new toast is pushed while the old one
      // is still on show.
      onAction: () => report('Retried'),
    });
  };
  // The card reports a Delete key that bubbles up to it, which tells whether an open menu lets
  // keys through to the panel behind. React passes events up the component tree, even out of a
  // portal. Of the dialogs, two stay mounted and are told by a prop whether to show, while the
  // plain Dialog is mounted only when wanted.
  return (
    <Section title="Layers">
      <Card padded onKeyDown={(event) => event.key === 'Delete' && report('Delete reached the panel')}>
        <div className="gallery__line">
          <Button onClick={() => show('editor')}>Dialog</Button>
          <Button onClick={pushToasts}>Toasts</Button>
          <Button onClick={() => globalThis.__tovrelTogglePalette?.()}>Palette</Button>
          <MenuButton icon={EllipsisVertical} label="More">
            <MenuHeading>nginx.conf</MenuHeading>
            <MenuItem icon={Copy} hint="Ctrl+C" onSelect={() => report('Copied')}>
              {filesystem.copyPath}
            </MenuItem>
            <MenuItem icon={Scissors} disabled onSelect={close}>
              {filesystem.cutPath}
            </MenuItem>
            <MenuItem icon={Pencil} onSelect={() => show('prompt')}>
              {filesystem.renamePath}
            </MenuItem>
            <MenuItem icon={Link} checked onSelect={close}>
              {filesystem.showHiddenFiles}
            </MenuItem>
            <MenuSeparator />
            <MenuItem icon={Trash2} danger onSelect={() => show('confirm')}>
              {common.delete}
            </MenuItem>
          </MenuButton>
        </div>
      </Card>
      <FindSample store={store} />
      <ConfirmDialog
        open={shown === 'confirm'}
        danger
        title={filesystem.pasteConflictTitle}
        message={filesystem.pasteConflictMessage(2, 'nginx.conf, mime.types')}
        cancelText={common.cancel}
        secondaryText={filesystem.keepBothAndPaste}
        confirmText={filesystem.overwriteAndPaste}
        onCancel={close}
        onSecondary={close}
        onConfirm={close}
      />
      <PromptTextModal
        state={
          shown === 'prompt' ? { title: 'nginx.conf', onDone: (name) => report(`Renamed to ${name}`) } : null
        }
        onClose={close}
      />
      {shown === 'editor' && (
        <Dialog
          title={settings.editModel}
          onClose={close}
          onEscape={close}
          onBackdropClick={close}
          footer={
            <Button variant="primary" onClick={close}>
              {common.save}
            </Button>
          }
        >
          <Input placeholder={settings.providerModel} />
          <Select
            aria-label={settings.wsGatewayAccess}
            value={mode}
            options={optionsOf(settings.wsGatewayAccessModes)}
            onChange={setMode}
          />
        </Dialog>
      )}
    </Section>
  );
});

/**
 * Joins usePanelFind, which holds the query and whether the bar is open, with the current match's
 * index, which is held here. Keys are taken in the capture phase, so the hook sees them before
 * anything inside the card does.
 */
const FindSample = observer(function FindSample({ store }: { store: GalleryStore }) {
  const find = usePanelFind();
  const [index, setIndex] = useState(0);
  // Trimmed for the search only; the bar keeps showing what was typed. A query of 'timeout' with a
  // space after it still finds both places.
  const matches = findTextMatches(CONFIG, find.query.trim());
  return (
    <Card padded className="gallery__panel" onKeyDownCapture={find.onKeyDownCapture}>
      <div>
        <Button size="sm" onClick={find.open}>
          Find
        </Button>
      </div>
      <pre>
        <Highlighted text={CONFIG} matches={matches} />
      </pre>
      {find.isOpen && (
        <PanelFindBar
          inputRef={find.inputRef}
          value={find.query}
          placeholder={store.i18n.t.fileEditor.searchPlaceholder}
          resultLabel={findResultLabel(store.i18n.t, find.query, index, matches.length)}
          disableNavigation={matches.length === 0}
          onChange={(query) => {
            find.setQuery(query);
            // A new query has its own matches, and the old index could lie past their end: index 2
            // is the last of three for 'proxy', but 'timeout' has only 0 and 1.
            setIndex(0);
          }}
          onPrevious={() => setIndex(cycleSearchIndex(index, matches.length, 'previous'))}
          onNext={() => setIndex(cycleSearchIndex(index, matches.length, 'next'))}
          onClose={find.close}
        />
      )}
    </Card>
  );
});
