/*
 * Exercises the vault over a key store in a temporary folder, with and without a keyring. A
 * restart is imitated by opening another vault over the same folder: what passes from one to the
 * next is the key files there and, where a test gives one, the keyring object. The hooks give
 * every test a fresh folder and remove it afterwards, so no key leaks into the next test.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { KeyStore } from './key-store.ts';
import type { Keyring } from './keyring.ts';
import { createVault } from './vault.ts';

let userData: string;
let directory: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'vault-'));
  // Just a path: the folder isn't made here, so the permissions checked below are those that the
  // store gives it.
  directory = join(userData, 'keys');
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

const openVault = (keyring: Keyring | null = null) => createVault(new KeyStore(() => directory, keyring));

/** A keyring that can be locked, as when its service isn't running. */
function fakeKeyring(): Keyring & { locked: boolean } {
  // Locking leaves the secrets in place and makes both methods answer null, so unlocking brings
  // the same keys back.
  const secrets = new Map<string, string>();
  return {
    locked: false,
    keep(id, secret) {
      if (this.locked) return null;
      secrets.set(id, secret);
      return '';
    },
    find(id) {
      return this.locked ? null : (secrets.get(id) ?? null);
    },
  };
}

// The empty text gives the shortest bytes that `decrypt` accepts, and the third case has
// characters of several bytes.
test.each(['', 'token', 'пароль 🔑', 'x'.repeat(100_000)])('a text opens again after a restart', (text) => {
  const encrypted = openVault().encrypt(text);
  expect(openVault().decrypt(encrypted)).toBe(text);
});

test('equal texts give different bytes, which show nothing of the text', () => {
  const vault = openVault();
  const [first, second] = [vault.encrypt('correct horse'), vault.encrypt('correct horse')];
  expect(first).not.toEqual(second);
  // Latin-1 maps each byte to one character, so this searches the raw bytes.
  expect(Buffer.from(first).toString('latin1')).not.toContain('horse');
});

test('keys that two processes made at the same moment both stay good', () => {
  const one = openVault();
  const fromOne = one.encrypt('one');
  const elsewhere = join(userData, 'elsewhere');
  const fromOther = createVault(new KeyStore(() => elsewhere, null)).encrypt('other');
  // The first vault has already used its own key when the second one's lands beside it, so it has
  // to find by id a key that came later.
  cpSync(elsewhere, directory, { recursive: true });
  expect(one.decrypt(fromOther)).toBe('other');
  expect(openVault().decrypt(fromOne)).toBe('one');
});

test('any changed byte is noticed', () => {
  const vault = openVault();
  const encrypted = vault.encrypt('secret');
  // Covers format, key id, nonce, tag and text in turn. A changed format fails the first check, a
  // changed id finds no key, and the rest fails authentication.
  for (let index = 0; index < encrypted.length; index++) {
    const changed = Uint8Array.from(encrypted);
    changed[index]! ^= 1;
    expect(() => vault.decrypt(changed)).toThrow();
  }
  expect(() => vault.decrypt(new Uint8Array())).toThrow('no encrypted text');
});

test.skipIf(process.platform === 'win32')('only this person may read the key file', () => {
  openVault().encrypt('secret');
  const [name] = readdirSync(directory);
  // The mask drops the bits for the file type and leaves the permissions.
  expect(statSync(join(directory, name!)).mode & 0o777).toBe(0o600);
  expect(statSync(directory).mode & 0o777).toBe(0o700);
});

test('a key half written by a process that died is passed over', () => {
  openVault();
  const vault = openVault();
  const encrypted = vault.encrypt('secret');
  // The JSON breaks off inside a string, so it can't be parsed.
  writeFileSync(join(directory, '0000000000000000.json'), '{"place":"fi');
  const later = openVault();
  expect(later.decrypt(encrypted)).toBe('secret');
  expect(later.backend()).toBe('file');
});

test('a key stays in the keyring; while that is locked, new texts get a key file', () => {
  const keyring = fakeKeyring();
  const before = openVault(keyring);
  expect(before.backend()).toBe('keyring');
  const encrypted = before.encrypt('from the keyring');

  keyring.locked = true;
  const locked = openVault(keyring);
  // The text names a key that lives in the keyring, and no key file can stand in for it.
  expect(() => locked.decrypt(encrypted)).toThrow('gone');
  expect(locked.backend()).toBe('file');
  const meanwhile = locked.encrypt('meanwhile');

  keyring.locked = false;
  const after = openVault(keyring);
  // One vault opens both, since each text leads to its own key, whichever place holds it.
  expect([after.decrypt(encrypted), after.decrypt(meanwhile)]).toEqual(['from the keyring', 'meanwhile']);
});
