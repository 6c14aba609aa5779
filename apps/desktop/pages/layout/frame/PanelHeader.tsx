import { GripVertical } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { ReactNode } from 'react';
import type { PanelKind } from '../tree/LayoutTree.ts';
import { panelAttributes } from './dragAttributes.ts';
import type { PanelRendererProps } from './PanelRendererProps.ts';
import './PanelHeader.css';

interface PanelHeaderProps
  extends Pick<PanelRendererProps, 'store' | 'panelId' | 'onLayoutHeaderContextMenu'> {
  kind: PanelKind;
  /** A `PanelTabBar`, or the title of a panel without tabs. */
  children: ReactNode;
  /** The tooltip of the whole line. */
  hint?: string;
  /** Buttons at the right end. */
  actions?: ReactNode;
}

/** The top line of every panel: its drag handle, and the way to its layout menu. */
export const PanelHeader = observer(function PanelHeader(props: PanelHeaderProps) {
  const { store, panelId, kind, children, actions, onLayoutHeaderContextMenu } = props;
  return (
    <div
      role="none"
      className="panel-header"
      title={props.hint}
      draggable
      data-layout-panel-draggable
      {...panelAttributes(panelId, kind)}
      onContextMenu={onLayoutHeaderContextMenu}
    >
      <button
        type="button"
        className="panel-header__grip"
        aria-label={store.i18n.t.layout.panelMenu}
        aria-haspopup="menu"
        onClick={onLayoutHeaderContextMenu}
      >
        <GripVertical />
      </button>
      {typeof children === 'string' ? (
        <span className="panel-header__title truncate" title={children}>
          {children}
        </span>
      ) : (
        children
      )}
      {actions && <div className="panel-header__actions">{actions}</div>}
    </div>
  );
});
