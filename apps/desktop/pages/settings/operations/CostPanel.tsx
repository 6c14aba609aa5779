/*
 * Edits model prices and spending budgets, two tables that share one draft and are saved in one
 * call. `toCostDraft` turns the stored settings into rows, and `fromCostDraft` turns them back on
 * saving. A gap in either table counts for the whole block, so the two cannot be completed and
 * saved separately.
 */
import { observer } from 'mobx-react-lite';
import { Divider } from '../../shell/kit/Divider.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { BlockSection, DraftRows } from './blockForm.tsx';
import { EMPTY_PRICE, fromCostDraft, gapInBudget, gapInPrice, toBudgetDraft, toCostDraft } from './drafts.ts';
import { useBlockDraft } from './useBlockDraft.ts';
import { withCode } from './withCode.tsx';

/**
 * Three widths for the three price fields; the button that removes a row has no head or width of
 * its own.
 */
const PRICE_COLUMNS = '2fr 1fr 1fr';
/**
 * Six widths, in the order of the budget heads and of the fields in a row.
 */
const BUDGET_COLUMNS = '5fr 5fr 5fr 4fr 4fr 5fr';

// Not a field of the type "number": the browser takes the comma out of "2,5".
const amount = (label: string) => ({ label, inputMode: 'decimal' as const });

export const CostPanel = observer(function CostPanel(section: SectionProps) {
  const { store } = section;
  // One incomplete row is enough to report a gap. The tables are given their row check only while
  // `block.hasGaps` is set; until then `gapIn` is false and no row is singled out.
  const block = useBlockDraft(
    section,
    'cost',
    ({ cost }) => cost,
    toCostDraft,
    (draft, opened) => store.saveCostSettings(fromCostDraft(draft), opened),
    ({ prices, budgets }) => prices.some(gapInPrice) || budgets.some(gapInBudget),
  );
  const { model, cost: texts } = store.i18n.t.operations;
  // Each table passes `change` a patch with its own list alone. New price rows all start from the
  // one `EMPTY_PRICE` object, so an edit must replace a row with a copy and never alter it in
  // place, or the next new row would start with the altered values. Budget rows come from a call
  // for each new row.
  return (
    <BlockSection
      title={store.i18n.t.settings.cost}
      description={withCode(texts.description)}
      limits={store.i18n.t.settings.limits.cost}
      block={block}
    >
      <Divider>{texts.prices}</Divider>
      <DraftRows
        rows={block.draft.prices}
        onChange={(prices) => block.change({ prices })}
        gapIn={block.hasGaps && gapInPrice}
        table={{ heads: [model, texts.prompt, texts.completion], columns: PRICE_COLUMNS }}
        addLabel={texts.addPrice}
        newRow={() => EMPTY_PRICE}
      >
        {({ text }, remove) => (
          <>
            {text('model', texts.modelHint, { label: model })}
            {text('promptPer1M', '0.00', amount(texts.prompt))}
            {text('completionPer1M', '0.00', amount(texts.completion))}
            {remove}
          </>
        )}
      </DraftRows>
      <Divider>{texts.budgets}</Divider>
      <DraftRows
        rows={block.draft.budgets}
        onChange={(budgets) => block.change({ budgets })}
        gapIn={block.hasGaps && gapInBudget}
        table={{
          heads: ['ID', model, texts.period, texts.cap, texts.warnAt, texts.overAction],
          columns: BUDGET_COLUMNS,
        }}
        emptyText={texts.noBudgets}
        addLabel={texts.addBudget}
        newRow={() => toBudgetDraft({})}
      >
        {({ text, choice }, remove) => (
          <>
            {text('id', 'daily-all', { label: 'ID' })}
            {text('model', '*', { label: model })}
            {choice('period', texts.period, ['daily', 'monthly'], texts.periods)}
            {text('capUsd', '25', amount(texts.cap))}
            {text('warnAt', '0.8', amount(texts.warnAt))}
            {choice('overAction', texts.overAction, ['throttle', 'deny'], texts.overActions)}
            {remove}
          </>
        )}
      </DraftRows>
    </BlockSection>
  );
});
