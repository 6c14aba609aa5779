/*
 * Builds the rows for language, display, debugging, sleep and terminals out of three small
 * helpers. Each control reads its value from the store and hands a change straight back to it, so
 * nothing is kept here. Language and display options have a setter each, whereas the terminal
 * options share setTerminalSettings, which receives an object with just the changed key. The texts
 * are looked up by the same name as the setting, which ties the names of settings, labels and
 * tooltips together.
 */
import { DEFAULT_UI_SETTINGS } from '@tovrel/shared/settings/uiSettings.ts';
import { MAX_SCROLLBACK } from '@tovrel/shared/terminals/scrollback.ts';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import { Card } from '../../shell/kit/Card.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { Section } from '../../shell/kit/Section.tsx';
import { Select } from '../../shell/kit/Select.tsx';
import { Switch } from '../../shell/kit/Switch.tsx';
import { ShortcutRecorder } from '../../shell/ShortcutRecorder.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { SettledNumericInput } from '../SettledNumericInput.tsx';

/** Each in its own language, so that a user finds theirs from any other. */
const LANGUAGES = optionsOf({ en: 'English', 'zh-CN': '简体中文' });

/**
 * Stands in until store.settings exists, so that the terminal controls have values to show. The
 * two flags come after the spread and so win over anything the defaults say about them.
 */
const TERMINAL_BEFORE_LOAD = {
  ...DEFAULT_UI_SETTINGS.terminal,
  copyOnSelect: false,
  rightClickToPaste: false,
};

/** The preferences of the windows and of their terminals. */
export const GeneralSection = observer(function GeneralSection({ store }: SectionProps) {
  const t = store.i18n.t.settings;
  const terminal = store.settings?.terminal ?? TERMINAL_BEFORE_LOAD;

  // The type admits a name just where both a label and a tooltip exist, so a row lacking either
  // text fails to compile.
  const row = (name: keyof typeof t & keyof typeof t.tooltips, control: ReactNode) => (
    <FormRow label={t[name]} help={t.tooltips[name]}>
      {control}
    </FormRow>
  );
  // The name picks the label, the current value and the key to write: numberRow('fontSize', 6,
  // 100) ends in setTerminalSettings({ fontSize: value }). Fractions are allowed for lineHeight
  // alone, whose range of 1 to 5 would be too coarse in whole numbers.
  const numberRow = (name: 'fontSize' | 'lineHeight' | 'scrollback', min: number, max: number) =>
    row(
      name,
      <SettledNumericInput
        value={terminal[name]}
        min={min}
        max={max}
        allowFloat={name === 'lineHeight'}
        onChange={(value) => store.setTerminalSettings({ [name]: value })}
      />,
    );
  // Same scheme as numberRow for the on/off options; the union of names keeps out settings that
  // are not booleans.
  const switchRow = (name: 'cursorBlink' | 'copyOnSelect' | 'rightClickToPaste') =>
    row(
      name,
      <Switch checked={terminal[name]} onChange={(on) => store.setTerminalSettings({ [name]: on })} />,
    );

  // Setters such as store.setLanguage are passed as bare functions, so they have to work without
  // being called on the store. The debug switch compares with true, which gives it a definite
  // false while the settings are still missing.
  return (
    <>
      <Section title={t.general}>
        <Card>
          {row(
            'language',
            <Select value={store.i18n.locale} options={LANGUAGES} onChange={store.setLanguage} />,
          )}
          {row(
            'tabDisplayMode',
            <Select
              value={store.panelTabDisplayMode}
              options={optionsOf(t.tabDisplayModes)}
              onChange={store.setPanelTabDisplayMode}
            />,
          )}
          {row(
            'debugMode',
            <Switch checked={store.settings?.debugMode === true} onChange={store.setDebugMode} />,
          )}
          {row(
            'chatDisplayMode',
            <Select
              value={store.chatDisplayMode}
              options={optionsOf(t.chatDisplayModes)}
              onChange={store.setChatDisplayMode}
            />,
          )}
          {row(
            'preventSleepWhileRunning',
            <Switch checked={store.preventSleepWhileRunning} onChange={store.setPreventSleepWhileRunning} />,
          )}
        </Card>
      </Section>
      <Section title={t.terminal}>
        <Card>
          {numberRow('fontSize', 6, 100)}
          {numberRow('lineHeight', 1, 5)}
          {numberRow('scrollback', 0, MAX_SCROLLBACK)}
          {row(
            'cursorStyle',
            <Select
              value={terminal.cursorStyle}
              options={optionsOf(t.cursorStyles)}
              onChange={(cursorStyle) => store.setTerminalSettings({ cursorStyle })}
            />,
          )}
          {switchRow('cursorBlink')}
          {switchRow('copyOnSelect')}
          {switchRow('rightClickToPaste')}
          {row(
            'commandDraftShortcut',
            <ShortcutRecorder
              value={terminal.commandDraftShortcut}
              disabledLabel={t.shortcutDisabled}
              listeningLabel={t.shortcutListening}
              onChange={(commandDraftShortcut) => store.setTerminalSettings({ commandDraftShortcut })}
            />,
          )}
        </Card>
      </Section>
    </>
  );
});
