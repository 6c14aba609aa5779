import { logger } from '@tovrel/shared/util/logger.ts';
import { when } from 'mobx';
import { useEffect, useState } from 'react';
import type { AppStore } from '../stores/AppStore.ts';

async function loadOverlayViews() {
  const [{ SettingsView }, { ConnectionsView }, { DashboardView }] = await Promise.all([
    import('../settings/SettingsView.tsx'),
    import('../connections/ConnectionsView.tsx'),
    import('../dashboard/DashboardView.tsx'),
  ]);
  return { SettingsView, ConnectionsView, DashboardView };
}

/** No window opens on one of these views, so their code is read once chats and tabs are back, or one is asked for. */
export function useOverlayViews(store: AppStore) {
  const [views, setViews] = useState<Awaited<ReturnType<typeof loadOverlayViews>>>();
  useEffect(() => {
    const isDue = Promise.any([store.bootstrap(), when(() => store.view !== 'main')]);
    logger('App').inBackground('Loading the overlays', isDue.then(loadOverlayViews).then(setViews));
  }, [store]);
  return views;
}
