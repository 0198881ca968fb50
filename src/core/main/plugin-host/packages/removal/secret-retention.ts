/** A removed plugin's secrets leave every secrets file, as one image that is kept, exported or never written. */
import { rmSync } from 'node:fs';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import { MAX_SECRET_KEY_LENGTH } from '#contracts/shared/settings/secret-keys.ts';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { underJournalLease } from '../../../filesystem/durable/shared-journal.ts';
import { MAX_SECRETS_FILE_BYTES } from '../../../settings/secrets/limits.ts';
import { uninstallTombstoneDirectory } from '../../../workspace/store/uninstall-decisions.ts';
import type { SecretEntry, SecretRetentionRecord, SecretSnapshot } from './contract.ts';
import { exactSecretExport, publishSecretExport } from './exports.ts';
import {
  createTombstoneDirectory,
  digestOf,
  hasSafeParents,
  readIfPresent,
  succeeds,
  unknownEvidence,
  workspaceFiles,
  writeTombstoneFile,
} from './images.ts';
import { MAX_SECRET_IMAGE_BYTES, MAX_SECRET_IMAGE_ENTRIES } from './limits.ts';
import { restrictPrivatePathAcl } from './private-path-acl.ts';

type Folds = readonly PluginPackageFold[];

/** Throws when a file can't be read whole: it might hold one of the plugin's secrets. */
export function inspectPluginUninstallSecrets(
  userDataDir: string,
  machineFile: string,
  pluginId: string,
  folds: Folds = [],
): SecretSnapshot {
  const entries = secretsFiles(userDataDir, machineFile)
    .flatMap((file) => {
      // The scope matters for folds: a key taken over from a folded plugin counts only in the kind
      // of file its fold names.
      const prefixes = keyPrefixes(pluginId, file === path.resolve(machineFile) ? 'machine' : 'project', folds);
      const own = readSecrets(file).filter(([key]) => prefixes.some((prefix) => key.startsWith(prefix)));
      return own.map(([key, blob]): SecretEntry => ({ file, key, blob }));
    })
    .sort((one, other) => one.file.localeCompare(other.file, 'en') || one.key.localeCompare(other.key, 'en'));
  // The image is the exact JSON text of the sorted entries. Its digest identifies it later, so the
  // field order and the sorting must stay the same between planning and writing.
  const image = JSON.stringify(entries);
  const bytes = Buffer.byteLength(image);
  // Checked at planning, before anything is touched. The byte limit is also the one for reading
  // the image back, so an image that was accepted can be read again.
  if (entries.length > MAX_SECRET_IMAGE_ENTRIES || bytes > MAX_SECRET_IMAGE_BYTES) throw unknownEvidence();
  const places = { machineFile: path.resolve(machineFile), userDataDir: path.resolve(userDataDir) };
  return { pluginId, ...places, entries, digest: digestOf(image), bytes };
}

/**
 * Only "retain" gets the lasting name. For an export the other file is a stepping stone, deleted
 * once the secrets have left their files.
 */
export function secretImagePath(userDataDir: string, installationId: string, choice: PluginRetentionChoice): string {
  const name = choice === 'retain' ? 'secrets.json' : '.secrets-discarding.json';
  return path.resolve(uninstallTombstoneDirectory(userDataDir, installationId), name);
}

export function secretRetentionRecord(
  snapshot: SecretSnapshot,
  installationId: string,
  imagePath: string,
  choice: PluginRetentionChoice,
  exportPath?: string,
): SecretRetentionRecord {
  const { pluginId, machineFile, digest: imageDigest } = snapshot;
  // The record holds a digest in place of each stored value, enough to notice a change without
  // carrying the secret itself.
  const entries = snapshot.entries.map(({ file, key, blob }) => ({ file, key, digest: digestOf(blob) }));
  const exported = exportPath === undefined ? {} : { exportPath };
  return { installationId, pluginId, machineFile, imagePath, imageDigest, choice, ...exported, entries };
}

export function validImagePath(record: SecretRetentionRecord, userDataDir: string): boolean {
  // The path is worked out again from the identifiers and the choice, so a record that points
  // elsewhere is refused before a file is written or deleted there.
  return record.imagePath === secretImagePath(userDataDir, record.installationId, record.choice);
}

/** Only ever the image that was planned. */
export function writeImage(
  record: SecretRetentionRecord,
  userDataDir: string,
  entries: readonly SecretEntry[],
): boolean {
  return succeeds(() => {
    const { imagePath, imageDigest, choice } = record;
    const image = JSON.stringify(entries);
    // The digest covers the text, so the entries must be the planned ones, complete and in the
    // same order.
    if (!validImagePath(record, userDataDir) || digestOf(image) !== imageDigest) return false;
    if (Buffer.byteLength(image) > MAX_SECRET_IMAGE_BYTES) return false;
    createTombstoneDirectory(imagePath);
    // Comes before the write: on Windows the repaired directory hands its access list down to
    // files created in it. If that fails, no image is written.
    if (choice === 'export' && !restrictPrivatePathAcl(path.dirname(imagePath))) return false;
    writeTombstoneFile(imagePath, image);
    return true;
  });
}

/**
 * Reaches the same end however often it was interrupted. No secret leaves its file before the image or the export
 * holds it. Call it through `settlePluginUninstallSecretEvidence`.
 */
export function settlePluginUninstallSecrets(
  record: SecretRetentionRecord,
  userDataDir: string,
  packageFolds: Folds = [],
): boolean {
  const { machineFile, pluginId, imagePath, choice } = record;
  // Reads the files anew at each call: once under the lease to see what is left, and once at the
  // end to confirm that nothing is.
  const remaining = () => inspectPluginUninstallSecrets(userDataDir, machineFile, pluginId, packageFolds).entries;
  return succeeds(() => {
    if (!validImagePath(record, userDataDir) || !hasSafeParents(imagePath)) return false;
    const files = secretsFiles(userDataDir, machineFile);
    return underJournalLease(files, () => {
      const entries = remaining();
      // The list was made before the lease was taken. A project that appeared in between is not
      // covered by it, so this attempt gives up and the next one lists again.
      if (entries.some(({ file }) => !files.includes(file))) return false;
      if (choice !== 'discard' && !preserve(record, userDataDir, entries)) return false;
      // A kill between two files is harmless: the next attempt finds fewer entries, all of them
      // planned, and an image that is already complete.
      for (const [file, own] of Map.groupBy(entries, (entry) => entry.file)) {
        const keys = new Set(own.map(({ key }) => key));
        // Keeps the keys of everyone else, read under the same lease, so a change made before the
        // lease is not overwritten.
        const others = Object.fromEntries(readSecrets(file).filter(([key]) => !keys.has(key)));
        atomicWriteTextFileSync(file, JSON.stringify(others, null, 2), { mode: 0o600 });
      }
      // Must follow the rewrites: until then the image is what a resumed export is checked
      // against. `force` accepts that it is already gone, or for "discard" was never written.
      if (choice !== 'retain') rmSync(imagePath, { force: true });
      return remaining().length === 0;
    });
  });
}

/** Whether all that the files still hold is safe in the image, and for an export in its file. */
function preserve(record: SecretRetentionRecord, userDataDir: string, entries: readonly SecretEntry[]): boolean {
  const { imagePath, imageDigest, choice, exportPath = '' } = record;
  const planned = new Set(record.entries.map(({ file, key, digest }) => [file, key, digest].join('\0')));
  // Fewer entries than planned are fine, as an earlier attempt may have removed some. A new key or
  // a changed value is not, because the image does not hold it.
  if (!entries.every(({ file, key, blob }) => planned.has([file, key, digestOf(blob)].join('\0')))) return false;
  const image = readIfPresent(imagePath, MAX_SECRET_IMAGE_BYTES);
  // The state after an attempt that got as far as deleting the image. Nothing is left to write it
  // from, so the export file alone has to prove that the secrets were kept.
  if (!image && entries.length === 0 && choice === 'export') {
    return exactSecretExport(exportPath, imageDigest, userDataDir);
  }
  // An existing image must be the planned one and is not overwritten. A missing one can be written
  // only while all entries are still in their files: with one of three gone, the digest no longer
  // matches and the answer is false.
  if (image ? digestOf(image) !== imageDigest : !writeImage(record, userDataDir, entries)) return false;
  return choice === 'retain' || publishSecretExport(imagePath, exportPath, imageDigest, userDataDir);
}

/**
 * A relative machine path would depend on the working directory, so it is refused.
 */
function secretsFiles(userDataDir: string, machineFile: string): string[] {
  if (!path.isAbsolute(machineFile)) throw unknownEvidence();
  return [path.resolve(machineFile), ...workspaceFiles(userDataDir, 'secrets.json')].sort();
}

/**
 * With the fold of `old` into `notes` for project `ssh` keys, `notes` gets `notes:` and `old:ssh:`
 * in project files, and just `notes:` in the machine file. The closing colon keeps a plugin named
 * `notes2` out.
 */
function keyPrefixes(pluginId: string, scope: PluginPackageFold['secretScope'], folds: Folds): string[] {
  const folded = folds
    .filter(({ into, secretScope }) => into === pluginId && secretScope === scope)
    .flatMap(({ removed, secretNamespaces }) => secretNamespaces.map((namespace) => `${removed}:${namespace}:`));
  return [`${pluginId}:`, ...folded];
}

/** Stricter than the store's own reader, which passes over what it doesn't know. */
function readSecrets(file: string): [string, string][] {
  const bytes = readIfPresent(file, MAX_SECRETS_FILE_BYTES);
  // A missing file holds no secrets, which is different from one that can't be understood.
  if (!bytes) return [];
  let value: unknown;
  try {
    value = JSON.parse(bytes.toString('utf8'));
  } catch {
    // The parser's message quotes the text, which holds secrets.
    throw unknownEvidence();
  }
  if (!isPlainRecord(value)) throw unknownEvidence();
  return Object.entries(value).map(([key, blob]) => {
    // One odd entry fails the whole file. Otherwise a rewrite, which is built from these pairs,
    // could lose what was skipped.
    if (key.length > MAX_SECRET_KEY_LENGTH || typeof blob !== 'string') throw unknownEvidence();
    return [key, blob];
  });
}
