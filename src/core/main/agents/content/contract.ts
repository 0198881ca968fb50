import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { ContentCurrency } from './currency.ts';

/** What anybody may know of a blob. */
export type BlobFacts = Pick<TaskContentRow, 'blobId' | 'digest' | 'bytes' | 'mediaType' | 'displayName'>;

export type StagedFacts = Pick<BlobFacts, 'mediaType' | 'displayName'>;

export interface BlobRequest {
  readonly blobId: string;
  /** Refuses the blob when the index has another one for it by now. */
  readonly digest?: string;
}

/**
 * Runs before the index is published, and tells once that the owner changes something. `check` asks only whether the
 * work is still wanted.
 */
export interface MutationNotice extends ContentCurrency {
  readonly check?: () => void;
}

/** The notice without its effect. A plain currency check has none. */
export function currencyOf(notice: MutationNotice): ContentCurrency {
  const { check = notice, signal } = notice;
  return Object.assign(() => check(), { signal });
}

/** How many rows of all ledgers name each blob, by namespace and blob id. Null when a ledger could not be read. */
export type ReachableContent = ReadonlyMap<string, ReadonlyMap<string, number>> | null;
