import { logger } from '@tovrel/shared/util/logger.ts';
import type { Client, ClientChannel } from 'ssh2';
import { ReadinessHold } from '../../terminal/shell/shellIntegrationReadiness.ts';
import { CLEAR_SCREEN } from '../../terminal/statusLines.ts';
import type { TerminalSize } from '../../terminal/tabs/terminalRuntimeConfig.ts';
import type { SshSession } from '../SshSession.ts';
import type { SshTiming } from '../sshTiming.ts';
import { connectChannel } from './connectChannel.ts';
import { openCommandChannel } from './openShellChannel.ts';
import { bootstrapWindowsSession } from './windowsBootstrap.ts';

const log = logger('SSH');

const NO_POWERSHELL =
  'PowerShell could not be started on this Windows host. The tab has the shell of the login, of which nobody learns how a ' +
  'command ends. Nothing was run: ask the user to run it there.';

interface PowerShellPlace {
  /** The shell of the login, which stays where PowerShell cannot be started. */
  login: ClientChannel;
  termType: string;
  timing: SshTiming;
}

/**
 * Gives a tab on Windows a PowerShell with a channel of its own. Typed into the shell of the login it would leave that
 * behind it, which reports nothing.
 */
export async function servePowerShell(
  session: SshSession,
  client: Client,
  { login, termType, timing }: PowerShellPlace,
): Promise<void> {
  const command = await bootstrapWindowsSession(session, client, timing);
  if (session.hasEnded) return;
  const channel = command && (await openTerminal(client, command, termType, session.size));
  if (session.hasEnded) return;
  if (channel) login.close();
  else session.commandRefusal = NO_POWERSHELL;
  if (!channel || session.commandRefusal) {
    session.initializationState = 'ready';
    session.emit(CLEAR_SCREEN);
    connectChannel(session, channel || login, (text) => session.receive(text));
    return;
  }

  let hasEnded = false;
  const show = (text: string) => {
    if (!hasEnded) session.initializationState = 'ready';
    session.receive(withFailures(text, session.startFailures.splice(0)));
  };
  const hold = new ReadinessHold(show, (answer) => session.write(answer), timing.powerShellStartMs);
  // Ahead of the listener that ends the session, after which nothing is shown any more.
  channel.on('close', () => {
    hasEnded = true;
    hold.release();
  });
  session.report('step', 'Initializing shell integration...');
  connectChannel(session, channel, (text) => hold.push(text));
}

async function openTerminal(client: Client, command: string, termType: string, size: TerminalSize) {
  try {
    return await openCommandChannel(client, command, { termType, size });
  } catch (error) {
    log.warn('PowerShell could not be started:', error);
    return undefined;
  }
}

/** What the user has to know above the first prompt. The console of Windows, which counts its rows, has one for it. */
function withFailures(text: string, failures: string[]): string {
  if (failures.length === 0) return text;
  const row = failures.join('').replaceAll('\r\n', ' ');
  return text.replace(CLEAR_SCREEN, `${CLEAR_SCREEN}\x1b[?7l${row}\x1b[?7h`);
}
