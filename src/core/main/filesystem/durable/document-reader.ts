/*
 * Turns a stored file into a frozen snapshot with its digest, and upgrades it on the way when it
 * is of an older version. The bytes are read within the size limit, the version is looked up, and
 * then either the parser judges the text or the upgrade path rewrites it. Exceptions from the
 * schema's own functions for version, parsing and upgraded text count as null, whereas failures to
 * take the lease or to write reach the caller. A caller that already holds the file's lease must
 * say so, since a second hold in the same process is refused.
 */
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';

import { isNotFound } from '../file-errors.ts';
import { readRegularFileBoundedSync } from '../reads/bounded-read.ts';
import { type AtomicWriteOptions, atomicWriteTextFileSync } from './atomic-write.ts';
import type { DocumentSchema, DocumentSnapshot, VersionedDocumentOptions } from './document-contract.ts';
import { holdCrossProcessFilesSync } from './file-lease.ts';
import { PRIVATE_DIRECTORY_MODE } from './limits.ts';

const READ_ONLY_MODE = 0o400;

const absent: DocumentSnapshot<never> = Object.freeze({ status: 'absent', text: null, digest: null, value: null });

export function documentDigest(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}

/** The owner's value of a text, or null when its parser refuses it. */
export function parsedValue<Value>(schema: DocumentSchema<Value>, text: string): Value | null {
  try {
    return schema.parse(text);
  } catch {
    return null;
  }
}

export function documentWriteOptions(options: VersionedDocumentOptions<unknown>): AtomicWriteOptions {
  return { mode: options.mode, authorize: options.authorize, beforePublish: options.beforePublish };
}

/** Reads and classifies the stored document. An older version is brought up to date first, under the file's lease. */
export function readDocument<Value>(
  options: VersionedDocumentOptions<Value>,
  leaseHeld: boolean,
): DocumentSnapshot<Value> {
  const { schema } = options;
  const stored = readStoredText(options);
  if (typeof stored !== 'string') return stored;
  const storedVersion = versionOf(schema, stored);
  // Checked before parsing, so that a newer text is never judged by this parser or written over
  // here.
  if (storedVersion !== null && storedVersion > schema.version) {
    return Object.freeze({ status: 'future', text: stored, digest: documentDigest(stored), value: null });
  }
  // With schema version 3, a stored 3 or an unknown version goes straight to the parser, and a 2
  // goes on to the upgrade. Without an upgrade function the parser decides about the 2 as well.
  if (storedVersion === null || storedVersion === schema.version || schema.upgrade === undefined) {
    return classified(schema, stored);
  }
  // The text was read without the lease, and another process may have upgraded it since. The
  // second call therefore reads again, and may find nothing left to do. It recurses once at most,
  // because the flag is then true.
  if (!leaseHeld) {
    const hold = holdCrossProcessFilesSync([options.file], options.lease);
    try {
      return readDocument(options, true);
    } finally {
      hold.release();
    }
  }
  const upgraded = upgradeStored(options, stored, storedVersion);
  return upgraded === null ? damaged(stored) : classified(schema, upgraded);
}

function readStoredText<Value>(options: VersionedDocumentOptions<Value>): string | DocumentSnapshot<Value> {
  let bytes: Buffer;
  try {
    bytes = readRegularFileBoundedSync(options.file, options.maxBytes);
  } catch (error) {
    if (isNotFound(error)) return absent;
    options.onReadError?.(error);
    // No bytes were obtained, so the snapshot has neither text nor digest.
    return damaged(null);
  }
  const text = bytes.toString('utf8');
  // Decoded with replacement characters it would be written back changed.
  return isUtf8(bytes) ? text : damaged(text);
}

function versionOf(schema: DocumentSchema<unknown>, text: string): number | null {
  try {
    // The default lookup throws on malformed JSON. The null that results sends the text to the
    // parser, which accepts or refuses it.
    return (schema.storedVersion ?? schemaVersionMember)(text);
  } catch {
    return null;
  }
}

function schemaVersionMember(text: string): number | null {
  const document: unknown = JSON.parse(text);
  if (typeof document !== 'object' || document === null || !('schemaVersion' in document)) return null;
  return typeof document.schemaVersion === 'number' ? document.schemaVersion : null;
}

/** Keeps the old bytes aside, then replaces the document; a crash in between leaves the old one in force. */
function upgradeStored<Value>(
  options: VersionedDocumentOptions<Value>,
  text: string,
  storedVersion: number,
): string | null {
  const { file, schema, maxBytes, directoryMode = PRIVATE_DIRECTORY_MODE } = options;
  const upgraded = upgradedText(schema, text, storedVersion);
  // All checks come before the first write, so a refused upgrade leaves the disk as it was. The
  // limit is in UTF-8 bytes, which can exceed the string's length.
  if (upgraded === null || Buffer.byteLength(upgraded) > maxBytes || parsedValue(schema, upgraded) === null) {
    return null;
  }
  const rollbackPath = schema.rollbackPath?.(storedVersion) ?? defaultRollbackPath(file, storedVersion);
  // A copy that exists is kept as it is. After a crash between the two writes, the next attempt
  // goes straight on to replacing the document.
  if (!existsSync(rollbackPath)) {
    mkdirSync(path.dirname(rollbackPath), { recursive: true, mode: directoryMode });
    atomicWriteTextFileSync(rollbackPath, text, { mode: READ_ONLY_MODE });
  }
  atomicWriteTextFileSync(file, upgraded, documentWriteOptions(options));
  return upgraded;
}

function upgradedText(schema: DocumentSchema<unknown>, text: string, storedVersion: number): string | null {
  try {
    return schema.upgrade?.(text, storedVersion) ?? null;
  } catch {
    return null;
  }
}

function defaultRollbackPath(file: string, storedVersion: number): string {
  const { dir, name, ext } = path.parse(file);
  // For state.json at version 2 this gives rollback/state.schema-2.json beside the document.
  return path.join(dir, 'rollback', `${name}.schema-${storedVersion}${ext}`);
}

function classified<Value>(schema: DocumentSchema<Value>, text: string): DocumentSnapshot<Value> {
  const value = parsedValue(schema, text);
  if (value === null) return damaged(text);
  return Object.freeze({ status: 'current', text, digest: documentDigest(text), value });
}

function damaged(text: string | null): DocumentSnapshot<never> {
  // The digest is that of the decoded text. For bytes that aren't UTF-8, it covers the replacement
  // characters and not the bytes on disk.
  return Object.freeze({ status: 'damaged', text, digest: text === null ? null : documentDigest(text), value: null });
}
