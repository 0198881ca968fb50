/** The unsaved texts that one installation has in the sessions of all projects, and how they compare with a plan. */
import path from 'node:path';
import { pluginDocumentBufferKey } from '#contracts/plugin-api/views/documents/address.ts';
import {
  pluginDocumentRecoveryCollectionsIssue,
  type PluginDocumentRecoveryRecord,
  pluginDocumentRecoveryRecordIssue,
} from '#contracts/plugin-api/views/documents/recovery.ts';
import { pluginDocumentProjectSessionId, pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import { MAX_SESSION_BYTES } from '../../../workspace/store/limits.ts';
import { readUninstallMarker, uninstallTombstoneDirectory } from '../../../workspace/store/uninstall-decisions.ts';
import {
  BUFFER_COLLECTIONS,
  type BufferCollection,
  type BufferEntry,
  type BufferRetentionRecord,
  type BufferSnapshot,
} from './contract.ts';
import { digestOf, readIfPresent, succeeds, unknownEvidence, workspaceFiles } from './images.ts';
import { MAX_BUFFER_IMAGE_BYTES, MAX_BUFFER_IMAGE_ENTRIES } from './limits.ts';

/** Its other members are carried along as they are. */
export type SessionRecords = Partial<Record<BufferCollection, readonly PluginDocumentRecoveryRecord[]>>;
type Row = BufferRetentionRecord['entries'][number];

/** The ids under which an installation's records may be filed. */
export function documentIds(installationId: string): readonly string[] {
  // The installation's own id stands first. `writeFinishedMarkers` reverses this order to write
  // that marker last.
  return [installationId, pluginViewInstallationTag(installationId)];
}

export function sessionFiles(userDataDir: string): string[] {
  return workspaceFiles(userDataDir, 'session.json');
}

/** Throws for a file that is there and is no session. */
export function readSessionRecords(file: string): SessionRecords {
  const bytes = readIfPresent(file, MAX_SESSION_BYTES);
  // A project without a session file simply has no records.
  if (!bytes) return {};
  const session = membersOf(JSON.parse(bytes.toString('utf8')));
  const { version, tabs, folders = [], pluginDocuments, pluginDocumentRetained } = session;
  if (version !== 1 || !Array.isArray(tabs)) throw unknownEvidence();
  if (!Array.isArray(folders) || folders.some((folder) => typeof folder !== 'string')) throw unknownEvidence();
  // The project's session id follows from its first folder, or from null when it has none. The
  // collections are checked against that id.
  const project = pluginDocumentProjectSessionId(folders[0] ?? null);
  if (pluginDocumentRecoveryCollectionsIssue(pluginDocuments, pluginDocumentRetained, project)) throw unknownEvidence();
  // Returns the whole session, not just the two collections, so that `rewriteSessions` can write
  // the rest back.
  return session as SessionRecords;
}

/**
 * Collects the records of all sessions in one fixed order. Too many or too large is an error,
 * never a shortened list, because a plan made from part of the texts would lose the others.
 */
export function inspectPluginUninstallBuffers(userDataDir: string, installationId: string): BufferSnapshot {
  const ids = documentIds(installationId);
  const entries: BufferEntry[] = [];
  let scanned = 2;
  for (const file of sessionFiles(userDataDir)) {
    const session = readSessionRecords(file);
    const own = BUFFER_COLLECTIONS.flatMap((collection) =>
      (session[collection] ?? [])
        .filter((record) => ids.includes(record.installationId))
        .map((record) => ({ file, collection, record })),
    );
    entries.push(...own);
    // Counts each file's list with its own brackets, so the sum is never below the final image.
    // Two files with one entry of 100 bytes each give 2 + 102 + 102 = 206, while the joined array
    // takes 203.
    scanned += Buffer.byteLength(JSON.stringify(own));
    // Checked after each file, so that an oversized profile stops the scan early.
    if (scanned > MAX_BUFFER_IMAGE_BYTES || entries.length > MAX_BUFFER_IMAGE_ENTRIES) throw unknownEvidence();
  }
  // The digest covers the order of the entries too. Sorting by file, collection and key under a
  // fixed locale lets the same records give the same digest every time.
  entries.sort(
    (one, other) =>
      one.file.localeCompare(other.file, 'en') ||
      one.collection.localeCompare(other.collection, 'en') ||
      pluginDocumentBufferKey(one.record).localeCompare(pluginDocumentBufferKey(other.record), 'en'),
  );
  return { installationId, userDataDir: path.resolve(userDataDir), ...imageOf(entries) };
}

export function bufferImagePath(userDataDir: string, installationId: string): string {
  return path.resolve(uninstallTombstoneDirectory(userDataDir, installationId), '.buffer-recovery-staging.json');
}

export function bufferRetentionRecord(
  snapshot: BufferSnapshot,
  imagePath: string,
  choice: PluginRetentionChoice = 'retain',
  exportPath?: string,
): BufferRetentionRecord {
  const { installationId, digest: imageDigest, entries } = snapshot;
  const exported = exportPath === undefined ? {} : { exportPath };
  // The entries shrink to rows with a key and a digest, so the record tells which texts were
  // planned without containing them.
  return { installationId, imagePath, imageDigest, choice, ...exported, entries: entries.map(rowOf) };
}

/** Whether the list is exactly the planned one, in the planned order. */
export function matchingImage(entries: unknown, record: BufferRetentionRecord, userDataDir: string): boolean {
  // The list may come from a parsed image file, so its shape is not taken for granted.
  if (!Array.isArray(entries) || entries.length !== record.entries.length) return false;
  const workspaces = path.resolve(userDataDir, 'workspaces');
  const ids = documentIds(record.installationId);
  // The path is rebuilt from the project folder's name, which accepts nothing but
  // `workspaces/<name>/session.json` in this profile. Rows are compared by index, so a different
  // order fails as well.
  return (entries as readonly BufferEntry[]).every(
    (entry, index) =>
      entry.file === path.join(workspaces, path.basename(path.dirname(entry.file)), 'session.json') &&
      pluginDocumentRecoveryRecordIssue(entry.record) === null &&
      ids.includes(entry.record.installationId) &&
      contentOf(rowOf(entry)) === contentOf(record.entries[index]!),
  );
}

/** Records may have gone since the plan was made; none is new or changed. */
export function sourceSubset(entries: readonly BufferEntry[], record: BufferRetentionRecord): boolean {
  const planned = new Map(record.entries.map((row) => [identityOf(row), row.digest]));
  // Two rows with the same identity would collapse into one map entry and hide a digest; such a
  // plan is refused.
  if (planned.size !== record.entries.length) return false;
  // A new record finds no digest and a changed one finds another, so both fail. An empty list
  // passes.
  return entries.map(rowOf).every((row) => planned.get(identityOf(row)) === row.digest);
}

/** The snapshot as it was planned, or null. Once keeping is decided, a text may have moved to the retained list. */
export function normalizeRetainedBufferSource(
  record: BufferRetentionRecord,
  snapshot: BufferSnapshot,
): BufferSnapshot | null {
  if (snapshot.digest === record.imageDigest) return snapshot;
  // Without the markers for keeping, any difference from the plan counts as a change.
  if (!hasRetainDecision(record, snapshot.userDataDir)) return null;
  // Grouped without the collection, so that a record is found after it has moved between the two
  // lists of its file.
  const found = Map.groupBy(snapshot.entries, (entry) => `${entry.file}\0${pluginDocumentBufferKey(entry.record)}`);
  const entries: BufferEntry[] = [];
  for (const { file, collection, key, digest } of record.entries) {
    const candidates = found.get(`${file}\0${key}`) ?? [];
    // The planned collection wins if the key is in both lists.
    const entry = candidates.find((each) => each.collection === collection) ?? candidates[0];
    if (!entry || rowOf(entry).digest !== digest) return null;
    // Only the move from open to retained is allowed, not the way back.
    if (entry.collection !== collection && entry.collection !== 'pluginDocumentRetained') return null;
    // The record is entered under its planned collection. A text planned in `pluginDocuments` and
    // now found in `pluginDocumentRetained` thus gives the same JSON, and so the same digest, as
    // before the move.
    entries.push({ file, collection, record: entry.record });
  }
  const image = imageOf(entries);
  const isPlanned = image.digest === record.imageDigest && matchingImage(entries, record, snapshot.userDataDir);
  // Equal lengths rule out a record that no row asked for, and also one record standing in for two
  // rows.
  return isPlanned && entries.length === snapshot.entries.length ? { ...snapshot, ...image } : null;
}

function hasRetainDecision({ installationId, imageDigest }: BufferRetentionRecord, userDataDir: string): boolean {
  // Both ids need the marker with this plan's digest. One alone may come from an interrupted
  // attempt.
  return succeeds(() =>
    documentIds(installationId).every((id) => {
      const marker = readUninstallMarker(userDataDir, id);
      return marker?.choice === 'retain' && marker.imageDigest === imageDigest;
    }),
  );
}

function imageOf(entries: readonly BufferEntry[]): Pick<BufferSnapshot, 'entries' | 'digest' | 'bytes'> {
  // `stageImage` writes this same JSON form, which is why a staged file can be checked against the
  // digest. `bytes` counts UTF-8 bytes, so "é" adds two.
  const image = JSON.stringify(entries);
  return { entries, digest: digestOf(image), bytes: Buffer.byteLength(image) };
}

function rowOf({ file, collection, record }: BufferEntry): Row {
  // The digest is of the record's JSON text, so even a changed order of its members counts as a
  // change.
  return { file, collection, key: pluginDocumentBufferKey(record), digest: digestOf(JSON.stringify(record)) };
}

function identityOf({ file, collection, key }: Row): string {
  // The separator keeps the parts apart: "ab" with "c" and "a" with "bc" would otherwise give the
  // same text.
  return [file, collection, key].join('\0');
}

function contentOf(row: Row): string {
  return `${identityOf(row)}\0${row.digest}`;
}
