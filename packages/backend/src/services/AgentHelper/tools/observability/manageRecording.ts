import { z } from 'zod';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool } from './observabilityTool.ts';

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
      return linesOr(
        recording.list(),
        'No recordings.',
        (summary) =>
          `- ${summary.id} (${summary.terminalId}) ${summary.events} events [${summary.endedAt === undefined ? 'recording' : 'stopped'}]`,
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
        return text || '(no events in window)';
      }
      case 'export_cast':
        return recording.exportCast(recordingId);
      case 'delete':
        return recording.delete(recordingId) ? `Deleted ${recordingId}.` : `No recording ${recordingId}.`;
      default:
        return `Unknown action: ${action}.`;
    }
  },
});
