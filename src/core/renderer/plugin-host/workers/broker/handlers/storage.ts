/*
 * Runs a plugin's storage transactions against the host api, from begin through reads and writes
 * to commit or abort. The worker holds a ref, and each step inside a transaction turns that ref
 * into the transaction's id before it asks the host. Secret drafts are tied to the same
 * transaction: applying a secret stages its draft, and the bridge gets callbacks to return or
 * release drafts.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { draftWire } from '../../bridges/draft-bindings.ts';
import { secretCallPorts } from '../../bridges/secret-call-ports.ts';
import {
  abortWorkerStorageTx,
  beginWorkerStorageTx,
  commitWorkerStorageTx,
  underTransaction,
} from '../../bridges/storage-transactions.ts';
import type { BrokerCall, BrokerHandlers } from '../contract.ts';

function within(
  { host, api, principal }: BrokerCall,
  ref: unknown,
  ask: (api: HostApi, ...transaction: [principal: BrokerCall['principal'], txId: string]) => Promise<unknown>,
): Promise<unknown> {
  // The principal and the id arrive in `ask` as one rest tuple, so a handler spreads them ahead of
  // its own arguments: a read of path p becomes pluginStorageRead(principal, txId, p).
  return underTransaction(host.refs, ref, (txId) => ask(api, principal, txId));
}

/** A plugin's storage transactions, for a session in which the host process doesn't take these calls itself. */
export const storage: BrokerHandlers = {
  'storage.revision': ({ api, principal }) => api.pluginStorageRevision(principal),
  'storage.txBegin': ({ host, api, principal }, [expected]) =>
    beginWorkerStorageTx(host.refs, api, principal, expected, {
      // Returned drafts are marked by state and not released here, unlike those handed to the
      // commit's callback.
      returnDrafts: (handles) =>
        handles.forEach((handle) => host.secretDrafts.applyMainState({ handle, state: 'returned' })),
    }),
  'storage.txRead': (call, [ref, path]) => within(call, ref, (api, ...tx) => api.pluginStorageRead(...tx, path)),
  'storage.txList': (call, [ref, path]) => within(call, ref, (api, ...tx) => api.pluginStorageList(...tx, path)),
  'storage.txWrite': (call, [ref, ...file]) =>
    within(call, ref, (api, ...tx) => api.pluginStorageWrite(...tx, ...file)),
  'storage.txRemove': (call, [ref, path]) => within(call, ref, (api, ...tx) => api.pluginStorageRemove(...tx, path)),
  'storage.txSetSetting': (call, [ref, ...setting]) =>
    within(call, ref, (api, ...tx) => api.pluginStorageSetSetting(...tx, ...setting)),
  'storage.txSecretApply'({ host, api, principal, invocation }, [ref, change]) {
    const ports = secretCallPorts(host, principal, invocation);
    const { value } = change;
    return ports.underTransaction(ref, async (txId) => {
      // A draft is a window-side ref, so its wire form is sent in its place; another kind of value
      // goes as it came.
      const wire = 'draft' in value ? draftWire(ports, value.draft) : value;
      const staged = await api.pluginSecretTxApply(principal, txId, { ...change, value: wire });
      // The draft is staged after the host has taken the change. If the apply throws, this line
      // isn't reached and the draft isn't tied to the transaction.
      if ('draft' in value) ports.stageDraft(ref, value.draft);
      return staged;
    });
  },
  'storage.txCommit': ({ host, api, principal }, [ref]) =>
    commitWorkerStorageTx(host.refs, api, principal, ref, {
      releaseDrafts: (handles) => handles.forEach((handle) => host.secretDrafts.release(handle)),
    }),
  'storage.txAbort': ({ host, api, principal }, [ref]) => abortWorkerStorageTx(host.refs, api, principal, ref),
};
