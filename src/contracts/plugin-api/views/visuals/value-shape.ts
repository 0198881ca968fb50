/** Plain data, as models, event payloads and render inputs must be. Windows and loaders need no more than this file. */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { having, shape, wholeNumber, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { bytesOf } from '../json-size.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS } from './limits.ts';
import { PLUGIN_VISUAL_CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';

/** Stops at the first fault, so a hostile value costs `modelNodes` visits at most. */
export function valueShapeIssue(root: unknown, code: string): PluginVisualRefusal | null {
  let nodes = 0;

  function faultOf(value: unknown, depth: number): string | null {
    if (depth > LIMITS.modelDepth) return `depth>${LIMITS.modelDepth}`;
    if (++nodes > LIMITS.modelNodes) return `nodes>${LIMITS.modelNodes}`;
    if (value === null || typeof value === 'boolean' || typeof value === 'string') return null;
    if (typeof value === 'number') return Number.isFinite(value) ? null : 'number';
    if (typeof value !== 'object') return typeof value;
    if (!Array.isArray(value) && !isRecord(value)) return 'prototype';
    for (const [key, member] of Array.isArray(value) ? value.entries() : Object.entries(value)) {
      const fault = member === undefined ? String(key) : faultOf(member, depth + 1);
      if (fault !== null) return fault;
    }
    return null;
  }

  const fault = faultOf(root, 0);
  return fault === null ? null : visualRefusal(code, fault);
}

/** Size first, then shape. A value that can't be measured is refused for its shape if that is the reason. */
export function boundedDataIssue(value: unknown, tooLarge: string, notData: string): PluginVisualRefusal | null {
  const bytes = bytesOf(value);
  if (bytes <= LIMITS.modelBytes) return valueShapeIssue(value, notData);
  return (bytes === Infinity ? valueShapeIssue(value, notData) : null) ?? visualRefusal(tooLarge, bytes);
}

/** An event of a visual as it travels in a view event, where its contract is not at hand. */
export const isPluginVisualEventEnvelope = having(
  shape({ eventId: isPluginLocalId, baseModelRevision: wholeNumber(), payload: isRecord }),
  (envelope) =>
    valueShapeIssue(envelope.payload, PLUGIN_VISUAL_CODES.eventPayloadInvalid) === null &&
    bytesOf(envelope) <= LIMITS.modelBytes,
);
export type PluginVisualEventEnvelope = Tested<typeof isPluginVisualEventEnvelope>;
