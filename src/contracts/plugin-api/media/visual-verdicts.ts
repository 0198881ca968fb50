/** Whether bytes that a plugin hands over are what its visual's contract says, judged before any is decoded. */
import { ownRow } from '../contracts/own.ts';
import { isCompiledPluginVisualContract, pluginVisualRenderEnvelope } from '../views/visuals/contract.ts';
import { RASTER_MEDIA_TYPES } from '../views/visuals/limits.ts';
import { PLUGIN_VISUAL_CODES, PLUGIN_VISUAL_RESOURCE_CODES, visualRefusal } from '../views/visuals/refusals.ts';
import { pluginVisualRenderOutcomeIssue } from '../views/visuals/renders.ts';
import { isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { isByteArray, PLUGIN_DECODE_REFUSALS, pluginDecodeHeaderFacts } from './image-headers.ts';
import { pluginVisualSniffMediaTypes } from './sniffing.ts';

interface Refused {
  readonly ok: false;
  readonly code: string;
  readonly detail: string;
}

export type PluginVisualSlotFit = { readonly ok: true; readonly mediaType: string } | Refused;
export type PluginVisualRenderVerdict =
  | { readonly ok: true; readonly mediaType: string; readonly bytes: number; readonly pixels: number | null }
  | Refused;

/**
 * Frozen like the accepting answers, so that no caller can change a verdict that another one
 * holds.
 */
function refused(code: string, detail: unknown): Refused {
  return Object.freeze({ ok: false, ...visualRefusal(code, detail) });
}

/**
 * The checks run from cheap to costly. The length is compared before sniffing, because sniffing
 * may decode all of the bytes as text.
 */
export function pluginVisualSlotFit(contract: unknown, slotId: unknown, bytes: unknown): PluginVisualSlotFit {
  if (!isCompiledPluginVisualContract(contract)) return refused(PLUGIN_VISUAL_CODES.contractMalformed, 'contract');
  const slot = ownRow(contract.resources, slotId);
  if (!slot) return refused(PLUGIN_VISUAL_CODES.resourceUndeclared, slotId);
  if (!isByteArray(bytes)) return refused(PLUGIN_VISUAL_RESOURCE_CODES.unavailable, slotId);
  if (bytes.length > slot.maxBytes) return refused(PLUGIN_VISUAL_RESOURCE_CODES.tooLarge, bytes.length);
  const sniffed = pluginVisualSniffMediaTypes(bytes);
  // Sniffing shows one type at most, so the order of the slot's list does not affect the answer.
  const mediaType = slot.mediaTypes.find((accepted) => sniffed.includes(accepted));
  if (mediaType === undefined) return refused(PLUGIN_VISUAL_RESOURCE_CODES.mediaMismatch, sniffed[0] ?? 'unknown');
  return Object.freeze({ ok: true, mediaType });
}

/** `pixels` is what the header states; whoever decodes the image holds the real size against it. */
export function pluginVisualRenderVerdict(
  contract: unknown,
  operationId: unknown,
  bytes: unknown,
  options?: { readonly elapsedMs?: number },
): PluginVisualRenderVerdict {
  // There is no separate answer for a malformed contract here: whatever yields no envelope is
  // reported as an unknown render.
  const envelope = pluginVisualRenderEnvelope(contract, operationId);
  if (!envelope) return refused(PLUGIN_VISUAL_CODES.renderUnknown, operationId);
  // Bytes of no known type, and values that are not bytes at all, both go on as "unknown".
  const [mediaType = 'unknown'] = pluginVisualSniffMediaTypes(bytes);
  let pixels: number | null = null;
  // The header is read only when the bytes show the promised type. On a mismatch `pixels` stays
  // null and the outcome check gets the sniffed type to judge.
  if (mediaType === envelope.mediaType && RASTER_MEDIA_TYPES.includes(mediaType)) {
    const header = pluginDecodeHeaderFacts(mediaType, bytes);
    // At most 16384 by 16384, or 268,435,456, so the product is exact. An unreadable header is not
    // refused here; it leaves `pixels` null.
    if (header.ok) pixels = header.facts.width * header.facts.height;
    else if (header.code === PLUGIN_DECODE_REFUSALS.dimensionRejected) {
      // Refused at once, since the outcome check would get no pixel count and could not tell that
      // the stated size was rejected.
      return refused(PLUGIN_VISUAL_CODES.renderTooManyPixels, header.message);
    }
  }
  // Anything but a byte array counts as empty and is therefore passed on as incomplete.
  const length = isByteArray(bytes) ? bytes.length : 0;
  // An unknown pixel count is left out rather than sent as null, and an elapsed time that is
  // absent or not a whole number counts as 0.
  const issue = pluginVisualRenderOutcomeIssue(contract, operationId, {
    complete: length > 0,
    mediaType,
    bytes: length,
    ...(pixels === null ? {} : { pixels }),
    elapsedMs: isWholeNumber(options?.elapsedMs) ? options.elapsedMs : 0,
  });
  return issue ? refused(issue.code, issue.detail) : Object.freeze({ ok: true, mediaType, bytes: length, pixels });
}
