import type { FileTransferStatus, FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useEffect, useReducer } from 'react';
import { Badge } from '../shell/kit/Badge.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { Meter } from '../shell/kit/Meter.tsx';
import type { Tone } from '../shell/kit/Tone.ts';
import type { AppStore } from '../stores/AppStore.ts';
import {
  getTransferDetailLabel,
  getTransferNameLabel,
  getTransferProgressLabel,
  getTransferRouteLabel,
  getTransferSectionLabel,
  getTransferStatusLabel,
  transferHeaderSummary,
} from './rules/transferLabels.ts';
import { buildFileSystemTransferPanelModel, isTransferFinished } from './rules/transferPanelModel.ts';
import './TransferList.css';

const log = logger('FileSystemPanel');

const CLOCK_MS = 1000;

const TONES: Record<FileTransferStatus, Tone> = {
  queued: 'neutral',
  scanning: 'accent',
  running: 'accent',
  success: 'success',
  cancelled: 'neutral',
  error: 'danger',
};

/** The transfers at the foot of a file panel. Progress and the clock redraw this list and nothing else. */
export const TransferList = observer(function TransferList({
  store,
  activeTabId,
}: {
  store: AppStore;
  activeTabId: string;
}) {
  const t = store.i18n.t.filesystem;
  const model = buildFileSystemTransferPanelModel(
    Object.values(store.fileTransferTasks),
    activeTabId,
    Date.now(),
  );
  const { sections, counts } = model;

  const [, redraw] = useReducer((ticks: number) => ticks + 1, 0);
  const isAgeing = counts.recent > 0;
  useEffect(() => {
    if (!isAgeing) return;
    const clock = setInterval(redraw, CLOCK_MS);
    return () => clearInterval(clock);
  }, [isAgeing]);

  if (counts.total === 0) return null;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
    <section className="transfer-list" aria-label={t.transferPanelTitle} tabIndex={0}>
      <div className="transfer-list__head">
        <strong>{t.transferPanelTitle}</strong>
        <span className="truncate tabular">{transferHeaderSummary(t, model)}</span>
      </div>
      {sections.map(({ kind, tasks }) => (
        <div key={kind}>
          {sections.length > 1 && (
            <div className="transfer-list__section caps-label">
              {getTransferSectionLabel(t, kind)} <span className="tabular">{tasks.length}</span>
            </div>
          )}
          {tasks.map((task) => (
            <TransferRow key={task.id} store={store} task={task} />
          ))}
        </div>
      ))}
    </section>
  );
});

const TransferRow = observer(function TransferRow({
  store,
  task,
}: {
  store: AppStore;
  task: FileTransferTaskSnapshot;
}) {
  const t = store.i18n.t.filesystem;
  const name = getTransferNameLabel(task);
  const detail = getTransferDetailLabel(t, task);
  const isAgents = task.origin === 'agent';
  const tone = TONES[task.status];
  const cancel = () => log.inBackground('Cancelling a transfer', store.cancelFileTransferTask(task.id));
  return (
    <div className="transfer-row" data-status={task.status} title={getTransferRouteLabel(task)}>
      <div className="transfer-row__head">
        <Badge>{task.mode === 'move' ? t.transferMoveKind : t.transferCopyKind}</Badge>
        <Badge tone={isAgents ? 'agent' : 'neutral'}>
          {isAgents ? t.transferAgentOrigin : t.transferUserOrigin}
        </Badge>
        <span className="transfer-row__name truncate" title={task.itemNames.join(', ')}>
          {name}
        </span>
        <span className="transfer-row__status" data-tone={tone}>
          {getTransferStatusLabel(t, task)}
        </span>
        <span className="transfer-row__cancel">
          {!isTransferFinished(task) && !task.cancelRequested && (
            <IconButton icon={X} size="xs" label={t.cancelTransfer} onClick={cancel} />
          )}
        </span>
      </div>
      <Meter percent={task.percent} label={name} tone={tone === 'success' ? 'neutral' : tone} />
      <div className="transfer-row__foot">
        <span className="transfer-row__detail truncate" title={detail}>
          {detail}
        </span>
        <span className="tabular">{getTransferProgressLabel(task)}</span>
      </div>
    </div>
  );
});
