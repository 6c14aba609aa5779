import { allElements, escapeXml, type XmlElement } from './xml.ts';

/** Makes a text fit for a string element of CLIXML, which gives "_xHHHH_" a meaning of its own. */
export function encodeClixmlString(text: string): string {
  const escaped = text
    .replaceAll(/_(?=x[\da-f]{4}_)/gi, '_x005F_')
    // XML cannot carry these, and makes a line feed of a carriage return.
    .replaceAll(/[\0-\x08\x0B-\x1F\uFFFE\uFFFF]/g, (character) => {
      const code = character.charCodeAt(0).toString(16).toUpperCase();
      return `_x${code.padStart(4, '0')}_`;
    });
  return escapeXml(escaped);
}

function decodeClixmlString(text: string): string {
  return text.replaceAll(/_x([\da-f]{4})_/gi, (_escape, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

/** The first property with that name, anywhere in the object. */
export function findProperty(object: XmlElement, name: string): XmlElement | undefined {
  for (const element of allElements(object)) if (element.attributes.get('N') === name) return element;
  return undefined;
}

/** The parts of an object that are not its value. */
const STRUCTURE: ReadonlySet<string> = new Set(['TN', 'TNRef', 'Props', 'MS', 'DCT']);
const COLLECTIONS: ReadonlySet<string> = new Set(['LST', 'IE', 'QUE', 'STK']);

/** The object as the text that PowerShell itself makes of it where it needs one. */
export function objectText(object: XmlElement): string {
  const { name, text, children } = object;
  if (name === 'C') return String.fromCharCode(Number(text));
  if (COLLECTIONS.has(name)) return children.map(objectText).join('\n');
  if (name !== 'Obj') return decodeClixmlString(text);
  // A plain value can carry further properties, as each line does that is read from a file.
  const value =
    children.find((part) => part.name === 'ToString') ?? children.find((part) => !STRUCTURE.has(part.name));
  return value ? objectText(value) : `@{${children.flatMap(memberTexts).join('; ')}}`;
}

function memberTexts({ name, children }: XmlElement): string[] {
  if (name === 'DCT') {
    return children.map(({ children: entry }) => entry.map(objectText).join('='));
  }
  if (name !== 'Props' && name !== 'MS') return [];
  return children.map((property) => `${property.attributes.get('N')}=${objectText(property)}`);
}
