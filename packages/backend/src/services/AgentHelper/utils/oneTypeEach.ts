import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';

/**
 * A tool's schema in which each part names one type, and each list what it holds: many chat templates fail at any other
 * schema, and with them every request. MCP servers write whatever the standard allows.
 */
export function withOneTypeEach(schema: PlainObject): PlainObject {
  const definitions = { ...asRecord(schema.definitions), ...asRecord(schema.$defs) };
  return simplify(schema, definitions);
}

function simplify(schema: unknown, definitions: PlainObject): PlainObject {
  // The standard lets "true" stand for a schema that takes anything.
  if (!isPlainObject(schema)) return { type: 'string' };
  const { anyOf, oneOf, allOf, ...rest } = schema;
  const alternatives = [anyOf, oneOf, allOf].flatMap((list) => (Array.isArray(list) ? list : []));
  const real = alternatives.filter((alternative) => asRecord(alternative).type !== 'null');
  if (real.length === 1) return simplify({ ...asRecord(real[0]), ...rest }, definitions);

  const simplifyPart = (part: unknown) => simplify(part, definitions);
  const simplifyMembers = (parts: unknown) =>
    Object.fromEntries(Object.entries(asRecord(parts)).map(([name, part]) => [name, simplifyPart(part)]));
  const type = findType(schema, real, definitions);
  const simple: PlainObject = { ...schema, type };
  for (const name of ['properties', '$defs', 'definitions']) {
    if (schema[name]) simple[name] = simplifyMembers(schema[name]);
  }
  for (const name of ['anyOf', 'oneOf', 'allOf']) {
    if (Array.isArray(schema[name])) simple[name] = real.map(simplifyPart);
  }
  if (isPlainObject(schema.additionalProperties) && Object.keys(schema.additionalProperties).length > 0) {
    simple.additionalProperties = simplifyPart(schema.additionalProperties);
  }
  if (type === 'array') simple.items = simplifyPart([schema.items ?? schema.prefixItems].flat()[0]);
  return simple;
}

function findType(schema: PlainObject, alternatives: unknown[], definitions: PlainObject): string {
  const {
    type,
    $ref,
    properties,
    items,
    prefixItems,
    enum: values,
    const: value = asList(values)[0],
  } = schema;
  const named = asList(type).find((name) => name !== 'null');
  if (typeof named === 'string') return named;
  if (properties) return 'object';
  if (items || prefixItems) return 'array';
  if (typeof value === 'number' || typeof value === 'boolean') return typeof value;
  const referred = typeof $ref === 'string' && definitions[$ref.split('/').at(-1)!];
  const next = referred || alternatives[0];
  // Definitions may refer to each other in a circle.
  return isPlainObject(next) ? findType({ ...next, $ref: undefined }, [], definitions) : 'string';
}

function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [value];
}
