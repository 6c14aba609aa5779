/*
 * Draws the menu for the request held in `actions.layoutMenu`, placed at that request's point.
 * `buildLayoutMenu` supplies groups of items, each with its label key and its action; without a
 * request or groups nothing is drawn. Closing sets the request to null, which makes this observer
 * draw nothing.
 */
import { observer } from 'mobx-react-lite';
import { Fragment } from 'react';
import { Menu, MenuItem, MenuSeparator } from '../shell/kit/Menu.tsx';
import { buildLayoutMenu } from './buildLayoutMenu.ts';
import type { Workspace } from './Workspace.ts';

/** The menu of a panel's header, or of one of its tabs. */
export const LayoutMenu = observer(function LayoutMenu({ workspace }: { workspace: Workspace }) {
  const { store, actions } = workspace;
  const request = actions.layoutMenu;
  const groups = request ? buildLayoutMenu(store, actions, request) : [];
  if (!request || groups.length === 0) return null;
  const { common, layout } = store.i18n.t;
  // Items find their label by key in one object, so the shared text for renaming is merged in.
  const texts = { ...layout, rename: common.rename };
  return (
    <Menu
      anchor={request}
      gap={2}
      maxHeight={320}
      aria-label={texts.panelMenu}
      onClose={() => actions.setLayoutMenu(null)}
    >
      {groups.map((items, index) => (
        <Fragment key={items[0].labelKey}>
          {index > 0 && <MenuSeparator />}
          {items.map(({ labelKey, danger, enabled, run }) => (
            <MenuItem key={labelKey} danger={danger} disabled={!enabled} onSelect={run}>
              {texts[labelKey]}
            </MenuItem>
          ))}
        </Fragment>
      ))}
    </Menu>
  );
});
