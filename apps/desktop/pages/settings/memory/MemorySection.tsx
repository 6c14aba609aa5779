/*
 * Shows the memory file for editing, along with the switches for memory and session logging. While
 * it is mounted, a timer has the store read the file again, and the answers land in the store, not
 * in the draft. The editor shows `memory.text`, which follows the store until the user types and
 * then keeps the typed text. Once the file no longer matches what that text was based on,
 * `isOutdated` brings up the warning and a read-only view of the file.
 */
import { RefreshCw } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { Switch } from '../../shell/kit/Switch.tsx';
import { TextArea } from '../../shell/kit/TextArea.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { showFailureOf } from '../showFailureOf.ts';
import './MemorySection.css';

/** The agent and other editors write to the file too, and nobody tells. */
const REREAD_MS = 2000;

/** The notes that the agent is given with every session, and the recording of terminal output. */
export const MemorySection = observer(function MemorySection({ store, drafts: { memory } }: SectionProps) {
  const t = store.i18n.t.settings;
  // `settings` may be missing, and the two switches read that differently: memory counts as on
  // unless stored as `false`, session logging as off unless stored as `true`.
  const { settings } = store;
  // The first reread comes 2000 ms after mounting. It calls the store and not
  // `memory.reloadMemory`, which would disable the editor while it waits and then drop the unsaved
  // text.
  useEffect(() => {
    const timer = setInterval(store.loadMemory, REREAD_MS);
    // Without this the rereads would go on after the page is left, and a changed `store` would add
    // a second timer.
    return () => clearInterval(timer);
  }, [store]);
  // Say the file holds "a" and the user types "ab". If a reread then brings "ac", Save is
  // disabled, "ac" appears below the editor, and the button in the notice writes "ab" over it
  // through the same `saveMemory`.
  return (
    <Section
      title={t.memory}
      help={t.tooltips.memory}
      actions={
        <>
          <IconButton
            icon={RefreshCw}
            label={t.reloadMemory}
            loading={memory.isBusy}
            onClick={memory.reloadMemory}
          />
          <Button size="sm" onClick={() => showFailureOf(store.openMemoryFile())}>
            {t.openMemoryFile}
          </Button>
          <Button
            size="sm"
            variant="primary"
            // A second click of an impatient hand would replace what the first has only just brought to light.
            disabled={memory.isBusy || !memory.isLoaded || memory.isOutdated}
            onClick={memory.saveMemory}
          >
            {t.saveMemory}
          </Button>
        </>
      }
    >
      {memory.isOutdated && (
        <Notice
          boxed
          tone="warning"
          action={
            <Button size="sm" onClick={memory.saveMemory}>
              {t.replaceMemory}
            </Button>
          }
        >
          {t.memoryChanged}
        </Notice>
      )}
      {!memory.isLoaded && (
        <Notice boxed tone="danger">
          {t.memoryNotLoaded}
        </Notice>
      )}
      <Card>
        <FormRow label={t.memoryEnabled} help={t.tooltips.memory}>
          <Switch checked={settings?.memory?.enabled !== false} onChange={store.setMemoryEnabled} />
        </FormRow>
        <FormRow label={t.sessionLogging} help={t.tooltips.sessionLogging}>
          <Switch
            checked={settings?.sessionLogging?.enabled === true}
            onChange={store.setSessionLoggingEnabled}
          />
        </FormRow>
        <FormRow stacked label={t.memoryFilePath}>
          <Input mono readOnly value={store.memoryFilePath || '-'} />
        </FormRow>
        <FormRow stacked label={t.memoryContent}>
          <TextArea
            mono
            className="memory-editor"
            value={memory.text}
            disabled={memory.isBusy}
            onChange={(event) => memory.edit(event.target.value)}
          />
        </FormRow>
        {memory.isOutdated && (
          <FormRow stacked label={t.memoryInFile}>
            <TextArea mono readOnly className="memory-editor" value={store.memoryContent} />
          </FormRow>
        )}
      </Card>
    </Section>
  );
});
