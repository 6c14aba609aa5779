/*
 * Draws the dashboard from one snapshot that fetchDashboardState delivers: findings, a filterable
 * table of hosts, and recent work. While the dashboard is shown, a timer replaces the snapshot
 * every eight seconds; the Refresh button and a change in the number of sampled tabs load it as
 * well. Findings and work items may carry an action, which runAction turns into a call on the
 * store. A click on a host row goes straight to openHost, which prefers an open terminal to a new
 * one.
 */
import type { DashboardAction, DashboardState } from '@tovrel/shared/observability/dashboard.ts';
import {
  isNearlyFull,
  listWork,
  nameOfHost,
  noWorkText,
  timeSince,
} from '@tovrel/shared/observability/dashboardWords.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { ArrowLeft, LayoutDashboard, RefreshCw } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { Badge } from '../shell/kit/Badge.tsx';
import { Button } from '../shell/kit/Button.tsx';
import { classNames } from '../shell/kit/classNames.ts';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Input } from '../shell/kit/Input.tsx';
import { Meter } from '../shell/kit/Meter.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { type Column, Table } from '../shell/kit/Table.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { fetchDashboardState, filterHostsByQuery, matchConnectionForHost } from './dashboardRules.ts';
import './dashboard.css';

const REFRESH_MS = 8000;
const NOT_REACHABLE =
  'Dashboard is not reachable. In the desktop app this uses IPC; if you still see this, restart Tovrel. For a headless korbackend, open the WS gateway (default :17888) and retry.';

/**
 * Maps each severity of a finding to a badge tone. A new severity needs an entry here, or its
 * badge gets no tone.
 */
const SEVERITY_TONES = { critical: 'danger', warning: 'warning', info: 'neutral' } as const;

/**
 * The host stays the key and the target of clicks; the added name is what the table shows and the
 * filter searches.
 */
type FleetRow = DashboardState['hosts'][number] & { name: string };

const usage = (label: string, percent: number | undefined) => {
  // Tests the type rather than truthiness, so a host at 0 shows "0.0%" and one without a sample
  // shows the dash.
  if (typeof percent !== 'number') return '—';
  const tone = isNearlyFull(percent) ? 'danger' : 'accent';
  return (
    <span className="dashboard__usage" data-tone={tone}>
      <Meter label={label} percent={percent} tone={tone} />
      <span>{percent.toFixed(1)}%</span>
    </span>
  );
};

const FLEET_COLUMNS: Column<FleetRow>[] = [
  { header: 'host', cell: ({ name }) => name, grow: true },
  { header: 'cpu', cell: ({ golden }) => usage('cpu', golden?.cpuPercent), numeric: true },
  { header: 'mem', cell: ({ golden }) => usage('mem', golden?.memPercent), numeric: true },
  { header: 'disk', cell: ({ golden }) => usage('disk', golden?.diskPercentMax), numeric: true },
];

/**
 * Takes the id of a terminal tab or the name of a host. The overlay closes first in every case,
 * even when nothing is found to open.
 */
function openHost(store: AppStore, host: string): void {
  store.closeOverlay();
  if (store.getTerminalTab(host)) {
    const panelId = store.layout.getPanelIdOfTab('terminal', host);
    if (panelId) store.layout.setPanelActiveTab(panelId, host);
    // An open tab ends the search even if no panel holds it; going on could open a second session
    // to the same host.
    return;
  }
  // 'local' is kept away from the saved connections because the match also accepts beginnings: an
  // SSH host called "localhost" would be opened for it.
  const match = host === 'local' ? undefined : matchConnectionForHost(host, store.settings?.connections);
  if (match?.kind === 'ssh') store.pickTerminal(store.createSshTab(match.id));
  if (match?.kind === 'winrm') store.pickTerminal(store.createWinrmTab(match.id));
}

/**
 * An action without a target passes the empty text, for which matchConnectionForHost finds no
 * connection.
 */
function runAction(store: AppStore, { type, target = '' }: DashboardAction): void {
  if (type === 'open-host') openHost(store, target);
  if (type === 'open-connections') store.openConnections();
  if (type === 'open-chat') store.closeOverlay();
}

/** What needs attention, how the machines are, and what has run. Hidden, it asks for nothing. */
export const DashboardView = observer(function DashboardView({ store }: { store: AppStore }) {
  const [state, setState] = useState<DashboardState>();
  const [error, setError] = useState<string>();
  const [query, setQuery] = useState('');
  const [isRefreshing, setRefreshing] = useState(false);
  const { isDashboard, sampledTabCount } = store;
  const port = store.settings?.gateway.ws.port;
  // Handles both outcomes, so the promise does not reject and callers need no catch. An answer of
  // undefined clears the old snapshot and shows NOT_REACHABLE, whereas a failure leaves the last
  // snapshot standing under the error. A new gateway port makes a new function, which runs the
  // effects below again.
  const load = useCallback(
    () =>
      fetchDashboardState(port).then(
        (loaded) => {
          setState(loaded);
          setError(loaded ? undefined : NOT_REACHABLE);
        },
        (failure) => setError(messageOf(failure)),
      ),
    [port],
  );
  // Loads like the timer does, but with the button showing progress. Since load swallows failures,
  // the last line is reached after a failed load too.
  const refresh = async () => {
    setRefreshing(true);
    await load();
    setRefreshing(false);
  };
  // Loads at once, as the interval first fires after eight seconds. The cleanup stops the timer
  // when the dashboard is hidden, the port changes or the view goes away; without it, timers would
  // pile up.
  useEffect(() => {
    if (!isDashboard) return;
    load();
    const timer = setInterval(load, REFRESH_MS);
    return () => clearInterval(timer);
  }, [isDashboard, load]);
  // A machine appears with its first sample.
  useEffect(() => {
    if (sampledTabCount > 0) load();
  }, [sampledTabCount, load]);

  const { headline, situation = [], hosts = [] } = state ?? {};
  // The assertion holds because hosts is empty as long as there is no state, so the callback does
  // not run then.
  const rows = hosts.map((row) => ({ ...row, name: nameOfHost(state!, row.host) }));
  const work = listWork(state?.work);
  const actionButton = (action: DashboardAction | undefined) =>
    action && (
      <Button size="sm" onClick={() => runAction(store, action)}>
        {action.label}
      </Button>
    );
  // Ages of work items are counted from the snapshot's own time, state.at, not from the moment of
  // drawing. Their badge has three cases: ok null is neutral, true is success, false is danger.
  return (
    <div className="dashboard">
      <div className="dashboard__head">
        <IconButton icon={ArrowLeft} label={store.i18n.t.common.back} onClick={store.closeOverlay} />
        <LayoutDashboard />
        <h1>{store.i18n.t.common.dashboard}</h1>
        <span className="dashboard__dim truncate" title={headline}>
          {headline || 'Loading…'}
        </span>
        <Button size="sm" icon={RefreshCw} loading={isRefreshing} onClick={refresh}>
          Refresh
        </Button>
      </div>
      <div className="dashboard__grid">
        {error && (
          <Notice tone="danger" className="dashboard__whole">
            {error}
          </Notice>
        )}
        <DashboardSection title="Situation" className="dashboard__whole dashboard__situation">
          {situation.map(({ id, severity, title, detail, action }) => (
            <div key={id} className="dashboard__row">
              <Badge tone={SEVERITY_TONES[severity]}>{severity}</Badge>
              <p className="dashboard__finding selectable">
                <strong>{title}</strong> <span className="dashboard__dim">{detail}</span>
              </p>
              {actionButton(action)}
            </div>
          ))}
        </DashboardSection>
        <DashboardSection
          title="Fleet"
          actions={
            <Input
              compact
              placeholder="Filter hosts…"
              aria-label="Filter hosts"
              value={query}
              onChange={({ target }) => setQuery(target.value)}
            />
          }
        >
          <Table
            label="Fleet"
            columns={FLEET_COLUMNS}
            rows={filterHostsByQuery(rows, query)}
            rowKey={({ host }) => host}
            onRowClick={({ host }) => openHost(store, host)}
            empty={
              state?.empty.find(({ section }) => section === 'hosts')?.message ?? 'No hosts reporting yet.'
            }
          />
        </DashboardSection>
        <DashboardSection title="Tovrel work">
          {work.map(({ heading, items }) => (
            <div key={heading}>
              <h3 className="caps-label">{heading}</h3>
              {items.map(({ id, name, detail, ok, at, action }) => (
                <div key={id} className="dashboard__row">
                  <p className="truncate" title={name}>
                    {name}
                  </p>
                  <span className="dashboard__dim">{timeSince(at, state!.at)}</span>
                  <Badge tone={ok === null ? 'neutral' : ok ? 'success' : 'danger'} title={detail}>
                    <span className="truncate">{detail}</span>
                  </Badge>
                  {actionButton(action)}
                </div>
              ))}
            </div>
          ))}
          {work.length === 0 && <p className="dashboard__dim">{noWorkText()}</p>}
        </DashboardSection>
      </div>
    </div>
  );
});

/**
 * Frame shared by the three parts of the page; actions, such as the host filter, stand beside the
 * title.
 */
function DashboardSection({
  title,
  actions,
  className,
  children,
}: {
  title: string;
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}) {
  return (
    <section className={classNames('dashboard__section', className)}>
      <div className="dashboard__title">
        <h2>{title}</h2>
        {actions}
      </div>
      {children}
    </section>
  );
}
