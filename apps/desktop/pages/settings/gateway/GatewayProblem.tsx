/*
 * Compares the gateway's state in force with the saved settings and shows one notice at most: an
 * error with a retry, or a warning about the difference.
 */
import { observer } from 'mobx-react-lite';
import { Button } from '../../shell/kit/Button.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import type { AppStore } from '../../stores/AppStore.ts';

/** Says what the gateway really does for as long as that is not what its settings say. */
export const GatewayProblem = observer(function GatewayProblem({ store }: { store: AppStore }) {
  const { common, settings: t } = store.i18n.t;
  const { gatewayInForce: inForce, settings } = store;
  const saved = settings?.gateway.ws;
  // While a save is under way the two may differ in passing, so nothing is said until it ends.
  if (!inForce || !saved || store.isSavingSettings) return null;
  if (!inForce.running && inForce.access !== 'disabled') {
    return (
      <Notice
        tone="danger"
        action={
          <Button size="sm" onClick={() => store.updateWsGatewaySettings(saved)}>
            {common.tryAgain}
          </Button>
        }
      >
        {t.gatewayNotOpen(inForce.port)}
      </Notice>
    );
  }
  // Here a gateway that is not running is a disabled one, so its port does not count.
  const isAsSaved = inForce.access === saved.access && (!inForce.running || inForce.port === saved.port);
  if (isAsSaved) return null;
  return (
    <Notice tone="warning">{t.gatewayOtherwise(t.wsGatewayAccessModes[inForce.access], inForce.port)}</Notice>
  );
});
