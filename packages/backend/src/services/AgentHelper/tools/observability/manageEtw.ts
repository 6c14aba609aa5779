import { z } from 'zod';
import { buildStartCommands, buildStopCommands, ETW_PROVIDERS } from '../../../etw/etwCommands.ts';
import { parseCounterJson, parseWinEventJson } from '../../../etw/etwOutput.ts';
import { linesOr } from '../toolAnswers.ts';
import { observabilityTool } from './observabilityTool.ts';

export const manageEtwSchema = z.object({
  action: z
    .enum(['start', 'stop', 'parse', 'sessions'])
    .describe('Start a trace, stop it, parse captured output, or list the sessions'),
  name: z.string().optional().describe('The name of the trace (start)'),
  providers: z
    .array(z.enum(Object.keys(ETW_PROVIDERS)))
    .optional()
    .describe('The providers to trace (start)'),
  sessionId: z.string().optional().describe('The ETW session (stop)'),
  output: z.string().optional().describe('Captured Get-WinEvent or Get-Counter output (parse)'),
  format: z.enum(['winevent', 'counter']).optional().describe('The format of that output (parse)'),
});

export const manageEtw = observabilityTool({
  name: 'manage_etw',
  schema: manageEtwSchema,
  failurePrefix: 'etw error',
  answer({ action, name, providers, sessionId, output, format }, { etwService }) {
    switch (action) {
      case 'start': {
        if (!name || !providers?.length) return 'start requires name + providers.';
        const session = etwService.createSession(name, providers);
        const head = `ETW session ${session.id} created (${session.providers.join(', ')}). Start commands:`;
        return [head, ...buildStartCommands(session)].join('\n');
      }
      case 'stop': {
        if (!sessionId) return 'stop requires sessionId.';
        const session = etwService.session(sessionId);
        if (!session) return `No ETW session ${sessionId}.`;
        return [`Stop commands for ${sessionId}:`, ...buildStopCommands(session)].join('\n');
      }
      case 'parse':
        if (!output) return 'parse requires output.';
        if (format === 'counter') return `${parseCounterJson(output).length} counter sample(s).`;
        return `${parseWinEventJson(output).length} event(s) parsed.`;
      default:
        return linesOr(
          etwService.sessions_(),
          'No ETW sessions.',
          (session) => `- ${session.id} (${session.name}): ${session.providers.join(',')}`,
        );
    }
  },
});
