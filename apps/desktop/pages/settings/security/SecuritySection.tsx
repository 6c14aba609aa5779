/*
 * Lays out the command policy: a card with the mode, then an input and a chip list for each named
 * list of rules. The mode is read from the settings in the store, whereas the rules belong to the
 * policy file, so only they stand inside `FileContent` and only they are read anew by the reload
 * button. The drafts are passed through to the input and the chips, which keep their unsaved text
 * and expanded state there.
 */
import { COMMAND_POLICY_LIST_NAMES } from '@tovrel/shared/tools/commandPolicy.ts';
import { observer } from 'mobx-react-lite';
import { Fragment } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { optionsOf } from '../../shell/kit/Option.ts';
import { RadioGroup } from '../../shell/kit/RadioGroup.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { FileContent } from '../FileContent.tsx';
import { ReloadButton } from '../ReloadButton.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { showFailureOf } from '../showFailureOf.ts';
import { RuleChipList } from './RuleChipList.tsx';
import { RuleInput } from './RuleInput.tsx';
import './security.css';

/** The policy that every command of the agent must pass: three lists of rules, and a mode for all the rest. */
export const SecuritySection = observer(function SecuritySection({ store, drafts }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // Feeds both the radio buttons and the help text, so the two name the same modes in the same
  // order.
  const modes = optionsOf(t.commandPolicyModes);
  // Keyed by list name; the order on screen comes from `COMMAND_POLICY_LIST_NAMES`, not from here.
  // A title serves as the divider, the group's label and the input's label.
  const titles = {
    allowlist: t.commandPolicyAllowlist,
    denylist: t.commandPolicyDenylist,
    asklist: t.commandPolicyAsklist,
  };
  // One paragraph for each mode. The description is looked up by the mode's value, so a new mode
  // needs a text in `commandPolicyModeDesc` as well.
  const modeHelp = modes.map(({ value, label }) => (
    <p key={value} className="policy-mode-help">
      <strong>{label}</strong>: {t.commandPolicyModeDesc[value]}
    </p>
  ));

  return (
    <Section
      title={t.security}
      actions={
        <>
          <Button size="sm" onClick={() => showFailureOf(store.openCommandPolicyFile())}>
            {t.editCommandPolicyFile}
          </Button>
          <ReloadButton
            label={common.refresh}
            reload={() => store.rereadFile('commandPolicy', store.loadCommandPolicyLists)}
          />
        </>
      }
    >
      <Card>
        <FormRow label={t.commandPolicyMode} help={modeHelp}>
          <RadioGroup
            value={store.settings?.commandPolicyMode}
            options={modes}
            onChange={store.setCommandPolicyMode}
          />
        </FormRow>
      </Card>
      <FileContent store={store} file="commandPolicy">
        {COMMAND_POLICY_LIST_NAMES.map((list) => (
          <Fragment key={list}>
            <Divider>{titles[list]}</Divider>
            <Card padded role="group" aria-label={titles[list]}>
              <RuleInput store={store} drafts={drafts} list={list} label={titles[list]} />
              <RuleChipList store={store} drafts={drafts} list={list} />
            </Card>
          </Fragment>
        ))}
      </FileContent>
    </Section>
  );
});
