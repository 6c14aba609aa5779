import { AuditLedger } from '../../audit/AuditLedger.ts';
import { EvidenceSealer } from '../../audit/EvidenceSealer.ts';
import { slackChannel, smtpChannel, teamsChannel, telegramChannel } from '../../notify/alertChannels.ts';
import { refreshAlertChannels } from '../../notify/refreshAlertChannels.ts';
import { EscalationService } from '../../oncall/EscalationService.ts';
import { refreshOncallChannels } from '../../oncall/refreshOncallChannels.ts';
import { SessionRecorder } from '../../recording/SessionRecorder.ts';
import { auditVaultAccess } from '../../secrets/auditVaultAccess.ts';
import { SecretsVault } from '../../secrets/SecretsVault.ts';
import type { Surroundings } from './Surroundings.ts';

/** The ways to reach people, the vault that holds their addresses, and the evidence of what was done. */
export function buildResponse(host: Surroundings) {
  const { alertChannels, pagingChannels, readSettings, log } = host;
  const audit = { ledger: new AuditLedger(), sealer: new EvidenceSealer() };
  const secrets = new SecretsVault({
    masterKey: process.env.TOVREL_SECRETS_MASTER_KEY,
    onAudit: auditVaultAccess(audit.ledger),
  });
  const liveAlertChannels = [...(alertChannels ?? [])];
  const oncall = new EscalationService({ channels: pagingChannels });
  const sources = { getSettings: readSettings, vault: secrets, log };
  /** Each secret that is read becomes a record of the trail, so other settings build no channels. */
  const refresherOf = (block: 'alerts' | 'oncall', refresh: () => void) => {
    let builtFrom: string | undefined;
    // The vault is empty at every start, so a channel's secret always comes after its settings.
    secrets.onDidChange(refresh);
    return host.guarded(`${block} refresh`, () => {
      const entries = JSON.stringify(readSettings()[block] ?? {});
      if (entries === builtFrom) return;
      builtFrom = entries;
      refresh();
    });
  };
  return {
    audit,
    secrets,
    oncall,
    recording: new SessionRecorder(),
    notify: { slackChannel, teamsChannel, smtpChannel, telegramChannel },
    liveAlertChannels,
    refreshAlertChannels: refresherOf('alerts', () => {
      if (!alertChannels) refreshAlertChannels(liveAlertChannels, sources);
    }),
    refreshOncallChannels: refresherOf('oncall', () => {
      if (!pagingChannels) refreshOncallChannels(oncall, sources);
    }),
  };
}
