/*
 * Turns one request for a native projection into a reply. The projectors are gathered into a map
 * when the handler is created, so a bad row throws at start and not at a request. Each request is
 * then checked, its projector is looked up by id, and its bytes are decoded, projected and sent
 * back as encoded JSON. A request that fails the check gets a failure reply, while output that
 * can't be projected gets a success reply whose facts say "refused".
 */
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import {
  checkUtilityRequest,
  failureReply,
  NO_BYTES,
  rejection,
  successReply,
  type CheckedRequest,
} from '#contracts/plugin-api/utility/program.ts';
import {
  PLUGIN_NATIVE_PROJECTOR_OPERATION,
  type UtilityAnswer,
  type UtilityReply,
} from '#contracts/plugin-api/utility/protocol.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { admitPluginNativeOutputCatalogue } from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { PluginNativeProjector } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';
import { PLUGIN_NATIVE_PROJECTORS } from '#core/shared/plugin-api/native/projectors/table.ts';
import { projectNativeOutput } from './projection.ts';

/** By id. Throws for a bad row. */
export function projectorCatalogue(
  rows: readonly unknown[] | undefined,
  hostProjectors: readonly PluginNativeProjector[] = [],
): ReadonlyMap<string, PluginNativeProjector> {
  const catalogued = admitPluginNativeOutputCatalogue(rows).map(
    ({ projectorId }) => PLUGIN_NATIVE_PROJECTORS[projectorId]!,
  );
  // The last of two equal ids wins, so a host projector replaces a catalogued one of the same id.
  return new Map([...catalogued, ...hostProjectors].map((projector) => [projector.id, projector]));
}

function refused(code: string): UtilityAnswer {
  return { facts: { state: 'refused', code }, bytes: NO_BYTES };
}

function answer(projector: PluginNativeProjector | undefined, bytes: Uint8Array): UtilityAnswer {
  if (!projector) return refused('projection_unknown');
  // Measured before decoding, so that an oversized input costs no decoding. Exactly the limit
  // still passes.
  if (bytes.length > PLUGIN_NATIVE_PROJECTOR_LIMITS.inputBytes) return refused('projection_too_large');
  let text: string;
  try {
    // Without `fatal`, broken UTF-8 would turn into replacement characters and be projected as if
    // the tool had printed them.
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return refused('projection_malformed');
  }
  const result = projectNativeOutput(projector, text);
  if (!result.ok) return refused(result.code);
  return {
    facts: { state: 'projected', projector: projector.id },
    bytes: new TextEncoder().encode(JSON.stringify(result)),
  };
}

export function createPluginNativeProjectorHandler(
  ...sources: Parameters<typeof projectorCatalogue>
): (request: unknown) => UtilityReply {
  const projectors = projectorCatalogue(...sources);
  return (request) => {
    let task: CheckedRequest;
    try {
      task = checkUtilityRequest(request, [PLUGIN_NATIVE_PROJECTOR_OPERATION]);
    } catch {
      return failureReply(request, rejection('invalid projector task'));
    }
    // An id that the map doesn't hold reaches `answer` as undefined and becomes
    // "projection_unknown".
    return successReply(
      request,
      answer(projectors.get(asText(membersOf(task.options)['projector'] ?? '')), task.bytes),
    );
  };
}
