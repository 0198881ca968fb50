/*
 * Serves a plugin's storage transactions and secret slots to its container session from the main
 * process, and names the failures that a plugin may learn of. For each session the factory opens
 * the drafts, builds a storage session on them and joins three binders into a single `bind`. Draft
 * states and committed settings travel the other way, as events to the session's page. The
 * window's storage channels use the same failure codes, so a plugin meets one vocabulary on either
 * road.
 */
import { PluginStorageTxError } from '#contracts/plugin-api/storage/transactions.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginStorageSessionChannels as rows } from '#contracts/shared/channels/plugins/storage.ts';
import type { PluginStorageSettingsProjection } from '#contracts/plugin-api/secrets/projections.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { firstBinderOf } from '../../plugin-host/resources/broker/binder.ts';
import { pluginResourceFailureCode } from '../../plugin-host/resources/errors.ts';
import type { PluginCallActor, PluginDataPlaneFamily } from '../../plugin-host/runtime/broker/contract.ts';
import { bindMainPluginSecrets, bindMainPluginStorageSecrets } from '../../plugin-host/secrets/broker-methods.ts';
import type { PluginSecretActor } from '../../plugin-host/secrets/contract.ts';
import type { PluginSecrets } from '../../plugin-host/secrets/effects.ts';
import { PluginSecretError } from '../../plugin-host/secrets/errors.ts';
import type { PluginSecretDraftSessions } from '../../plugin-host/secrets/session-drafts.ts';
import { PluginScopeError } from '../../plugin-host/storage/scope-policy.ts';
import { PluginStorageArgumentError } from '../../plugin-host/storage/transactions/contract.ts';
import type { PluginStorageEffects } from '../../plugin-host/storage/transactions/effects.ts';
import { createMainPluginStorageSession } from '../../plugin-host/storage/transactions/session.ts';
import { UnreadableSecretsError } from '../../settings/secrets/secrets-file.ts';

export interface PluginStorageFamilyPorts {
  readonly effects: PluginStorageEffects;
  readonly secrets: PluginSecrets;
  readonly draftSessions: PluginSecretDraftSessions;
  readonly principals: Pick<IpcPluginPrincipals, 'assertCapability'>;
  readonly clock: Clock;
  /** In the asking window's project. */
  readonly pluginConfig: (pluginId: string) => Readonly<Record<string, unknown>>;
  readonly reportFailure: (error: unknown) => void;
}

/**
 * Errors of these classes carry a code that is already meant for plugins, so it's passed on as it
 * is.
 */
const REFUSALS = [PluginStorageTxError, PluginStorageArgumentError, PluginScopeError, PluginSecretError];
/** What the stores say in the person's words, with the name of their file. */
const STORE_FAILURES = new Map([
  ['ipcErrors.secretStoreFull', 'secret_slot_capacity'],
  ['ipcErrors.secretsFileUnreadable', 'secret_store_unavailable'],
  ['ipcErrors.encryptionUnavailable', 'secret_store_unavailable'],
  ['ENEWERSETTINGS', 'EINVAL'],
  ['EINVAL', 'EINVAL'],
  ['EBUSY', 'EBUSY'],
]);

/** The code by which a plugin may learn of a failure of its storage or secrets; null for any other. */
export function storageFailureCode(error: unknown): string | null {
  // The order runs from the most specific to the most general: own refusals, the unreadable
  // secrets file, the table by code, then the resource errors. 'ENEWERSETTINGS', for example,
  // comes out as 'EINVAL', while a code that the table lacks is left to
  // `pluginResourceFailureCode`.
  if (REFUSALS.some((refusal) => error instanceof refusal)) return (error as { code: string }).code;
  if (error instanceof UnreadableSecretsError) return 'secret_store_unavailable';
  return STORE_FAILURES.get(errorCode(error) ?? '') ?? pluginResourceFailureCode(error);
}

/** The methods on storage transactions and secret slots, which the host serves without the window. */
export function createPluginStorageFamily(ports: PluginStorageFamilyPorts): PluginDataPlaneFamily {
  const { effects, secrets, clock, reportFailure } = ports;
  return (session) => {
    const { page, principal, pluginId, installationId, ownerId, generation } = session;
    // Opened before the storage session, which needs the drafts. Each state is sent with the
    // plugin and the generation, so the window can tell which session it belongs to.
    const opened = ports.draftSessions.open(session, (handle, state) =>
      sendEvent(page, rows.onPluginSecretDraftState, { pluginId, generation, handle, state }),
    );
    const { drafts } = opened;
    // Shared by the storage session and the secret actors, so both act for the same plugin, owner
    // and sender.
    const identity = { pluginId, ownerId, senderId: page.id };
    const storage = createMainPluginStorageSession({
      ...identity,
      installationId,
      effects,
      drafts,
      clock,
      reportFailure,
      assertCurrent: () => session.assertCurrent(),
      // The settings are read afresh after the commit, so the window gets the whole configuration
      // as it now stands and not just what the transaction wrote.
      onSettingsCommitted() {
        const settings = ports.pluginConfig(pluginId) as PluginStorageSettingsProjection['settings'];
        sendEvent(page, rows.onPluginStorageSettings, { pluginId, generation, settings });
      },
    });
    // The capability is checked at once, before an actor exists, and again whenever the effect
    // calls `assertCurrent`. A plugin that loses 'secrets' during a call is therefore stopped at
    // the next check.
    function actorOf(actor: PluginCallActor): PluginSecretActor {
      const assertCurrent = (): void => {
        actor.assertCurrent();
        ports.principals.assertCapability(page, principal, 'secrets');
      };
      assertCurrent();
      return { ...identity, signal: actor.signal, assertCurrent };
    }
    const methodPorts = { secrets, drafts, actorOf };
    // The third binder also gets the storage session, so secrets that are part of a transaction
    // meet the same session as the plain storage methods.
    const binders = [
      storage.bind,
      bindMainPluginSecrets(methodPorts),
      bindMainPluginStorageSecrets(methodPorts, storage),
    ];
    return {
      bind: firstBinderOf(binders),
      onUndeliveredResult: storage.discardResult,
      failureCode: storageFailureCode,
      // The storage session holds the drafts, so it ends before they are closed.
      dispose() {
        storage.dispose();
        opened.close();
      },
    };
  };
}
