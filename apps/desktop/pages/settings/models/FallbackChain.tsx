/*
 * Edits the ordered list of fallback models of one profile. It keeps no state of its own: each
 * action builds a new array from the chain in `profile` and hands it to `onChange`, and the rows
 * change when the parent passes the profile back. Even a freshly added row takes this path, as an
 * empty string in the chain.
 */
import type { ModelItem, ModelProfile } from '@tovrel/shared/settings/settings.ts';
import { ArrowDown, ArrowUp, X } from 'lucide-react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { Button } from '../../shell/kit/Button.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Select } from '../../shell/kit/Select.tsx';

interface FallbackChainProps {
  profile: ModelProfile;
  models: readonly ModelItem[];
  t: TranslationTable['settings'];
  /**
   * Receives the whole new chain, which may still hold empty entries after a row is added, moved
   * or removed.
   */
  onChange(chain: string[]): void;
}

/** The models that stand in for the global one, in their order. An empty entry is a row not yet chosen. */
export function FallbackChain({ profile, models, t, onChange }: FallbackChainProps) {
  const { fallbackModels: chain = [], globalModelId } = profile;
  const texts = t.failoverChain;
  // The global model cannot stand in for itself, and a model without an API key is not offered.
  const options = [
    { value: '', label: texts.none },
    ...models
      .filter(({ id, apiKey }) => id !== globalModelId && apiKey)
      .map(({ id, name }) => ({ value: id, label: name })),
  ];
  // The set keeps the first of two equal ids: with a, b, c, choosing c in row 1 gives c, b, c and
  // then c, b. Choosing the empty option removes the row, and other rows not yet chosen go with
  // it.
  const choose = (index: number, chosen: string) =>
    onChange([...new Set(chain.with(index, chosen))].filter((id) => id && id !== globalModelId));
  // Both values are read from the old chain, so neither overwrites the other: a, b, c with
  // `swap(2, 1)` gives a, c, b. Both indexes must lie inside the chain, which the disabled arrows
  // at its ends ensure.
  const swap = (a: number, b: number) => onChange(chain.with(a, chain[b]!).with(b, chain[a]!));

  return (
    <FormRow stacked label={texts.title} help={t.tooltips.fallbackModels}>
      <div className="fallback-chain">
        {chain.map((id, index) => {
          // A row not yet chosen, or one whose model is no longer in the list, shows the text for
          // unknown.
          const providerId = models.find((model) => model.id === id)?.model ?? texts.unknown;
          return (
            <div key={index} className="fallback-chain__row">
              <span className="tabular">{index + 1}.</span>
              <Select
                aria-label={texts.numbered(index + 1)}
                value={id}
                options={options}
                onChange={(chosen) => choose(index, chosen)}
              />
              <span className="fallback-chain__model truncate" title={providerId}>
                {providerId}
              </span>
              <IconButton icon={X} label={texts.remove} onClick={() => onChange(chain.toSpliced(index, 1))} />
              <IconButton
                icon={ArrowUp}
                label={texts.moveUp}
                disabled={index === 0}
                onClick={() => swap(index, index - 1)}
              />
              <IconButton
                icon={ArrowDown}
                label={texts.moveDown}
                disabled={index === chain.length - 1}
                onClick={() => swap(index, index + 1)}
              />
            </div>
          );
        })}
        <Button size="sm" onClick={() => onChange([...chain, ''])}>
          {texts.add}
        </Button>
      </div>
    </FormRow>
  );
}
