/*
 * Shows list rows, a table that can be searched and a block of output, all from fixed data. The
 * query narrows the rows handed to the table, and a click on a table row selects it by id. The two
 * states do not touch each other, so a selected run that is filtered away is selected again when
 * it returns. Clicks on the other rows are reported as toasts or do nothing.
 */
import { Box, File, Folder, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Badge } from '../kit/Badge.tsx';
import { Button } from '../kit/Button.tsx';
import { Card } from '../kit/Card.tsx';
import { CodeBlock } from '../kit/CodeBlock.tsx';
import { Disclosure } from '../kit/Disclosure.tsx';
import { Divider } from '../kit/Divider.tsx';
import { IconButton } from '../kit/IconButton.tsx';
import { ListRow } from '../kit/ListRow.tsx';
import { SearchField } from '../kit/SearchField.tsx';
import { Section } from '../kit/Section.tsx';
import { type Column, Table } from '../kit/Table.tsx';
import { report } from './GalleryStore.ts';

/**
 * The two runs differ where the table has to cope: a long task beside a short one, done beside
 * failed, and 48211 tokens, shown as 48,211, beside 912.
 */
const RUNS = [
  {
    id: 'run-81f2',
    task: 'Find out why web-01 has been returning 502s since the 14:02 deploy, and ask first',
    tokens: 48211,
    ok: true,
  },
  { id: 'run-09ac', task: 'Rotate TLS certificates', tokens: 912, ok: false },
];

/**
 * The row type is taken from RUNS itself, so a field renamed there fails to compile here. Nothing
 * depends on the component's state, so the list is made once, outside it.
 */
const COLUMNS: Column<(typeof RUNS)[number]>[] = [
  { header: 'Run', mono: true, cell: (run) => run.id },
  { header: 'Task', grow: true, cell: (run) => run.task },
  {
    header: 'Status',
    // The word says the same as the colour, so the status can be read without telling the tones
    // apart.
    cell: (run) => <Badge tone={run.ok ? 'success' : 'danger'}>{run.ok ? 'done' : 'failed'}</Badge>,
  },
  { header: 'Tokens', numeric: true, cell: (run) => run.tokens.toLocaleString('en') },
];

export function ListSamples() {
  const [query, setQuery] = useState('');
  // Starts on the second run, so that a selected row is seen before any click.
  const [selectedId, select] = useState('run-09ac');
  // Looks only at the task and minds the case: 'TLS' finds run-09ac, while 'tls' or a run's id
  // finds nothing and leaves the table its empty text. An empty query is part of every string, so
  // all runs are shown.
  const runs = RUNS.filter((run) => run.task.includes(query));
  // Two neighbouring file rows are both selected, to show how the marks meet. The rows in the card
  // add a detail line, a badge and a delete button.
  return (
    <Section title="Lists" help="Rows, tables and wells." actions={<Button size="sm">Reload</Button>}>
      <div>
        <ListRow icon={Folder} label="conf.d" trailing="DIR" onClick={() => report('conf.d')} />
        <ListRow icon={File} label="config-2026-12-19.tar.gz" trailing="184 MB" selected onClick={() => {}} />
        <ListRow icon={File} label="config-2026-12-12.tar.gz" trailing="179 MB" selected onClick={() => {}} />
      </div>
      <Card>
        {['Operations', 'Review'].map((name) => (
          <ListRow
            key={name}
            icon={Box}
            label={name}
            detail="large-2026-11"
            trailing={<Badge tone="success">Active</Badge>}
            actions={
              <IconButton icon={Trash2} label={`Delete ${name}`} onClick={() => report(`Deleted ${name}`)} />
            }
            onClick={() => report(name)}
          />
        ))}
      </Card>
      <Divider>Runs</Divider>
      <SearchField value={query} placeholder="Search runs..." clearLabel="Clear search" onChange={setQuery} />
      <Card>
        <Table
          label="Runs"
          columns={COLUMNS}
          rows={runs}
          rowKey={(run) => run.id}
          empty="No matching runs"
          isSelected={(run) => run.id === selectedId}
          onRowClick={(run) => select(run.id)}
        />
      </Card>
      <Disclosure summary="Output" open>
        <CodeBlock>{'$ sudo du -sh /var/log/*\n31G     /var/log/journal'}</CodeBlock>
      </Disclosure>
    </Section>
  );
}
