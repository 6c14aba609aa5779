import type { CommandPolicyListName } from '@tovrel/shared/tools/commandPolicy.ts';
import { observer } from 'mobx-react-lite';
import type { AppStore } from '../../stores/AppStore.ts';

const NAME_ONLY = /^[^\s*?]+$/;

/** Two commands or a redirection; within quotes it may be a word. */
const SPANNING = /^[^'"]*\s([|&;]+\s|\d?[<>])/;

interface RuleNoteProps {
  store: AppStore;
  list: CommandPolicyListName;
  rules: readonly string[];
}

/** Says of a rule that covers less than it seems to what it covers. */
export const RuleNote = observer(function RuleNote({ store, list, rules }: RuleNoteProps) {
  const t = store.i18n.t.settings;
  const nameOnly = rules.find((rule) => NAME_ONLY.test(rule));
  const spanning = list === 'allowlist' ? rules.find((rule) => SPANNING.test(rule)) : undefined;
  return (
    <>
      {nameOnly && <p className="rule-chips__note">{t.nameOnlyRule(nameOnly)}</p>}
      {spanning && <p className="rule-chips__note">{t.spanningAllowRule(spanning)}</p>}
    </>
  );
});
