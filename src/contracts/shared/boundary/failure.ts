import { parseBoundaryErrorEnvelope, type BoundaryErrorEnvelope } from './envelope.ts';
import type { BoundaryReport } from './report.ts';

/** Marks a channel's answer as a failure. No ordinary answer carries it. */
export const IPC_BOUNDARY_FAILURE_KIND = 'vorn.ipc-boundary-failure';
/** Marks what the bridge rejects a page's call with. */
export const BRIDGE_BOUNDARY_REJECTION_KIND = 'vorn.bridge-boundary-rejection';

/** What a channel answers with in place of the handler's value. */
export interface IpcBoundaryFailure {
  readonly kind: typeof IPC_BOUNDARY_FAILURE_KIND;
  readonly error: BoundaryErrorEnvelope;
}

export function createIpcBoundaryFailure(report: BoundaryReport): IpcBoundaryFailure {
  return { kind: IPC_BOUNDARY_FAILURE_KIND, error: report.envelope };
}

/** The envelope of a failed call, or null for an ordinary answer. Throws for a damaged failure. */
export function parseIpcBoundaryFailure(value: unknown): BoundaryErrorEnvelope | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  if ((value as { kind?: unknown }).kind !== IPC_BOUNDARY_FAILURE_KIND) return null;
  if (Object.keys(value).length !== 2 || !Object.hasOwn(value, 'error')) {
    throw new TypeError('Malformed IPC boundary failure');
  }
  return parseBoundaryErrorEnvelope((value as IpcBoundaryFailure).error, {});
}

/** A failure on its way from the bridge to the page, which only plain records can cross. */
export interface BoundaryRejection {
  readonly kind: typeof BRIDGE_BOUNDARY_REJECTION_KIND;
  readonly name: 'BoundaryCompatibilityError';
  readonly message: string;
  readonly code: string;
  readonly category: string;
  readonly retryable: boolean;
  readonly operationId: string;
  readonly correlationId: string;
  readonly envelope: BoundaryErrorEnvelope;
}

export function createBoundaryCompatibilityRejection(value: unknown): BoundaryRejection {
  const envelope = parseBoundaryErrorEnvelope(value, {});
  const { message, code, category, retryable, operationId, correlationId } = envelope;
  return {
    kind: BRIDGE_BOUNDARY_REJECTION_KIND,
    name: 'BoundaryCompatibilityError',
    message,
    code,
    category,
    retryable,
    operationId,
    correlationId,
    envelope,
  };
}

const REPEATED_FIELDS = ['message', 'code', 'category', 'retryable', 'operationId', 'correlationId'] as const;

/** The envelope of a rejection record, or null for any other thrown value. Throws for a damaged record. */
export function parseBoundaryCompatibilityRejection(value: unknown): BoundaryErrorEnvelope | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const record = value as Partial<BoundaryRejection>;
  if (record.kind !== BRIDGE_BOUNDARY_REJECTION_KIND) return null;
  const wellFormed =
    Object.keys(record).length === 9 &&
    record.name === 'BoundaryCompatibilityError' &&
    Object.hasOwn(record, 'envelope');
  if (!wellFormed) throw new TypeError('Malformed context bridge boundary rejection');
  const envelope = parseBoundaryErrorEnvelope(record.envelope, {});
  if (REPEATED_FIELDS.some((field) => record[field] !== envelope[field])) {
    throw new TypeError('Inconsistent context bridge boundary rejection');
  }
  return envelope;
}
