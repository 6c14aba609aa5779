import type { ModelItem } from '@tovrel/shared/settings/settings.ts';
import type { CSSProperties } from 'react';
import { Badge } from '../../shell/kit/Badge.tsx';

const TAG_WIDTH_CHAR_PX = 7;
const TAG_WIDTH_PADDING_PX = 10;
const TAG_WIDTH_BORDER_PX = 2;

const STATUS_TONES = {
  active: 'success',
  noText: 'warning',
  noAnswer: 'danger',
  untested: 'neutral',
} as const;

/** The width of a column that must hold each of the labels. */
function computeTagColumnWidth(labels: readonly string[]): number {
  const longest = Math.max(...labels.map((label) => label.length));
  return Math.ceil(longest * TAG_WIDTH_CHAR_PX + TAG_WIDTH_PADDING_PX + TAG_WIDTH_BORDER_PX);
}

function statusOf({ profile }: ModelItem): keyof typeof STATUS_TONES {
  if (!profile) return 'untested';
  if (profile.textOutputs) return 'active';
  return profile.ok && !profile.imageInputs ? 'noText' : 'noAnswer';
}

/** Why the model did not answer its last probe. That names each check that has failed, mostly all for one reason. */
export function failureOf({ profile }: ModelItem): string | undefined {
  if (profile?.ok !== false) return undefined;
  const reasons = profile.error?.split(' | ').map((failure) => failure.replace(/^[a-z_]+: /, ''));
  return [...new Set(reasons)].join(' · ');
}

/** What the last probe found. A badge that does not apply keeps its room, so that the columns stay aligned. */
export function ModelBadges({
  item,
  labels: { image, structured, ...statuses },
}: {
  item: ModelItem;
  labels: Record<keyof typeof STATUS_TONES | 'image' | 'structured', string>;
}) {
  const status = statusOf(item);
  // Switched off, structured output is not used, whatever the endpoint could do.
  const isStructured =
    item.structuredOutputMode !== 'off' &&
    (item.profile?.supportsStructuredOutput || item.supportsStructuredOutput);
  const columns = [Object.values(statuses), [image], [structured]].map(
    (column) => `${computeTagColumnWidth(column)}px`,
  );
  return (
    <span className="model-badges" style={{ '--columns': columns.join(' ') } as CSSProperties}>
      <Badge tone={STATUS_TONES[status]}>{statuses[status]}</Badge>
      <Badge aria-hidden={!item.profile?.imageInputs}>{image}</Badge>
      <Badge aria-hidden={!isStructured}>{structured}</Badge>
    </span>
  );
}
