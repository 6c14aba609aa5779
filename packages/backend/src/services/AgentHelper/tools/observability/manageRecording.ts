import { z } from 'zod';
import { clipTextMiddle } from '../../../../util/clipText.ts';
import { listed, observabilityTool } from './observabilityTool.ts';

/** A recording may hold megabytes, which would stay in every later request of the chat. */
const MAX_ANSWER_CHARS = 32_768;

export const manageRecordingSchema = z.object({
  action: z
    .enum(['list', 'start', 'stop', 'replay', 'export_cast', 'delete'])
    .describe('List, start, stop, replay, export (.cast) or delete a recording'),
  recordingId: z.string().optional().describe('The recording (stop, replay, export_cast, delete)'),
  terminalId: z.string().optional().describe('The tab to record (start)'),
  title: z.string().optional().describe("The recording's title (start)"),
  fromSec: z.number().optional().describe('Where the replay starts, in seconds (replay)'),
  durationSec: z.number().optional().describe('How long the replay is, in seconds (replay)'),
});

export const manageRecording = observabilityTool({
  name: 'manage_recording',
  schema: manageRecordingSchema,
  failurePrefix: 'recording error',
  answer(
    { action, recordingId, terminalId, title, fromSec, durationSec },
    { recording },
    { terminalService },
  ) {
    if (action === 'list') {
      return listed(
        recording.list(),
        (summary) =>
          `${summary.id} (${summary.terminalId}) ${summary.events} events [${summary.endedAt === undefined ? 'recording' : 'stopped'}]`,
        'No recordings.',
      );
    }
    if (action === 'start') {
      if (!terminalId) return 'start requires terminalId.';
      return `Recording started: ${terminalService.startRecording(terminalId, { title })}`;
    }
    if (!recordingId) return `${action} requires recordingId.`;
    switch (action) {
      case 'stop': {
        const stopped = recording.stop(recordingId);
        const { activeRecordings } = terminalService;
        if (activeRecordings.get(stopped.terminalId) === recordingId)
          activeRecordings.delete(stopped.terminalId);
        return `Recording ${recordingId} stopped (${stopped.events.length} events).`;
      }
      case 'replay': {
        const items = recording.replay(recordingId, { fromSec, durationSec });
        const text = items.map(({ t, data }) => `[+${t.toFixed(1)}s] ${data}`).join('');
        return clipTextMiddle(text, MAX_ANSWER_CHARS) || '(no events in window)';
      }
      case 'export_cast':
        return clipTextMiddle(recording.exportCast(recordingId), MAX_ANSWER_CHARS);
      case 'delete':
        return recording.delete(recordingId) ? `Deleted ${recordingId}.` : `No recording ${recordingId}.`;
    }
  },
});
