/** What opens and ends sessions. A worker's own messages never take these ports: they have the session's lanes. */
import { isPluginFeatureIds } from '../features/addresses.ts';
import { isBoolean, isIdentifier } from './argument-primitives/primitives.ts';
import { either, having, oneOf, optional, shape, wholeNumber, type Tested } from './argument-primitives/shapes.ts';
import {
  isPluginContainerClaim,
  isPluginContainerCode,
  isPluginContainerComputeName,
  isPluginContainerErrorText,
  isPluginContainerId,
  PLUGIN_CONTAINER_FRAME_LIMITS,
} from './container.ts';
import { isPluginLaneGrants } from './lanes/grants.ts';
import { isPluginRuntimeDigest } from './runtime-graph.ts';

/**
 * A module's text in UTF-8. That the bytes have this length and digest is for the loader to prove, so that it can
 * answer a damaged source with a refusal; a message that fails its check gets no answer.
 */
const source = {
  bytes: having(
    (value): value is Uint8Array => value instanceof Uint8Array,
    ({ byteLength }) => byteLength <= PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes,
  ),
  length: wholeNumber(0, PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes),
  digest: isPluginRuntimeDigest,
};

const sessionId = isPluginContainerId;
const compute = { sessionId, requestId: isPluginContainerId, name: isPluginContainerComputeName };

/** From the host to the loader, on a container's bootstrap port. */
export const isPluginContainerMainToLoader = either(
  shape({
    type: oneOf('session-open'),
    sessionId,
    pluginId: isIdentifier,
    generation: isPluginContainerClaim,
    grants: isPluginLaneGrants,
    ...source,
    builtinStd: optional(isPluginRuntimeDigest),
    features: optional(isPluginFeatureIds),
  }),
  shape({ type: oneOf('session-close'), sessionId }),
  shape({ type: oneOf('compute-source'), ...compute, ok: oneOf(true), ...source }),
  shape({ type: oneOf('compute-source'), ...compute, ok: oneOf(false), error: isPluginContainerErrorText }),
);
export type PluginContainerMainToLoader = Tested<typeof isPluginContainerMainToLoader>;

/** From the loader to the host, on the same port. */
export const isPluginContainerLoaderToMain = either(
  shape({
    type: oneOf('loader-ready'),
    containerId: isPluginContainerId,
    nonce: isPluginContainerClaim,
    sandboxed: isBoolean,
  }),
  shape({ type: oneOf('session-opened'), sessionId }),
  shape({ type: oneOf('session-ended'), sessionId, code: either(oneOf('closed'), isPluginContainerCode) }),
  shape({ type: oneOf('compute-request'), ...compute }),
);
export type PluginContainerLoaderToMain = Tested<typeof isPluginContainerLoaderToMain>;

const challenge = { challengeId: isIdentifier, sessionId, generation: isPluginContainerClaim };

/** From the host to the window, on a session's control port. */
export const isPluginContainerControlToWorkbench = either(
  shape({ type: oneOf('idle-challenge'), ...challenge }),
  shape({ type: oneOf('gone'), code: isPluginContainerCode, error: isPluginContainerErrorText }),
);
export type PluginContainerControlToWorkbench = Tested<typeof isPluginContainerControlToWorkbench>;

/** From the window to the host, on the same port. With "close" the window has let go of the session. */
export const isPluginContainerControlFromWorkbench = either(
  shape({ type: oneOf('idle-ack'), ...challenge, idle: isBoolean }),
  shape({ type: oneOf('close') }),
);
export type PluginContainerControlFromWorkbench = Tested<typeof isPluginContainerControlFromWorkbench>;
