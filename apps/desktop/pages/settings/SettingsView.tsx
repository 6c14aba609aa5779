import { observer } from 'mobx-react-lite';
import { Activity, useEffect, useState } from 'react';
import { Divider } from '../shell/kit/Divider.tsx';
import { FormColumn, NavItem, NavLayout } from '../shell/kit/NavLayout.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { AgentSettingRailControls } from './AgentSettingRailControls.tsx';
import { AccessTokenRevealDialog } from './gateway/AccessTokenRevealDialog.tsx';
import { SettingsDrafts } from './SettingsDrafts.ts';
import { AGENT_SECTIONS, APPLICATION_SECTIONS, type SettingsSection } from './sections.ts';
import './SettingsView.css';

const SECTIONS = [...APPLICATION_SECTIONS, ...AGENT_SECTIONS];

function openDrafts(store: AppStore): SettingsDrafts {
  const drafts = new SettingsDrafts(store);
  store.closing.forms.add(() => {
    const { settings: texts } = store.i18n.t;
    const unsaved = new Set(drafts.unsaved.values());
    return SECTIONS.filter(({ id }) => unsaved.has(id)).map(({ label }) => `${texts.title}: ${label(texts)}`);
  });
  return drafts;
}

/** The settings overlay. It lives as long as its window; a section lives while it is the current one. */
export const SettingsView = observer(function SettingsView({ store }: { store: AppStore }) {
  const { t } = store.i18n;
  const [drafts] = useState(() => openDrafts(store));
  const { createdAccessToken, forgetToken } = drafts.accessToken;
  const current = SECTIONS.find(({ id }) => id === store.settingsSection);
  useEffect(() => void current?.load?.(store), [current, store]);

  const renderNavItem = ({ id, icon, label }: SettingsSection) => (
    <NavItem
      key={id}
      icon={icon}
      label={label(t.settings)}
      selected={id === current?.id}
      onClick={() => store.setSettingsSection(id)}
    />
  );

  return (
    // While the overlay is closed its section keeps what was typed, but is not redrawn with the settings.
    <Activity mode={store.isSettings ? 'visible' : 'hidden'}>
      <NavLayout
        label={t.settings.title}
        backLabel={t.common.back}
        onBack={store.closeOverlay}
        nav={
          <>
            {APPLICATION_SECTIONS.map(renderNavItem)}
            <Divider>{t.settings.agentSetting}</Divider>
            {AGENT_SECTIONS.map(renderNavItem)}
            <AgentSettingRailControls store={store} />
          </>
        }
      >
        {/* Keyed, so that every section begins at its top. */}
        <div key={current?.id} className="settings-content">
          <FormColumn>{current && <current.Content store={store} drafts={drafts} />}</FormColumn>
        </div>
      </NavLayout>
      {/* Not in its section: the token must show even when the user has moved on while it was made. */}
      {createdAccessToken && (
        <AccessTokenRevealDialog store={store} token={createdAccessToken} onClose={forgetToken} />
      )}
    </Activity>
  );
});
