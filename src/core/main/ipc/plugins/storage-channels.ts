/** The window's road to a plugin's storage transactions and secret slots. */
import type { Call, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import {
  pluginSecretChannels as secretRows,
  pluginStorageChannels as storageRows,
  pluginStorageSessionChannels as sessionRows,
} from '#contracts/shared/channels/plugins/storage.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import type { PluginSecretActor } from '../../plugin-host/secrets/contract.ts';
import type { PluginSecrets } from '../../plugin-host/secrets/effects.ts';
import type { PluginSecretDraftSessions } from '../../plugin-host/secrets/session-drafts.ts';
import type { PluginStorageEffects } from '../../plugin-host/storage/transactions/effects.ts';
import { GENERATION_FENCED } from '../../filesystem/access/workspace-frame.ts';
import { storageFailureCode } from './storage-data-plane.ts';

export interface PluginStorageChannelPorts {
  readonly channels: ChannelRegistrar;
  readonly principals: IpcPluginPrincipals;
  readonly windowOwnerId: (page: Page) => string;
}

/**
 * What a channel calls. `handlersFor` makes it from an `Effect` by turning the call and the
 * principal into one actor; the remaining arguments pass through unchanged.
 */
type Handler<Rest extends unknown[], Answer> = (
  call: Call,
  principal: PluginPrincipal,
  ...rest: Rest
) => Promise<Answer>;
type Effect<Rest extends unknown[], Answer> = (actor: PluginSecretActor, ...rest: Rest) => Answer | Promise<Answer>;

/** The window hands a failure's text on to the plugin, and that of a file error names a path. */
function withoutPaths(error: unknown): unknown {
  // Errors without a code of ours, and those whose text already begins with it, pass unchanged.
  // Others get a new text: a failure with the code 'ipcErrors.secretStoreFull' becomes an error
  // that says just 'secret_slot_capacity'.
  const code = storageFailureCode(error);
  if (code === null || (error as Error).message.startsWith(code)) return error;
  // A TypeError keeps its message behind the code; of any other error only the code remains.
  const text = error instanceof TypeError ? `${code}: ${error.message}` : code;
  // The first error stays attached as the cause, and the code is also set as a property, so nobody
  // has to parse the text.
  return Object.assign(new Error(text, { cause: error }), { code });
}

/**
 * `resolve` sets how strict the handlers are. It runs when the call comes in and again at each
 * `assertCurrent`, so a right that is withdrawn midway stops the effect at its next check.
 */
function handlersFor(ports: PluginStorageChannelPorts, resolve: (page: Page, principal: PluginPrincipal) => string) {
  function storageActor(call: Call, principal: PluginPrincipal): PluginSecretActor {
    const { page, signal } = call;
    const pluginId = resolve(page, principal);
    // Holds only while the call is current, the page lives and the principal still stands for the
    // same plugin. Effects get it as part of the actor, so that they can ask again after waiting.
    const assertCurrent = (): void => {
      call.assertCurrent();
      if (page.destroyed || resolve(page, principal) !== pluginId) throw new Error(GENERATION_FENCED);
    };
    return { pluginId, senderId: page.id, ownerId: ports.windowOwnerId(page), signal, assertCurrent };
  }
  return <Rest extends unknown[], Answer>(effect: Effect<Rest, Answer>): Handler<Rest, Answer> =>
    async (call, principal, ...rest) => {
      // The actor is made inside the try, so a refused principal goes through `withoutPaths` too.
      // The `await` matters: without it, a rejected effect would slip past the catch.
      try {
        return await effect(storageActor(call, principal), ...rest);
      } catch (error) {
        throw withoutPaths(error);
      }
    };
}

/** For a plugin that may have ended. All that an ended bearer held has gone with it. */
function closersFor(ports: PluginStorageChannelPorts) {
  const { principals, resolveIssuedPrincipal } = ports.principals;
  const issued = handlersFor(ports, resolveIssuedPrincipal);
  return <Rest extends unknown[]>(effect: Effect<Rest, void>): Handler<Rest, void> =>
    async (call, principal, ...rest) => {
      // For a revoked principal the call ends quietly, without running the effect or throwing, as
      // there is nothing left to close. Otherwise the issued principal suffices, which a plugin
      // that has ended may still have.
      if (!principals.revocationOf(call.page, principal)) await issued(effect)(call, principal, ...rest);
    };
}

export function registerStorageTransactionIpc(ports: PluginStorageChannelPorts, effects: PluginStorageEffects): void {
  const { channels } = ports;
  // All steps of a transaction but the abort need a principal that `resolvePluginPrincipal`
  // accepts.
  const running = handlersFor(ports, ports.principals.resolvePluginPrincipal);
  channels.handle(storageRows.pluginStorageRevision, running(effects.revision));
  channels.handle(storageRows.pluginStorageBegin, running(effects.begin));
  channels.handle(storageRows.pluginStorageRead, running(effects.read));
  channels.handle(storageRows.pluginStorageList, running(effects.list));
  channels.handle(storageRows.pluginStorageWrite, running(effects.write));
  channels.handle(storageRows.pluginStorageRemove, running(effects.remove));
  channels.handle(storageRows.pluginStorageSetSetting, running(effects.setSetting));
  channels.handle(storageRows.pluginStorageCommit, running(effects.commit));
  // Aborting only gives something up, so it has to work for a plugin that ended in the middle of
  // its transaction.
  channels.handle(storageRows.pluginStorageAbort, closersFor(ports)(effects.abort));
}

export function registerPluginSecretIpc(
  ports: PluginStorageChannelPorts,
  secrets: PluginSecrets,
  sessions: PluginSecretDraftSessions,
): void {
  const { channels, principals } = ports;
  // `assertCapability` takes the place of the resolver and returns the plugin's id. As
  // `assertCurrent` calls it again, withdrawing the 'secrets' capability also stops effects that
  // are already running, at their next check.
  const allowed = handlersFor(ports, (page, principal) => principals.assertCapability(page, principal, 'secrets'));
  const closing = closersFor(ports);
  channels.handle(secretRows.pluginSecretRef, allowed(secrets.ref));
  channels.handle(secretRows.pluginSecretApplyMany, allowed(secrets.applyMany));
  channels.handle(secretRows.pluginSecretRevertApply, allowed(secrets.revertApply));
  channels.handle(secretRows.pluginSecretDeleteRef, allowed(secrets.deleteRef));
  channels.handle(secretRows.pluginSecretStoreCaptured, allowed(secrets.storeCaptured));
  channels.handle(secretRows.pluginSecretImportDraft, allowed(secrets.importDraft));
  channels.handle(secretRows.pluginSecretImportResource, allowed(secrets.importResource));
  channels.handle(secretRows.pluginSecretAdoptLegacy, allowed(secrets.adoptLegacy));
  channels.handle(secretRows.pluginSecretTxApply, allowed(secrets.staging.apply));
  channels.handle(secretRows.pluginSecretTxDelete, allowed(secrets.staging.delete));
  channels.handle(secretRows.pluginSecretTxStoreCaptured, allowed(secrets.staging.storeCaptured));
  channels.handle(secretRows.pluginSecretTxImportResource, allowed(secrets.staging.importResource));
  // The handler calls its effect as a plain function, so these two methods have to be bound to
  // their objects first. They only close things, hence `closing` and no capability.
  channels.handle(
    secretRows.pluginSecretCloseCaptured,
    closing(secrets.captured.retireCaptured.bind(secrets.captured)),
  );
  channels.handle(secretRows.pluginSecretCloseImported, closing(secrets.imported.close.bind(secrets.imported)));
  // A draft needs no capability: any form may have a masked field.
  channels.handle(sessionRows.pluginSecretDraftIngress, ({ page }, principal, generation, update) => {
    const pluginId = principals.resolveIssuedPrincipal(page, principal);
    // Owner, plugin and generation together pick the session, so an update from an earlier
    // generation isn't looked up under a later one.
    sessions.of({ ownerId: ports.windowOwnerId(page), pluginId, generation }).accept(update);
  });
}
