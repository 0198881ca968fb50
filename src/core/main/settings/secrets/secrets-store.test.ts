import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { MAX_SECRET_ENTRIES } from './limits.ts';
import { createSecretMigrationPort } from './secret-migration.ts';
import { SecretsStore, type SecretsStoreOptions } from './secrets-store.ts';

const MACHINE = { scope: 'machine' } as const;
let root: string;
let machineFile: string;
let locked: boolean;

/** Turns bits around, which is enough to see what was encrypted. */
const vault: Vault = {
  available: () => true,
  backend: () => 'test',
  // XOR with 0xff undoes itself: the byte 0x41 becomes 0xbe and turns back into 0x41 in `decrypt`.
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0xff),
  decrypt(bytes) {
    // Looked up at each call, so a test can lock a store that already exists.
    if (locked) throw new Error('locked');
    return Buffer.from(bytes.map((byte) => byte ^ 0xff)).toString('utf8');
  },
};

beforeEach(() => {
  root = temporaryFolder();
  machineFile = path.join(root, 'user', 'secrets.json');
  locked = false;
  // Keeps the expected error reports out of the output and records them, so that a test can search
  // them for secrets.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

function store(options: Partial<SecretsStoreOptions> = {}): SecretsStore {
  const file = (folder: string | null): string => path.join(root, folder ?? 'none', 'secrets.json');
  return new SecretsStore({ vault, file, machineFile, ...options });
}

function save(content: unknown): void {
  mkdirSync(path.dirname(machineFile), { recursive: true });
  writeFileSync(machineFile, typeof content === 'string' ? content : JSON.stringify(content));
}

const stored = (): Record<string, string> => JSON.parse(readFileSync(machineFile, 'utf8')) as Record<string, string>;

test('a secret is stored encrypted, for its owner alone, and found again after a restart', async () => {
  await store().set('token', 'geheim', 'machine');
  expect(store().get('token', 'machine')).toBe('geheim');
  expect(store().get('token', 'project')).toBeNull();
  // Neither the clear value nor the prefix that marks values stored in the clear may reach the
  // file.
  expect(readFileSync(machineFile, 'utf8')).not.toMatch(/geheim|plain:/);
  expect(statSync(machineFile).mode & 0o777).toBe(0o600);
  await store().delete('token', 'machine');
  expect(stored()).toEqual({});
});

test('every project has secrets of its own', async () => {
  const secrets = store({ initialFolder: 'a' });
  // Without a scope the store takes the project one, whose file follows the active workspace.
  await secrets.set('token', 'one');
  secrets.setActiveWorkspace('b');
  expect(secrets.get('token')).toBeNull();
  secrets.setActiveWorkspace('a');
  expect(secrets.get('token')).toBe('one');
});

test('values that an older build stored in the open are read, and encrypted at once', async () => {
  // The number is there to be skipped: the parser keeps only entries whose value is a string.
  save({ token: 'plain:geheim', other: 7 });
  const secrets = store();
  expect(secrets.get('token', 'machine')).toBe('geheim');
  // The constructor starts the rewrite without waiting for it, so the file has to be polled.
  await vi.waitFor(() => expect(readFileSync(machineFile, 'utf8')).not.toContain('geheim'));
  expect(secrets.get('token', 'machine')).toBe('geheim');
});

test('a file that cannot be read is never written over, and the refusal names it', async () => {
  save('{ broken geheim');
  const secrets = store();
  expect(secrets.get('token', 'machine')).toBeNull();
  await expect(secrets.set('token', 'x', 'machine')).rejects.toThrow(machineFile);
  expect(readFileSync(machineFile, 'utf8')).toBe('{ broken geheim');
  // The parser's own message would quote the broken text; the log must not repeat it.
  expect(JSON.stringify(vi.mocked(console.error).mock.calls.map(String))).not.toContain('geheim');
  // A refusal is not final: each change reads the file afresh, so the same instance works again
  // once the file is mended.
  save({});
  await secrets.set('token', 'x', 'machine');
  expect(secrets.get('token', 'machine')).toBe('x');
});

test('a locked secret is not taken for a missing one', async () => {
  const secrets = store();
  await secrets.set('key', 'precious', 'machine');
  locked = true;
  // A plain `get` would answer null here; the changing methods refuse instead, since null would
  // let the new value replace the old one.
  await expect(secrets.getOrSet('key', 'new', 'machine')).rejects.toMatchObject({ code: 'ipcErrors.secretLocked' });
  const update = vi.fn(() => ({ next: 'new', result: null }));
  await expect(secrets.updateMachine('key', update)).rejects.toMatchObject({ code: 'ipcErrors.secretLocked' });
  expect(update).not.toHaveBeenCalled();
  locked = false;
  expect(secrets.get('key', 'machine')).toBe('precious');
});

test('processes that begin with one key at the same time agree on its value', async () => {
  // Three instances share nothing but the file and its lease. The first to get the lease stores
  // its value, and the others find that one instead of storing theirs.
  const answers = await Promise.all(['a', 'b', 'c'].map((value) => store().getOrSet('key', value, 'machine')));
  expect(new Set(answers).size).toBe(1);
  // The first update sees null, which `Number` turns into 0, so it stores "1" and answers 0; the
  // tenth sees "9". A lost update would show as a repeated number. Sorting is needed because the
  // lease may be won in any order.
  const next = await Promise.all(
    Array.from({ length: 10 }, () =>
      store().updateMachine('count', (current) => ({ next: `${Number(current) + 1}`, result: Number(current) })),
    ),
  );
  expect(next.toSorted((a, b) => a - b)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
});

test('a change can be abandoned up to the last moment', async () => {
  const refuse = (): never => {
    throw new Error('too late');
  };
  await expect(store().set('token', 'x', 'machine', refuse)).rejects.toThrow('too late');
  // The check runs before even the folder is made, so nothing is left on disk.
  expect(existsSync(machineFile)).toBe(false);
});

test('a full store takes nothing new and stays as it was', async () => {
  save(Object.fromEntries(Array.from({ length: MAX_SECRET_ENTRIES }, (_, index) => [`k${index}`, 'AA=='])));
  const before = readFileSync(machineFile, 'utf8');
  const secrets = store();
  const full = { code: 'ipcErrors.secretStoreFull' };
  await expect(secrets.set('new', 'x', 'machine')).rejects.toMatchObject(full);
  // `set` refuses before adding, but `transactAt` lets the callback add first and then finds one
  // entry too many. Throwing there skips the write, so the file keeps its text.
  await expect(secrets.transactAt(MACHINE, (data) => !!data.set('new', 'AA=='))).rejects.toMatchObject(full);
  expect(readFileSync(machineFile, 'utf8')).toBe(before);
});

test('the secrets of a package that another took over are found under its name', async () => {
  const fold = { removed: 'old', into: 'new', secretScope: 'machine', secretNamespaces: ['auth'] } as const;
  await store().set('old:auth:token', 'x', 'machine');
  const secrets = store({ packageFolds: [fold] });
  // The lookup falls back from `new:auth:token` to `old:auth:token`, as `auth` is a namespace of
  // the fold; `other` is not.
  expect(secrets.get('new:auth:token', 'machine')).toBe('x');
  expect(secrets.get('new:other:token', 'machine')).toBeNull();
  // Writing under the new name also deletes the old entry, so just one key remains.
  await secrets.set('new:auth:token', 'y', 'machine');
  expect(secrets.storedKeys(MACHINE, '')).toEqual(['new:auth:token']);
});

test('a moved secret never replaces one at the new name', async () => {
  save({ a: '1', b: '2', c: '3' });
  const secrets = store();
  const port = createSecretMigrationPort(
    () => new Map(Object.entries(stored())),
    (mutate) => secrets.transactAt(MACHINE, mutate),
  );
  await port.move('a', 'b');
  await port.move('c', 'd');
  await port.move('missing', 'e');
  // `b` keeps "2" and `a` is dropped, `c` becomes `d`, and moving a missing key changes nothing.
  expect(stored()).toEqual({ b: '2', d: '3' });
  await expect(port.move('b', '')).rejects.toThrow('plugin_secret_key_invalid');
});
