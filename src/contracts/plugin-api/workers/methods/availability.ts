/** Which members of the plugin API a host announces to a worker, from the methods that it serves. */
import { mapRows, ownRow } from '../../contracts/own.ts';
import { PLUGIN_HOST_API_VERSION } from './row.ts';
import { isPluginWorkerBrokerMethod, PLUGIN_WORKER_BROKER_METHODS, PLUGIN_WORKER_METHODS } from './table.ts';

export interface PluginHostAvailability {
  /** The broker methods that this host puts on the wire. */
  readonly wire: readonly string[];
  /** The public names whose methods are all among them, sorted. */
  readonly served: readonly string[];
}

const BY_PUBLIC_NAME = Object.fromEntries(
  Map.groupBy(Object.entries(PLUGIN_WORKER_METHODS), ([method, row]) => row.publicName ?? method),
);

export const PLUGIN_WORKER_METHOD_SINCE = mapRows(PLUGIN_WORKER_METHODS, ({ since }) => since);
/** Public name → the broker methods that it depends on. */
export const PLUGIN_WORKER_PUBLIC_SUPPORT = mapRows(BY_PUBLIC_NAME, (rows) =>
  Object.freeze(rows.map(([method]) => method)),
);
/** Public name → the host facet that must be admitted for it. */
export const PLUGIN_WORKER_HOST_FACETS = mapRows(BY_PUBLIC_NAME, (rows) =>
  rows.map(([, row]) => row.facet).find(Boolean),
);

/** Throws for a method or facet that doesn't exist: that is a fault of the composition, not of a plugin. */
export function pluginHostAvailability(
  served: Iterable<string> = PLUGIN_WORKER_BROKER_METHODS,
  facets: readonly string[] = [],
): PluginHostAvailability {
  const knownFacets = Object.values(PLUGIN_WORKER_HOST_FACETS);
  if (new Set(facets).size !== facets.length || !facets.every((facet) => knownFacets.includes(facet))) {
    throw new TypeError('Invalid served host facet');
  }
  const methods = [...new Set(served)];
  if (!methods.every(isPluginWorkerBrokerMethod)) throw new TypeError('Invalid served host method');
  const wire = new Set<string>(
    methods.filter((method) => (PLUGIN_WORKER_METHOD_SINCE[method] ?? Infinity) <= PLUGIN_HOST_API_VERSION),
  );
  const names = Object.entries(PLUGIN_WORKER_PUBLIC_SUPPORT).flatMap(([name, needed]) => {
    const facet = ownRow(PLUGIN_WORKER_HOST_FACETS, name);
    return (facet === undefined || facets.includes(facet)) && needed.every((method) => wire.has(method)) ? [name] : [];
  });
  return Object.freeze({ wire: Object.freeze([...wire]), served: Object.freeze(names.sort()) });
}
