/*
 * Draws the rules of one command policy list as chips that can be deleted. The rules come from the
 * store, while whether the list is expanded is kept in the shared drafts, outside the component.
 * The rules to show are cut into blocks, and a block fills itself with chips once it comes into
 * view, so a long list costs little at first.
 */
import type { CommandPolicyListName } from '@tovrel/shared/tools/commandPolicy.ts';
import { Trash2 } from 'lucide-react';
import { action } from 'mobx';
import { observer } from 'mobx-react-lite';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Chip } from '../../shell/kit/Chip.tsx';
import { InfoTooltip } from '../../shell/kit/InfoTooltip.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { RuleNote } from './RuleNote.tsx';

/**
 * With 30 rules, 28 are shown and the button reads (+2); with 28 or fewer there is no button.
 */
const RULES_PREVIEW_LIMIT = 28;
/**
 * 250 expanded rules make blocks of 100, 100 and 50. The preview fits into one block, which is the
 * first and so is filled at once.
 */
const RULES_PER_BLOCK = 100;

interface RuleListProps extends SectionProps {
  list: CommandPolicyListName;
}

/** The rules of one list: the first few, and all of them on request. */
export const RuleChipList = observer(function RuleChipList({ store, drafts, list }: RuleListProps) {
  const { common, settings: t } = store.i18n.t;
  // A file that was edited by hand may hold a rule twice; deleting removes both.
  const rules = [...new Set(store.commandPolicyLists[list])];
  const isExpanded = drafts.expandedRuleLists[list];
  const shown = isExpanded ? rules : rules.slice(0, RULES_PREVIEW_LIMIT);
  // Negative for a short list: 5 rules give -23, hence the test for more than zero before the
  // button is drawn.
  const surplus = rules.length - RULES_PREVIEW_LIMIT;
  const toggle = action(() => {
    drafts.expandedRuleLists[list] = !isExpanded;
  });

  if (rules.length === 0) return <p className="rule-chips__empty">{t.noCommandPolicyRules}</p>;
  return (
    <>
      <div className="rule-blocks">
        {Array.from({ length: Math.ceil(shown.length / RULES_PER_BLOCK) }, (_, index) => (
          <RuleBlock key={index} isFirst={index === 0}>
            {shown.slice(index * RULES_PER_BLOCK, (index + 1) * RULES_PER_BLOCK).map((rule) => (
              <RuleChip key={rule} store={store} list={list} rule={rule} />
            ))}
          </RuleBlock>
        ))}
      </div>
      {surplus > 0 && (
        <Button variant="link" className="rule-chips__toggle" aria-expanded={isExpanded} onClick={toggle}>
          {isExpanded ? common.showLess : `${common.showMore} (+${surplus})`}
        </Button>
      )}
      <RuleNote store={store} list={list} rules={rules} />
    </>
  );
});

/** Only keeps its room until it is scrolled to: thousands of chips at once would stop the window for seconds. */
function RuleBlock({ isFirst, children }: { isFirst: boolean; children: ReactNode }) {
  const block = useRef<HTMLUListElement>(null);
  const [isReached, setReached] = useState(isFirst);
  useEffect(() => {
    if (isReached) return;
    // Once an entry intersects, the changed state reruns the effect: the cleanup disconnects this
    // watcher and the early return makes no new one. A block that has been filled therefore stays
    // filled when it is scrolled away.
    const watcher = new IntersectionObserver((entries) =>
      setReached(entries.some((it) => it.isIntersecting)),
    );
    // The list element is drawn even while it has no chips, so the ref is set by the time the
    // effect runs.
    watcher.observe(block.current!);
    return () => watcher.disconnect();
  }, [isReached]);
  return (
    <ul ref={block} className="rule-chips">
      {isReached && children}
    </ul>
  );
}

const RuleChip = observer(function RuleChip(props: Omit<RuleListProps, 'drafts'> & { rule: string }) {
  const { store, list, rule } = props;
  return (
    <li aria-label={rule}>
      <InfoTooltip content={<code>{rule}</code>}>
        <Chip
          mono
          remove={{
            icon: Trash2,
            label: store.i18n.t.common.delete,
            onClick: () => store.deleteCommandPolicyRule(list, rule),
          }}
        >
          <span className="rule-chips__prompt">$</span>
          {rule}
        </Chip>
      </InfoTooltip>
    </li>
  );
});
