/**
 * Carries out what the person chose for a removed plugin's unsaved texts. Every step may be repeated after a crash.
 * The markers are written before any record is touched, so that no window can write one back.
 */
import { rmSync } from 'node:fs';
import path from 'node:path';
import { pluginDocumentBufferKey } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import { underJournalLease } from '../../../filesystem/durable/shared-journal.ts';
import {
  isImageDigest,
  readUninstallMarker,
  uninstallMarkerPath,
} from '../../../workspace/store/uninstall-decisions.ts';
import {
  bufferImagePath,
  documentIds,
  inspectPluginUninstallBuffers,
  matchingImage,
  normalizeRetainedBufferSource,
  readSessionRecords,
  sessionFiles,
  type SessionRecords,
  sourceSubset,
} from './buffer-snapshot.ts';
import { BUFFER_COLLECTIONS, type BufferEntry, type BufferRetentionRecord } from './contract.ts';
import { exactBufferExport, publishBufferExport, validSecretExportTarget } from './exports.ts';
import { digestOf, hasSafeParents, readIfPresent, succeeds, writeExactly, writeTombstoneFile } from './images.ts';
import { MAX_BUFFER_IMAGE_BYTES, MAX_BUFFER_IMAGE_ENTRIES } from './limits.ts';

type Belongs = (record: PluginDocumentRecoveryRecord) => boolean;

/** Stages the image; for "discard" and "export" it also takes the records out of every session. */
export function settlePluginUninstallBuffers(record: BufferRetentionRecord, userDataDir: string): boolean {
  return succeeds(() => {
    // Paths, choice and size are checked before a lease is taken or anything is written.
    if (!hasValidPaths(record, userDataDir) || !validChoice(record, userDataDir)) return false;
    if (record.entries.length > MAX_BUFFER_IMAGE_ENTRIES || !isImageDigest(record.imageDigest)) return false;
    // A kept choice only stages the image here. Its session changes wait for
    // `finishPluginUninstallBuffers`.
    return isRetained(record) ? stageImage(record, userDataDir) : settleRemoval(record, userDataDir);
  });
}

/** Closes a settled choice: the markers stay, the image goes. */
export function finishPluginUninstallBuffers(record: BufferRetentionRecord, userDataDir: string): boolean {
  return succeeds(() => {
    if (!hasValidPaths(record, userDataDir)) return false;
    if (isRetained(record)) {
      // The settling step is handed over uncalled, so that it runs while the sessions are held,
      // once before the move and once after it.
      return finishRetainedBufferSessions(record, userDataDir, () => settlePluginUninstallBuffers(record, userDataDir));
    }
    if (!validChoice(record, userDataDir) || !isExported(record)) return false;
    // A record that is still in any session means the removal is not settled, and the image must
    // stay.
    if (inspectPluginUninstallBuffers(userDataDir, record.installationId).entries.length > 0) return false;
    // Markers come before the deletion. If a crash follows it, `settleRemoval` finds no image and
    // no records, and recognises the finished work by the marker's digest.
    writeFinishedMarkers(record, userDataDir);
    // An image with other content is left where it is. An absent one passes, and `force` lets the
    // deletion repeat.
    if (stagedImage(record, userDataDir) === 'foreign') return false;
    rmSync(record.imagePath, { force: true });
    return true;
  });
}

/** The texts of open tabs join the retained ones, which are what a person is shown of a plugin that is gone. */
function finishRetainedBufferSessions(
  record: BufferRetentionRecord,
  userDataDir: string,
  settle: () => boolean,
): boolean {
  return holdingSessions(userDataDir, (assertUnchanged) => {
    // Proves that the sessions still match the plan and that the image is staged before a record
    // moves. A repeat that finds the image already deleted stages it again here.
    if (!settle()) return false;
    // The "retain" markers must be there before the move: without them
    // `normalizeRetainedBufferSource` refuses records that have changed collection, and the second
    // settling would fail.
    writeFinishedMarkers(record, userDataDir);
    // Serves only to find the files to rewrite. The records themselves are read from the sessions
    // again.
    const open = record.entries.filter(({ collection }) => collection === 'pluginDocuments');
    rewriteSessions(record, open, assertUnchanged, (session, belongs) => {
      const { pluginDocuments = [], pluginDocumentRetained = [] } = session;
      const taken = new Set(pluginDocumentRetained.map(pluginDocumentBufferKey));
      // A key that is already retained is not added twice; its open record stays where it is. With
      // A and B open and B retained, B remains open and the retained list becomes B, A.
      const moves: Belongs = (each) => belongs(each) && !taken.has(pluginDocumentBufferKey(each));
      return {
        pluginDocuments: pluginDocuments.filter((each) => !moves(each)),
        pluginDocumentRetained: [...pluginDocumentRetained, ...pluginDocuments.filter(moves)],
      };
    });
    // Checks the sessions as rewritten. Moved records are matched to their planned places, so the
    // image goes only if no planned text was lost or altered.
    if (!settle()) return false;
    rmSync(record.imagePath);
    return true;
  });
}

/**
 * Order matters: image, export, markers, and only then the records. Until the last step the texts
 * are still in the sessions, and after it the image holds them.
 */
function settleRemoval(record: BufferRetentionRecord, userDataDir: string): boolean {
  const { installationId, imagePath, imageDigest, exportPath } = record;
  const remaining = (): readonly BufferEntry[] => inspectPluginUninstallBuffers(userDataDir, installationId).entries;
  return holdingSessions(userDataDir, (assertUnchanged) => {
    const entries = remaining();
    // An earlier attempt may have removed some records already, so fewer than planned is fine,
    // while a new or changed one stops the work.
    if (!sourceSubset(entries, record)) return false;
    const staged = stagedImage(record, userDataDir);
    if (staged === 'foreign') return false;
    if (staged === 'absent') {
      // With no image and no records, either an earlier attempt finished or there is nothing to
      // prove it. The marker decides.
      const marker = entries.length === 0 ? readUninstallMarker(userDataDir, installationId) : null;
      // A marker without a choice is what discard and export write. With the same digest it shows
      // that the markers of this plan were completed, so only the export is left to confirm.
      if (marker?.imageDigest === imageDigest && marker.choice === undefined) return isExported(record);
      // Staging needs the whole planned set. If some records are gone and the image is too, this
      // fails and nothing further is removed.
      if (!stageImage(record, userDataDir)) return false;
    }
    if (exportPath !== undefined) {
      // The export must exist with the planned digest before any record goes. The target is then
      // checked once more, since it may have changed during publishing.
      if (!publishBufferExport(imagePath, exportPath, imageDigest) || !validChoice(record, userDataDir)) return false;
    }
    writeFinishedMarkers(record, userDataDir);
    rewriteSessions(record, entries, assertUnchanged, (session, belongs) => {
      const present = BUFFER_COLLECTIONS.filter((name) => session[name]);
      // Rewrites only collections that the session has, so that a missing one is not added as an
      // empty list.
      return Object.fromEntries(present.map((name) => [name, session[name]!.filter((each) => !belongs(each))]));
    });
    // A project that appeared during the rewriting could hold records that were never looked at.
    assertUnchanged();
    // Success rests on a fresh look at the sessions, not on the writes having returned.
    return remaining().length === 0;
  });
}

/** Only while the sessions hold exactly what was planned. */
function stageImage(record: BufferRetentionRecord, userDataDir: string): boolean {
  const snapshot = inspectPluginUninstallBuffers(userDataDir, record.installationId);
  // Gives the entries in their planned form, even where a kept text has since moved to the
  // retained list.
  const source = normalizeRetainedBufferSource(record, snapshot);
  if (!source || !matchingImage(source.entries, record, userDataDir) || !sourceSubset(source.entries, record)) {
    return false;
  }
  const staged = stagedImage(record, userDataDir);
  // Writes the normalized entries, not the raw snapshot, since their JSON text is what
  // `imageDigest` was taken of. An image already staged as planned is not written again.
  if (staged === 'absent') writeTombstoneFile(record.imagePath, JSON.stringify(source.entries));
  return staged !== 'foreign';
}

/**
 * "foreign" covers both a wrong digest and content that does not fit the plan's rows. Callers stop
 * on it and neither overwrite nor delete the file.
 */
function stagedImage(record: BufferRetentionRecord, userDataDir: string): 'absent' | 'planned' | 'foreign' {
  const image = readIfPresent(record.imagePath, MAX_BUFFER_IMAGE_BYTES);
  if (!image) return 'absent';
  // The digest is compared first, so that only bytes with the planned digest are parsed.
  if (digestOf(image) !== record.imageDigest) return 'foreign';
  return matchingImage(JSON.parse(image.toString('utf8')), record, userDataDir) ? 'planned' : 'foreign';
}

/** No window of any process saves meanwhile. A project that appears is not held, and so ends the work. */
function holdingSessions(userDataDir: string, work: (assertUnchanged: () => void) => boolean): boolean {
  // The list is taken before the lease, because the lease needs to know its files.
  const files = sessionFiles(userDataDir);
  const assertUnchanged = (): void => {
    // Compares names and order, not contents: a project that vanished ends the work as well as a
    // new one.
    if (sessionFiles(userDataDir).join('\0') !== files.join('\0')) {
      throw new Error('plugin_uninstall_retention_evidence_changed');
    }
  };
  return underJournalLease(files, () => {
    // The list may have changed while the lease was being waited for.
    assertUnchanged();
    return work(assertUnchanged);
  });
}

function rewriteSessions(
  { installationId }: BufferRetentionRecord,
  holders: readonly { readonly file: string }[],
  assertUnchanged: () => void,
  change: (session: SessionRecords, belongs: Belongs) => SessionRecords,
): void {
  const ids = documentIds(installationId);
  // One write for each file, however many records it holds: holders in a, a and b give two
  // rewrites.
  for (const file of new Set(holders.map((holder) => holder.file))) {
    // Read again under the lease, so the rewrite starts from what the file holds now.
    const session = readSessionRecords(file);
    const changed = change(session, (record) => ids.includes(record.installationId));
    // `changed` replaces just the collections it names; tabs, folders and other members are
    // carried over from the session.
    writeExactly(file, JSON.stringify({ ...session, ...changed }), assertUnchanged);
  }
}

/** The installation's own comes last: it tells a repeated attempt that both are there. */
function writeFinishedMarkers(record: BufferRetentionRecord, userDataDir: string): void {
  // For discard and export `choice` is left out altogether, and `settleRemoval` looks for exactly
  // that absence.
  const decision = { imageDigest: record.imageDigest, ...(isRetained(record) && { choice: 'retain' }) };
  for (const installationId of documentIds(record.installationId).toReversed()) {
    const file = path.resolve(uninstallMarkerPath(userDataDir, installationId));
    writeTombstoneFile(file, JSON.stringify({ installationId, ...decision }));
  }
}

/**
 * The image path must equal the one derived from the installation id, so a record can't direct the
 * later write or deletion to another file.
 */
function hasValidPaths({ installationId, imagePath }: BufferRetentionRecord, userDataDir: string): boolean {
  return (
    imagePath === bufferImagePath(userDataDir, installationId) &&
    documentIds(installationId).every((id) => hasSafeParents(uninstallMarkerPath(userDataDir, id)))
  );
}

/**
 * A missing choice counts as "retain". An export needs a valid target, and the other two must not
 * name one.
 */
function validChoice({ choice = 'retain', exportPath }: BufferRetentionRecord, userDataDir: string): boolean {
  if (choice === 'export') return exportPath !== undefined && validSecretExportTarget(exportPath, userDataDir);
  return (choice === 'retain' || choice === 'discard') && exportPath === undefined;
}

/**
 * Uses the same default as `validChoice`; if the two differed, a record without a choice would be
 * checked as one thing and carried out as another.
 */
function isRetained({ choice = 'retain' }: BufferRetentionRecord): boolean {
  return choice === 'retain';
}

/** True as well where no export is asked for. */
function isExported({ exportPath, imageDigest }: BufferRetentionRecord): boolean {
  return exportPath === undefined || exactBufferExport(exportPath, imageDigest);
}
