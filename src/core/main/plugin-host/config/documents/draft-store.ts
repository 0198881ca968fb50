/** Unsaved texts of other tools' configuration, which must outlast a crash and may hold passwords. */
import { createHash } from 'node:crypto';
import { readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import {
  isPluginConfigProtectedContent,
  PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES,
} from '#contracts/plugin-api/configuration/protected-document.ts';
import { isPluginRefRevision } from '#contracts/plugin-api/contracts/refs.ts';
import { isPluginConfigProtectedDocumentIdentity } from '#contracts/plugin-api/views/ids.ts';
import { hasOnlyDataMembers, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import {
  having,
  oneOf,
  optional,
  shape,
  type Tested,
  text,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { noneIfMissing } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import { makePrivateDirectory } from '../recovery/private-directory.ts';

/** JSON may write six characters for one. */
const ENVELOPE_MAX_BYTES = 7 * PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES;
/**
 * A draft's file name is its document id plus this ending; names without it are passed over when
 * the directory is listed.
 */
const SUFFIX = '.recovery';

/** A target's catalogue coordinate, "@" and the digest of its contract. */
export const isProtectedTargetKey = having(text(1, 512), (key) => isSha256Digest(key.slice(key.lastIndexOf('@') + 1)));

/**
 * Cuts at the last "@", since a coordinate may hold one itself: "a@b@sha256:…" gives "a@b".
 * Leaving the digest out lets a draft outlive a change of contract.
 */
const coordinateOf = (targetKey: string): string => targetKey.slice(0, targetKey.lastIndexOf('@'));

/**
 * Checked both before writing and after decrypting. The revision must be at least 1, so a caller
 * whose document is still at 0 has to raise it.
 */
const isDraft = having(
  shape({
    schemaVersion: oneOf(1),
    documentId: isPluginConfigProtectedDocumentIdentity,
    targetKey: isProtectedTargetKey,
    /** Of the file on which the text is based. */
    sourceIdentityRevision: isPluginRefRevision,
    documentRevision: wholeNumber(1),
    createdAt: wholeNumber(),
    content: isPluginConfigProtectedContent,
  }),
  hasOnlyDataMembers,
);
export type ProtectedConfigDraft = Tested<typeof isDraft>;

/**
 * The outer JSON on disk, of which only the ciphertext holds the text. Base64 turns three bytes
 * into four characters, so twice the byte limit leaves room for the largest ciphertext and the
 * other fields.
 */
const isEnvelope = shape({
  schemaVersion: oneOf(1),
  digest: isSha256Digest,
  ciphertext: text(1, 2 * ENVELOPE_MAX_BYTES),
  /** The process in which the document is open. */
  instance: optional(text(1, 128)),
});

export type DraftResult =
  | { readonly ok: true }
  | { readonly ok: false; readonly code: 'invalid' | 'capacity' | 'unavailable' };

/**
 * Taken over the exact JSON string that is encrypted, so reading can compare it before parsing.
 */
const digestOf = (plaintext: string): string => `sha256:${createHash('sha256').update(plaintext).digest('hex')}`;

/**
 * Tells a refused text from a broken draft by testing again with an empty text in its place. If
 * everything else passes, the content alone was at fault and the answer is 'capacity'; a draft
 * with a bad id as well is 'invalid'.
 */
export function draftIssue(draft: unknown): 'invalid' | 'capacity' | null {
  if (isDraft(draft)) return null;
  const content = isRecord(draft) ? draft['content'] : null;
  const isTooLarge = typeof content === 'string' && !isPluginConfigProtectedContent(content);
  return isTooLarge && isDraft({ ...(draft as object), content: '' }) ? 'capacity' : 'invalid';
}

/**
 * One encrypted file per document, with no index or cache: each listing reads the directory anew,
 * so drafts of other processes are seen too.
 */
export class PluginConfigProtectedDraftStore {
  readonly #directory: string;
  readonly #vault: Vault;
  readonly #instances: Pick<ApplicationInstances, 'id' | 'isAlive'>;

  constructor(directory: string, vault: Vault, instances: Pick<ApplicationInstances, 'id' | 'isAlive'>) {
    // A relative path would depend on the working directory, and a later process might look
    // elsewhere.
    if (!path.isAbsolute(directory)) throw new Error('protected draft directory must be absolute');
    this.#directory = directory;
    this.#vault = vault;
    this.#instances = instances;
  }

  /** Durable when it returns. The draft of an open document is offered to nobody while this process lives. */
  put(draft: ProtectedConfigDraft, isOpen = true): DraftResult {
    const issue = draftIssue(draft);
    if (issue) return { ok: false, code: issue };
    try {
      if (!this.#vault.available()) return { ok: false, code: 'unavailable' };
      const { schemaVersion, documentId, targetKey, sourceIdentityRevision, documentRevision, createdAt, content } =
        draft;
      const plaintext = JSON.stringify({
        schemaVersion,
        documentId,
        targetKey,
        sourceIdentityRevision,
        documentRevision,
        createdAt,
        content,
      });
      const encrypted = this.#vault.encrypt(plaintext);
      // An empty result is refused as well, because the envelope check wants at least one
      // character and could never read it back.
      if (encrypted.byteLength === 0 || encrypted.byteLength > ENVELOPE_MAX_BYTES)
        return { ok: false, code: 'capacity' };
      makePrivateDirectory(this.#directory, 'protected draft directory is unsafe');
      // The instance id marks the text as open in this process. Without it the draft belongs to
      // nobody and may be offered at once, even here.
      const envelope = {
        schemaVersion: 1,
        digest: digestOf(plaintext),
        ciphertext: Buffer.from(encrypted).toString('base64'),
        ...(isOpen ? { instance: this.#instances.id } : {}),
      };
      // Replaces the file whole, so a crash leaves the earlier draft or the new one. The document
      // id names the file, hence each edit overwrites the last draft of its document. Mode 0o600
      // gives access to the owner alone.
      atomicWriteTextFileSync(this.#fileOf(documentId), JSON.stringify(envelope), { mode: 0o600 });
      return { ok: true };
    } catch {
      return { ok: false, code: 'unavailable' };
    }
  }

  /** True also when there was none. */
  remove(documentId: string): boolean {
    // An id that fails the check never becomes part of a path to delete.
    if (!isPluginConfigProtectedDocumentIdentity(documentId)) return false;
    try {
      rmSync(this.#fileOf(documentId), { force: true });
      return true;
    } catch {
      return false;
    }
  }

  /** The texts that somebody left of a target, newest first, whatever has become of its file and contract since. */
  left(targetKey: string): ProtectedConfigDraft[] {
    // Unreadable drafts and those open in a living process come back as null and drop out here.
    return this.#names()
      .flatMap((documentId) => this.#read(documentId) ?? [])
      .filter((draft) => coordinateOf(draft.targetKey) === coordinateOf(targetKey))
      .toSorted((one, other) => other.createdAt - one.createdAt);
  }

  #names(): readonly string[] {
    try {
      return readdirSync(this.#directory).flatMap((name) =>
        name.endsWith(SUFFIX) ? [name.slice(0, -SUFFIX.length)] : [],
      );
    } catch (error) {
      return noneIfMissing(error);
    }
  }

  /**
   * Any failure gives null and leaves the file where it is, so one damaged draft doesn't hide the
   * others.
   */
  #read(documentId: string): ProtectedConfigDraft | null {
    try {
      const bytes = readRegularFileBoundedSync(this.#fileOf(documentId), 2 * ENVELOPE_MAX_BYTES);
      const envelope: unknown = JSON.parse(bytes.toString('utf8'));
      if (!isEnvelope(envelope)) return null;
      // Asked before decrypting. The process's own open documents are passed over in the same way
      // for as long as its id counts as alive.
      if (envelope.instance !== undefined && this.#instances.isAlive(envelope.instance)) return null;
      const plaintext = this.#vault.decrypt(Buffer.from(envelope.ciphertext, 'base64'));
      const draft: unknown = digestOf(plaintext) === envelope.digest ? JSON.parse(plaintext) : null;
      // The id inside must match the file name, or removing the draft by its id would miss the
      // file it was read from.
      return isDraft(draft) && draft.documentId === documentId ? draft : null;
    } catch {
      return null;
    }
  }

  #fileOf(documentId: string): string {
    return path.join(this.#directory, documentId + SUFFIX);
  }
}
