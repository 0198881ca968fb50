/** The key under which other tools' earlier files are kept. It lies on the disk only wrapped by the system's vault. */
import { randomBytes } from 'node:crypto';
import path from 'node:path';
import type { Vault } from '#contracts/shared/shell/index.ts';
import type { FileLeaseOptions } from '../../../filesystem/durable/file-lease.ts';
import type { transactMachineSecrets } from '../../../settings/secrets/secrets-file.ts';

export const KEY_BYTES = 32;
export const RECOVERY_KEY_FILE = 'plugin-config-recovery-key.json';
const STORE_SLOT = 'plugin-config-recovery';
/**
 * Encrypted together with the key, so that another text that the same vault opens without
 * complaint isn't taken for this key.
 */
const PLAINTEXT_DOMAIN = 'vorn.plugin-config-recovery-key.v1:';
const CIPHERTEXT_PREFIX = 'vault.v1:';
/**
 * Compared with the length of the Base64 text, not of the bytes: 16384 characters hold at most
 * 12288 bytes.
 */
const MAX_WRAPPED_KEY_BYTES = 16 * 1024;
const PADDED_BASE64 = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;
/**
 * 32 bytes are 256 bits, and at 6 bits a character that takes 43 characters without padding.
 */
const KEY_TEXT = /^[A-Za-z0-9_-]{43}$/;

/** "corrupt": a stored key can't be read back. It is never written over. */
export type RecoveryKeyCode = 'unavailable' | 'corrupt';

export type RecoveryKeyResult =
  | { readonly ok: true; readonly key: Buffer }
  | { readonly ok: false; readonly code: RecoveryKeyCode };

export class RecoveryKeyFailure extends Error {
  override readonly name = 'RecoveryKeyFailure';
  readonly code: RecoveryKeyCode;

  constructor(code: RecoveryKeyCode) {
    super(`config recovery key is ${code}`);
    this.code = code;
  }
}

export interface RecoveryKeyOptions {
  readonly file: string;
  readonly transact: typeof transactMachineSecrets;
  readonly vault: Vault;
  readonly randomKey?: () => Buffer;
  readonly transactionOptions?: FileLeaseOptions;
}

export function encodeStoredKey(key: Buffer, vault: Pick<Vault, 'encrypt'>): string {
  // A key that can't be wrapped is "unavailable": "corrupt" is kept for what is already stored.
  if (key.length !== KEY_BYTES) throw new RecoveryKeyFailure('unavailable');
  const wrapped = Buffer.from(vault.encrypt(PLAINTEXT_DOMAIN + key.toString('base64url'))).toString('base64');
  if (wrapped === '' || wrapped.length > MAX_WRAPPED_KEY_BYTES) throw new RecoveryKeyFailure('unavailable');
  return CIPHERTEXT_PREFIX + wrapped;
}

/** The bytes, if encoding them gives the very same text. */
export function canonicalBase64(text: string): Buffer | null {
  if (text === '' || text.length > MAX_WRAPPED_KEY_BYTES || !PADDED_BASE64.test(text)) return null;
  const bytes = Buffer.from(text, 'base64');
  // Node's decoder ignores spare bits: "QR==" gives the same byte as "QQ==". Encoding again yields
  // "QQ==", so only that form is accepted.
  return bytes.length > 0 && bytes.toString('base64') === text ? bytes : null;
}

function decodePlaintext(plaintext: string): Buffer | null {
  const text = plaintext.slice(PLAINTEXT_DOMAIN.length);
  if (!plaintext.startsWith(PLAINTEXT_DOMAIN) || !KEY_TEXT.test(text)) return null;
  const key = Buffer.from(text, 'base64url');
  // 43 characters carry 258 bits, two more than the key. Encoding again refuses a text in which
  // those two aren't zero.
  return key.length === KEY_BYTES && key.toString('base64url') === text ? key : null;
}

export function decodeStoredKey(stored: string, vault: Pick<Vault, 'decrypt'>): Buffer {
  const wrapped = stored.startsWith(CIPHERTEXT_PREFIX) ? canonicalBase64(stored.slice(CIPHERTEXT_PREFIX.length)) : null;
  if (!wrapped) throw new RecoveryKeyFailure('corrupt');
  try {
    const key = decodePlaintext(vault.decrypt(wrapped));
    if (key) return key;
  } catch {
    // As wrong as a text that it opens to nonsense.
  } finally {
    wrapped.fill(0);
  }
  throw new RecoveryKeyFailure('corrupt');
}

export class PluginConfigRecoveryKeyProvider {
  readonly #options: RecoveryKeyOptions;

  constructor(options: RecoveryKeyOptions) {
    // A relative path would depend on the working directory, and processes could then miss each
    // other's key.
    if (!path.isAbsolute(options.file)) throw new Error('config recovery key file must be absolute');
    this.#options = options;
  }

  /** Never rejects. All processes of a profile get the same key. */
  async loadOrCreate(): Promise<RecoveryKeyResult> {
    const { file, transact, vault, randomKey = () => randomBytes(KEY_BYTES), transactionOptions } = this.#options;
    let drawn: Buffer | undefined;
    try {
      // Asked before the transaction, so that a missing vault leaves the file untouched.
      if (!vault.available()) return { ok: false, code: 'unavailable' };
      const { result } = await transact(
        file,
        (members) => {
          // Asked again, since the vault may have become unavailable by the time the transaction
          // runs.
          if (!vault.available()) throw new RecoveryKeyFailure('unavailable');
          const stored = members.get(STORE_SLOT);
          // A stored key that can't be decoded throws here, before a new one is drawn or set.
          if (stored !== undefined) return { changed: false, result: decodeStoredKey(stored, vault) };
          drawn = randomKey();
          members.set(STORE_SLOT, encodeStoredKey(drawn, vault));
          // A copy goes out because the finally block wipes the drawn buffer. Returning that
          // buffer itself would give the caller 32 zero bytes.
          return { changed: true, result: Buffer.from(drawn) };
        },
        transactionOptions,
      );
      return { ok: true, key: result };
    } catch (error) {
      // Any other error, such as a failed transaction, counts as "unavailable", which says nothing
      // against a stored key.
      return { ok: false, code: error instanceof RecoveryKeyFailure ? error.code : 'unavailable' };
    } finally {
      drawn?.fill(0);
    }
  }
}
