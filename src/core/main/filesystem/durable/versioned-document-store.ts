import { mkdirSync, renameSync, statSync } from 'node:fs';
import path from 'node:path';

import { atomicWriteTextFile, atomicWriteTextFileSync } from './atomic-write.ts';
import type {
  DocumentRefusalCode,
  DocumentResult,
  DocumentSnapshot,
  VersionedDocumentOptions,
} from './document-contract.ts';
import { documentDigest, documentWriteOptions, parsedValue, readDocument } from './document-reader.ts';
import { withCrossProcessFileLease } from './file-lease.ts';
import { PERMISSION_BITS, PRIVATE_DIRECTORY_MODE } from './limits.ts';

/** Where `setsDamagedAside` keeps a document that can't be read. */
export function damagedCopyOf(file: string): string {
  return `${file}.damaged`;
}

/**
 * One small durable JSON document over one file. It never writes over a document that it can't read or that a newer
 * version wrote: such writes answer a refusal and leave the file alone. Reads are synchronous, so keep documents small;
 * nothing is cached, so make instances freely.
 */
export class VersionedDocumentStore<Value> {
  readonly #options: VersionedDocumentOptions<Value>;

  constructor(options: VersionedDocumentOptions<Value>) {
    this.#options = options;
  }

  read(): DocumentSnapshot<Value> {
    return readDocument(this.#options, false);
  }

  /** {@link read} for a caller that holds the file's lease. */
  readUnderLease(): DocumentSnapshot<Value> {
    return readDocument(this.#options, true);
  }

  /** Replaces whatever is stored. For owners whose next document follows from their own state alone. */
  async publish(text: string): Promise<DocumentResult> {
    return this.#replaceOver(this.#readToReplace(), text);
  }

  /** {@link publish} within one turn. */
  publishSync(text: string): DocumentResult {
    return this.publishOverSync(this.#readToReplace(), text);
  }

  /** {@link publishSync} for a caller that holds the file's lease, over what it has read under it. */
  publishOverSync(snapshot: DocumentSnapshot<Value>, text: string): DocumentResult {
    const refusal = this.#replacementRefusal(snapshot, text);
    if (refusal !== null) return refused(refusal, snapshot.digest);
    if (!this.#alreadyPublished(snapshot, text)) {
      this.#prepareDirectory();
      atomicWriteTextFileSync(this.#options.file, text, documentWriteOptions(this.#options));
    }
    return published(text);
  }

  /** For a caller that holds the file's lease: decides over one read, and publishes the text decided on, if any. */
  async replaceUnderLease(
    decide: (snapshot: DocumentSnapshot<Value>) => string | null,
  ): Promise<DocumentResult | null> {
    const snapshot = this.readUnderLease();
    const text = decide(snapshot);
    return text === null ? null : this.#replaceOver(snapshot, text);
  }

  /** Publishes only over the document whose digest the caller last saw; null expects that there is none. */
  async commit(expected: string | null, text: string, assertCurrent?: () => void): Promise<DocumentResult> {
    const { file, lease } = this.#options;
    return withCrossProcessFileLease(file, () => this.commitUnderLease(expected, text, assertCurrent), lease);
  }

  /** {@link commit} for a caller that holds the file's lease. */
  async commitUnderLease(expected: string | null, text: string, assertCurrent?: () => void): Promise<DocumentResult> {
    assertCurrent?.();
    const refusal = this.#commitRefusal(expected, text);
    if (refusal !== null) return refusal;
    this.#prepareDirectory();
    const options = documentWriteOptions(this.#options);
    if (assertCurrent === undefined) {
      await atomicWriteTextFile(this.#options.file, text, options);
    } else {
      await atomicWriteTextFile(this.#options.file, text, {
        ...options,
        verifyPublish: async () => assertCurrent(),
        beforePublish: () => {
          assertCurrent();
          options.beforePublish?.();
        },
      });
    }
    return published(text);
  }

  #commitRefusal(expected: string | null, text: string): DocumentResult | null {
    const snapshot = this.readUnderLease();
    const { status, digest } = snapshot;
    if (this.#isTooLong(text)) return refused('document_limit_exceeded', digest);
    if (status === 'future') return refused('document_future_schema', digest);
    if (status === 'damaged') return refused('document_unreadable', null);
    if (digest !== expected) return refused('document_concurrent_owner', digest);
    if (parsedValue(this.#options.schema, text) === null) return refused('document_schema_invalid', digest);
    return null;
  }

  #readToReplace(): DocumentSnapshot<Value> {
    const snapshot = this.read();
    if (snapshot.status !== 'damaged' || this.#options.setsDamagedAside !== true) return snapshot;
    renameSync(this.#options.file, damagedCopyOf(this.#options.file));
    return this.read();
  }

  async #replaceOver(snapshot: DocumentSnapshot<Value>, text: string): Promise<DocumentResult> {
    const refusal = this.#replacementRefusal(snapshot, text);
    if (refusal !== null) return refused(refusal, snapshot.digest);
    if (!this.#alreadyPublished(snapshot, text)) {
      this.#prepareDirectory();
      await atomicWriteTextFile(this.#options.file, text, documentWriteOptions(this.#options));
    }
    return published(text);
  }

  #replacementRefusal(snapshot: DocumentSnapshot<Value>, text: string): DocumentRefusalCode | null {
    if (snapshot.status === 'damaged') return 'document_unreadable';
    if (snapshot.status === 'future') return 'document_future_schema';
    if (this.#isTooLong(text)) return 'document_limit_exceeded';
    return parsedValue(this.#options.schema, text) === null ? 'document_schema_invalid' : null;
  }

  /** The same text in a file of the right mode needs no write. A path that may not be written is refused all the same. */
  #alreadyPublished(snapshot: DocumentSnapshot<Value>, text: string): boolean {
    if (snapshot.status !== 'current' || snapshot.text !== text) return false;
    const { file, mode, authorize } = this.#options;
    authorize?.(file);
    if (mode === undefined || process.platform === 'win32') return true;
    try {
      return (statSync(file).mode & PERMISSION_BITS) === (mode & PERMISSION_BITS);
    } catch {
      return false;
    }
  }

  #isTooLong(text: string): boolean {
    return isLargerThan(text, this.#options.maxBytes);
  }

  #prepareDirectory(): void {
    const { file, mode, ensureDirectory } = this.#options;
    if (ensureDirectory === false) return;
    const isPrivate = mode !== undefined && (mode & 0o077) === 0;
    mkdirSync(path.dirname(file), { recursive: true, ...(isPrivate ? { mode: PRIVATE_DIRECTORY_MODE } : {}) });
  }
}

/** In UTF-8. A text is only measured when its length leaves that open. */
export function isLargerThan(text: string, bytes: number): boolean {
  return text.length > bytes || (text.length * 3 > bytes && Buffer.byteLength(text) > bytes);
}

function published(text: string): DocumentResult {
  return Object.freeze({ ok: true, digest: documentDigest(text) });
}

function refused(code: DocumentRefusalCode, digest: string | null): DocumentResult {
  return Object.freeze({ ok: false, code, digest });
}
