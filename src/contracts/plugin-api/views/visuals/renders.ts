/** Asking a visual for an output, and holding what comes back to the envelope that its contract declares. */
import { ownRow } from '../../contracts/own.ts';
import { pluginValueMatches } from '../../contracts/value-matching.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { isCompiledPluginVisualContract, pluginVisualRenderEnvelope } from './contract.ts';
import { pluginVisualResourcesIssue } from './model.ts';
import { NOT_COMPILED, PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';
import { boundedDataIssue } from './value-shape.ts';

/**
 * Checks a request before it goes to the page: the operation must be declared, the input plain,
 * bounded and of its schema, and the resources those of the operation.
 */
export function pluginVisualRenderRequestIssue(
  contract: unknown,
  operationId: unknown,
  input: unknown,
  options?: { readonly resources?: unknown },
): PluginVisualRefusal | null {
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  const operation = ownRow(contract.render, operationId);
  if (!operation) return visualRefusal(CODES.renderUnknown, operationId);
  // Input that is too large, not plain data or off its schema shares one code, so only the detail
  // tells these apart.
  const code = CODES.renderInputInvalid;
  const issue =
    boundedDataIssue(input, code, code) ??
    (pluginValueMatches(input, operation.input) ? null : visualRefusal(code, operationId)) ??
    pluginVisualResourcesIssue(contract, options?.resources);
  if (issue) return issue;
  // The check above admits every slot of the contract; this one narrows them to the operation's
  // own. It also relies on that check having refused `resources` that aren't a record.
  const unlisted = Object.keys(options?.resources ?? {}).find((slotId) => !operation.resources.includes(slotId));
  return unlisted === undefined ? null : visualRefusal(CODES.resourceUndeclared, unlisted);
}

/**
 * Limits are inclusive: with `maxBytes` 100, 100 bytes pass and 101 are too large. Pixels and time
 * work the same way.
 */
export function pluginVisualRenderOutcomeIssue(
  contract: unknown,
  operationId: unknown,
  outcome: unknown,
): PluginVisualRefusal | null {
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  const envelope = pluginVisualRenderEnvelope(contract, operationId);
  if (!envelope) return visualRefusal(CODES.renderUnknown, operationId);
  if (!isRecord(outcome) || outcome['complete'] !== true) return visualRefusal(CODES.renderIncomplete, operationId);
  const { mediaType, bytes, pixels, elapsedMs } = outcome;
  if (mediaType !== envelope.mediaType) return visualRefusal(CODES.renderMediaMismatch, mediaType);
  // An output of no bytes counts as incomplete, not as a small success.
  if (!isWholeNumber(bytes, 1)) return visualRefusal(CODES.renderIncomplete, 'bytes');
  if (bytes > envelope.maxBytes) return visualRefusal(CODES.renderTooLarge, bytes);
  // An envelope without `maxPixels` is for output that has no pixel count, so a reported count
  // contradicts the media type. With `maxPixels`, the count is required.
  if (envelope.maxPixels === undefined) {
    if (isWholeNumber(pixels, 1)) return visualRefusal(CODES.renderMediaMismatch, 'pixels');
  } else {
    if (!isWholeNumber(pixels, 1)) return visualRefusal(CODES.renderIncomplete, 'pixels');
    if (pixels > envelope.maxPixels) return visualRefusal(CODES.renderTooManyPixels, pixels);
  }
  // Needed before the comparison: `undefined > 1000` is false, so a missing time would otherwise
  // meet the deadline.
  if (!isWholeNumber(elapsedMs)) return visualRefusal(CODES.renderIncomplete, 'elapsed');
  return elapsedMs > envelope.deadlineMs ? visualRefusal(CODES.renderDeadlineExceeded, elapsedMs) : null;
}
