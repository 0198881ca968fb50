/*
 * Builds, for each plugin session, the object through which the plugin reaches HTTP and git. The
 * outer function takes the host's ports once; the inner one fixes the session's page, principal
 * and owner, and wires requests, streams, scoped transfers and git to them. Calls come in through
 * `bind`, which is made of the four binders. Revoking the right to HTTP aborts the plugin's work
 * but leaves the session standing, while `dispose` ends the session's own parts.
 */
import type { NativeExecResult } from '#contracts/plugin-api/native/results.ts';
import type { ExecOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { PageRooms } from '../../windows/page-rooms.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { firstBinderOf } from '../../plugin-host/resources/broker/binder.ts';
import type {
  PluginCallActor,
  PluginDataPlaneFamily,
  PluginDataPlaneSession,
} from '../../plugin-host/runtime/broker/contract.ts';
import { createPluginMainGitSession } from '../../plugin-host/runtime/native/git-session.ts';
import type { PluginSecrets } from '../../plugin-host/secrets/effects.ts';
import type { PluginSecretDraftSessions } from '../../plugin-host/secrets/session-drafts.ts';
import { bindMainPluginHttp } from '../../plugin-host/transfers/http/broker-methods.ts';
import type { PluginHttpTransfers } from '../../plugin-host/transfers/http/downloads/transfers.ts';
import type { PluginHttpCall, PluginHttpEffects } from '../../plugin-host/transfers/http/effects.ts';
import { pluginHttpFailureCode, ScopedHttpError } from '../../plugin-host/transfers/http/errors.ts';
import { createPluginScopedHttpSession } from '../../plugin-host/transfers/http/scoped/session.ts';
import { createMainPluginHttpStreamSession } from '../../plugin-host/transfers/http/streams/session.ts';
import type { PluginNetwork } from './register-network-ipc.ts';

/**
 * The picked types name just the methods used here, so a caller can hand over narrower objects
 * than the full services.
 */
export interface PluginHttpFamilyPorts extends PluginNetwork {
  readonly effects: PluginHttpEffects;
  readonly transfers: Pick<PluginHttpTransfers, 'discard' | 'forget' | 'running'>;
  readonly captured: Pick<PluginSecrets['captured'], 'retireCaptured'>;
  readonly draftSessions: PluginSecretDraftSessions;
  readonly principals: Pick<IpcPluginPrincipals, 'assertCapability'>;
  readonly rooms: Pick<PageRooms, 'resourcesFor'>;
  readonly currentFolder: () => string | undefined;
  /** As the window's own road runs a plugin's command. */
  readonly exec: (
    session: PluginDataPlaneSession,
    actor: PluginCallActor,
    command: string,
    args: readonly string[],
    cwd: string,
    options: ExecOptions,
    requestId?: string,
  ) => Promise<NativeExecResult>;
  /** Calls `close` when the person takes the plugin's right to HTTP away. The answer stops that. */
  readonly whileAllowed: (installationId: string, close: () => unknown) => () => void;
  readonly reportFailure: (error: unknown) => void;
}

/** Requests, streams, downloads and git, which the host serves without the window. */
export function createPluginHttpFamily(ports: PluginHttpFamilyPorts): PluginDataPlaneFamily {
  const { requests, streams, transfers, reportFailure } = ports;
  return (session) => {
    const { page, principal, pluginId, ownerId, generation } = session;
    const holder = { ownerId, pluginId };
    // Plugins choose their ids by themselves, and all of a window's requests share one table.
    const privateId = (id: string): string => `${generation}:${id}`;
    const optionalId = (id: string | undefined): string | undefined => (id === undefined ? undefined : privateId(id));

    // Makes the context for one HTTP effect. It carries two lifetimes: the actor's signal and
    // check end with the call, while `persistent` follows the session for work that outlives the
    // call.
    function callOf(actor: PluginCallActor, persistent: AbortSignal): PluginHttpCall {
      // An actor of another plugin or owner is refused before any context exists.
      if (actor.pluginId !== pluginId || actor.ownerId !== ownerId) {
        throw new ScopedHttpError('plugin_principal_denied', 'the HTTP session belongs to another principal');
      }
      return {
        ...holder,
        signal: actor.signal,
        assertCurrent: () => actor.assertCurrent(),
        assertCapability: (capability) => void ports.principals.assertCapability(page, principal, capability),
        room: ports.rooms.resourcesFor(page),
        persistent: { signal: persistent, assertCurrent: () => session.assertCurrent() },
      };
    }

    const streaming = createMainPluginHttpStreamSession({
      generation,
      assertCurrent: () => session.assertCurrent(),
      start: (id, request, tell, control) => streams.stream(page, id, request, principal, tell, control),
      cancel: async (id) => streams.cancel(page, id, principal),
      // Resolves when the message is discarded as well, so a stream that waits for its delivery
      // does not hang on a message that will never arrive.
      post: (message) =>
        new Promise<void>((resolve) =>
          session.post(message, { dispatched: () => resolve(), discarded: () => resolve() }),
        ),
      reportFailure,
    });
    const scoped = createPluginScopedHttpSession({
      effects: ports.effects,
      callOf,
      requestIdOf: privateId,
      drafts: () => ports.draftSessions.of(session),
      retireTransfer: (owner, ref) => transfers.discard(owner, ref),
      retireCaptured: (owner, ref) => ports.captured.retireCaptured(owner, ref),
      reportFailure,
    });
    const git = createPluginMainGitSession({
      currentFolder: ports.currentFolder,
      // Adds this session in front of the git command, so the port knows for whom it runs.
      exec: (actor, ...command) => ports.exec(session, actor, ...command),
    });
    /** Each tells the plugin in its own way that it has ended. */
    const stopWatching = ports.whileAllowed(session.installationId, () => {
      const { streams: open, requests: sent } = ports.rooms.resourcesFor(page);
      // The lists are copied before aborting, because an abort may take entries out of the maps
      // while the loop runs.
      for (const work of [...open.values(), ...sent.values()]) {
        // The room holds the work of the whole page, so other plugins' requests and streams are
        // passed over.
        if (work.pluginId === pluginId) work.controller.abort('cancelled');
      }
      // Transfers are not in those two maps and are dropped separately, by owner and plugin.
      return transfers.forget(ownerId, pluginId);
    });
    const binders = [
      bindMainPluginHttp({
        // A request without an id stays without one; prefixing it would give all such requests the
        // key `3:undefined`.
        request: (options, id, actor) => requests.request(page, options, principal, optionalId(id), actor),
        requestResources: (options, parts, id, actor) =>
          requests.requestResources(page, options, parts, principal, optionalId(id), actor),
        // Needs the same prefix as the request was sent with, or it would find nothing to cancel.
        cancel: (id) => requests.cancel(page, privateId(id), principal),
      }),
      streaming.bind,
      scoped.bind,
      git.bind,
    ];
    return {
      // Counted afresh at each reading: open streams and running transfers. Plain requests are not
      // included.
      get active() {
        return streaming.active + transfers.running(holder);
      },
      bind: firstBinderOf(binders),
      onUndeliveredResult: scoped.discardResult,
      failureCode: pluginHttpFailureCode,
      dispose() {
        // Comes first, so a later change of the permission no longer reaches a session that is
        // gone.
        stopWatching();
        streaming.dispose();
        scoped.dispose();
        git.dispose();
      },
    };
  };
}
