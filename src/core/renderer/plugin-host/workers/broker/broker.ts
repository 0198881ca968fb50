/** Where every call of a plugin that the host process doesn't serve itself enters the window. */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { joinFamilies, ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { isPluginWorkerBrokerCall, PLUGIN_WORKER_METHOD_POLICY } from '#contracts/plugin-api/workers/methods/table.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { assertPluginWorkerMethodServed } from '#core/shared/plugin-api/workers/served-methods.ts';
import type { PluginWorkerRequest } from '../request.ts';
import { bindBrokerEffect, createBrokerEffectPorts } from './broker-effect.ts';
import { createWorkerBrokerHost, type PluginComputePort } from './broker-host.ts';
import type { BrokerCall, BrokerEffect } from './contract.ts';
import * as families from './families.ts';

type Handler = (call: BrokerCall, args: readonly unknown[]) => unknown;

/** Method name → its one handler. */
export const HANDWRITTEN_DISPATCH = joinFamilies<Handler>(
  families as unknown as Readonly<Record<string, Readonly<Record<string, Handler>>>>,
);

/**
 * Undefined for a method without a handler, which `call` turns into an error.
 */
export function pluginWorkerBrokerDispatch(method: string): Handler | undefined {
  return ownRow(HANDWRITTEN_DISPATCH, method);
}

export type PluginWorkerBrokerOptions = Pick<
  BrokerCall,
  'manifest' | 'principal' | 'tier' | 'host' | 'onSettingChanged'
> &
  Pick<PluginWorkerRequest, 'workspaceAccess'>;

export interface PluginWorkerBroker {
  /** `args` are as the worker sent them. A refused call has had no effect. */
  call(method: string, args: unknown, invocation?: string, effect?: BrokerEffect): Promise<unknown>;
}

/**
 * Every check runs before the handler: method and tier, workspace access, arguments, scope, then
 * whether a handler exists. Keep new checks above the handler too, since a refused call must have
 * had no effect.
 */
export function createPluginWorkerBroker(options: PluginWorkerBrokerOptions): PluginWorkerBroker {
  const { manifest, principal, tier, host } = options;
  const { api } = host.internals;
  const capabilities = new Set(pluginDeclaredCapabilities(manifest));
  // Built once per broker. It only prepares the cancel routes and calls nothing on the host.
  const effectPorts = createBrokerEffectPorts(api, principal, manifest.id, host);
  return Object.freeze({
    async call(method, args, invocation, effect) {
      assertPluginWorkerMethodServed(method, tier, manifest);
      const capability = PLUGIN_WORKER_METHOD_POLICY[method]?.capability;
      // Refuses even a plugin that has declared the capability, when its access to the workspace
      // is denied.
      if (capability === 'files-workspace' && options.workspaceAccess === 'denied') {
        throw new Error(t('ipcErrors.capabilityDenied', { plugin: manifest.id, capability }));
      }
      // The worker's arguments are unproved up to here. The cast to an array further down relies
      // on this check.
      if (!isPluginWorkerBrokerCall(method, args)) {
        throw new Error(`Plugin ${manifest.id} sent an invalid ${method} call`);
      }
      // A detached child can be closed also after its scope has ended.
      if (method !== 'scope.detach.close') host.scopes.assertCallable(invocation, PLUGIN_WORKER_METHOD_POLICY[method]);
      // A method can have a row in the policy table and still no handler in this window.
      const handler = pluginWorkerBrokerDispatch(method);
      if (!handler) throw new Error(`Host method ${method} is not served in this window`);
      // Throws if the call has been aborted already. It may also fill in an id: `http.request`
      // with `[{}]` and request '7' becomes `[{}, 'broker-7']`. The handler has to get
      // `binding.args`, or an abort would cancel an id that was never sent.
      const binding = bindBrokerEffect(effect, method, args as readonly unknown[], effectPorts);
      try {
        effect?.signal.throwIfAborted();
        // The await keeps the abort listener in place until the handler has settled. A bare return
        // would dispose of it while the work still runs. Only undefined and null become null; 0,
        // false and an empty string pass through.
        return (await handler({ ...options, method, capabilities, api, invocation, effect }, binding.args)) ?? null;
      } finally {
        // Runs after a failure as well, so a late abort can't cancel work that has ended.
        binding.dispose();
      }
    },
  } satisfies PluginWorkerBroker);
}

/**
 * Builds a host of its own for each request, so two brokers never share one.
 */
export function pluginWorkerBrokerFor(
  request: PluginWorkerRequest,
  tier: PluginTrustTier,
  compute?: PluginComputePort,
): PluginWorkerBroker {
  const { entry, workspaceAccess, onSettingChanged } = request;
  const host = createWorkerBrokerHost(request, compute);
  return createPluginWorkerBroker({
    manifest: entry.manifest,
    principal: entry.principal,
    tier,
    host,
    workspaceAccess,
    onSettingChanged,
  });
}
