/*
 * Turns texts into self-contained bytes and back with keys from a store. Encrypting takes the
 * store's current key and puts its id in the header; decrypting reads that id first and asks the
 * store for the key. The vault itself holds no state between calls.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { KEY_ID_BYTES, type KeyStore } from './key-store.ts';

const FORMAT = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEADER_BYTES = 1 + KEY_ID_BYTES;
/**
 * Also the least length of valid bytes, which an empty text has: 1 + KEY_ID_BYTES + 12 + 16.
 */
const TEXT_START = HEADER_BYTES + NONCE_BYTES + TAG_BYTES;

/**
 * Encrypted texts are: format, id of the key, nonce, tag, then the text under AES-256-GCM. They name their key, so
 * that they open as long as that key exists, whichever process made it.
 */
export function createVault(keys: Pick<KeyStore, 'current' | 'find'>): Vault {
  return {
    available: () => true,
    backend: () => keys.current().place,
    encrypt(text) {
      const { id, secret } = keys.current();
      const header = Buffer.concat([Buffer.of(FORMAT), Buffer.from(id, 'hex')]);
      // Fresh for each text: GCM loses its protection when a nonce repeats under the same key.
      const nonce = randomBytes(NONCE_BYTES);
      // The header stays readable, as the key can't be found without it, but as additional data it
      // is covered by the tag.
      const cipher = createCipheriv('aes-256-gcm', secret, nonce).setAAD(header);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([header, nonce, cipher.getAuthTag(), encrypted]);
    },
    decrypt(bytes) {
      // A view of the same memory; offset and length matter when `bytes` is a part of a larger
      // buffer.
      const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
      if (data.length < TEXT_START || data[0] !== FORMAT) throw new Error('These bytes are no encrypted text.');
      const header = data.subarray(0, HEADER_BYTES);
      const secret = keys.find(header.subarray(1).toString('hex'));
      if (!secret) throw new Error('The key of this encrypted text is gone.');
      const nonce = data.subarray(HEADER_BYTES, HEADER_BYTES + NONCE_BYTES);
      const decipher = createDecipheriv('aes-256-gcm', secret, nonce, { authTagLength: TAG_BYTES })
        .setAAD(header)
        .setAuthTag(data.subarray(HEADER_BYTES + NONCE_BYTES, TEXT_START));
      // `final` throws when the tag doesn't match, so changed text isn't returned.
      return Buffer.concat([decipher.update(data.subarray(TEXT_START)), decipher.final()]).toString('utf8');
    },
  };
}
