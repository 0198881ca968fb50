/** What the host and the thread that publishes packages say to each other. */
import { type CacheLimits, type CacheReservation, PluginPackageCacheError } from '../cache/contract.ts';
import type { CapturedArtifact } from '../records.ts';

export interface PublicationTask {
  readonly cacheRoot: string;
  readonly pluginsRoot: string;
  readonly launcher: string;
  readonly candidates: readonly {
    readonly id: string;
    readonly digest: string;
    readonly source: string;
    readonly artifacts: readonly CapturedArtifact[];
    readonly reservation: Pick<CacheReservation, 'digest' | 'file'> | undefined;
  }[];
}

export interface PublicationRow {
  readonly id: string;
  readonly digest: string;
  readonly error: string | null;
}

export interface PublisherRequest {
  readonly task: PublicationTask;
  /** One shared cell. Index + 1 lets that candidate be committed; its negative refuses it. */
  readonly permit: Int32Array;
}

/** In the permit: nothing more may be committed. */
export const PERMIT_CLOSED = -(2 ** 31);

export type PublisherMessage =
  | { readonly type: 'ready'; readonly index: number }
  | { readonly type: 'completed'; readonly index: number; readonly row: PublicationRow }
  | { readonly type: 'done'; readonly rows: readonly PublicationRow[] };

/** A source file that has grown is refused before it is read. */
export function capturedLimits(artifacts: readonly CapturedArtifact[]): CacheLimits {
  return { verifyTypedGraph: true, perArtifactMaxBytes: new Map(artifacts.map((row) => [row.path, row.byteLength])) };
}

/** A thread answers a failure of the disk as its code. */
export function publicationFailure(error: string): Error {
  return /^E[A-Z]+$/.test(error)
    ? Object.assign(new Error(error), { code: error })
    : new PluginPackageCacheError(error);
}
