// Streams an answer into the history database named on the command line, until the process is ended from outside or has
// recorded so many words as the command line says. Each line it prints names how many words the service has recorded and
// how many it has flushed.
import { writeSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { ChatHistoryService } from '@tovrel/backend/services/history/ChatHistoryService.ts';
import { HistorySqliteStore } from '@tovrel/backend/services/history/HistorySqliteStore.ts';
import { UIHistoryService } from '@tovrel/backend/services/history/UIHistoryService.ts';

const store = new HistorySqliteStore({ filePath: process.argv[2] });
process.once('exit', () => store.close());
const views = new UIHistoryService({ store });
const chats = new ChatHistoryService({ store });
const session = { id: 's', title: 'New Session', messages: new Map(), lastCheckpointOffset: 0 };

views.recordEvent('s', { type: 'user_input', messageId: 'question', content: 'Count', inputKind: 'normal' });
let flushed = 0;
for (let recorded = 1; ; recorded++) {
  views.recordEvent('s', { type: 'say', messageId: 'answer', content: `${recorded} ` });
  if (recorded % 50 === 0) {
    session.messages.set(`m${recorded}`, { type: 'ai', data: { content: `up to ${recorded}` } });
    chats.saveSession(session);
    views.flush('s');
    flushed = recorded;
  }
  if (recorded === Number(process.argv[3])) process.exit(1);
  if (recorded % 7 === 0) writeSync(1, `${recorded} ${flushed}\n`);
  await setImmediate();
}
