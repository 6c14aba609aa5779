/*
 * Shows the latest agent runs in a table, below totals and a count per model for the last thirty
 * days. One load asks `korvash.agentRunLedger` for both parts, when the panel mounts and again
 * from the refresh button. The two answers are kept as one pair in state, so table and tiles
 * change together. If either request fails, neither answer is taken and the message is shown above
 * the figures.
 */
import type { AgentRunRecord, AgentRunSummary } from '@tovrel/shared/chat/agentRuns.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Notice } from '../../shell/kit/Notice.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { StatGrid, StatTile } from '../../shell/kit/StatTile.tsx';
import { type Column, Table } from '../../shell/kit/Table.tsx';
import './operations.css';

/**
 * The value goes into `data-tone` of the status text; the keys must cover the statuses a run can
 * have, since the status indexes this map directly.
 */
const STATUS_TONES = {
  completed: 'success',
  failed: 'danger',
  aborted: 'warning',
  running: 'accent',
} as const;

type Texts = TranslationTable['operations'];

const grouped = (count: number) => count.toLocaleString();

const modelColumns = ({ model, ledger }: Texts): Column<AgentRunSummary['byModel'][number]>[] => [
  { header: model, cell: (row) => row.model, grow: true },
  { header: ledger.runs, cell: ({ runs }) => runs, numeric: true },
  { header: ledger.prompt, cell: ({ promptTokens }) => grouped(promptTokens), numeric: true },
  { header: ledger.completion, cell: ({ completionTokens }) => grouped(completionTokens), numeric: true },
];

const runColumns = ({ model, ledger }: Texts): Column<AgentRunRecord>[] => [
  { header: ledger.started, cell: ({ startedAt }) => new Date(startedAt).toLocaleString() },
  {
    header: ledger.status,
    // A run without a numeric end shows its status alone. With one, milliseconds become seconds
    // with one decimal: a start of 1000 and an end of 3540 give "2.5s".
    cell: ({ status, startedAt, endedAt }) => (
      <>
        <strong className="run-status" data-tone={STATUS_TONES[status]}>
          {ledger.statuses[status]}
        </strong>
        {typeof endedAt === 'number' && ` · ${((endedAt - startedAt) / 1000).toFixed(1)}s`}
      </>
    ),
  },
  {
    header: model,
    // The title carries the whole name for when the cell cuts it short; an empty name shows a dash
    // instead of a blank cell.
    cell: (run) => (
      <div className="run-ledger__model truncate" title={run.model}>
        {run.model || '—'}
      </div>
    ),
  },
  {
    header: ledger.tokens,
    cell: (run) => `${grouped(run.promptTokens)} / ${grouped(run.completionTokens)}`,
    numeric: true,
  },
  { header: ledger.input, cell: ({ inputPreview }) => inputPreview || '—', grow: true },
];

export function RunLedgerPanel() {
  const texts = useTexts().operations;
  const { ledger } = texts;
  const { refresh } = useTexts().common;
  // Starts as `[[]]`: no runs and an undefined summary. The missing summary tells "nothing loaded
  // yet" from "loaded, but no runs", so the text for an empty table waits until a load has
  // succeeded.
  const [[runs, summary], setLedger] = useState<[AgentRunRecord[], AgentRunSummary?]>([[]]);
  const [loading, setLoading] = useState(true);
  const [failure, setFailure] = useState<string>();
  // Has no dependencies, so its identity is stable and the effect below runs it on mount rather
  // than after each render. `Promise.all` answers in the order of its requests, which is the order
  // of the pair in state.
  const load = useCallback(() => {
    const { list, summary } = korvash.agentRunLedger;
    setLoading(true);
    setFailure(undefined);
    // After a failure what was loaded before stays.
    Promise.all([list({ limit: 50 }), summary({ sinceDays: 30 })])
      .then(setLedger, (error) => setFailure(messageOf(error)))
      .finally(() => setLoading(false));
  }, []);
  // `load` can be the effect itself because it returns nothing; a returned promise would be taken
  // for a cleanup function.
  useEffect(load, [load]);

  return (
    <Section
      className="run-ledger"
      title={ledger.title}
      help={ledger.help}
      actions={<IconButton icon={RefreshCw} label={refresh} loading={loading} onClick={load} />}
    >
      {failure && (
        <Notice boxed tone="danger">
          {failure}
        </Notice>
      )}
      {summary && (
        <StatGrid>
          <StatTile label={ledger.runsOfMonth} value={summary.totalRuns} />
          <StatTile label={ledger.completed} value={summary.completedRuns} />
          <StatTile label={ledger.failed} value={summary.failedRuns} />
          <StatTile label={ledger.aborted} value={summary.abortedRuns} />
          <StatTile label={ledger.promptTokens} value={grouped(summary.promptTokens)} />
          <StatTile label={ledger.completionTokens} value={grouped(summary.completionTokens)} />
        </StatGrid>
      )}
      {summary && summary.byModel.length > 0 && (
        <>
          <Divider>{ledger.byModelOfMonth}</Divider>
          <Card>
            <Table
              label={ledger.byModel}
              columns={modelColumns(texts)}
              rows={summary.byModel}
              rowKey={({ model }) => model}
            />
          </Card>
        </>
      )}
      <Divider>{ledger.recent}</Divider>
      <Card>
        <Table
          label={ledger.recent}
          columns={runColumns(texts)}
          rows={runs}
          rowKey={({ runId }) => runId}
          rowTitle={({ runId, error }) => (error ? `${runId} — ${error}` : runId)}
          empty={loading || !summary ? undefined : ledger.empty}
        />
      </Card>
    </Section>
  );
}
