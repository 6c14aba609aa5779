/*
 * Joins the method groups into one table by name and answers `gateway:describe` from the
 * catalogue. The observability and operations areas have no rows here; `isServed` looks them up
 * through `findAreaOperation` for the bridges at hand. What a client is told is available
 * therefore depends on the gateway's bridges, not on the catalogue alone.
 */
import {
  buildDescribePayload,
  type CORE_METHODS,
  type DESCRIBE_METHOD,
  filterMethods,
  type GatewayMethodInfo,
} from '@tovrel/shared/gateway/methodRegistry.ts';
import { OBSERVABILITY_METHODS } from '@tovrel/shared/gateway/observabilityMethods.ts';
import type { ServiceBridges } from '../bridges/serviceBridges.ts';
import { findAreaOperation } from './areaOperations.ts';
import { filesystemMethods } from './filesystemMethods.ts';
import type { GatewayMethod } from './GatewayMethod.ts';
import { OPS_METHOD_INFO } from './opsMethods.ts';
import type { RequestParameters } from './requestParameters.ts';
import { sessionMethods } from './sessionMethods.ts';
import { settingsMethods } from './settingsMethods.ts';
import { terminalMethods } from './terminalMethods.ts';
import { toolingMethods } from './toolingMethods.ts';

type CatalogueName = (typeof CORE_METHODS)[number]['name'] | (typeof DESCRIBE_METHOD)['name'];

const methods = {
  'gateway:ping': { run: () => ({ pong: true, ts: Date.now() }) },
  'gateway:isSameMachine': { run: (_params, { connection }) => ({ sameMachine: connection.isSameMachine }) },
  'gateway:describe': { run: (params, { bridges }) => describeGateway(params, bridges) },
  ...sessionMethods,
  ...terminalMethods,
  ...filesystemMethods,
  ...toolingMethods,
  ...settingsMethods,
  // The catalogue lists no method that has no row.
} satisfies Record<CatalogueName, GatewayMethod>;

/** Every method but those of the observability and operations areas, whose bridges name their own. */
export const METHOD_TABLE: ReadonlyMap<string, GatewayMethod> = new Map(Object.entries(methods));

/** The catalogue, whole or in part, with a mark on what this gateway cannot serve. */
function describeGateway(filter: RequestParameters, bridges: ServiceBridges) {
  // `count` is taken before the filter and goes out as `total`. With the prefix `agent:delete` the
  // answer has a `count` of 2 beside the size of the whole catalogue.
  const { version, count, categories, methods } = buildDescribePayload([
    ...OBSERVABILITY_METHODS.map((name) => ({ name })),
    ...OPS_METHOD_INFO,
  ]);
  // A copy is marked, so the catalogue's own entry stays as it was for the next request.
  const described = filterMethods(methods, filter).map(
    (method): GatewayMethodInfo =>
      isServed(method.name, bridges) ? method : { ...method, available: false },
  );
  return { version, count: described.length, total: count, categories, methods: described };
}

function isServed(name: string, bridges: ServiceBridges): boolean {
  const method = METHOD_TABLE.get(name);
  // A row without `isAvailable` needs no bridge to be asked and counts as served.
  if (method) return method.isAvailable?.(bridges) ?? true;
  return findAreaOperation(name, bridges) !== undefined;
}
