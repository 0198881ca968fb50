/** What the host asks of a window for plugin services. The window's bridge delivers nothing else. */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '../activation/limits.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { isIdentifier } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  wholeNumber,
} from '../workers/argument-primitives/shapes.ts';
import type { Members, Tested } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_SERVICE_CONTROL_IDENTITY as IDENTITY } from './control.ts';
import { isPluginServiceDocumentDto, isPluginServiceDocumentReceiver } from './ref-delegation.ts';

/**
 * Zero is refused, so a deadline can't be given as 0 to mean none.
 */
const deadlineAt = wholeNumber(1);

/**
 * Builds the document requests around whatever identity members it is given; the `const` type
 * parameter keeps their exact types for `Tested`.
 */
function documentRequest<const Identity extends Members>(identity: Identity) {
  // Only "document-derive" carries a reference, a mode and a deadline. A "document-close" with a
  // `mode` fits neither shape and is refused.
  return either(
    shape({
      ...identity,
      phase: oneOf('document-derive'),
      receiver: isPluginServiceDocumentReceiver,
      ref: isPluginServiceDocumentDto,
      mode: oneOf('read', 'write'),
      deadlineAt,
    }),
    shape({ ...identity, phase: oneOf('document-adopt', 'document-close') }),
  );
}

/** What pays for the tunnel of one invocation. */
const isTunnelServiceProof = shape({ ticket: isPluginRefHandle, invocationId: isIdentifier });
export type TunnelServiceProof = Tested<typeof isTunnelServiceProof>;

/**
 * Each phase stands in one branch only, so `phase` decides which other members are allowed. A
 * tunnel's proof must name the invocation that the scope opens: a proof for "b" in a request for
 * "a" is refused. A new phase also needs its answer in `isPluginServiceControlResponse`, unless it
 * takes none, like "release".
 */
export const isPluginServiceControlRequest = either(
  shape({
    ...IDENTITY,
    phase: oneOf('activate'),
    service: isIdentifier,
    providerIds: distinct(listOf(isIdentifier, 1, PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests)),
    deadlineAt,
  }),
  shape({ ...IDENTITY, phase: oneOf('hold'), invocationId: optional(isIdentifier) }),
  having(
    shape({
      ...IDENTITY,
      phase: oneOf('scope-open'),
      invocationId: isIdentifier,
      deadlineAt,
      permission: optional(oneOf('open-location')),
      tunnel: optional(isTunnelServiceProof),
    }),
    ({ tunnel, invocationId }) => tunnel === undefined || tunnel.invocationId === invocationId,
  ),
  shape({ ...IDENTITY, phase: oneOf('spend', 'release', 'scope-close') }),
  documentRequest(IDENTITY),
);
/**
 * Derived from the guard, so a member changed there changes here too.
 */
export type PluginServiceControlRequest = Tested<typeof isPluginServiceControlRequest>;
