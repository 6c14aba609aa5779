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

/** A value as a text, or what an object says of itself. */
export function objectText(object: XmlElement): string {
  const value = object.name === 'Obj' ? object.children.find(({ name }) => name === 'ToString') : object;
  return decodeClixmlString(value?.text ?? '');
}
