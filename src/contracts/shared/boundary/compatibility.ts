import { createBoundaryCorrelationId, createBoundaryError, isBoundaryErrorEnvelope } from './envelope.ts';
import type { BoundaryCategory, BoundaryErrorEnvelope } from './envelope.ts';

/** What a caller catches when the host answered a request with an expected failure. */
export class BoundaryCompatibilityError extends Error {
  readonly envelope: BoundaryErrorEnvelope;
  readonly code: string;
  readonly category: BoundaryCategory;
  readonly retryable: boolean;
  readonly operationId: string;
  readonly correlationId: string;

  constructor(envelope: BoundaryErrorEnvelope) {
    super(envelope.message);
    this.name = 'BoundaryCompatibilityError';
    this.envelope = envelope;
    this.code = envelope.code;
    this.category = envelope.category;
    this.retryable = envelope.retryable;
    this.operationId = envelope.operationId;
    this.correlationId = envelope.correlationId;
  }
}

/** Whether work ended because nobody wants its result any more: the window moved on to another project, perhaps. */
export function isCancellation(error: unknown): boolean {
  return error instanceof BoundaryCompatibilityError && error.category === 'cancelled';
}

/** The first rule that matches decides: "token_missing" is an authentication failure. */
const LEGACY_CATEGORIES: readonly (readonly [RegExp, BoundaryCategory])[] = [
  [/^(?:cancelled|canceled|aborted)$/, 'cancelled'],
  [/invalid|validation|malformed|bad_request/, 'validation'],
  [/unauthenticated|credential|token|no_(?:gitlab|github)/, 'authentication'],
  [/permission|forbidden|unauthorized|denied/, 'authorization'],
  [/not_found|missing|unknown/, 'not_found'],
  [/conflict|future_schema|already_exists|stale/, 'conflict'],
  [/rate_limit|quota/, 'rate_limit'],
  [/timeout|timed_out|deadline/, 'timeout'],
  [/offline|unavailable|no_service|no_daemon|not_installed/, 'unavailable'],
];

const LEGACY_CODE_PATTERN = /^[a-z][a-z0-9_]{0,63}$/;

export function legacyBoundaryCategory(code: string): BoundaryCategory {
  return LEGACY_CATEGORIES.find(([pattern]) => pattern.test(code))?.[1] ?? 'internal';
}

/** The `error` record of an operation result from before the envelope. */
export interface LegacyError {
  readonly code?: unknown;
  readonly retryable?: unknown;
  readonly retriable?: unknown;
  readonly [field: string]: unknown;
}

/** An envelope for an older error. Its own message is never shown, since nothing vouches for it. */
export function createLegacyBoundaryEnvelope(
  error: LegacyError,
  operationId: string,
  safeMessage: string,
  category?: BoundaryCategory,
  correlationId: string = createBoundaryCorrelationId(),
): BoundaryErrorEnvelope {
  const legacyCode = error.code == null ? 'internal_error' : String(error.code);
  const stable = LEGACY_CODE_PATTERN.test(legacyCode);
  return createBoundaryError(
    {
      code: stable ? legacyCode : 'legacy_operation_failed',
      category: category ?? legacyBoundaryCategory(legacyCode),
      message: safeMessage,
      retryable: error.retryable === true || error.retriable === true,
      operationId,
      correlationId,
      details: { legacyCode: stable ? legacyCode : 'invalid_legacy_code' },
    },
    {},
  );
}

/** Adds a `boundary` envelope to a failed older result; any other value comes back as it is. */
export function adaptLegacyOperationResult(
  value: unknown,
  operationId: string,
  safeMessage = 'Service operation failed',
): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const { ok, error } = value as { ok?: unknown; error?: unknown };
  if (ok !== false || typeof error !== 'object' || error === null || Array.isArray(error)) return value;
  const legacy = error as LegacyError;
  if (isBoundaryErrorEnvelope(legacy['boundary'], {})) return value;
  const boundary = createLegacyBoundaryEnvelope(legacy, operationId, safeMessage);
  return { ...value, error: { ...legacy, boundary } };
}
