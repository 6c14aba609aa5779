import { parseWindowsBuildNumber } from '@tovrel/shared/terminals/windowsBuildNumber.ts';
import type { Client } from 'ssh2';
import { shouldUseWindowsPowerShellSidecar } from '../../terminal/windows/windowsPowerShellTracking.ts';
import { WindowsPowerShellTrackingChannel } from '../../terminal/windows/windowsPowerShellTrackingChannel.ts';
import { buildWindowsPowerShellEncodedCommand } from '../../terminal/windows/windowsPowerShellTrackingScript.ts';
import { describeWindows } from '../remoteSystem.ts';
import type { SshSession } from '../SshSession.ts';
import { execCollect } from '../sshExec.ts';
import type { SshTiming } from '../sshTiming.ts';
import { buildWindowsPromptMarkerDirectory, RemoteTrackingFiles } from './RemoteTrackingFiles.ts';
import { BOOTSTRAP_INFO_COMMAND, buildSweepCommand, CONSTRAINED_SIGN } from './windowsScripts.ts';

const CONSTRAINED =
  'On this Windows host only signed scripts have the whole language of PowerShell ("constrained language"), so nobody could ' +
  'learn how a command ends. Nothing was run: ask the user to run it in the tab.';

/**
 * Decides how the PowerShell of a Windows tab reports its commands, and prepares the files for one that cannot do so
 * in its output. Answers the command that starts it, or nothing where the machine lets nobody start one. A machine that does
 * not answer in time gets the usual markers.
 */
export async function bootstrapWindowsSession(
  session: SshSession,
  client: Client,
  { powerShellStartMs }: SshTiming,
): Promise<string | undefined> {
  const { stdout, exitCode } = await execCollect(client, BOOTSTRAP_INFO_COMMAND, powerShellStartMs).catch(
    () => ({ stdout: '{}', exitCode: undefined }),
  );
  if (!stdout) return undefined;
  // PowerShell as the login shell makes each failure a 1, and once it has seen a Ctrl+C only the last words are run.
  const withCode = (command: string) =>
    exitCode === 1 ? `try{${command}}finally{exit $LASTEXITCODE}` : command;
  if (stdout.includes(CONSTRAINED_SIGN)) {
    session.commandRefusal = CONSTRAINED;
    return withCode('powershell.exe -NoLogo');
  }
  const files = await prepareTrackingFiles(session, client, stdout).catch(() => undefined);
  session.hasShellIntegration = !files;
  // It draws the number itself.
  if (!files) session.reports.shell = undefined;
  const start = buildWindowsPowerShellEncodedCommand({
    commandTrackingMode: files ? 'windows-powershell-sidecar' : 'shell-integration',
    promptMarkerPath: files?.promptMarkerPath,
    commandRequestPath: files?.commandRequestPath,
    commandOutputPath: files?.commandOutputPath,
  });
  return withCode(`powershell.exe -NoLogo -NoProfile -NoExit -EncodedCommand ${start}`);
}

async function prepareTrackingFiles(
  session: SshSession,
  client: Client,
  information: string,
): Promise<RemoteTrackingFiles | undefined> {
  const answer = JSON.parse(information);
  const system = describeWindows(answer);
  session.systemInfo.learn(system);
  const usesFiles = shouldUseWindowsPowerShellSidecar({
    buildNumber: parseWindowsBuildNumber(system.release),
    shell: system.shell ?? 'powershell.exe',
    trackingChannelAvailable: session.sftp.failure === undefined,
  });
  if (!usesFiles || session.hasEnded) return undefined;

  const directory = buildWindowsPromptMarkerDirectory(answer.TempPath);
  await execCollect(client, buildSweepCommand(directory)).catch(() => {});
  if (session.hasEnded) return undefined;
  const files = new RemoteTrackingFiles(directory, session.config.id, client, session.sftp);
  session.tracking = new WindowsPowerShellTrackingChannel(files, (state) => session.learnDirectories(state));
  session.lastWork = () => files.remove();
  return files;
}
