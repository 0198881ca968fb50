/*
 * Gives operations on secrets their access to one plugin's drafts and storage transactions. The
 * ports are closures over the broker host, so they read its state when they are called, not when
 * they are made. A draft that enters through them is tied to the invocation that brought it, and
 * its ref is returned only after the flush to the host has settled.
 */
import type { SecretDraftRef } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginBrokerHost } from '../broker/broker-host.ts';
import type { PluginImportedSecret } from '../secret-drafts/store.ts';
import { noteStagedDraft, underTransaction } from './storage-transactions.ts';

/** One count for all plugins of the window. */
let importedDrafts = 0;

/** Lets a new draft end with its dispatch, and settles when the host knows it. */
export async function holdDraft(
  { scopes, secretDrafts }: PluginBrokerHost,
  invocation: string | undefined,
  name: string,
): Promise<void> {
  // Ownership comes before the wait, so a dispatch that ends meanwhile can still release the
  // draft. If either step fails the draft is released here, and the caller gets the error.
  try {
    scopes.own(invocation, 'handle', () => secretDrafts.release(name));
    await secretDrafts.flushMainIngress();
  } catch (error) {
    secretDrafts.release(name);
    throw error;
  }
}

/** What an operation on secrets may do with the calling plugin's drafts and transactions. */
export function secretCallPorts(host: PluginBrokerHost, principal: PluginPrincipal, invocation: string | undefined) {
  const { secretDrafts, refs, actions } = host;
  return {
    principal,
    acting: () => actions.acting(),
    draftValue: (handle: string) => secretDrafts.use(handle, (value) => value),
    draftImported: (handle: string) => secretDrafts.importedOf(handle),
    // The transaction takes note of the draft first. If that throws, the draft is not marked as
    // staged.
    stageDraft(transaction: unknown, handle: string): void {
      noteStagedDraft(refs, transaction, handle);
      secretDrafts.markStaged(handle);
    },
    async adoptImported(imported: PluginImportedSecret): Promise<SecretDraftRef> {
      // The shared count keeps names apart across plugins: the first import is `imported-1`, the
      // next `imported-2`, whichever plugin makes it.
      const name = `imported-${++importedDrafts}`;
      const { api } = host.internals;
      // Handed to the store along with the draft, to close the host's own handle for the imported
      // secret.
      const close = (): void => void endQuietly(() => api.pluginSecretCloseImported(principal, imported.handle));
      const ref = secretDrafts.adoptImported(name, imported, close);
      await holdDraft(host, invocation, name);
      return ref;
    },
    underTransaction: <Result>(transaction: unknown, call: (txId: string) => Promise<Result>) =>
      underTransaction(refs, transaction, call),
  };
}
