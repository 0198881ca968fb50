/*
 * Follows one plugin secret from a file in the project to a running program and on to the loss of
 * its reference. The file becomes a resource, the resource is imported inside a storage
 * transaction, and the commit makes a reference available. A second plugin's bearer and a switch
 * of the plugin show how far these handles reach.
 */
import { generateKeyPairSync } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { filesBelow } from '#core/main/plugin-host/resources/testing.ts';
import { bearerOf, startProcessHost } from './host.ts';

vi.setConfig({ testTimeout: 60_000 });

/**
 * A 2048-bit RSA key in PEM form has roughly 1,700 characters, well within maxBytes.
 */
const slot = { id: 'key', title: 'Key', kind: 'utf8-text', scope: 'project', cardinality: 'single', maxBytes: 8192 };

it('imports a key in a transaction, hands it to a program as a private file, and forgets its refs with the plugin', async () => {
  const { api, bearer, other, folder, host } = await startProcessHost({
    secretSlots: [{ ...slot, importTextFormat: 'whole-text' }],
  });
  const key = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({ type: 'pkcs1', format: 'pem' });
  writeFileSync(path.join(folder, 'id'), key);
  const { root } = (await api.locateInRoots(folder, bearer))!;
  const resource = await api.snapshotResource(root, 'id', bearer);
  // Reads the revision right before it begins, so the transaction builds on the current state of
  // the storage.
  const begin = async () => api.pluginStorageBegin(bearer, await api.pluginStorageRevision(bearer));

  const txId = await begin();
  await api.pluginStorageWrite(bearer, txId, 'keys/name', 'id');
  // The other plugin can use neither the resource nor the transaction, and its attempts leave both
  // usable for the owner's import and commit below.
  await expect(api.pluginSecretImportResource(other, resource, 'key', { root }, 'absent')).rejects.toThrow(
    'resource_unknown',
  );
  await expect(api.pluginStorageCommit(other, txId)).rejects.toThrow('invalid_storage_tx_ref');
  await api.pluginSecretTxImportResource(bearer, txId, resource, 'key', { root }, 'absent');
  // The import is only staged, so no reference exists until the commit, which counts one file and
  // one secret.
  expect(await api.pluginSecretRef(bearer, 'key', { root })).toBeNull();
  expect(await api.pluginStorageCommit(bearer, txId)).toEqual({ files: 1, settings: 0, secrets: 1 });
  await expect(api.secretGet('key', bearer)).rejects.toThrow('secret_slot_requires_ref');

  // The tool prints the length of the file whose path it is given, so the key itself stays out of
  // the output. Afterwards only the receipts remain in the private folder.
  const { stdout } = await api.nativeRun('tool', 'file', {}, { bindings: { key: { secret: { key: 'key' } } } }, bearer);
  expect(stdout).toMatchObject({ length: key.length });
  expect(
    filesBelow(path.join(host.userDataDirectory, 'plugin-private-files')).map((file) => path.basename(file)),
  ).toEqual(['receipts.json']);

  // This second transaction must be open before the plugin is switched off, since the end of the
  // test shows that a new bearer cannot resume it.
  const [ref, open] = [(await api.pluginSecretRef(bearer, 'key', { root }))!, await begin()];
  await api.pluginsSetEnabled('tools', false);
  // Aborting a transaction that is already committed must resolve, even while the plugin is off.
  await api.pluginStorageAbort(bearer, txId);
  await api.pluginsSetEnabled('tools', true);
  const again = await bearerOf(api, 'tools');
  await expect(api.pluginStorageRead(again, open, 'keys/name')).rejects.toThrow('invalid_storage_tx_ref');
  await expect(api.pluginSecretDeleteRef(again, ref)).rejects.toThrow('invalid_secret_ref');
});
