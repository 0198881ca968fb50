/*
 * Keeps each undo record as an encrypted file of its own, named by a freshly minted revision.
 * Writing encodes the record, seals it in an envelope and hands back a receipt that holds the
 * revision. Reading goes the other way, through the envelope's form, its digest, the decryption
 * and the decoding, and answers null if one of them fails. The caller has to keep the receipt to
 * ask for a certain record; otherwise the directory can be listed by revision.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isPluginRefRevision, mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { hasExactKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { noneIfMissing } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import {
  PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES,
  PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET,
} from '../publication/limits.ts';
import {
  decodePluginConfigRecoveryRecord,
  encodePluginConfigRecoveryRecord,
  type LegacyPluginConfigRecoveryRecord,
  type PluginConfigRecoveryIntentReceipt,
  type PluginConfigRecoveryReceipt,
  pluginConfigRecoveryReceiptFor,
  type PluginConfigRecoveryRecord,
} from '../publication/receipts.ts';
import { makePrivateDirectory } from './private-directory.ts';

export const RECOVERY_STORE_DIRECTORY = 'plugin-config-recovery';
const SUFFIX = '.recovery';
const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** The images are written in Base64 twice. */
export const MAX_ENVELOPE_BYTES = 2 * PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET * PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES;
const ENVELOPE_KEYS = ['schemaVersion', 'algorithm', 'iv', 'tag', 'ciphertext', 'payloadDigest'];

interface RecoveryEnvelope {
  readonly schemaVersion: 1 | 2;
  readonly algorithm: typeof CIPHER;
  readonly iv: string;
  readonly tag: string;
  readonly ciphertext: string;
  /** Of the encrypted record: a digest of the text itself would help to guess a short password in it. */
  readonly payloadDigest: string;
}

const digestOf = (bytes: Uint8Array): string => `sha256:${createHash('sha256').update(bytes).digest('hex')}`;

function canonicalBytes(text: unknown, maxLength: number): Buffer | null {
  // The length is checked before decoding, so an oversized text costs no buffer.
  if (typeof text !== 'string' || text.length > maxLength) return null;
  const bytes = Buffer.from(text, 'base64url');
  // Node's decoder skips foreign characters and takes padding: "QQ==" decodes, but encodes again
  // as "QQ" and is refused. Each value thus has one accepted spelling.
  return bytes.toString('base64url') === text ? bytes : null;
}

export function validRecoveryEnvelope(value: unknown): value is RecoveryEnvelope {
  // Exact keys: an envelope with a member too many is refused just like one with a member missing.
  // The limit of 64 below only bounds the text, as 12 bytes take 16 characters and 16 bytes take
  // 22.
  if (!isRecord(value) || !hasExactKeys(value, ENVELOPE_KEYS)) return false;
  return (
    (value['schemaVersion'] === 1 || value['schemaVersion'] === 2) &&
    value['algorithm'] === CIPHER &&
    canonicalBytes(value['iv'], 64)?.length === IV_BYTES &&
    canonicalBytes(value['tag'], 64)?.length === TAG_BYTES &&
    canonicalBytes(value['ciphertext'], MAX_ENVELOPE_BYTES) !== null &&
    isSha256Digest(value['payloadDigest'])
  );
}

/** What is needed to undo changes of other tools' files, one encrypted file for each target. */
export class PluginConfigRecoveryStore {
  readonly #directory: string;
  readonly #key: Buffer;

  constructor({ directory, encryptionKey }: { readonly directory: string; readonly encryptionKey: Uint8Array }) {
    this.#directory = directory;
    // A copy, so the store still works after the caller has wiped its own buffer.
    this.#key = Buffer.from(encryptionKey);
  }

  /** Durable when it settles. */
  async put(record: PluginConfigRecoveryRecord): Promise<PluginConfigRecoveryIntentReceipt> {
    const storageRevision = mintPluginRefHandle();
    // Made before anything is written: a record with an invalid identity throws here and leaves no
    // file behind.
    const receipt = this.receiptFor(record, storageRevision);
    makePrivateDirectory(this.#directory, 'config recovery directory is not private');
    const plaintext = Buffer.from(JSON.stringify(encodePluginConfigRecoveryRecord(record)));
    try {
      const text = JSON.stringify(this.#sealed(plaintext, storageRevision));
      // The envelope is plain ASCII, so its length in characters is its size in bytes. read has
      // the same limit, and nothing is written that it would refuse for its size.
      if (text.length > MAX_ENVELOPE_BYTES) throw new RangeError('config recovery record is too large');
      await atomicWriteTextFile(this.#fileOf(storageRevision), text, { mode: 0o600 });
    } finally {
      // Wiped on failure as well, since these bytes hold the text of the person's files.
      plaintext.fill(0);
    }
    return receipt;
  }

  receiptFor(record: PluginConfigRecoveryRecord, storageRevision: string): PluginConfigRecoveryIntentReceipt {
    const receipt = pluginConfigRecoveryReceiptFor(record, storageRevision);
    if (!receipt) throw new TypeError('config recovery record identity is invalid');
    return receipt;
  }

  /** Null when it is gone, was changed, or isn't the receipt's. */
  async get(
    receipt: PluginConfigRecoveryReceipt,
  ): Promise<PluginConfigRecoveryRecord | LegacyPluginConfigRecoveryRecord | null> {
    const record = await this.read(receipt.storageRevision);
    const isIts =
      record?.installationId === receipt.installationId &&
      record.mutationRevision === receipt.mutationRevision &&
      record.targetId === receipt.targetId;
    // A null record fails the first comparison already, as undefined never equals the receipt's
    // id.
    return isIts ? record : null;
  }

  async remove({ storageRevision }: Pick<PluginConfigRecoveryReceipt, 'storageRevision'>): Promise<void> {
    // The revision becomes part of a path, so only a well-formed one may reach the deletion. A
    // file that is already gone is no error.
    if (isPluginRefRevision(storageRevision)) await rm(this.#fileOf(storageRevision), { force: true });
  }

  /** Under which revisions there are records. */
  async revisions(): Promise<readonly string[]> {
    const names = await readdir(this.#directory).catch(noneIfMissing);
    // Names are only stripped of their ending, not checked: "abc.recovery" gives "abc". read and
    // remove do the checking.
    return names.filter((name) => name.endsWith(SUFFIX)).map((name) => name.slice(0, -SUFFIX.length));
  }

  async read(storageRevision: string): Promise<PluginConfigRecoveryRecord | LegacyPluginConfigRecoveryRecord | null> {
    if (!isPluginRefRevision(storageRevision)) return null;
    try {
      const { bytes } = await readAuthorizedFileBounded(
        this.#fileOf(storageRevision),
        (file) => file,
        MAX_ENVELOPE_BYTES,
      );
      const envelope: unknown = JSON.parse(bytes.toString('utf8'));
      if (!validRecoveryEnvelope(envelope)) return null;
      // Null if the digest doesn't fit, while a failed decryption throws. Both end as null for the
      // caller.
      const plaintext = this.#opened(envelope, storageRevision);
      try {
        const record = plaintext && decodePluginConfigRecoveryRecord(JSON.parse(plaintext.toString('utf8')));
        // The envelope's version lies outside the encryption and isn't authenticated, so it must
        // agree with the version in the decrypted record.
        return record?.schemaVersion === envelope.schemaVersion ? record : null;
      } finally {
        plaintext?.fill(0);
      }
    } catch {
      // A missing file, broken JSON and a failed decryption look the same to the caller, who can't
      // tell a lost record from a changed one.
      return null;
    }
  }

  #fileOf(storageRevision: string): string {
    return path.join(this.#directory, storageRevision + SUFFIX);
  }

  /** The name of its file is sealed in: no record passes for another. */
  #sealed(plaintext: Buffer, storageRevision: string): RecoveryEnvelope {
    // Drawn anew for each record: GCM loses its protection if an IV is used twice under one key.
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, this.#key, iv, { authTagLength: TAG_BYTES });
    cipher.setAAD(Buffer.from(storageRevision));
    // The tag exists only after final has run, so this must come before getAuthTag.
    const ciphertext = Buffer.concat([cipher.update(plaintext), cipher.final()]);
    return {
      schemaVersion: 2,
      algorithm: CIPHER,
      iv: iv.toString('base64url'),
      tag: cipher.getAuthTag().toString('base64url'),
      ciphertext: ciphertext.toString('base64url'),
      payloadDigest: digestOf(ciphertext),
    };
  }

  #opened(envelope: RecoveryEnvelope, storageRevision: string): Buffer | null {
    const bytes = Buffer.from(envelope.ciphertext, 'base64url');
    // Finds damaged bytes before the key is used. It needs no secret, so it doesn't replace the
    // tag.
    if (digestOf(bytes) !== envelope.payloadDigest) return null;
    const iv = Buffer.from(envelope.iv, 'base64url');
    const decipher = createDecipheriv(CIPHER, this.#key, iv, { authTagLength: TAG_BYTES });
    decipher.setAAD(Buffer.from(storageRevision));
    decipher.setAuthTag(Buffer.from(envelope.tag, 'base64url'));
    // final throws if the tag doesn't fit, be it through another key, changed bytes or a file
    // stored under another revision's name. Until then the output of update is unproven, so
    // nothing is returned before final has passed.
    return Buffer.concat([decipher.update(bytes), decipher.final()]);
  }
}
