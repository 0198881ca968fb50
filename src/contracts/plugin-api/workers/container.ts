/** The words that the host, a container's loader and a window share about containers and their sessions. */
import { isErrorText } from './argument-primitives/primitives.ts';
import { oneOf, textLike } from './argument-primitives/shapes.ts';

export const PLUGIN_CONTAINER_CODES = Object.freeze({
  unavailable: 'plugin_container_unavailable',
  frameRefused: 'plugin_container_frame_refused',
  capacityExceeded: 'plugin_container_capacity_exceeded',
  sourceRefused: 'plugin_container_source_refused',
  gone: 'plugin_container_gone',
  /** The package or its permissions have changed: the plugin starts again if it still may. */
  revoked: 'plugin_container_revoked',
  isolationUnproven: 'plugin_container_isolation_unproven',
} as const);
export type PluginContainerCode = (typeof PLUGIN_CONTAINER_CODES)[keyof typeof PLUGIN_CONTAINER_CODES];

/** Why an open ends on a machine that is too busy for it. The next one may succeed. */
export const PLUGIN_CONTAINER_LATE = Object.freeze({
  start: 'the plugin container did not start in time',
  session: 'the plugin container did not open the session in time',
} as const);

export const PLUGIN_CONTAINER_FRAME_LIMITS = Object.freeze({
  /** An entry script, a compute or feature module, or a whole runtime graph. */
  sourceBytes: 16 * 1024 * 1024,
});

export const PLUGIN_CONTAINER_CAPACITY = Object.freeze({
  /** Sessions open at once. The runtime profiles keep lane grants for as many. */
  mainWorkers: 48,
  /** Container processes of installed packages. */
  unsignedContainers: 32,
});

export const isPluginContainerCode = oneOf(...Object.values(PLUGIN_CONTAINER_CODES));

/** The id of a container, a session or a request between host and loader: a lower-case UUID. */
export const isPluginContainerId = textLike(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 36);

/** A session's generation, and the nonce that a loader was started with. */
export const isPluginContainerClaim = textLike(/^[0-9a-f]{32}$/, 32);

/** The name by which a plugin starts one of its compute workers. */
export const isPluginContainerComputeName = textLike(/^[A-Za-z0-9][A-Za-z0-9._-]*$/, 128);

export const isPluginContainerErrorText = isErrorText;

export function mintPluginContainerClaim(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
