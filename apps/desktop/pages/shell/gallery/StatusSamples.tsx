/*
 * Renders one static section of the gallery in which the status pieces of the kit stand together:
 * badges and dots in each tone, a spinner, chips, meters, stat tiles, notices and an empty state.
 * Its figures and texts are literals, and it takes no props and holds no state, so nothing here
 * has to be loaded first. The one callback is the chip's remove action, which hands a word to
 * `report`.
 */
import { Pause } from 'lucide-react';
import { Badge } from '../kit/Badge.tsx';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { Chip } from '../kit/Chip.tsx';
import { EmptyState } from '../kit/EmptyState.tsx';
import { Meter } from '../kit/Meter.tsx';
import { Notice } from '../kit/Notice.tsx';
import { Section } from '../kit/Section.tsx';
import { Spinner } from '../kit/Spinner.tsx';
import { StatGrid, StatTile } from '../kit/StatTile.tsx';
import { StatusDot } from '../kit/StatusDot.tsx';
import { report } from './GalleryStore.ts';

/**
 * `as const` keeps the entries as literal types, where a plain array would widen them to `string`.
 * Each entry also serves as the React key, so a tone listed twice would give duplicate keys. The
 * two maps below may share keys because each yields its own child array.
 */
const TONES = ['neutral', 'accent', 'agent', 'success', 'warning', 'danger'] as const;

/**
 * The tile figures are written by hand to agree with their hints: 8.4 / 15.6 is 53.8%, and 40.0 /
 * 40.0 is 100%. Nothing computes one from the other, so change them together.
 */
export function StatusSamples() {
  return (
    <Section title="Status">
      <Card padded>
        <div className="gallery__line">
          {TONES.map((tone) => (
            <Badge key={tone} tone={tone}>
              {tone}
            </Badge>
          ))}
          {TONES.map((tone) => (
            <StatusDot key={tone} tone={tone} label={tone} />
          ))}
          <StatusDot hollow label="Exited" />
          <Spinner label="Loading" />
        </div>
        <div className="gallery__line">
          <Chip mono remove={{ label: 'Delete rule', onClick: () => report('Deleted') }}>
            ls *
          </Chip>
          <Chip tone="accent">@web-01</Chip>
        </div>
        <Meter percent={62} label="Transfer" />
        <Meter percent={100} label="Disk" tone="danger" />
      </Card>
      <StatGrid>
        <StatTile label="CPU" value="42.0%" hint="4 logical" />
        <StatTile label="RAM" value="53.8%" hint="8.4 GB / 15.6 GB" />
        <StatTile label="Disk" value="100%" tone="danger" hint="40.0 GB / 40.0 GB" />
      </StatGrid>
      <Notice tone="success">File saved.</Notice>
      <Notice boxed tone="warning">
        Some saved settings were not restored
      </Notice>
      <Notice boxed title="Privacy Note">
        No third-party websites are contacted.
      </Notice>
      <Card>
        <EmptyState
          icon={Pause}
          title="Monitoring off — click to collect"
          action={<Button size="sm">Start collecting</Button>}
        >
          The panel is empty because collection is paused for this host.
        </EmptyState>
      </Card>
    </Section>
  );
}
