import { isWebAddress } from '@tovrel/shared/desktop/pagePolicy.ts';
import type { Options } from 'rehype-sanitize';

/**
 * All that an answer may put into the page. The page can drive every machine that the user can, and the answer was
 * written by a model that has read outside text: so nothing here runs, loads, takes input or leaves its place.
 */
export const ALLOWED_MARKUP: Options = {
  tagNames: (
    'a b blockquote br code dd del details div dl dt em h1 h2 h3 h4 h5 h6 hr i img input ins kbd li mark ol p pre q ' +
    's samp section small span strike strong sub summary sup table tbody td tfoot th thead tr u ul var'
  ).split(' '),
  strip: ['script', 'style', 'iframe', 'object', 'svg', 'math', 'textarea', 'select', 'button', 'title'],
  attributes: {
    a: ['href'],
    img: ['src', 'alt'],
    code: [['className', /^language-\w/]],
    input: [['type', 'checkbox'], 'checked'],
    ol: ['start'],
    details: ['open'],
    td: ['align', 'colSpan', 'rowSpan'],
    th: ['align', 'colSpan', 'rowSpan'],
  },
  required: {},
  protocols: { href: ['http', 'https'], src: ['http', 'https', 'data'] },
};

export function isEmbeddedPicture(url: string): boolean {
  return url.startsWith('data:image/');
}

/** The list above lets relative addresses pass, which would lead into the application itself. */
export function keepAllowedUrl(url: string, attribute: string): string | undefined {
  const isAbsolute = isWebAddress(url) && url.includes('://');
  return isAbsolute || (attribute === 'src' && isEmbeddedPicture(url)) ? url : undefined;
}
