import type { TestContext } from 'node:test';
import { attachObservability } from '@tovrel/backend/runtimes/attachObservability.ts';
import { createGatewayControl } from '@tovrel/backend/runtimes/createGatewayControl.ts';
import { settingsAccess } from '@tovrel/backend/runtimes/settingsAccess.ts';
import { AutomationManager } from '@tovrel/backend/services/automation/AutomationManager.ts';
import { type AgentHost, startAgentHost } from '../agentHost.ts';
import { findFreePort } from '../network/findFreePort.ts';

/** Opens the host's port; as on the desktop, observability comes afterwards, with `observe`. */
export async function openObservedHost(host: AgentHost) {
  const { services } = host;
  const gatewayControl = createGatewayControl(services);
  let port: number;
  do port = await findFreePort();
  while (!(await gatewayControl.applyPolicy({ access: 'localhost', port })).running);
  return {
    url: `http://127.0.0.1:${port}`,
    socketUrl: `ws://127.0.0.1:${port}/`,
    closePort: () => gatewayControl.applyPolicy({ access: 'disabled', port }),
    observe: () =>
      attachObservability(services, {
        automationManager: new AutomationManager(settingsAccess(services)),
        agentRunLedger: host.ledger,
      }),
  };
}

/** A host in the test's own process, so that the test reaches its services as well as its port. */
export async function startObservedHost(t: TestContext, options?: Parameters<typeof startAgentHost>[1]) {
  const started = await startAgentHost(t, options);
  const opened = await openObservedHost(started.host);
  t.after(opened.closePort);
  return { ...started, ...opened };
}
