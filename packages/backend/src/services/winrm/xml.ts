/** In characters. One value that a script answers can be a whole file. */
const MAX_LENGTH = 64_000_000;
const MAX_DEPTH = 100;

/** Comments, instructions and the XML declaration say nothing; a document type is refused, with its entities. */
const WITHOUT_MEANING = /<!--(?:(?!--).)*-->|<\?.*?\?>/sy;
const CDATA = /<!\[CDATA\[(.*?)\]\]>/sy;
const TAG =
  /<(?<end>\/?)(?:[\w.-]+:)?(?<name>[\w.-]+)(?<attributes>(?:\s+[\w:.-]+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*)\s*(?<empty>\/?)>/y;
const ATTRIBUTE = /(?:[\w.-]+:)?([\w.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;
const REFERENCE = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w+));/gi;

const ENTITIES: Partial<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export interface XmlElement {
  /** Without its prefix. */
  readonly name: string;
  /** By their names without prefix. */
  readonly attributes: ReadonlyMap<string, string>;
  readonly children: readonly XmlElement[];
  /** The element's own text, without that of its children. */
  readonly text: string;
  /** What stands between the element's tags, as it was sent. */
  readonly markup: string;
}

interface OpenElement {
  name: string;
  attributes: Map<string, string>;
  children: XmlElement[];
  text: string;
  markup: string;
  contentStart: number;
}

/** Reads a document and answers its outermost element; fails unless the document is well formed. */
export function parseXml(source: string): XmlElement {
  if (source.length > MAX_LENGTH)
    throw new Error(`An XML document of ${source.length} characters is too long.`);
  const document = openElement('', '', 0);
  const open = [document];
  let position = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = position;
    const match = pattern.exec(source);
    if (match) position = pattern.lastIndex;
    return match;
  };

  while (position < source.length) {
    const element = open.at(-1)!;
    const textStart = position;
    const tagStart = source.indexOf('<', position);
    position = tagStart < 0 ? source.length : tagStart;
    element.text += decodeReferences(source.slice(textStart, position));
    if (position === source.length || take(WITHOUT_MEANING)) continue;
    const literal = take(CDATA);
    if (literal) {
      element.text += literal[1];
      continue;
    }
    const tag = take(TAG)?.groups;
    if (!tag) throw notWellFormed(`of the markup at ${position}`);
    const { name = '', attributes = '' } = tag;
    if (tag.end) {
      if (element === document || element.name !== name) throw notWellFormed(`of a stray end of ${name}`);
      element.markup = source.slice(element.contentStart, tagStart);
      open.pop();
      continue;
    }
    const child = openElement(name, attributes, position);
    element.children.push(child);
    if (tag.empty) continue;
    open.push(child);
    if (open.length > MAX_DEPTH) throw notWellFormed('it is nested too deeply');
  }

  const [root, ...others] = document.children;
  if (open.length > 1) throw notWellFormed(`the end of ${open.at(-1)!.name} is missing`);
  if (!root || others.length > 0 || document.text.trim())
    throw notWellFormed('it has not one outermost element');
  return root;
}

function openElement(name: string, attributes: string, contentStart: number): OpenElement {
  const values = Array.from(
    attributes.matchAll(ATTRIBUTE),
    ([, attribute = '', quoted, apostrophed = '']) =>
      [attribute, decodeReferences(quoted ?? apostrophed)] as const,
  );
  return { name, attributes: new Map(values), children: [], text: '', markup: '', contentStart };
}

function notWellFormed(reason: string): Error {
  return new Error(`The XML document is not well formed because ${reason}.`);
}

function decodeReferences(text: string): string {
  if (!text.includes('&')) return text;
  return text.replaceAll(REFERENCE, (reference, decimal?: string, hexadecimal?: string, name = '') => {
    if (decimal) return String.fromCodePoint(Number.parseInt(decimal, 10));
    if (hexadecimal) return String.fromCodePoint(Number.parseInt(hexadecimal, 16));
    return ENTITIES[name] ?? reference;
  });
}

/** Makes any text fit for an element or attribute. */
export function escapeXml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&apos;');
}

/** The element itself and everything below it in document order, or only what has the given local name in any case. */
export function* allElements(root: XmlElement, name?: string): Generator<XmlElement> {
  if (!name || root.name.toLowerCase() === name.toLowerCase()) yield root;
  for (const child of root.children) yield* allElements(child, name);
}

/** What stands in the first element of that name, as it was sent; empty when there is none. */
export function firstText(root: XmlElement, name: string): string {
  const [first] = allElements(root, name);
  return first?.markup ?? '';
}
