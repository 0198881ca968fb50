/** What a plugin does under the origin scopes of its manifest, on either road: from its session or through its window. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type {
  PluginHttpTransferCreated,
  PluginHttpTransferView,
  ScopedHttpResult,
} from '#contracts/plugin-api/http/answers.ts';
import type { PluginHttpTransferOptions, PluginScopedHttpOptions } from '#contracts/plugin-api/http/request-options.ts';
import type { PageRoom } from '../../../windows/page-room.ts';
import type { PluginFileActor } from '../../resources/contract.ts';
import type { NotebookRemote } from '../../resources/notebook/session.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginSecretHolder } from '../../secrets/contract.ts';
import type { PluginSecrets } from '../../secrets/effects.ts';
import type { PluginHttpTransfers } from './downloads/transfers.ts';
import type { TransferRequest } from './downloads/record.ts';
import type { HttpAddressPolicy } from './network/addresses.ts';
import { enterRequest, type HttpCallControl } from './requests/flight.ts';
import {
  bindNotebookServer,
  NOTEBOOK_ORIGIN_SCOPE,
  NOTEBOOK_TOKEN_SLOT,
  type NotebookServer,
  notebookServerUrl,
} from './scoped/notebook.ts';
import type { ResolveSecretBinding } from './scoped/placements.ts';
import { declaredOriginScope, prepareScopedRequest, type ScopedTarget } from './scoped/prepare.ts';
import { runScopedHttpRequest, type ScopedRequestPorts } from './scoped/scoped-request.ts';

/** Who asks. Its check also proves that the plugin may still use HTTP. */
export interface PluginHttpCaller extends PluginSecretHolder, HttpCallControl {
  /** Throws unless the plugin may use it now. */
  assertCapability(capability: string): void;
}

/** A call that may be cancelled by its id, and may leave a download behind. */
export interface PluginHttpCall extends PluginHttpCaller {
  /**
   * Passed to `enterRequest` along with the request id, the plugin id and the controller. Without
   * a request id, `scoped` never touches the room.
   */
  readonly room: PageRoom;
  /** Lasts as long as what the call leaves behind may. */
  readonly persistent: HttpCallControl;
}

/**
 * Manifest, tier, private HTTP and partition are functions of the plugin id, not values, so each
 * request reads them as they stand then.
 */
export interface PluginHttpEffectPorts {
  readonly secrets: Pick<PluginSecrets, 'bindingValue' | 'takeHttpSlot' | 'leases'>;
  readonly scoped: ScopedRequestPorts;
  readonly transfers: PluginHttpTransfers;
  readonly manifest: (pluginId: string) => unknown;
  readonly tier: (pluginId: string) => PluginTrustTier;
  readonly privateHttp: (pluginId: string) => HttpAddressPolicy['privateHttp'];
  /**
   * Compared only for equality: a target remembers the partition it was built under and asks again
   * whenever its grants are read.
   */
  readonly originGrantPartition: (pluginId: string) => string;
  /** The origins that the person has added to a scope. */
  readonly granted: (pluginId: string, partition: string, scopeId: string) => readonly string[];
  /** Throws unless the plugin may write there. */
  readonly authorizeWrite: (destination: string, pluginId: string) => string;
}

/**
 * Derived from the returned object, so a method added there appears here without a second list to
 * keep in step.
 */
export type PluginHttpEffects = ReturnType<typeof createPluginHttpEffects>;

/**
 * Holds no state of its own. The request and transfer methods call `identify` before anything
 * else; `bindNotebook` leaves that to its `prepare`, which runs it for each request.
 */
export function createPluginHttpEffects(ports: PluginHttpEffectPorts) {
  const { secrets, transfers } = ports;

  // Scope and tier are read at once, but grants stay behind a function, so they are looked up when
  // needed. If the target was built under partition `a` and the port now answers `b`, the list is
  // empty, whatever either partition was granted.
  function targetOf({ pluginId }: PluginSecretHolder, scopeId: string): ScopedTarget {
    const partition = ports.originGrantPartition(pluginId);
    return {
      scope: declaredOriginScope(ports.manifest(pluginId), scopeId),
      tier: ports.tier(pluginId),
      // What was agreed to in one project counts for nothing once another one is open.
      grantedOrigins: () =>
        ports.originGrantPartition(pluginId) === partition ? ports.granted(pluginId, partition, scopeId) : [],
    };
  }

  // Copies just the two ids. Spreading or passing a whole call instead would carry its signal,
  // room and checks into things that outlive it.
  const holderOf = ({ ownerId, pluginId }: PluginSecretHolder): PluginSecretHolder => ({ ownerId, pluginId });
  // Takes the ids out first, so the resolver doesn't keep the call alive when a transfer holds on
  // to it.
  const resolverOf = (holder: PluginSecretHolder): ResolveSecretBinding => {
    const { ownerId, pluginId } = holder;
    return (binding, sink) => secrets.bindingValue({ ownerId, pluginId }, binding, sink);
  };
  const policyOf = ({ pluginId }: PluginSecretHolder): HttpAddressPolicy => ({
    privateHttp: ports.privateHttp(pluginId),
  });
  // The NUL keeps the pairs apart: owner `ab` with plugin `c` and owner `a` with plugin `bc` would
  // otherwise share the key `abc`. Whoever takes a slot must call the function it gets back.
  const takeSlot = ({ ownerId, pluginId }: PluginSecretHolder): (() => void) =>
    secrets.takeHttpSlot(`${ownerId}\0${pluginId}`);

  // Refuses by throwing, so it has to come before any slot is taken or any transfer is touched.
  function identify(caller: PluginHttpCaller): void {
    assertPluginCallCurrent(caller);
    caller.assertCapability('http');
  }

  function transferOf(
    call: PluginHttpCall,
    scopeId: string,
    url: string,
    options: PluginHttpTransferOptions,
  ): TransferRequest {
    // Even an empty `bindings` object counts here, since only a missing one is falsy.
    if (options.bindings) call.assertCapability('secrets');
    // The control is `call.persistent` and not the call, because the transfer may go on after the
    // call that made it has ended.
    return {
      ...holderOf(call),
      ...targetOf(call, scopeId),
      url,
      options,
      policy: policyOf(call),
      resolve: resolverOf(call),
      control: call.persistent,
    };
  }

  return {
    async scoped(
      call: PluginHttpCall,
      scopeId: string,
      url: string,
      options: PluginScopedHttpOptions = {},
      requestId?: string,
    ): Promise<ScopedHttpResult> {
      identify(call);
      // An empty list of capture ids needs no capability, as its length is 0.
      if (options.bindings || options.responseCaptureIds?.length) call.assertCapability('secrets');
      // Taken after the checks and outside the `try`: a refused call has no slot to give back, and
      // a failure to get one never reaches `release`.
      const release = takeSlot(call);
      // One controller joins two ways to stop: the call's own signal, and the entry made under the
      // request id.
      const controller = new AbortController();
      const cancel = (): void => controller.abort(call.signal.reason);
      // Stays a no-op when there is no request id or `enterRequest` throws, so the `finally` block
      // can call it regardless.
      let leave = (): void => {};
      try {
        call.signal.addEventListener('abort', cancel, { once: true });
        if (requestId !== undefined) leave = enterRequest(call.room, requestId, call.pluginId, controller);
        // The `await` matters: returning the bare promise would run `finally` at once and free the
        // slot while the request is still under way.
        return await runScopedHttpRequest(ports.scoped, {
          ...targetOf(call, scopeId),
          holder: holderOf(call),
          url,
          options,
          policy: policyOf(call),
          resolve: resolverOf(call),
          controller,
          assertCurrent: () => call.assertCurrent(),
        });
      } finally {
        // `once` drops the listener only after an abort; a request that ends normally has to
        // remove it here.
        call.signal.removeEventListener('abort', cancel);
        leave();
        release();
      }
    },

    create(
      call: PluginHttpCall,
      scopeId: string,
      url: string,
      saveTarget: PluginRef,
      options: PluginHttpTransferOptions = {},
    ): PluginHttpTransferCreated {
      identify(call);
      call.assertCapability('files');
      const { pluginId } = call;
      // Keeps only the plugin id, so the check can be run later without the call.
      const authorize = (destination: string): string => ports.authorizeWrite(destination, pluginId);
      return transfers.create(transferOf(call, scopeId, url, options), saveTarget, authorize);
    },
    // Unlike `create`, it takes no save target and so doesn't ask for the `files` capability.
    download(
      call: PluginHttpCall,
      scopeId: string,
      url: string,
      options: PluginHttpTransferOptions = {},
    ): PluginHttpTransferCreated {
      identify(call);
      return transfers.download(transferOf(call, scopeId, url, options));
    },
    start(call: PluginHttpCaller, transfer: unknown, expectedRevision: number): PluginHttpTransferView {
      identify(call);
      // The call goes along as the control of this step, apart from the persistent one given when
      // the transfer was made.
      return transfers.start(holderOf(call), transfer, expectedRevision, call);
    },
    claim(call: PluginHttpCaller, transfer: unknown, expectedRevision: number): PluginRef {
      identify(call);
      return transfers.claim(holderOf(call), transfer, expectedRevision);
    },
    snapshot(call: PluginHttpCaller, transfer: unknown): PluginHttpTransferView {
      identify(call);
      return transfers.snapshot(holderOf(call), transfer);
    },
    async watch(call: PluginHttpCaller, transfer: unknown, observedRevision: number): Promise<PluginHttpTransferView> {
      identify(call);
      return await transfers.watch(holderOf(call), transfer, observedRevision, call);
    },
    async cancel(call: PluginHttpCaller, transfer: unknown): Promise<PluginHttpTransferView> {
      identify(call);
      return await transfers.cancel(holderOf(call), transfer);
    },
    async close(call: PluginHttpCaller, transfer: unknown): Promise<void> {
      identify(call);
      await transfers.close(holderOf(call), transfer);
    },

    /** `callerOf` is asked again for every request to the server: a notebook outlives the worker that began it. */
    async bindNotebook(
      actor: PluginFileActor,
      server: NotebookServer,
      callerOf: (actor: PluginFileActor) => PluginHttpCaller,
    ): Promise<NotebookRemote> {
      const url = notebookServerUrl(server);
      const { secret } = server;
      // Secrets, scope and slots stay with the actor that bound the notebook, even when `callerOf`
      // later answers with another caller.
      const holder = holderOf(actor);
      return await bindNotebookServer({
        url,
        policy: policyOf(actor),
        resolve: ports.scoped.network?.resolve,
        assertCurrent: () => assertPluginCallCurrent(actor),
        takeSlot: () => takeSlot(holder),
        // The sink names generation and address: generation 3 gives `notebook:3:` and then the
        // URL, a missing one `notebook::`.
        openLease: (values) =>
          secrets.leases.open({ ...holder, sink: `notebook:${actor.generation ?? ''}:${url}`, values }),
        // Checks the present caller first, then builds the target anew, so manifest, tier and
        // partition are those of this request and not of the binding.
        prepare(control = actor) {
          const caller = callerOf(control);
          identify(caller);
          // Without a secret no capability is needed, and the spread below adds no `bindings`.
          if (secret) caller.assertCapability('secrets');
          return prepareScopedRequest(
            targetOf(holder, NOTEBOOK_ORIGIN_SCOPE),
            url,
            {
              method: 'GET',
              headers: { accept: 'application/json' },
              ...(secret && { bindings: { [NOTEBOOK_TOKEN_SLOT]: { secret } } }),
            },
            resolverOf(holder),
          );
        },
      });
    },
  };
}
