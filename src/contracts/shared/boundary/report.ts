import { BoundaryError, createBoundaryError, isBoundaryErrorEnvelope } from './envelope.ts';
import type { BoundaryErrorEnvelope, BoundaryErrorInput } from './envelope.ts';
import {
  MAX_AGGREGATE_CAUSES,
  MAX_CAUSE_DEPTH,
  MAX_CAUSE_MESSAGE,
  MAX_CAUSE_NAME,
  MAX_CAUSE_STACK,
  MAX_CODE_LENGTH,
} from './limits.ts';
import { REDACTED, scrubText, type ScrubContext } from './scrub.ts';

/** An error and what caused it, small and safe enough for the diagnostics log. */
export interface CauseRecord {
  readonly name: string;
  readonly message: string;
  readonly code?: string;
  readonly stack?: string;
  readonly cause?: CauseRecord;
  readonly causes?: readonly CauseRecord[];
}

/** A failure with what led to it. Only the envelope may cross to another process. */
export interface BoundaryReport {
  readonly envelope: BoundaryErrorEnvelope;
  readonly diagnostic?: { readonly correlationId: string; readonly cause: CauseRecord };
}

export function serializeCause(
  value: unknown,
  context: ScrubContext,
  depth: number,
  seen: WeakSet<object>,
): CauseRecord {
  const cut = (text: string, max: number): string => scrubText(text, context).slice(0, max);
  if (!(value instanceof Error)) {
    const message = typeof value === 'string' ? cut(value, MAX_CAUSE_MESSAGE) : 'Non-Error failure';
    return { name: 'NonError', message };
  }
  if (seen.has(value) || depth >= MAX_CAUSE_DEPTH) return { name: value.name || 'Error', message: REDACTED };
  seen.add(value);
  const inner = (cause: unknown): CauseRecord => serializeCause(cause, context, depth + 1, seen);
  const code = (value as { code?: unknown }).code;
  return {
    name: cut(value.name || 'Error', MAX_CAUSE_NAME),
    message: cut(value.message, MAX_CAUSE_MESSAGE),
    ...(typeof code === 'string' || typeof code === 'number' ? { code: cut(String(code), MAX_CODE_LENGTH) } : {}),
    ...(typeof value.stack === 'string' ? { stack: cut(value.stack, MAX_CAUSE_STACK) } : {}),
    ...(value.cause === undefined ? {} : { cause: inner(value.cause) }),
    ...(value instanceof AggregateError ? { causes: value.errors.slice(0, MAX_AGGREGATE_CAUSES).map(inner) } : {}),
  };
}

/** The report of anything thrown. `fallback` describes what carries no envelope of its own. */
export function serializeBoundaryFailure(
  value: unknown,
  fallback: BoundaryErrorInput,
  context: ScrubContext,
): BoundaryReport {
  const withCause = (envelope: BoundaryErrorEnvelope, cause: unknown): BoundaryReport => ({
    envelope,
    diagnostic: { correlationId: envelope.correlationId, cause: serializeCause(cause, context, 0, new WeakSet()) },
  });
  if (value instanceof BoundaryError) {
    return value.cause === undefined ? { envelope: value.envelope } : withCause(value.envelope, value.cause);
  }
  if (isBoundaryErrorEnvelope(value, context)) return { envelope: value };
  return withCause(createBoundaryError(fallback, context), value);
}
