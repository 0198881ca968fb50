/*
 * Runs a plugin's storage session against a storage host in a temporary folder and follows what
 * happens to a typed secret draft. A shared helper wires the session, the drafts and the secret
 * methods together and records each state that a draft reports. The tests then drive the calls by
 * verb and compare those states with the transactions still open.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { PluginCallActor } from '../../runtime/broker/contract.ts';
import { bindMainPluginStorageSecrets } from '../../secrets/broker-methods.ts';
import { PluginSessionSecretDrafts } from '../../secrets/session-drafts.ts';
import { startStorage } from '../testing.ts';
import { createMainPluginStorageSession } from './session.ts';

/**
 * Refers to the draft by the handle that openSession accepts, and expects that no value is stored
 * yet.
 */
const CHANGE = { slotId: 'token', selector: {}, expected: 'absent', value: { draft: 'field' } };

/**
 * Each call starts a fresh host, so no test sees another's drafts. The accepted draft has spaces
 * around it and asks for trimming, which is why the first test finds `sesame` in the store.
 */
function openSession() {
  const host = startStorage(temporaryFolder());
  const states: string[] = [];
  const drafts = new PluginSessionSecretDrafts((_handle, state) => states.push(state));
  drafts.accept({
    sequence: 1,
    handle: 'field',
    type: 'typed',
    draftGeneration: 1,
    value: ' sesame ',
    normalize: 'trim',
  });
  const identity = { ...host.actor, installationId: 'installation' };
  const session = createMainPluginStorageSession({
    ...identity,
    ...host,
    drafts,
    onSettingsCommitted() {},
    reportFailure() {},
  });
  const bindSecrets = bindMainPluginStorageSecrets(
    { secrets: host.secrets, drafts, actorOf: () => host.actor },
    session,
  );
  const actor: PluginCallActor = {
    ...identity,
    generation: 'g',
    invocationId: 'i',
    assertForeground() {},
    consumePermission() {},
  };
  // The given changes are laid over the valid actor, so a test alters just the field it is about.
  // The session's own methods are tried first, then the secret ones. Being async, it turns a
  // synchronous throw into a rejection that `rejects` can match.
  const callAs =
    (changes: Partial<PluginCallActor>) =>
    async (verb: string, ...args: unknown[]) =>
      (session.bind(`storage.${verb}`) ?? bindSecrets(`storage.${verb}`))!({ ...actor, ...changes }, args);
  const call = callAs({});
  return { host, session, states, call, callAs, begin: async () => call('txBegin', await call('revision')) };
}

// The six states form three pairs: the mismatched slot stages and returns the draft, the abort
// returns it again, and the commit releases it. Applying a draft that is already staged reports no
// state.
test('a staged draft comes back with a refusal, an abort or an undelivered begin, and ends with a commit', async () => {
  const { host, session, states, call, begin } = openSession();
  let transaction = await begin();
  await expect(begin()).rejects.toThrow('storage_transaction_busy');
  await expect(call('txSecretApply', transaction, { ...CHANGE, slotId: 'key' })).rejects.toThrow(
    'secret_kind_mismatch',
  );
  await call('txSecretApply', transaction, CHANGE);
  await expect(call('txSecretApply', transaction, CHANGE)).rejects.toThrow('secret_draft_staged');
  expect(await call('txAbort', transaction)).toBe(true);
  // Discarding the result must end that transaction, or the next begin would be refused as busy.
  session.discardResult(await begin());
  transaction = await begin();
  await call('txSecretApply', transaction, CHANGE);
  expect(await call('txCommit', transaction)).toEqual({ files: 0, settings: 0, secrets: 1 });
  expect(states).toEqual(['staged', 'returned', 'staged', 'returned', 'staged', 'released']);
  expect(host.store.get('notes:token', 'machine')).toBe('sesame');
});

// The second begin is the proof: while the first transaction was open it would be refused as busy.
// The staged draft must come back as well.
test('a setting for the wrong layer ends its transaction, so that the session can begin another at once', async () => {
  const { states, call, begin } = openSession();
  const transaction = await begin();
  await call('txSecretApply', transaction, CHANGE);
  await expect(call('txSetSetting', transaction, 'a', 1, 'machine')).rejects.toThrow('in the project layer');
  expect([typeof (await begin()), states]).toEqual(['object', ['staged', 'returned']]);
});

test('a foreign caller, a wrong revision and a draft without a gesture leave the transaction open; the session’s end does not', async () => {
  const { host, session, states, call, callAs, begin } = openSession();
  const transaction = (await begin()) as object;
  const assertForeground = (): never => {
    throw new Error('no gesture');
  };
  await expect(callAs({ installationId: 'other' })('txCommit', transaction)).rejects.toThrow('another session');
  // Only the revision in the handle differs, which is enough for the commit to find no
  // transaction.
  await expect(call('txCommit', { ...transaction, revision: 'r'.repeat(43) })).rejects.toThrow('no open transaction');
  await expect(callAs({ assertForeground })('txSecretApply', transaction, CHANGE)).rejects.toThrow('no gesture');
  // No draft was staged by the refused calls, and the plugin still has its one transaction, which
  // disposing the session then ends.
  expect([states, host.transactions.count('notes')]).toEqual([[], 1]);
  session.dispose();
  expect(host.transactions.count('notes')).toBe(0);
});
