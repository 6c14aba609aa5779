/*
 * Edits the step limit of a run and a set of experimental switches. Both are read from the store
 * on each render and written back through it at once, so there is no draft and no save button. The
 * slider covers a narrower range than the stored limit can have, so position and label are worked
 * out separately.
 */
import { DEFAULT_RECURSION_LIMIT } from '@tovrel/shared/settings/settingsDefaults.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { observer } from 'mobx-react-lite';
import { Card } from '../shell/kit/Card.tsx';
import { FormRow } from '../shell/kit/FormRow.tsx';
import { Section } from '../shell/kit/Section.tsx';
import { Slider } from '../shell/kit/Slider.tsx';
import { Switch } from '../shell/kit/Switch.tsx';
import type { SectionProps } from './SectionProps.ts';
import './WorkflowSection.css';

/** How "no limit" is stored. The slider's last position stands for it. */
const UNLIMITED_STEPS = 2 ** 31 - 1;
/**
 * The last position, 1010, is one step past 1000, the highest limit that can be picked as a
 * number. Moving there stores 2147483647 instead of 1010.
 */
const SLIDER = { min: 100, max: 1010, step: 10 };

/**
 * Each name is a key of the texts and of the tooltips, and with "Enabled" added the key of its
 * flag: taskFinishGuard reads and writes taskFinishGuardEnabled. A new entry needs all three.
 */
const EXPERIMENTS = [
  'runtimeThinkingCorrection',
  'taskFinishGuard',
  'firstTurnThinkingModel',
  'execCommandActionModel',
  'writeStdinActionModel',
] as const;

/** How far a run of the agent may go, and the checks that accompany it. */
export const WorkflowSection = observer(function WorkflowSection({ store }: SectionProps) {
  const t = store.i18n.t.settings;
  const flags = store.getExperimentalSettingsSnapshot();
  // A stored 0 also falls back to the default, because of the ||.
  const limit = store.settings?.recursionLimit || DEFAULT_RECURSION_LIMIT;
  // The label tells the stored limit even where the slider cannot: 5000 sits at 1010 but reads
  // "5000".
  const limitLabel = limit === UNLIMITED_STEPS ? 'INF' : String(limit);
  return (
    <>
      <Section title={t.workflow}>
        <Card>
          <FormRow label={t.recursionLimit} help={t.tooltips.recursionLimit}>
            <Slider
              {...SLIDER}
              className="step-limit__slider"
              value={clamp(limit, SLIDER.min, SLIDER.max)}
              aria-valuetext={limitLabel}
              onChange={(steps) => store.setRecursionLimit(steps === SLIDER.max ? UNLIMITED_STEPS : steps)}
            />
            <span className="step-limit__label tabular">{limitLabel}</span>
          </FormRow>
        </Card>
      </Section>
      <Section title={t.experimentalFeatures}>
        <Card>
          {EXPERIMENTS.map((name) => (
            <FormRow key={name} label={t[name]} help={t.tooltips[name]}>
              <Switch
                checked={flags[`${name}Enabled`]}
                onChange={(on) => store.updateExperimentalSettings({ [`${name}Enabled`]: on })}
              />
            </FormRow>
          ))}
        </Card>
      </Section>
    </>
  );
});
