import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { RAW_RESPONSE_KEY } from '@tovrel/shared/chat/chatMessages.ts';
import { CREDENTIAL_FIELDS } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { asRecord, isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import { hideParamValues, hidePuttyPasswords } from './automationArguments.ts';
import { redactionMarker } from './redactText.ts';

const SECRET_FIELDS: ReadonlySet<string> = new Set(CREDENTIAL_FIELDS);
/** The tool that stores secrets takes them in a field that is harmless everywhere else. */
const SECRET_TOOL = 'manage_secret';
const SECRET_TOOL_FIELDS: ReadonlySet<string> = new Set([...SECRET_FIELDS, 'value']);
/** Where arguments stand as JSON text: in the provider's form of a call, and in calls that did not parse. */
const ARGUMENT_TEXT_FIELDS: ReadonlySet<string> = new Set(['arguments', 'args']);

/** Arguments of which only a part is secret. */
const PARTLY_SECRET_FIELDS = ['regContent', 'paramValues'];

/** Knows which parameters of a playbook are secret; without it all count as such. */
export interface PlaybookLookup {
  getPlaybook(idOrName: string): Playbook | undefined;
}

const MARKER = redactionMarker('CREDENTIAL');

/**
 * Masks the credentials in the arguments of a message's tool calls, for copies that leave the running state.
 * Answers the very message when it holds none.
 */
export function redactToolCalls(message: ChatMessage, playbooks?: PlaybookLookup): ChatMessage {
  const { tool_calls, invalid_tool_calls, additional_kwargs = {} } = message.data;
  if (!tool_calls && !invalid_tool_calls && !additional_kwargs.tool_calls) return message;
  const { tool_calls: providerCalls, [RAW_RESPONSE_KEY]: rawResponse, ...kwargs } = additional_kwargs;
  const calls = { tool_calls, invalid_tool_calls };
  const masked = mask(calls, SECRET_FIELDS, playbooks);
  const maskedProviderCalls = mask(providerCalls, SECRET_FIELDS, playbooks);
  // What could not be read of the arguments stands in the raw response alone.
  const holdsUnread = rawResponse !== undefined && tool_calls?.some(({ error }) => error !== undefined);
  if (masked === calls && maskedProviderCalls === providerCalls && !holdsUnread) return message;
  // The raw response goes: it holds the same arguments in pieces, in which nothing can be found.
  if (maskedProviderCalls !== undefined) kwargs.tool_calls = maskedProviderCalls;
  return { ...message, data: { ...message.data, ...masked, additional_kwargs: kwargs } };
}

function mask<T>(value: T, secretFields: ReadonlySet<string>, playbooks?: PlaybookLookup): T {
  if (typeof value !== 'object' || value === null) return value;
  const entries = Object.entries(value);
  const fields = entries.some(([, member]) => member === SECRET_TOOL) ? SECRET_TOOL_FIELDS : secretFields;
  let isChanged = false;
  const masked = entries.map(([field, member]) => {
    const next = maskMember(field, maskPart(field, member, value, playbooks), fields, playbooks);
    if (next !== member) isChanged = true;
    return [field, next] as const;
  });
  if (!isChanged) return value;
  return (Array.isArray(value) ? masked.map(([, member]) => member) : Object.fromEntries(masked)) as T;
}

function maskPart(field: string, member: unknown, args: object, playbooks?: PlaybookLookup): unknown {
  if (field === 'regContent' && typeof member === 'string') return hidePuttyPasswords(member);
  if (field !== 'paramValues' || !isPlainObject(member)) return member;
  const { id, name } = asRecord(args);
  const hidden = hideParamValues(member, playbooks?.getPlaybook(String(id || name || '')));
  return Object.keys(member).every((key) => hidden[key] === member[key]) ? member : hidden;
}

function maskMember(
  field: string,
  member: unknown,
  secretFields: ReadonlySet<string>,
  playbooks?: PlaybookLookup,
): unknown {
  if (secretFields.has(field) && member !== undefined && member !== null && member !== '') return MARKER;
  if (typeof member !== 'string') return mask(member, secretFields, playbooks);
  if (!ARGUMENT_TEXT_FIELDS.has(field)) return member;
  try {
    const args: unknown = JSON.parse(member);
    const masked = mask(args, secretFields, playbooks);
    return masked === args ? member : JSON.stringify(masked);
  } catch {
    return [...secretFields, ...PARTLY_SECRET_FIELDS].some((name) => member.includes(`"${name}"`))
      ? MARKER
      : member;
  }
}
