import { RefreshCw } from 'lucide-react';
import { observer } from 'mobx-react-lite';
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

/** The notes that the agent is given with every session, and the recording of terminal output. */
export const MemorySection = observer(function MemorySection({ store, drafts: { memory } }: SectionProps) {
  const t = store.i18n.t.settings;
  const { settings } = store;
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
            disabled={memory.isBusy || !memory.isLoaded}
            onClick={memory.saveMemory}
          >
            {t.saveMemory}
          </Button>
        </>
      }
    >
      {memory.isOutdated && (
        <Notice boxed tone="warning">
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
      </Card>
    </Section>
  );
});
