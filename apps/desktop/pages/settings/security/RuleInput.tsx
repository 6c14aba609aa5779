/*
 * Holds the text of a rule being typed and hands it to the store on Enter or a click on the
 * button. The text is kept in the drafts under the list's name, so the lists do not share their
 * input.
 */
import type { CommandPolicyListName } from '@tovrel/shared/tools/commandPolicy.ts';
import { Plus } from 'lucide-react';
import { action } from 'mobx';
import { observer } from 'mobx-react-lite';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { InfoTooltip } from '../../shell/kit/InfoTooltip.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import type { SectionProps } from '../SectionProps.ts';

interface RuleInputProps extends SectionProps {
  list: CommandPolicyListName;
  label: string;
}

/** The line in which a new rule is typed. */
export const RuleInput = observer(function RuleInput({ store, drafts, list, label }: RuleInputProps) {
  const { common, settings: t } = store.i18n.t;
  const text = drafts.ruleTexts[list];
  const setText = action((next: string) => {
    drafts.ruleTexts[list] = next;
  });
  const add = () => {
    // Clears the field before the store has answered. `text` is still the value from this render,
    // so it can be passed on and put back after a failure.
    setText('');
    // A rule that was not stored comes back, unless the next one has been begun.
    store.addCommandPolicyRule(list, text).catch(() => setText(drafts.ruleTexts[list] || text));
  };

  return (
    <div className="rule-input">
      <InfoTooltip content={t.commandPolicyRuleDesc} position="right" />
      <Input
        mono
        aria-label={label}
        placeholder={t.commandPolicyAddRulePlaceholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && add()}
      />
      <IconButton icon={Plus} variant="secondary" label={common.add} onClick={add} />
    </div>
  );
});
