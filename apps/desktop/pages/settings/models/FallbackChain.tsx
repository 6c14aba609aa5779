import type { ModelItem, ModelProfile } from '@tovrel/shared/settings/settings.ts';
import { ArrowDown, ArrowUp, X } from 'lucide-react';
import { Button } from '../../shell/kit/Button.tsx';
import { FormRow } from '../../shell/kit/FormRow.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Select } from '../../shell/kit/Select.tsx';

const HELP =
  "Ordered list. When the primary model's provider fails (rate limit, 5xx, network, auth), the same request is retried against each fallback in order. Context-length and bad-request errors never fail over. Leave empty to disable.";

interface FallbackChainProps {
  profile: ModelProfile;
  models: readonly ModelItem[];
  onChange(chain: string[]): void;
}

/** The models that stand in for the global one, in their order. An empty entry is a row not yet chosen. */
export function FallbackChain({ profile, models, onChange }: FallbackChainProps) {
  const { fallbackModels: chain = [], globalModelId } = profile;
  const options = [
    { value: '', label: '(select a model)' },
    ...models
      .filter(({ id, apiKey }) => id !== globalModelId && apiKey)
      .map(({ id, name }) => ({ value: id, label: name })),
  ];
  const choose = (index: number, chosen: string) =>
    onChange([...new Set(chain.with(index, chosen))].filter((id) => id && id !== globalModelId));
  const swap = (a: number, b: number) => onChange(chain.with(a, chain[b]!).with(b, chain[a]!));

  return (
    <FormRow stacked label="Fallback Models (failover chain)" help={HELP}>
      <div className="fallback-chain">
        {chain.map((id, index) => {
          const providerId = models.find((model) => model.id === id)?.model ?? 'unknown model';
          return (
            <div key={index} className="fallback-chain__row">
              <span className="tabular">{index + 1}.</span>
              <Select
                aria-label={`Fallback model ${index + 1}`}
                value={id}
                options={options}
                onChange={(chosen) => choose(index, chosen)}
              />
              <span className="fallback-chain__model truncate" title={providerId}>
                {providerId}
              </span>
              <IconButton
                icon={X}
                label="Remove from chain"
                onClick={() => onChange(chain.toSpliced(index, 1))}
              />
              <IconButton
                icon={ArrowUp}
                label="Move up"
                disabled={index === 0}
                onClick={() => swap(index, index - 1)}
              />
              <IconButton
                icon={ArrowDown}
                label="Move down"
                disabled={index === chain.length - 1}
                onClick={() => swap(index, index + 1)}
              />
            </div>
          );
        })}
        <Button size="sm" onClick={() => onChange([...chain, ''])}>
          + Add fallback model
        </Button>
      </div>
    </FormRow>
  );
}
