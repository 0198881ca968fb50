/** The install journal's format, and its file. */
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { VersionedDocumentStore } from '../../../../filesystem/durable/versioned-document-store.ts';
import type { PluginInstallJournalDocument, PluginInstallRecord } from '../contract.ts';
import {
  MAX_JOURNAL_BYTES,
  MAX_SET_MEMBERS,
  PLUGIN_INSTALL_JOURNAL_FILENAME,
  PLUGIN_INSTALL_SCHEMA_VERSION,
} from '../limits.ts';
import { installRefusal } from '../refusals.ts';

export type RecordFilter = (record: PluginInstallRecord) => boolean;

export interface PluginInstallJournalStore {
  /** Null when there is no file. */
  read(): PluginInstallJournalDocument | null;
  /**
   * Throws when the document is not admitted or could not be published. After a failed publication
   * this store refuses further reads and writes.
   */
  write(document: PluginInstallJournalDocument): void;
}

/** The file's size bounds every text and list. */
const ANY = MAX_JOURNAL_BYTES;
const name = text(1, ANY);
/**
 * The prefix is optional: 7 characters of "sha256:" and 64 hex digits make the limit of 71.
 * Uppercase digits are refused.
 */
const digest = textLike(/^(?:sha256:)?[0-9a-f]{64}$/, 71);
const choice = oneOf('retain', 'discard', 'export');
const entry = { file: name, key: text(0, ANY), digest };
const retention = { installationId: name, imagePath: name, imageDigest: digest, exportPath: optional(name) };

/**
 * An export path is present exactly when the choice is "export". "retain" with a path fails, and
 * so does "export" without one. A buffer retention with neither choice nor path passes.
 */
function namesItsExport(record: { choice?: string | undefined; exportPath?: string | undefined }): boolean {
  return (record.choice === 'export') === (record.exportPath !== undefined);
}

/**
 * Entries are unique by file and key together. Encoding the pair as JSON keeps "a" with "bc" apart
 * from "ab" with "c", which plain joining would not.
 */
const isSecretRetention = shape({
  ...retention,
  pluginId: isPluginId,
  machineFile: name,
  choice,
  entries: distinct(listOf(shape(entry), 0, ANY), ({ file, key }) => JSON.stringify([file, key])),
});

const isBufferRetention = shape({
  ...retention,
  choice: optional(choice),
  entries: distinct(
    listOf(shape({ ...entry, collection: oneOf('pluginDocuments', 'pluginDocumentRetained') }), 0, ANY),
    ({ file, collection, key }) => JSON.stringify([file, collection, key]),
  ),
});

const isMember = shape({ pluginId: isPluginId, target: name, staging: name, retired: name });
/**
 * No source may be listed twice. The record's kept list also demands distinct destinations, so two
 * moves cannot end on the same path.
 */
const isMoves = distinct(listOf(shape({ from: name, to: name }), 0, ANY), ({ from }) => from);

const isRecord = shape({
  opId: textLike(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 36),
  kind: oneOf('install', 'update', 'update-set', 'uninstall', 'rollback-set'),
  pluginId: isPluginId,
  target: name,
  staging: nullable(name),
  retired: nullable(name),
  owned: distinct(listOf(name, 0, ANY)),
  kept: optional(distinct(isMoves, ({ to }) => to)),
  secretRetention: optional(having(isSecretRetention, namesItsExport)),
  bufferRetention: optional(having(isBufferRetention, namesItsExport)),
  members: optional(distinct(listOf(isMember, 1, MAX_SET_MEMBERS), ({ pluginId }) => pluginId)),
  startedAt: wholeNumber(),
});

const isDocument = shape({
  schemaVersion: oneOf(PLUGIN_INSTALL_SCHEMA_VERSION),
  epoch: wholeNumber(),
  open: distinct(listOf(isRecord, 0, ANY), ({ opId }) => opId),
  tombstones: recordOf(isPluginId, shape({ removedAt: wholeNumber(), epoch: wholeNumber() }), ANY),
});

export function isSetOperation({ kind }: Pick<PluginInstallRecord, 'kind'>): boolean {
  return kind === 'update-set' || kind === 'rollback-set';
}

/**
 * Checks what the shape alone cannot: which optional fields go with which kind. An uninstall has
 * no staging, retired folder or members, and no path it keeps may also be owned. The other kinds
 * carry no owned or kept paths and no retention.
 */
function fitsItsKind(record: PluginInstallRecord): boolean {
  const { pluginId, owned, kept = [], secretRetention: secrets, bufferRetention: buffers, members } = record;
  if (record.kind === 'uninstall') {
    if (record.staging !== null || record.retired !== null || members) return false;
    if (secrets && secrets.pluginId !== pluginId) return false;
    if (secrets && buffers && secrets.installationId !== buffers.installationId) return false;
    return kept.every(({ from }) => !owned.includes(from));
  }
  if (owned.length > 0 || kept.length > 0 || secrets || buffers) return false;
  if (!isSetOperation(record)) return !members;
  // A set's record repeats the id and target of its first member, so the order of members matters.
  // An empty or absent list fails here.
  return members?.[0]?.pluginId === pluginId && members[0].target === record.target;
}

export function admitPluginInstallJournal(
  value: unknown,
  accepts: RecordFilter = () => true,
): PluginInstallJournalDocument {
  // The order matters: the later checks read fields that only isDocument has established. A
  // tombstone takes the epoch its uninstall produced, so going from 4 to 5 stamps 5, and a
  // tombstone of 6 in a document at 5 is refused.
  const isSound =
    isDocument(value) &&
    value.open.every((record) => fitsItsKind(record) && accepts(record)) &&
    Object.values(value.tombstones).every(({ epoch }) => epoch <= value.epoch);
  if (!isSound) throw installRefusal('plugin_install_journal_invalid');
  return value;
}

export function pluginInstallJournalPath(directory: string): string {
  return path.join(directory, PLUGIN_INSTALL_JOURNAL_FILENAME);
}

/** A file that is damaged or newer is never written over. The store takes no lease: its owner holds one. */
export function createPluginInstallJournalStore(directory: string, accepts?: RecordFilter): PluginInstallJournalStore {
  const file = new VersionedDocumentStore({
    file: pluginInstallJournalPath(directory),
    maxBytes: MAX_JOURNAL_BYTES,
    mode: 0o600,
    schema: {
      version: PLUGIN_INSTALL_SCHEMA_VERSION,
      parse: (stored) => admitPluginInstallJournal(JSON.parse(stored), accepts),
    },
  });
  // Once false it stays false for the life of this store: reading can only lower it, and writing
  // requires it to be true beforehand.
  let writable = true;
  const assertWritable = (): void => {
    if (!writable) throw installRefusal('plugin_install_journal_invalid');
  };
  return {
    read() {
      const { status, value } = file.read();
      // An absent file counts as writable so that the first write can create it. Any other status
      // but "current" blocks this store, and the read itself throws.
      writable &&= status === 'absent' || status === 'current';
      assertWritable();
      return value;
    },
    write(document) {
      assertWritable();
      // Admission runs before publishing, so an invalid document throws without reaching the file
      // and leaves the store writable. A publication that is not ok blocks the store, and the
      // check after it tells the caller.
      writable = file.publishSync(`${JSON.stringify(admitPluginInstallJournal(document, accepts), null, 2)}\n`).ok;
      assertWritable();
    },
  };
}
