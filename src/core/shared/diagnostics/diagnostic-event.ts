/*
 * Turns failures and loose values into diagnostic events of one fixed shape. A background failure
 * is first serialized as a boundary report, the report is rewritten as an event, and that event
 * passes the same sanitizer as a value from elsewhere, so its fields are checked and its message
 * is scrubbed on either way. The sanitizer answers null for what does not fit, whereas the
 * builders throw. Writing to the console is a separate step that is left to the caller.
 */
import {
  type BoundaryDetails,
  type BoundaryReport,
  createBoundaryCorrelationId,
  sanitizeBoundaryDetails,
  type ScrubContext,
  scrubText,
  serializeBoundaryFailure,
} from '#contracts/shared/boundary/index.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import {
  DIAGNOSTIC_EVENT_VERSION,
  DIAGNOSTIC_MAX_CODE_LENGTH,
  DIAGNOSTIC_MAX_CORRELATION_LENGTH,
  DIAGNOSTIC_MAX_KIND_LENGTH,
  DIAGNOSTIC_MAX_MESSAGE_LENGTH,
  DIAGNOSTIC_MAX_OPERATION_LENGTH,
  DIAGNOSTIC_MAX_OWNER_LENGTH,
} from './limits.ts';

const LEVELS = ['info', 'warn', 'error'] as const;

/** Something worth knowing that happened in the background. It never holds a secret or a home directory. */
export interface DiagnosticEvent {
  readonly version: typeof DIAGNOSTIC_EVENT_VERSION;
  readonly level: (typeof LEVELS)[number];
  /** "boundary.failure" */
  readonly kind: string;
  /** "main_cleanup_failed" */
  readonly code: string;
  /** "main:application", "renderer:plugin-host" */
  readonly ownerId: string;
  /** "application.resources.dispose" */
  readonly operationId: string;
  readonly correlationId?: string;
  readonly message: string;
  readonly details?: BoundaryDetails;
}

/** A failure of background work, as whoever meets it reports it. */
export interface FailureInput {
  readonly ownerId: string;
  readonly operationId: string;
  readonly code: string;
  readonly message: string;
  readonly error: unknown;
  readonly correlationId?: string;
  readonly context?: ScrubContext;
}

/**
 * A key outside this set makes `sanitizeDiagnosticEvent` refuse the whole value, so a new field of
 * the event has to be added here as well.
 */
const FIELDS: ReadonlySet<string> = new Set([
  'version',
  'level',
  'kind',
  'code',
  'ownerId',
  'operationId',
  'correlationId',
  'message',
  'details',
]);
const KIND = /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)*$/;
const CODE = /^[A-Za-z][A-Za-z0-9_.-]*$/;
const OPERATION = /^[A-Za-z][A-Za-z0-9_-]*(?:\.[A-Za-z0-9][A-Za-z0-9_-]*)*$/;

/**
 * Without a pattern of its own, a text has only to hold something other than blanks, which is why
 * an owner may contain a colon.
 */
const isText = (value: unknown, maxLength: number, pattern = /\S/): value is string =>
  typeof value === 'string' && value.length <= maxLength && pattern.test(value);

/** The event with scrubbed texts, or null when the value is none. */
export function sanitizeDiagnosticEvent(value: unknown, context: ScrubContext): DiagnosticEvent | null {
  if (!isPlainRecord(value) || Object.keys(value).some((key) => !FIELDS.has(key))) return null;
  const { version, kind, code, ownerId, operationId, correlationId, message, details } = value;
  const level = LEVELS.find((one) => one === value['level']);
  if (version !== DIAGNOSTIC_EVENT_VERSION || level === undefined) return null;
  if (!isText(kind, DIAGNOSTIC_MAX_KIND_LENGTH, KIND) || !isText(code, DIAGNOSTIC_MAX_CODE_LENGTH, CODE)) return null;
  if (!isText(ownerId, DIAGNOSTIC_MAX_OWNER_LENGTH)) return null;
  if (!isText(operationId, DIAGNOSTIC_MAX_OPERATION_LENGTH, OPERATION)) return null;
  if (correlationId !== undefined && !isText(correlationId, DIAGNOSTIC_MAX_CORRELATION_LENGTH)) return null;
  // A blank message is refused, but a long one is cut below, unlike the other texts, which are
  // refused when too long.
  if (typeof message !== 'string' || message.trim() === '') return null;
  if (details !== undefined && !isPlainRecord(details)) return null;
  // Scrubbing comes before the cut, because a secret cut in half might no longer be recognized.
  return {
    version,
    level,
    kind,
    code,
    ownerId,
    operationId,
    ...(correlationId === undefined ? {} : { correlationId }),
    message: scrubText(message, context).slice(0, DIAGNOSTIC_MAX_MESSAGE_LENGTH),
    ...(details === undefined ? {} : { details: sanitizeBoundaryDetails(details, context) }),
  };
}

export function diagnosticEventFromBoundaryReport(
  { envelope, diagnostic }: BoundaryReport,
  ownerId: string,
  context: ScrubContext,
): DiagnosticEvent {
  const { code, operationId, correlationId, message, category, retryable, details } = envelope;
  // The envelope's own details go under `boundary`, where they cannot overwrite `category` or
  // `retryable`.
  const event = sanitizeDiagnosticEvent(
    {
      version: DIAGNOSTIC_EVENT_VERSION,
      level: 'error',
      kind: 'boundary.failure',
      code,
      ownerId,
      operationId,
      correlationId,
      message,
      details: {
        category,
        retryable,
        ...(details ? { boundary: details } : {}),
        ...(diagnostic ? { cause: diagnostic.cause } : {}),
      },
    },
    context,
  );
  // A blank owner ends here, and so does an operation such as `main:start`, whose colon the
  // pattern does not allow.
  if (!event) throw new TypeError('Boundary report cannot be represented as a diagnostic event');
  return event;
}

export function diagnosticEventFromFailure(input: FailureInput): DiagnosticEvent {
  const { ownerId, operationId, code, message, error, context = {} } = input;
  // Without an id from the caller a new one is made, so the fallback has one in either case.
  const correlationId = input.correlationId ?? createBoundaryCorrelationId();
  const fallback = { code, category: 'internal', message, retryable: false, operationId, correlationId } as const;
  return diagnosticEventFromBoundaryReport(serializeBoundaryFailure(error, fallback, context), ownerId, context);
}

/** For whoever has no diagnostics service to tell. */
export function writeDiagnosticToConsole(event: DiagnosticEvent): void {
  console.warn(JSON.stringify({ type: 'vorn.diagnostic', event }));
}
