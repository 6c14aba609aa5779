import { logger } from '@tovrel/shared/util/logger.ts';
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

/** No window opens on one of these views, so their code is read once chats and tabs are back. */
export function useOverlayViews(store: AppStore) {
  const [views, setViews] = useState<Awaited<ReturnType<typeof loadOverlayViews>>>();
  useEffect(() => {
    logger('App').inBackground(
      'Loading the overlays',
      store.bootstrap().then(loadOverlayViews).then(setViews),
    );
  }, [store]);
  return views;
}
