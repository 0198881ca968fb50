/** What a removed plugin leaves behind, and what the install journal notes of it: digests, never values. */
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';

export type { BufferRetentionRecord, SecretRetentionRecord } from '../installation/contract.ts';

export interface SecretEntry {
  readonly file: string;
  readonly key: string;
  /** As the file holds it. */
  readonly blob: string;
}

export const BUFFER_COLLECTIONS = Object.freeze(['pluginDocuments', 'pluginDocumentRetained'] as const);
export type BufferCollection = (typeof BUFFER_COLLECTIONS)[number];

export interface BufferEntry {
  readonly file: string;
  readonly collection: BufferCollection;
  readonly record: PluginDocumentRecoveryRecord;
}

/** The image is the entries' compact JSON text. */
interface Snapshot<Entry> {
  readonly userDataDir: string;
  readonly entries: readonly Entry[];
  readonly digest: string;
  readonly bytes: number;
}

export interface SecretSnapshot extends Snapshot<SecretEntry> {
  readonly pluginId: string;
  readonly machineFile: string;
}

export interface BufferSnapshot extends Snapshot<BufferEntry> {
  readonly installationId: string;
}

/** A snapshot is there only when it holds something. */
export interface PluginUninstallEvidence {
  readonly secrets: { readonly count: number; readonly snapshot?: SecretSnapshot };
  readonly 'buffer-recovery': {
    readonly records: number;
    readonly dirtyLive: number;
    readonly snapshot?: BufferSnapshot;
  };
}
