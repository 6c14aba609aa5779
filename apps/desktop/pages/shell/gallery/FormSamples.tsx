/*
 * Shows the form controls in two settings: a page of preferences and an editor with an icon before
 * each row. Language and theme go to the GalleryStore and so reach beyond this form, while the
 * other live controls share one local form object through the field helper. Some keys drive two
 * controls at once: copy has a switch and a checkbox, mode a radio group and a disabled select.
 * Nothing is saved, and the buttons at the end have no handlers.
 */
import { FileKey, KeyRound, Network, Server, Tag } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { Checkbox } from '../kit/Checkbox.tsx';
import { FormRow } from '../kit/FormRow.tsx';
import { Input } from '../kit/Input.tsx';
import { Notice } from '../kit/Notice.tsx';
import { NumericInput } from '../kit/NumericInput.tsx';
import { optionsOf } from '../kit/Option.ts';
import { RadioGroup } from '../kit/RadioGroup.tsx';
import { Section } from '../kit/Section.tsx';
import { SegmentedControl } from '../kit/SegmentedControl.tsx';
import { Select } from '../kit/Select.tsx';
import { Slider } from '../kit/Slider.tsx';
import { Switch } from '../kit/Switch.tsx';
import { TextArea } from '../kit/TextArea.tsx';
import { Actions } from '../kit/Toolbar.tsx';
import { ShortcutRecorder } from '../ShortcutRecorder.tsx';
import type { GalleryStore } from './GalleryStore.ts';

/**
 * The keys are the ids handed to store.setTheme. Harbour is also the name of the scheme that
 * GalleryStore adds to the known themes, so the two spellings belong together.
 */
const THEMES = optionsOf({ 'tovrel-dark': 'Dark', 'tovrel-light': 'Light', Harbour: 'Harbour' });
/**
 * Each language is named in itself, so that it can be found whatever language is being shown.
 */
const LANGUAGES = optionsOf({ en: 'English', 'zh-CN': '简体中文' });

export const FormSamples = observer(function FormSamples({ store }: { store: GalleryStore }) {
  const { common, settings: t } = store.i18n.t;
  // The starting values lie within the limits of their controls below. The limit of 400, for
  // example, is on the slider's grid, which runs from 100 to 1010 in steps of 10, and a line
  // height of 1.2 is why that input allows fractions.
  const [form, setForm] = useState({
    fontSize: 14,
    lineHeight: 1.2,
    blink: true,
    copy: false,
    shortcut: 'Mod+O',
    mode: 'standard',
    limit: 400,
  });
  // Makes the value and onChange pair for one key, ready to be spread into a control. The type
  // parameter ties the two together, so the handler for fontSize takes a number and the one for
  // blink a boolean. Switches and checkboxes take checked instead of value, so they use only the
  // handler.
  const field = <Key extends keyof typeof form>(key: Key) => ({
    value: form[key],
    // Copies the form as it was at this render and replaces one key: moving the limit from 400 to
    // 410 keeps the other six values. Since the copy is of this render's form, one event should
    // change one key.
    onChange: (value: (typeof form)[Key]) => setForm({ ...form, [key]: value }),
  });
  // Built during rendering, unlike the constants above, because its labels come from the current
  // texts. The radio group and the disabled select both use it.
  const modes = optionsOf(t.commandPolicyModes);
  // Controls with a fixed checked value get an empty onChange, as they only display a state. The
  // mixed checkbox is one of them and stays mixed when clicked. Inputs with a defaultValue are not
  // tied to the form, so what is typed there goes nowhere.
  return (
    <>
      <Section title={t.general}>
        <Card>
          <FormRow label={t.language} help={t.tooltips.language}>
            <Select
              value={store.i18n.locale}
              options={LANGUAGES}
              onChange={(locale) => store.i18n.setLocale(locale)}
            />
          </FormRow>
          <FormRow label={t.theme}>
            <SegmentedControl
              size="md"
              value={store.themeId}
              options={THEMES}
              onChange={(id) => store.setTheme(id)}
            />
          </FormRow>
          <FormRow label={t.fontSize} help={t.tooltips.fontSize}>
            <NumericInput min={6} max={100} {...field('fontSize')} />
          </FormRow>
          <FormRow label={t.lineHeight} help={t.tooltips.lineHeight}>
            <NumericInput min={1} max={5} allowFloat {...field('lineHeight')} />
          </FormRow>
          <FormRow label={t.cursorBlink} help={t.tooltips.cursorBlink}>
            <Switch checked={form.blink} onChange={field('blink').onChange} />
          </FormRow>
          <FormRow label={t.copyOnSelect} description={t.tooltips.copyOnSelect}>
            <Switch checked={form.copy} onChange={field('copy').onChange} />
          </FormRow>
          <FormRow label={t.commandDraftShortcut} help={t.tooltips.commandDraftShortcut}>
            <ShortcutRecorder
              disabledLabel={t.shortcutDisabled}
              listeningLabel={t.shortcutListening}
              {...field('shortcut')}
            />
          </FormRow>
          <FormRow label={t.commandPolicyMode} help={t.tooltips.modelProfile}>
            <RadioGroup options={modes} {...field('mode')} />
          </FormRow>
          <FormRow label={t.recursionLimit}>
            <Slider min={100} max={1010} step={10} {...field('limit')} />
          </FormRow>
          <FormRow label={t.shortcutDisabled}>
            <Checkbox disabled checked onChange={() => {}} />
            <Switch disabled checked onChange={() => {}} />
            <Select disabled options={modes} {...field('mode')} />
          </FormRow>
          <FormRow stacked label={t.wsGatewayCidrs}>
            <TextArea mono rows={2} placeholder={'192.168.1.0/24\n10.0.0.0/8'} />
          </FormRow>
        </Card>
      </Section>
      <Section title={store.i18n.t.connections.title} description="An editor: an icon before each control.">
        <Card>
          <FormRow icon={Tag} label={common.name}>
            <Input defaultValue="web-01" />
          </FormRow>
          <FormRow icon={Server} label={common.host}>
            <Input invalid mono defaultValue="10.0.0." />
          </FormRow>
          <FormRow icon={KeyRound} label={common.password}>
            <Input type="password" placeholder={common.password} />
          </FormRow>
          <FormRow icon={FileKey} label={common.privateKeyPath}>
            <Input disabled placeholder={common.privateKeyPath} />
          </FormRow>
          <FormRow icon={Network} label="Options">
            <Checkbox checked={form.copy} onChange={field('copy').onChange}>
              Keep alive
            </Checkbox>
            <Checkbox checked="mixed" onChange={() => {}}>
              All tunnels
            </Checkbox>
          </FormRow>
          <Notice tone="danger">getaddrinfo ENOTFOUND 10.0.0.</Notice>
        </Card>
        <Actions>
          <Button>{common.cancel}</Button>
          <Button variant="primary">{common.save}</Button>
        </Actions>
      </Section>
    </>
  );
});
