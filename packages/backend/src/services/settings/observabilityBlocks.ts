import {
  ALERT_SEVERITIES,
  ALERT_TYPES,
  type AlertsSettings,
  CLOUD_PROVIDERS,
  type CloudAccountSettings,
  type CloudSettings,
  type CostBudget,
  type CostSettings,
  type OncallSettings,
  PAGING_TYPES,
  type SmtpSettings,
} from '@tovrel/shared/settings/settings.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { present } from '../../util/present.ts';
import { asNumber, asPort, oneOf, rawText } from './fieldRules.ts';

const SMTP_SUBMISSION_PORT = 587;

export function normalizeCostSettings(raw: unknown): CostSettings {
  const { modelPrices, budgets } = asRecord(raw);
  const prices = Object.entries(asRecord(modelPrices))
    .filter(([model]) => model !== '')
    .map(([model, price]) => {
      const { promptPer1M, completionPer1M } = asRecord(price);
      return [
        model,
        { promptPer1M: priceNumber(promptPer1M), completionPer1M: priceNumber(completionPer1M) },
      ] as const;
    });
  return { modelPrices: Object.fromEntries(prices), budgets: records(budgets, normalizeBudget) };
}

/** A price, or 0 for what is none. */
export function priceNumber(value: unknown): number {
  const price = asNumber(value);
  return Number.isFinite(price) && price >= 0 ? price : 0;
}

function normalizeBudget(id: string, entry: PlainObject): CostBudget | undefined {
  const capUsd = asNumber(entry.capUsd);
  if (!Number.isFinite(capUsd) || capUsd <= 0) return undefined;
  const { warnAt } = entry;
  return present({
    id,
    model: optionalText(entry.model),
    profileId: optionalText(entry.profileId),
    period: oneOf(['daily', 'monthly'], entry.period) ?? 'daily',
    capUsd,
    warnAt: typeof warnAt === 'number' && warnAt > 0 && warnAt <= 1 ? warnAt : undefined,
    overAction: oneOf(['deny', 'throttle'], entry.overAction),
  });
}

export function normalizeAlertsSettings(raw: unknown): AlertsSettings {
  return {
    channels: records(asRecord(raw).channels, (id, entry) =>
      present({ ...channelMembers(id, entry), type: oneOf(ALERT_TYPES, entry.type) ?? 'slack' }),
    ),
  };
}

export function normalizeOncallSettings(raw: unknown): OncallSettings {
  return {
    pagingChannels: records(asRecord(raw).pagingChannels, (id, entry) =>
      present({
        ...channelMembers(id, entry),
        type: oneOf(PAGING_TYPES, entry.type) ?? 'webhook',
        webhookUrl: optionalText(entry.webhookUrl),
      }),
    ),
  };
}

function channelMembers(id: string, entry: PlainObject) {
  return {
    id,
    name: optionalText(entry.name) ?? id,
    enabled: entry.enabled !== false,
    minSeverity: oneOf(ALERT_SEVERITIES, entry.minSeverity),
    secretRef: optionalText(entry.secretRef),
    chatId: optionalText(entry.chatId),
    smtp: normalizeSmtp(entry.smtp),
  };
}

/** The mail settings, or undefined when they lack a server, a sender or every recipient. */
export function normalizeSmtp(raw: unknown): SmtpSettings | undefined {
  const record = asRecord(raw);
  const host = optionalText(record.host);
  const from = optionalText(record.from);
  const to = Array.isArray(record.to) ? record.to.filter((entry) => rawText(entry) !== undefined) : [];
  if (!host || !from || to.length === 0) return undefined;
  return present({
    host,
    port: asPort(record.port) ?? SMTP_SUBMISSION_PORT,
    secure: record.secure === true,
    user: optionalText(record.user),
    from,
    to,
  });
}

export function normalizeCloudSettings(raw: unknown): CloudSettings {
  return { accounts: records(asRecord(raw).accounts, normalizeAccount) };
}

function normalizeAccount(id: string, entry: PlainObject): CloudAccountSettings | undefined {
  const accountId = optionalText(entry.accountId);
  if (!accountId) return undefined;
  return present({
    id,
    provider: oneOf(CLOUD_PROVIDERS, entry.provider) ?? 'aws',
    accountId,
    name: optionalText(entry.name) ?? accountId,
    region: optionalText(entry.region),
    secretRef: optionalText(entry.secretRef),
    enabled: entry.enabled !== false,
  });
}

/** The entries that have an id and that `normalize` accepts, in their order. */
function records<T>(list: unknown, normalize: (id: string, entry: PlainObject) => T | undefined): T[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((raw) => {
    const entry = asRecord(raw);
    const id = optionalText(entry.id);
    const normalized = id === undefined ? undefined : normalize(id, entry);
    return normalized === undefined ? [] : [normalized];
  });
}
