/*
 * Drives a versioned document store against real files in a temporary folder made anew for each
 * test: what it publishes, what it refuses and which bytes are on disk afterwards. `store` plants
 * a text without going through the store, `note` builds one, and `notes` makes a store with schema
 * version 2 and a limit of 100 bytes. Stores cache nothing, so a test may make a new one at any
 * point and still see the same document.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { beforeEach, expect, it } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import type { VersionedDocumentOptions } from './document-contract.ts';
import { withCrossProcessFileLease } from './file-lease.ts';
import { useFileLeaseDirectory } from './lease-file.ts';
import { VersionedDocumentStore } from './versioned-document-store.ts';

interface Note {
  readonly schemaVersion: number;
  readonly note: string;
}

let folder: string;
let file: string;

beforeEach(() => {
  folder = temporaryFolder();
  // `kept` doesn't exist yet, so a first write through the store has to make the directory.
  file = path.join(folder, 'kept', 'notes.json');
  useFileLeaseDirectory(path.join(folder, 'leases'));
});

function notes(options: Partial<VersionedDocumentOptions<Note>> = {}): VersionedDocumentStore<Note> {
  return new VersionedDocumentStore({
    file,
    maxBytes: 100,
    schema: {
      version: 2,
      // JSON without a string `note` answers null, while broken JSON throws; the store reports
      // both as damaged.
      parse: (text) => {
        const value = JSON.parse(text) as Note;
        return typeof value.note === 'string' ? value : null;
      },
      upgrade: (text) => (text.includes('hopeless') ? null : text.replace('"schemaVersion":1', '"schemaVersion":2')),
    },
    ...options,
  });
}

const note = (text: string, schemaVersion = 2): string => JSON.stringify({ schemaVersion, note: text });

function store(text: string): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

it('publishes over the document last seen and refuses over any other', async () => {
  const documents = notes();
  expect(documents.read().status).toBe('absent');
  const first = await documents.commit(null, note('one'));
  expect(first).toEqual({ ok: true, digest: documents.read().digest });
  // Null expects no file, but there is one by now. The refusal carries the digest of that file,
  // with which the next commit succeeds.
  expect(await documents.commit(null, note('two'))).toEqual({
    ok: false,
    code: 'document_concurrent_owner',
    digest: first.digest,
  });
  expect(await documents.commit(first.digest, note('two'))).toMatchObject({ ok: true });
  expect(documents.read().value?.note).toBe('two');
});

it.each([
  ['newer', note('x', 3), 'future', 'document_future_schema', 'document_future_schema'],
  ['broken', '{"schemaVersion":2', 'damaged', 'document_unreadable', 'document_unreadable'],
  ['foreign', '{"schemaVersion":2}', 'damaged', 'document_unreadable', 'document_unreadable'],
  ['oversized', note('x'.repeat(200)), 'damaged', 'document_unreadable', 'document_unreadable'],
  ['hopelessly old', note('hopeless', 1), 'damaged', 'document_unreadable', 'document_unreadable'],
])('keeps a %s document as it is', async (_what, text, status, commitCode, replaceCode) => {
  store(text);
  const documents = notes();
  const snapshot = documents.read();
  expect(snapshot.status).toBe(status);
  // The status is checked before the digests are compared, so even the digest just read doesn't
  // help.
  expect(await documents.commit(snapshot.digest, note('mine'))).toMatchObject({ ok: false, code: commitCode });
  expect(await documents.publish(note('mine'))).toMatchObject({ ok: false, code: replaceCode });
  expect(documents.publishSync(note('mine'))).toMatchObject({ ok: false, code: replaceCode });
  expect(readFileSync(file, 'utf8')).toBe(text);
});

it('takes the place of a damaged document only where its owner allows it, and keeps the bytes', async () => {
  for (const publish of ['publish', 'publishSync'] as const) {
    store('broken');
    expect(await notes({ setsDamagedAside: true })[publish](note('mine'))).toMatchObject({ ok: true });
    expect(notes().read().value?.note).toBe('mine');
    expect(readFileSync(`${file}.damaged`, 'utf8')).toBe('broken');
  }
  // A newer document is not a damaged one, so `setsDamagedAside` doesn't move it away and the
  // refusal stands.
  store(note('newer', 3));
  expect(await notes({ setsDamagedAside: true }).publish(note('mine'))).toMatchObject({ ok: false });
});

it('refuses texts that are too long or that it could not read back', async () => {
  const documents = notes();
  // An empty note takes 29 bytes, so 71 letters fill the limit of 100 exactly; the space added
  // below makes 101.
  const full = note('x'.repeat(100 - note('').length));
  expect(documents.publishSync(full)).toMatchObject({ ok: true });
  const { digest } = documents.read();
  expect(documents.publishSync(`${full} `)).toEqual({ ok: false, code: 'document_limit_exceeded', digest });
  // The digest is wrong too, but the length is checked first and decides the code.
  expect(await documents.commit('other', `${full} `)).toEqual({ ok: false, code: 'document_limit_exceeded', digest });
  expect(await documents.commit(digest, '{}')).toEqual({ ok: false, code: 'document_schema_invalid', digest });
});

it('brings an older document up to date once and keeps its first bytes for the way back', () => {
  const old = note('kept', 1);
  store(old);
  expect(notes().read()).toMatchObject({ status: 'current', text: note('kept') });
  const rollback = path.join(path.dirname(file), 'rollback');
  const [copy = ''] = readdirSync(rollback);
  expect(readFileSync(path.join(rollback, copy), 'utf8')).toBe(old);
  expect(statSync(path.join(rollback, copy)).mode & 0o777).toBe(0o400);
  // A second old document is upgraded as well, but must not replace the copy kept of the first.
  store(note('restored', 1));
  expect(notes().read().value?.note).toBe('restored');
  expect(readFileSync(path.join(rollback, copy), 'utf8')).toBe(old);
});

it('writes an unchanged text again only to mend the mode, and asks the path policy all the same', async () => {
  const documents = notes({ mode: 0o600 });
  await documents.publish(note('one'));
  // An atomic write renames a new file into place, so an unchanged inode number shows that nothing
  // was written.
  const written = statSync(file).ino;
  await documents.publish(note('one'));
  expect(statSync(file).ino).toBe(written);
  chmodSync(file, 0o644);
  await documents.publish(note('one'));
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // Text and mode already match, so nothing needs writing, yet the error from `authorize` must
  // still reach the caller.
  const refusing = notes({
    authorize: () => {
      throw new Error('not yours');
    },
  });
  await expect(refusing.publish(note('one'))).rejects.toThrow('not yours');
});

it('decides under the lease over one read, and lets a stale caller publish nothing', async () => {
  const documents = notes();
  await withCrossProcessFileLease(file, async () => {
    // `replaceUnderLease` takes no lease itself, so the test holds it. There is no file yet:
    // `decide` sees the status `absent` and makes that the note.
    expect(await documents.replaceUnderLease((snapshot) => note(snapshot.status))).toMatchObject({ ok: true });
    expect(await documents.replaceUnderLease(() => null)).toBeNull();
  });
  expect(documents.read().value?.note).toBe('absent');
  let checks = 0;
  const becomesStale = (): void => {
    checks += 1;
    // The first check, at the start of the commit, passes. The second comes from within the atomic
    // write, before the new text takes its place, so the note stays `absent`.
    if (checks > 1) throw new Error('stale');
  };
  await expect(documents.commit(documents.read().digest, note('late'), becomesStale)).rejects.toThrow('stale');
  expect(documents.read().value?.note).toBe('absent');
  expect(existsSync(path.join(path.dirname(file), 'rollback'))).toBe(false);
});
