import { observer } from 'mobx-react-lite';
import { Divider } from '../../shell/kit/Divider.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import { BlockSection, DraftRows } from './blockForm.tsx';
import { EMPTY_PRICE, fromCostDraft, gapInBudget, gapInPrice, toBudgetDraft, toCostDraft } from './drafts.ts';
import { useBlockDraft } from './useBlockDraft.ts';

const PRICES = { heads: ['Model', '$/1M prompt', '$/1M completion'], columns: '2fr 1fr 1fr' };
const BUDGETS = {
  heads: ['ID', 'Model', 'Period', 'Cap (USD)', 'Warn at', 'Over action'],
  columns: '5fr 5fr 5fr 4fr 4fr 5fr',
};

// Not a field of the type "number": the browser takes the comma out of "2,5".
const amount = (label: string) => ({ label, inputMode: 'decimal' as const });

export const CostPanel = observer(function CostPanel({ store }: { store: AppStore }) {
  const block = useBlockDraft(
    store,
    ({ cost }) => cost,
    toCostDraft,
    (draft, opened) => store.saveCostSettings(fromCostDraft(draft), opened),
    ({ prices, budgets }) => prices.some(gapInPrice) || budgets.some(gapInBudget),
  );
  const description = (
    <>
      Turn tracked token usage into dollars. Prices are USD per 1M tokens; the special model{' '}
      <code>default</code> applies to any model without its own row. Budgets warn/throttle/deny when spend
      crosses the cap. Saved values persist across restarts and apply immediately (no restart needed).
    </>
  );
  return (
    <BlockSection
      title={store.i18n.t.settings.cost}
      description={description}
      limits={store.i18n.t.settings.limits.cost}
      block={block}
    >
      <Divider>Model prices (USD per 1M tokens)</Divider>
      <DraftRows
        rows={block.draft.prices}
        onChange={(prices) => block.change({ prices })}
        gapIn={block.hasGaps && gapInPrice}
        table={PRICES}
        addLabel="Add price"
        newRow={() => EMPTY_PRICE}
      >
        {({ text }, remove) => (
          <>
            {text('model', 'model id or default', { label: 'Model' })}
            {text('promptPer1M', '0.00', amount('$/1M prompt'))}
            {text('completionPer1M', '0.00', amount('$/1M completion'))}
            {remove}
          </>
        )}
      </DraftRows>
      <Divider>Budgets</Divider>
      <DraftRows
        rows={block.draft.budgets}
        onChange={(budgets) => block.change({ budgets })}
        gapIn={block.hasGaps && gapInBudget}
        table={BUDGETS}
        emptyText="No budgets. Add one to cap spend per day or month."
        addLabel="Add budget"
        newRow={() => toBudgetDraft({})}
      >
        {({ text, choice }, remove) => (
          <>
            {text('id', 'daily-all', { label: 'ID' })}
            {text('model', '*', { label: 'Model' })}
            {choice('period', 'Period', ['daily', 'monthly'])}
            {text('capUsd', '25', amount('Cap (USD)'))}
            {text('warnAt', '0.8', amount('Warn at'))}
            {choice('overAction', 'Over action', ['throttle', 'deny'])}
            {remove}
          </>
        )}
      </DraftRows>
    </BlockSection>
  );
});
