import type { CommandPolicyListName } from '@tovrel/shared/commandPolicy.ts';
import { action } from 'mobx';
import { observer } from 'mobx-react-lite';
import { Button } from '../../shell/kit/Button.tsx';
import { Chip } from '../../shell/kit/Chip.tsx';
import type { SectionProps } from '../SectionProps.ts';

const RULES_PREVIEW_LIMIT = 28;

interface RuleListProps extends SectionProps {
  list: CommandPolicyListName;
}

/** The rules of one list: the first few, and all of them on request. */
export const RuleChipList = observer(function RuleChipList({ store, drafts, list }: RuleListProps) {
  const { common, settings: t } = store.i18n.t;
  // A file that was edited by hand may hold a rule twice; deleting removes both.
  const rules = [...new Set(store.commandPolicyLists[list])];
  const isExpanded = drafts.expandedRuleLists[list];
  const surplus = rules.length - RULES_PREVIEW_LIMIT;
  const toggle = action(() => {
    drafts.expandedRuleLists[list] = !isExpanded;
  });

  if (rules.length === 0) return <p className="rule-chips__empty">{t.noCommandPolicyRules}</p>;
  return (
    <>
      <ul className="rule-chips">
        {(isExpanded ? rules : rules.slice(0, RULES_PREVIEW_LIMIT)).map((rule) => (
          <RuleChip key={rule} store={store} list={list} rule={rule} />
        ))}
      </ul>
      {surplus > 0 && (
        <Button variant="link" className="rule-chips__toggle" aria-expanded={isExpanded} onClick={toggle}>
          {isExpanded ? common.showLess : `${common.showMore} (+${surplus})`}
        </Button>
      )}
    </>
  );
});

/** On its own, so that a change of a list of thousands draws only the rules that came. */
const RuleChip = observer(function RuleChip(props: Omit<RuleListProps, 'drafts'> & { rule: string }) {
  const { store, list, rule } = props;
  return (
    <li aria-label={rule}>
      <Chip
        mono
        title={rule}
        remove={{
          label: store.i18n.t.common.delete,
          onClick: () => store.deleteCommandPolicyRule(list, rule),
        }}
      >
        <span className="rule-chips__prompt">$</span>
        {rule}
      </Chip>
    </li>
  );
});
