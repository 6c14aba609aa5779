import type { AgentRunRecord, AgentRunSummary } from '@tovrel/shared/chat/agentRuns.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { StatGrid, StatTile } from '../../shell/kit/StatTile.tsx';
import { type Column, Table } from '../../shell/kit/Table.tsx';
import './operations.css';

const HELP =
  'Persisted audit + token-cost record of every agent run (last 30 days shown in the summary; table lists the 50 most recent runs). Stored locally in SQLite — survives restarts.';
const STATUS_TONES = {
  completed: 'success',
  failed: 'danger',
  aborted: 'warning',
  running: 'accent',
} as const;

const grouped = (count: number) => count.toLocaleString();

const MODEL_COLUMNS: Column<AgentRunSummary['byModel'][number]>[] = [
  { header: 'Model', cell: ({ model }) => model, grow: true },
  { header: 'Runs', cell: ({ runs }) => runs, numeric: true },
  { header: 'Prompt', cell: ({ promptTokens }) => grouped(promptTokens), numeric: true },
  { header: 'Completion', cell: ({ completionTokens }) => grouped(completionTokens), numeric: true },
];

const RUN_COLUMNS: Column<AgentRunRecord>[] = [
  { header: 'Started', cell: ({ startedAt }) => new Date(startedAt).toLocaleString() },
  {
    header: 'Status',
    cell: ({ status, startedAt, endedAt }) => (
      <>
        <strong className="run-status" data-tone={STATUS_TONES[status]}>
          {status}
        </strong>
        {typeof endedAt === 'number' && ` · ${((endedAt - startedAt) / 1000).toFixed(1)}s`}
      </>
    ),
  },
  {
    header: 'Model',
    cell: ({ model }) => (
      <div className="run-ledger__model truncate" title={model}>
        {model || '—'}
      </div>
    ),
  },
  {
    header: 'Tokens (in/out)',
    cell: (run) => `${grouped(run.promptTokens)} / ${grouped(run.completionTokens)}`,
    numeric: true,
  },
  { header: 'Input', cell: ({ inputPreview }) => inputPreview || '—', grow: true },
];

export function RunLedgerPanel() {
  const [[runs, summary], setLedger] = useState<[AgentRunRecord[], AgentRunSummary?]>([[]]);
  const [loading, setLoading] = useState(true);
  const [failure, setFailure] = useState<string>();
  const load = useCallback(() => {
    const { list, summary } = korvash.agentRunLedger;
    setLoading(true);
    setFailure(undefined);
    // After a failure what was loaded before stays.
    Promise.all([list({ limit: 50 }), summary({ sinceDays: 30 })])
      .then(setLedger, (error) => setFailure(messageOf(error)))
      .finally(() => setLoading(false));
  }, []);
  useEffect(load, [load]);

  return (
    <Section
      className="run-ledger"
      title="Run Ledger"
      help={HELP}
      actions={<IconButton icon={RefreshCw} label="Refresh" loading={loading} onClick={load} />}
    >
      {failure && (
        <Notice boxed tone="danger">
          {failure}
        </Notice>
      )}
      {summary && (
        <StatGrid>
          <StatTile label="Runs (30d)" value={summary.totalRuns} />
          <StatTile label="Completed" value={summary.completedRuns} />
          <StatTile label="Failed" value={summary.failedRuns} />
          <StatTile label="Aborted" value={summary.abortedRuns} />
          <StatTile label="Prompt tokens" value={grouped(summary.promptTokens)} />
          <StatTile label="Completion tokens" value={grouped(summary.completionTokens)} />
        </StatGrid>
      )}
      {summary && summary.byModel.length > 0 && (
        <>
          <Divider>Token usage by model (30d)</Divider>
          <Card>
            <Table
              label="Token usage by model"
              columns={MODEL_COLUMNS}
              rows={summary.byModel}
              rowKey={({ model }) => model}
            />
          </Card>
        </>
      )}
      <Divider>Recent runs</Divider>
      <Card>
        <Table
          label="Recent runs"
          columns={RUN_COLUMNS}
          rows={runs}
          rowKey={({ runId }) => runId}
          rowTitle={({ runId, error }) => (error ? `${runId} — ${error}` : runId)}
          empty={
            loading || !summary
              ? undefined
              : 'No agent runs recorded yet. Runs are recorded automatically from the next agent task onward.'
          }
        />
      </Card>
    </Section>
  );
}
