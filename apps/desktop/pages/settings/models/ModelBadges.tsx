import type { ModelItem } from '@tovrel/shared/settings/settings.ts';
import type { CSSProperties } from 'react';
import { Badge } from '../../shell/kit/Badge.tsx';

const TAG_WIDTH_CHAR_PX = 7;
const TAG_WIDTH_PADDING_PX = 10;
const TAG_WIDTH_BORDER_PX = 2;

const STATUS_TONES = { Active: 'success', Stateless: 'warning', NoActive: 'danger' } as const;

/** The width of a column that must hold each of the labels. */
function computeTagColumnWidth(labels: readonly string[]): number {
  const longest = Math.max(...labels.map((label) => label.length));
  return Math.ceil(longest * TAG_WIDTH_CHAR_PX + TAG_WIDTH_PADDING_PX + TAG_WIDTH_BORDER_PX);
}

const COLUMNS = [Object.keys(STATUS_TONES), ['Image'], ['Structured']]
  .map((labels) => `${computeTagColumnWidth(labels)}px`)
  .join(' ');

function statusOf({ profile }: ModelItem): keyof typeof STATUS_TONES {
  if (profile?.textOutputs) return 'Active';
  return profile?.ok && !profile.imageInputs ? 'Stateless' : 'NoActive';
}

/** What the last probe found. A badge that does not apply keeps its room, so that the columns stay aligned. */
export function ModelBadges({ item }: { item: ModelItem }) {
  const status = statusOf(item);
  // Switched off, structured output is not used, whatever the endpoint could do.
  const isStructured =
    item.structuredOutputMode !== 'off' &&
    (item.profile?.supportsStructuredOutput || item.supportsStructuredOutput);
  return (
    <span className="model-badges" style={{ '--columns': COLUMNS } as CSSProperties}>
      <Badge tone={STATUS_TONES[status]} title={item.profile?.error}>
        {status}
      </Badge>
      <Badge aria-hidden={!item.profile?.imageInputs}>Image</Badge>
      <Badge aria-hidden={!isStructured}>Structured</Badge>
    </span>
  );
}
