import { DEFAULT_OPENAI_BASE_URL } from '@tovrel/shared/settings/settingsDefaults.ts';

/** Where a model is reached, and the few things about it that no refusal would tell. */
export interface ModelEndpoint {
  baseURL: string;
  headers: Record<string, string>;
  /** Fields of every request. */
  fields: Record<string, unknown>;
  /** The address is that of the Responses interface, beside which there may be no other. */
  byResponses: boolean;
  /** Where the Responses interface is to be found, and by which name it knows the model. */
  responses: { path: string; model: string };
}

export function readEndpoint(model: string, baseUrl: string | undefined, apiKey: string): ModelEndpoint {
  const baseURL = readBaseUrl(baseUrl);
  const isAzure = /\.azure\.com\b|[?&]api-version=/.test(baseURL);
  const isClaudeByOpenRouter = /\bopenrouter\.ai\b/.test(baseURL) && model.startsWith('anthropic/');
  return {
    baseURL,
    headers: isAzure ? { 'api-key': apiKey } : {},
    // Claude keeps what it has read only where it is asked to, and reading it anew costs ten times as much.
    fields: isClaudeByOpenRouter ? { cache_control: { type: 'ephemeral' } } : {},
    byResponses: /\/responses\/*(\?|$)/i.test(baseUrl?.trim() ?? ''),
    responses: findResponses(model, baseURL),
  };
}

/** Azure names a model by its deployment: in the address of the older interface, and in the requests of this one. */
function findResponses(model: string, baseURL: string): ModelEndpoint['responses'] {
  const [, root, deployment] = /^(.+\/openai)\/deployments\/([^/?]+)/.exec(baseURL) ?? [];
  if (!deployment) return { path: '/responses', model };
  return { path: `${root}/v1/responses`, model: decodeURIComponent(deployment) };
}

/** Some providers show the address of one method, of which the beginning is meant. A query, such as a date, stays. */
export function readBaseUrl(baseUrl = ''): string {
  const [address = '', query] = baseUrl.trim().split('?');
  const base = address.replace(/\/+$/, '').replace(/\/(chat\/completions|responses)$/i, '');
  return `${base || DEFAULT_OPENAI_BASE_URL}${query ? `?${query}` : ''}`;
}
