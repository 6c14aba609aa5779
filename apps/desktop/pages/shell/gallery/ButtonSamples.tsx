/*
 * Lays out the kit's buttons and small choosing controls side by side, so that their variants,
 * sizes and states can be compared. Two pieces of local state run through the samples: the mode,
 * shared by the segmented controls and selects, and an on/off flag, shared by the pinned button
 * and the switch. Changing one control therefore moves its partners too.
 */
import { ArrowUp, Layers, Plus, RefreshCw, Save, Square, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { IconButton } from '../kit/IconButton.tsx';
import { Input } from '../kit/Input.tsx';
import { optionsOf } from '../kit/Option.ts';
import { Section } from '../kit/Section.tsx';
import { SegmentedControl } from '../kit/SegmentedControl.tsx';
import { Select } from '../kit/Select.tsx';
import { SlotButton } from '../kit/SlotButton.tsx';
import { Switch } from '../kit/Switch.tsx';
import { Toolbar, ToolbarSeparator } from '../kit/Toolbar.tsx';

/**
 * The const assertion keeps the names as literal types, which a typed variant prop needs; a plain
 * array would widen them to string. A name added here gets a whole line of samples.
 */
const VARIANTS = ['primary', 'secondary', 'outline', 'ghost', 'danger', 'link'] as const;
const MODES = optionsOf({ cores: 'CORES', top: 'TOP' });

export function ButtonSamples() {
  // Has to be one of the keys of MODES, as that is what the controls look up.
  const [mode, setMode] = useState('cores');
  const [isOn, setOn] = useState(true);
  // One set of props for two segmented controls and two selects, which shows that both kinds take
  // the same shape. The aria-label is needed because no form row names them here.
  const choice = { 'aria-label': 'Mode', value: mode, options: MODES, onChange: setMode };
  // Each variant gets four sizes, then one button with an icon, one loading and one disabled. That
  // makes 7 buttons a line and 42 for the six variants.
  return (
    <Section title="Buttons">
      <Card padded>
        {VARIANTS.map((variant) => (
          <div key={variant} className="gallery__line">
            {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
              <Button key={size} variant={variant} size={size}>
                Allow
              </Button>
            ))}
            <Button variant={variant} icon={Plus}>
              Add
            </Button>
            <Button variant={variant} loading>
              Allow
            </Button>
            <Button variant={variant} disabled>
              Disabled
            </Button>
          </div>
        ))}
        <div className="gallery__line">
          <IconButton icon={Layers} label="Queue" variant="secondary" tone="accent" />
          <IconButton icon={Plus} label="Attach" variant="secondary" />
          <IconButton icon={Square} label="Stop" variant="secondary" tone="danger" />
          <IconButton icon={Save} label="Save file" variant="primary" size="xs" />
          <IconButton icon={Layers} label="Pinned" pressed={isOn} onClick={() => setOn(!isOn)} />
          {[1, 2].map((slot) => (
            <SlotButton key={slot} label={`Saved Layout ${slot}`} active={slot === 1}>
              {slot}
            </SlotButton>
          ))}
          <SegmentedControl size="xs" {...choice} />
          <SegmentedControl {...choice} />
          <Select variant="bare" {...choice} />
          <Switch compact aria-label="Collect" checked={isOn} onChange={setOn} />
        </div>
      </Card>
      <Card>
        <Toolbar>
          <IconButton icon={ArrowUp} label="Open Parent Folder" />
          <IconButton icon={RefreshCw} label="Refresh" loading />
          <Input compact mono aria-label="Path" defaultValue="/etc/nginx" />
          <Select variant="compact" widthCh={14} {...choice} />
          <ToolbarSeparator />
          <IconButton icon={Trash2} label="Remove" disabled />
        </Toolbar>
      </Card>
    </Section>
  );
}
