import { parseWindowsBuildNumber } from '@tovrel/shared/terminals/windowsBuildNumber.ts';
import type { Client } from 'ssh2';
import { shouldUseWindowsPowerShellSidecar } from '../../terminal/windows/windowsPowerShellTracking.ts';
import { WindowsPowerShellTrackingChannel } from '../../terminal/windows/windowsPowerShellTrackingChannel.ts';
import { buildWindowsPowerShellEncodedCommand } from '../../terminal/windows/windowsPowerShellTrackingScript.ts';
import { describeWindows, WINDOWS_QUERY_LIMIT_MS } from '../remoteSystem.ts';
import type { SshSession } from '../SshSession.ts';
import { execCollect } from '../sshExec.ts';
import { buildWindowsPromptMarkerDirectory, RemoteTrackingFiles } from './RemoteTrackingFiles.ts';
import { BOOTSTRAP_INFO_COMMAND, buildSweepCommand } from './windowsScripts.ts';

/**
 * Decides how the PowerShell of a Windows tab reports its commands, and prepares the files for one that cannot do so
 * in its output. Answers the line that starts it. Never fails: a machine that does not answer gets the usual markers.
 */
export async function bootstrapWindowsSession(session: SshSession, client: Client): Promise<() => string> {
  const files = await prepareTrackingFiles(session, client).catch(() => undefined);
  session.hasShellIntegration = !files;
  const start = buildWindowsPowerShellEncodedCommand({
    commandTrackingMode: files ? 'windows-powershell-sidecar' : 'shell-integration',
    promptMarkerPath: files?.promptMarkerPath,
    commandRequestPath: files?.commandRequestPath,
    commandOutputPath: files?.commandOutputPath,
  });
  return () => `powershell.exe -NoLogo -NoProfile -NoExit -EncodedCommand ${start}\r`;
}

async function prepareTrackingFiles(
  session: SshSession,
  client: Client,
): Promise<RemoteTrackingFiles | undefined> {
  const { stdout } = await execCollect(client, BOOTSTRAP_INFO_COMMAND, WINDOWS_QUERY_LIMIT_MS);
  const answer = JSON.parse(stdout || '{}');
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
