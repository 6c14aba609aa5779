import { SaxesParser } from 'saxes';

/** In characters. One value that a script answers can be a whole file. */
const MAX_LENGTH = 64_000_000;
const MAX_DEPTH = 100;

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
  const parser = new SaxesParser();
  const document = openElement('', {}, 0);
  const open = [document];
  const addText = (text: string) => {
    open.at(-1)!.text += text;
  };
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.on('opentag', ({ name, attributes }) => {
    const element = openElement(name, attributes, parser.position);
    open.at(-1)!.children.push(element);
    if (open.push(element) > MAX_DEPTH) throw notWellFormed('it is nested too deeply');
  });
  parser.on('closetag', ({ isSelfClosing }) => {
    const element = open.pop()!;
    if (isSelfClosing) return;
    element.markup = source.slice(element.contentStart, source.lastIndexOf('<', parser.position - 1));
  });
  parser.on('doctype', () => {
    throw notWellFormed('it has a document type');
  });
  parser.on('error', ({ message }) => {
    throw notWellFormed(`of the markup at ${message.replace(/\.$/, '')}`);
  });
  parser.write(source).close();
  return document.children[0]!;
}

function openElement(name: string, attributes: Record<string, string>, contentStart: number): OpenElement {
  const values = Object.entries(attributes).map(
    ([attribute, value]) => [localName(attribute), value] as const,
  );
  return {
    name: localName(name),
    attributes: new Map(values),
    children: [],
    text: '',
    markup: '',
    contentStart,
  };
}

function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1);
}

function notWellFormed(reason: string): Error {
  return new Error(`The XML document is not well formed because ${reason}.`);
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
