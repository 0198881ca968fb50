import { sanitizeBoundaryDetails, type BoundaryDetails } from './details.ts';
import {
  CODE_PATTERN,
  CORRELATION_PATTERN,
  MAX_CODE_LENGTH,
  MAX_CORRELATION_LENGTH,
  MAX_MESSAGE_LENGTH,
  MAX_OPERATION_LENGTH,
  OPERATION_PATTERN,
} from './limits.ts';
import { scrubToLength, type ScrubContext } from './scrub.ts';

export const BOUNDARY_ERROR_VERSION = 1;

const CATEGORIES = [
  /** Cancelled, fenced by a newer generation, or without an owner by now. */
  'cancelled',
  'validation',
  'authentication',
  'authorization',
  'not_found',
  /** Conflicting, stale or already there, or written by a newer version. */
  'conflict',
  'rate_limit',
  'timeout',
  /** A service, daemon or tool that is offline or not installed. */
  'unavailable',
  'internal',
] as const;

export type BoundaryCategory = (typeof CATEGORIES)[number];
const CATEGORY_SET: ReadonlySet<unknown> = new Set(CATEGORIES);

/** An expected failure as it travels between processes and to the diagnostics log. */
export interface BoundaryErrorEnvelope {
  readonly version: typeof BOUNDARY_ERROR_VERSION;
  /** What happened, for code: "plugin_revoked". */
  readonly code: string;
  readonly category: BoundaryCategory;
  /** What happened, for people. */
  readonly message: string;
  /** Whether the same request may succeed when repeated. */
  readonly retryable: boolean;
  /** What was being done: "ipc.file.write". */
  readonly operationId: string;
  /** Joins this failure to its report in the diagnostics log. */
  readonly correlationId: string;
  readonly details?: BoundaryDetails;
}

export type BoundaryErrorInput = Omit<BoundaryErrorEnvelope, 'version'>;

const ENVELOPE_KEYS: ReadonlySet<string> = new Set([
  'version',
  'code',
  'category',
  'message',
  'retryable',
  'operationId',
  'correlationId',
  'details',
]);

export function createBoundaryCorrelationId(): string {
  return crypto.randomUUID();
}

function requireText(value: unknown, name: string, max: number, pattern?: RegExp): asserts value is string {
  if (typeof value !== 'string' || value.trim() === '' || value.length > max) {
    throw new TypeError(`${name} must be a non-empty string of at most ${max} characters`);
  }
  if (pattern !== undefined && !pattern.test(value)) throw new TypeError(`${name} has an unstable format`);
}

/** Checks an envelope's fields and makes them safe to send. Throws for a field that names nothing usable. */
export function createBoundaryError(input: BoundaryErrorInput, context: ScrubContext): BoundaryErrorEnvelope {
  const { code, category, message, retryable, operationId, correlationId, details } = input;
  requireText(code, 'code', MAX_CODE_LENGTH, CODE_PATTERN);
  if (!CATEGORY_SET.has(category)) throw new TypeError('category is not in the canonical taxonomy');
  requireText(message, 'message', MAX_MESSAGE_LENGTH);
  requireText(operationId, 'operationId', MAX_OPERATION_LENGTH, OPERATION_PATTERN);
  requireText(correlationId, 'correlationId', MAX_CORRELATION_LENGTH, CORRELATION_PATTERN);
  if (typeof retryable !== 'boolean') throw new TypeError('retryable must be boolean');
  return {
    version: BOUNDARY_ERROR_VERSION,
    code,
    category,
    message: scrubToLength(message, MAX_MESSAGE_LENGTH, context),
    retryable,
    operationId,
    correlationId,
    ...(details === undefined ? {} : { details: sanitizeBoundaryDetails(details, context) }),
  };
}

/** Reads a received envelope. Accepts only what `createBoundaryError` would send again unchanged. */
export function parseBoundaryErrorEnvelope(value: unknown, context: ScrubContext): BoundaryErrorEnvelope {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new TypeError('value must be an object');
  }
  if (Object.keys(value).some((key) => !ENVELOPE_KEYS.has(key))) {
    throw new TypeError('unexpected fields are forbidden');
  }
  const received = value as BoundaryErrorEnvelope;
  if (received.version !== BOUNDARY_ERROR_VERSION) throw new TypeError('unsupported version');
  const normalized = createBoundaryError(received, context);
  if (Object.hasOwn(received, 'details') !== Object.hasOwn(normalized, 'details')) {
    throw new TypeError('details must be omitted when absent');
  }
  if (JSON.stringify(normalized.details) !== JSON.stringify(received.details)) {
    throw new TypeError('details are not safe and canonical');
  }
  if (normalized.message !== received.message) throw new TypeError('message is not safe and canonical');
  return normalized;
}

export function isBoundaryErrorEnvelope(value: unknown, context: ScrubContext): value is BoundaryErrorEnvelope {
  try {
    parseBoundaryErrorEnvelope(value, context);
    return true;
  } catch {
    return false;
  }
}

/**
 * An expected failure inside a process. Thrown by a channel's handler it reaches the page with its
 * code and category; the cause stays in the host, for the diagnostics log. Use an ordinary error
 * for what nobody expects.
 */
export class BoundaryError extends Error {
  readonly envelope: BoundaryErrorEnvelope;

  constructor(input: BoundaryErrorInput, options?: { readonly cause?: unknown }) {
    const envelope = createBoundaryError(input, {});
    super(envelope.message, options);
    this.name = 'BoundaryError';
    this.envelope = envelope;
  }
}
