/*
 * Tests what is taken from the files and secrets that a person has saved, using real files in
 * temporary folders and real keys. The first test writes one file over and over and reads it
 * through the sample provider's projection. The second pins a key, then changes the stored secret
 * underneath to see that the pin no longer holds.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { program } from '#test/program.ts';
import { pinTunnelSecret, tunnelSecretBytes } from './identity.ts';
import { readTunnelCatalog } from './saved-targets.ts';
import { SAMPLE_TUNNEL_PROVIDER } from './testing.ts';

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-tunnels-'));
  // Registered with the running test, so the folder goes away even when an expectation fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('a provider sees of a saved connection only what it is allowed to', async () => {
  const file = join(makeFolder(), 'profiles.json');
  const item = {
    id: 'profile-1',
    identityFile: '/home/me/.ssh/id',
    password: 'secret',
    forwards: [{ id: 'in', note: 'mine' }, { id: { deep: 1 } }],
  };
  const write = (value: unknown): void => writeFileSync(file, JSON.stringify(value));
  // Asks for schema version 2 and at most four items. A refused file gives null, which the
  // optional chaining turns into undefined.
  const read = (path = file) =>
    readTunnelCatalog(path, 2, 4, SAMPLE_TUNNEL_PROVIDER.catalog.projection).then((saved) => saved?.items);
  write({ schemaVersion: 2, items: [item, { id: 'profile-2', identityFile: '  ' }] });
  // Hidden values keep their names, so the provider can see that a password exists but not what it
  // is. A path of blanks becomes empty instead of redacted, and an object in the place of an id
  // loses its content.
  expect(await read()).toEqual([
    {
      id: 'profile-1',
      identityFile: '[redacted]',
      password: '[redacted]',
      forwards: [{ id: 'in', note: '[redacted]' }, { id: {} }],
    },
    { id: 'profile-2', identityFile: '' },
  ]);

  // The link leads to a sound file, but `lstat` looks at the link itself, which is no regular
  // file.
  symlinkSync(file, `${file}.link`);
  expect(await read(`${file}.link`)).toBeUndefined();
  // In turn: a wrong version, five items where four are allowed, and a list in the place of the
  // record.
  for (const bad of [{ schemaVersion: 1, items: [] }, { schemaVersion: 2, items: [1, 2, 3, 4, 5] }, []]) {
    write(bad);
    expect(await read()).toBeUndefined();
  }
  // Braces around a byte that UTF-8 does not allow. The strict decoder throws instead of putting
  // in a replacement character.
  writeFileSync(file, Buffer.from([0x7b, 0xff, 0x7d]));
  expect(await read()).toBeUndefined();
});

test('a key is used only if it is still the one that was there when the person agreed', () => {
  const folder = makeFolder();
  const makeKey = (name: string, phrase: string): string => {
    execFileSync(program('sshKeygen'), ['-q', '-t', 'ed25519', '-N', phrase, '-f', join(folder, name)]);
    return readFileSync(join(folder, name), 'utf8');
  };
  const secrets: Record<string, string> = {
    'ssh:keys:boat': makeKey('plain', ''),
    'ssh:keys:safe': makeKey('safe', 'phrase'),
  };
  // Looks into the live record at each call, so the change further down is seen by the pin that
  // already exists.
  const read = (key: string): string | undefined => secrets[key];
  const slot = { id: 'keys', title: 'Keys', kind: 'utf8-text', scope: 'machine', cardinality: 'record', maxRecords: 4 };
  const manifest = { secretSlots: [{ ...slot, maxBytes: 4096 }] };
  const pin = (recordId: string, slotId = 'keys') =>
    pinTunnelSecret('ssh', manifest, { slotId, recordId, format: 'native-private-key' }, read);

  const pinned = pin('boat');
  expect(pinned).toEqual({ secretKey: 'ssh:keys:boat', digest: expect.stringMatching(/^sha256:/) });
  expect(tunnelSecretBytes(pinned, read)?.toString()).toBe(secrets['ssh:keys:boat']);
  // Three refusals with codes of their own: a key that needs its passphrase, a record that does
  // not exist, and a slot that the manifest does not declare.
  expect(() => pin('safe')).toThrow('tunnel_interaction_required');
  expect(() => pin('none')).toThrow('tunnel_identity_relink_required');
  expect(() => pin('boat', 'other')).toThrow('tunnel_failed');
  secrets['ssh:keys:boat'] = 'another';
  // The stored text no longer has the pinned digest, so no bytes are given. A new pin fails with
  // another code, because the text is not a key at all.
  expect(tunnelSecretBytes(pinned, read)).toBeNull();
  expect(() => pin('boat')).toThrow('tunnel_identity_invalid');
});
