import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildToolsForModel } from '@tovrel/backend/services/AgentHelper/modelTools.ts';
import type { DashboardState } from '@tovrel/shared/observability/dashboard.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';

const TOOL_NAMES = buildToolsForModel({ image: false }).map((tool) => tool.function.name);
/** Some tools are off until the user switches them on. */
const EVERY_SWITCH = Object.fromEntries(TOOL_NAMES.map((name) => [name, true]));

test('the desktop offers all tools and methods, applies saved budgets at once, and measures what a window monitors', async (t) => {
  const desktop = await startDesktop(t, { settings: { tools: { builtIn: EVERY_SWITCH } } });
  const { page, model } = desktop;
  const client = await desktop.connect();

  model.expect('Hello.');
  await client.call('agent:startTask', { sessionId: 'chat', userInput: 'Hello' });
  assert.deepEqual(
    model.mainRequests[0]?.body.tools?.map((tool) => tool.function.name),
    TOOL_NAMES,
  );
  const { methods } = await client.call<{ methods: { name: string; available?: false }[] }>(
    'gateway:describe',
  );
  assert.deepEqual(
    methods.filter(({ available }) => available === false).map(({ name }) => name),
    [
      'history:search',
      'settings:listBackups',
      'settings:restoreBackup',
      'settings:export',
      'settings:import',
      'tools:getPlugins',
    ],
  );

  const budgets = [{ id: 'day', period: 'daily', capUsd: 5 }];
  await page.evaluate(`korvash.settings.set(${JSON.stringify({ cost: { budgets } })})`);
  assert.deepEqual(await client.call('observability:costListBudgets'), budgets);

  const { id } = await client.call<{ id: string }>('terminal:createTab', { config: { type: 'local' } });
  await page.evaluate(`korvash.monitor.start(${JSON.stringify(id)}, 500)`);
  const onDashboard = async () => {
    const { hosts } = await page.evaluate<DashboardState>('korvash.dashboard.state()');
    return hosts.find(({ host }) => host === id);
  };
  await waitFor(
    'a host on the dashboard',
    async () => (await onDashboard())?.golden?.memPercent !== undefined,
  );
  const metrics = await fetch(`http://127.0.0.1:${desktop.gatewayPort}/api/v1/observability/metrics`);
  assert.match(await metrics.text(), new RegExp(`tovrel_host_memoryUsagePercent{host="${id}"} \\d`));
  await page.evaluate(`korvash.monitor.stop(${JSON.stringify(id)})`);
  await client.call('terminal:kill', { terminalId: id });
  await waitFor('the closed tab to leave the dashboard', async () => !(await onDashboard()));
});
