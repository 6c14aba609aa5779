/*
 * Puts all groups of samples on one long page, framed by the shell's own top bar, toast stack and
 * command palette. The navigation swaps nothing: every group stays mounted, and choosing one marks
 * it and scrolls to it. The GalleryStore takes the root store's place for the bar, the palette and
 * the samples.
 */
import { Layers, List, MousePointerClick, Settings, Signal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { CommandPalette } from '../CommandPalette.tsx';
import { Divider } from '../kit/Divider.tsx';
import { FormColumn, NavItem, NavLayout } from '../kit/NavLayout.tsx';
import { ToastStack } from '../ToastStack.tsx';
import { TopBar } from '../TopBar.tsx';
import { ButtonSamples } from './ButtonSamples.tsx';
import { FormSamples } from './FormSamples.tsx';
import type { GalleryStore } from './GalleryStore.ts';
import { LayerSamples } from './LayerSamples.tsx';
import { ListSamples } from './ListSamples.tsx';
import { StatusSamples } from './StatusSamples.tsx';

/**
 * The label is the navigation text, the React key, the element id and the selected value all at
 * once, so it must be unique. The order here is the order on the page.
 */
const GROUPS = [
  { label: 'Forms', icon: Settings, Samples: FormSamples },
  { label: 'Buttons', icon: MousePointerClick, Samples: ButtonSamples },
  { label: 'Layers', icon: Layers, Samples: LayerSamples },
  { label: 'Lists', icon: List, Samples: ListSamples },
  { label: 'Status', icon: Signal, Samples: StatusSamples },
];

export const Gallery = observer(function Gallery({ store }: { store: GalleryStore }) {
  // Follows clicks only; scrolling by hand leaves the mark where it was.
  const [current, setCurrent] = useState('Forms');
  const goTo = (label: string) => {
    setCurrent(label);
    // Finds the group's wrapper by its id, so 'Layers' scrolls to the div with that id.
    document.getElementById(label)?.scrollIntoView();
  };
  const nav = (
    <>
      <Divider>Kit</Divider>
      {GROUPS.map(({ label, icon }) => (
        <NavItem
          key={label}
          icon={icon}
          label={label}
          selected={label === current}
          onClick={() => goTo(label)}
        />
      ))}
    </>
  );
  return (
    <div className="gallery">
      <TopBar store={store} />
      <main>
        <NavLayout label="Kit" backLabel={store.i18n.t.common.back} onBack={() => goTo('Forms')} nav={nav}>
          <FormColumn>
            {GROUPS.map(({ label, Samples }) => (
              <div key={label} id={label} className="gallery__group">
                <Samples store={store} />
              </div>
            ))}
          </FormColumn>
        </NavLayout>
      </main>
      <ToastStack />
      <CommandPalette store={store} />
    </div>
  );
});
