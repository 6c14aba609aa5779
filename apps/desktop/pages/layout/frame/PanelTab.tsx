import { X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import type { PanelKind } from '../tree/LayoutTree.ts';
import { unlessDoubleClick } from './unlessDoubleClick.ts';
import './PanelTab.css';

/** One tab of a panel, as its header shows it. */
export interface PanelTab {
  /** The tab's id. */
  value: string;
  label: string;
  /** The tooltip, where the label is a shortened form. */
  title?: string;
  /** An icon. */
  leading?: ReactNode;
  /** A status dot. */
  trailing?: ReactNode;
}

/** What the strip and the compact select are both given. */
export interface TabChoiceProps {
  panelId: string;
  panelKind: PanelKind;
  /** The name of the whole bar, for a screen reader. */
  label: string;
  options: readonly PanelTab[];
  /** One of the options, when there are any. */
  value: string | undefined;
  onChange(tabId: string): void;
  /** Without it the tabs have no close button. */
  onClose?(tabId: string): void;
  closeTitle: string;
}

export function TabFace({ tab }: { tab: PanelTab }) {
  return (
    <>
      {tab.leading}
      <span className="panel-tab__label truncate" title={tab.title ?? tab.label}>
        {tab.label}
      </span>
      {tab.trailing}
    </>
  );
}

interface TabCloseButtonProps extends Omit<ComponentProps<typeof IconButton>, 'icon' | 'onClick'> {
  onClose(): void;
}

export function TabCloseButton({ onClose, ...props }: TabCloseButtonProps) {
  return (
    <IconButton
      icon={X}
      size="xs"
      className="panel-tab__close"
      onClick={unlessDoubleClick(onClose)}
      {...props}
    />
  );
}
