/*
 * Converts stored channels, cloud accounts and costs into rows that inputs can edit, and converts
 * those rows back. The `to…` functions fill what is absent with defaults, so that a control has a
 * value to show; the `from…` functions trim, parse and leave out. The `gapIn…` functions name the
 * first field that is missing. For accounts, prices and budgets they also decide which rows are
 * stored.
 */
import type {
  AlertSeverity,
  CloudAccountSettings,
  CostBudget,
  CostSettings,
  PagingChannelSettings,
  PagingType,
} from '@tovrel/shared/settings/settings.ts';
import { plainNumber } from '../../shell/kit/plainNumber.ts';

// Each block as the texts that a user types, and back. A blank field is absent from what is stored.

const DEFAULT_SMTP_PORT = 587;

/**
 * The time in milliseconds, in base 36: at 1000 the prefix "ch" gives "ch-rs". Two calls within
 * one millisecond give the same id, so it suits rows added one by one.
 */
export const newRowId = (prefix: string) => `${prefix}-${Date.now().toString(36)}`;

/** The member with the trimmed text; none for a blank one. */
function filled<Name extends string>(name: Name, text: string): Partial<Record<Name, string>> {
  return text.trim() ? ({ [name]: text.trim() } as Record<Name, string>) : {};
}

/** The first of the fields that is still blank. */
function firstBlank<Row, Name extends keyof Row>(row: Row, names: readonly Name[]): Name | undefined {
  // The order of `names` decides which field is reported when several are blank.
  return names.find((name) => !String(row[name]).trim());
}

/**
 * Holds the fields of all types side by side, so a change of type loses nothing typed. `Type` lets
 * a panel allow fewer types than paging does.
 */
export interface AlertChannelDraft<Type extends PagingType = PagingType> {
  id: string;
  name: string;
  type: Type;
  enabled: boolean;
  minSeverity: AlertSeverity;
  secretRef: string;
  chatId: string;
  webhookUrl: string;
  smtpHost: string;
  smtpPort: string;
  smtpSecure: boolean;
  smtpUser: string;
  smtpFrom: string;
  smtpTo: string;
}

/**
 * Serves stored channels and new rows alike: an id and a type are enough for an enabled row from
 * severity 'info' up, with port 587.
 */
export function toChannelDraft<Type extends PagingType>(
  channel: Partial<PagingChannelSettings> & { id: string; type: Type },
): AlertChannelDraft<Type> {
  const {
    id,
    type,
    name = '',
    enabled = true,
    minSeverity = 'info',
    secretRef = '',
    chatId = '',
    webhookUrl = '',
    smtp,
  } = channel;
  return {
    ...{ id, name, type, enabled, minSeverity, secretRef, chatId, webhookUrl },
    smtpHost: smtp?.host ?? '',
    smtpPort: String(smtp?.port ?? DEFAULT_SMTP_PORT),
    smtpSecure: smtp?.secure === true,
    smtpUser: smtp?.user ?? '',
    smtpFrom: smtp?.from ?? '',
    smtpTo: smtp?.to.join(', ') ?? '',
  };
}

/** What was typed for another type than the present one is left behind. */
export function fromChannelDraft<Type extends PagingType>(
  row: AlertChannelDraft<Type>,
): PagingChannelSettings & { type: Type } {
  const { type, enabled, minSeverity } = row;
  // An empty port reads as 0 and "x" as NaN, and both fall back to 587. Recipients are split at
  // commas and line breaks, and the empty pieces dropped: "a@b,\nc@d, " gives two.
  const smtp = {
    host: row.smtpHost.trim(),
    port: Number(row.smtpPort) || DEFAULT_SMTP_PORT,
    secure: row.smtpSecure,
    ...filled('user', row.smtpUser),
    from: row.smtpFrom.trim(),
    to: row.smtpTo
      .split(/[,\n]/)
      .map((address) => address.trim())
      .filter(Boolean),
  };
  // 'info' is not written, because `toChannelDraft` puts it back on reading.
  return {
    id: row.id.trim(),
    name: row.name.trim() || row.id.trim(),
    type,
    enabled,
    ...(minSeverity !== 'info' && { minSeverity }),
    ...filled('secretRef', row.secretRef),
    ...(type === 'webhook' && filled('webhookUrl', row.webhookUrl)),
    ...(type === 'telegram' && filled('chatId', row.chatId)),
    ...(type === 'smtp' && { smtp }),
  };
}

/** The field for want of which the channel sends nothing. */
export function gapInChannel(row: AlertChannelDraft): keyof AlertChannelDraft | undefined {
  return firstBlank(row, [
    'id',
    ...(row.type === 'smtp' ? (['smtpHost', 'smtpFrom', 'smtpTo'] as const) : []),
  ]);
}

export function gapInPagingChannel(row: AlertChannelDraft): keyof AlertChannelDraft | undefined {
  // The name is asked for before the smtp fields, so it is marked first when both are missing.
  return firstBlank(row, ['id', 'name']) ?? gapInChannel(row);
}

export type CloudAccountDraft = Required<CloudAccountSettings>;

export function toAccountDraft(account: Partial<CloudAccountSettings> & { id: string }): CloudAccountDraft {
  return { provider: 'aws', name: '', accountId: '', region: '', secretRef: '', enabled: true, ...account };
}

export function gapInAccount(row: CloudAccountDraft) {
  return firstBlank(row, ['accountId']);
}

/**
 * A blank name becomes the account id. Unlike a channel's, the row's own `id` is passed on
 * untrimmed.
 */
export function fromAccountDrafts(rows: readonly CloudAccountDraft[]): CloudAccountSettings[] {
  return rows
    .filter((row) => !gapInAccount(row))
    .map(({ id, provider, name, accountId, region, secretRef, enabled }) => ({
      id,
      provider,
      name: name.trim() || accountId.trim(),
      accountId: accountId.trim(),
      ...filled('region', region),
      ...filled('secretRef', secretRef),
      enabled,
    }));
}

export type PriceDraft = Record<'model' | 'promptPer1M' | 'completionPer1M', string>;

export interface BudgetDraft extends Required<Pick<CostBudget, 'id' | 'model' | 'period' | 'overAction'>> {
  capUsd: string;
  warnAt: string;
  /** Not shown, and kept: without it a cap for one profile would hold for all. */
  profileId?: string;
}

export const EMPTY_PRICE: PriceDraft = { model: '', promptPer1M: '', completionPer1M: '' };

/**
 * An absent cap becomes an empty text, which `gapInBudget` then reports; an absent `warnAt` shows
 * as "0.8".
 */
export function toBudgetDraft({ capUsd, warnAt = 0.8, ...budget }: Partial<CostBudget>): BudgetDraft {
  return {
    id: '',
    model: '*',
    period: 'daily',
    overAction: 'throttle',
    ...budget,
    capUsd: String(capUsd ?? ''),
    warnAt: String(warnAt),
  };
}

export interface CostDraft {
  prices: PriceDraft[];
  budgets: BudgetDraft[];
}

/**
 * Without stored prices the form starts with one row for "default". Rows of `saved` that have a
 * gap were not stored, so they are appended here to survive the rebuild.
 */
export function toCostDraft(
  { modelPrices = {}, budgets = [] }: Partial<CostSettings> = {},
  saved?: CostDraft,
): CostDraft {
  const prices = Object.entries(modelPrices).map(
    ([model, { promptPer1M, completionPer1M }]): PriceDraft => ({
      model,
      promptPer1M: String(promptPer1M),
      completionPer1M: String(completionPer1M),
    }),
  );
  return {
    prices: [
      ...(prices.length > 0 ? prices : [{ ...EMPTY_PRICE, model: 'default' }]),
      ...(saved?.prices.filter(gapInPrice) ?? []),
    ],
    budgets: [...budgets.map(toBudgetDraft), ...(saved?.budgets.filter(gapInBudget) ?? [])],
  };
}

/** Prices are also pasted, as in "$2.50 / 1M tokens". */
const amountOf = (typed: string) => Number.parseFloat(plainNumber(typed.replace('$', '')));

export function gapInPrice(row: PriceDraft) {
  return firstBlank(row, ['model']);
}

/**
 * Text that is no number gives NaN, which is not above 0, so "abc" is a gap in the cap just as "0"
 * is.
 */
export function gapInBudget(row: BudgetDraft) {
  return firstBlank(row, ['id']) ?? (amountOf(row.capUsd) > 0 ? undefined : 'capUsd');
}

/**
 * Of two rows with the same trimmed model the later one wins, and a price that cannot be read
 * counts as 0. `warnAt` is kept only above 0 and up to 1; "2" is left out, so the next draft shows
 * "0.8" again. `kept` carries the profile along with the period and the action.
 */
export function fromCostDraft({ prices, budgets }: CostDraft): CostSettings {
  return {
    modelPrices: Object.fromEntries(
      prices
        .filter((row) => !gapInPrice(row))
        .map((row) => [
          row.model.trim(),
          {
            promptPer1M: amountOf(row.promptPer1M) || 0,
            completionPer1M: amountOf(row.completionPer1M) || 0,
          },
        ]),
    ),
    budgets: budgets
      .filter((row) => !gapInBudget(row))
      .map(({ id, model, capUsd, warnAt, ...kept }) => ({
        ...kept,
        id: id.trim(),
        model: model.trim() || '*',
        capUsd: amountOf(capUsd),
        ...(amountOf(warnAt) > 0 && amountOf(warnAt) <= 1 && { warnAt: amountOf(warnAt) }),
      })),
  };
}
