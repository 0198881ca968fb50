import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { resolvePluginServiceDelegatedEffect } from '#contracts/plugin-api/services/delegation.ts';
import { planPluginTunnel } from '#contracts/plugin-api/tunnels/plan.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import type { TunnelDelegation } from './broker.ts';
import type { TunnelCatalogue } from './catalogue.ts';
import { TunnelError } from './errors.ts';

export interface DelegatedTunnelPlugins {
  readonly catalogue: Pick<TunnelCatalogue, 'productTunnelRow'>;
  admittedManifest(pluginId: string): PluginManifest | null;
  isBuiltin(pluginId: string): boolean;
}

/** Whether a provider may open this on its consumer's call, by what both plugins' manifests say now. */
export function assertDelegatedTunnelPlan(
  plugins: DelegatedTunnelPlugins,
  provider: { readonly packageId: string },
  consumer: { readonly packageId: string },
  request: PluginTunnelRequest,
  delegation: Pick<TunnelDelegation, 'service' | 'contractDigest' | 'operationId'>,
): void {
  const row = plugins.catalogue.productTunnelRow(request.operationId);
  const provided = plugins.admittedManifest(provider.packageId);
  const required = plugins.admittedManifest(consumer.packageId);
  const isMeant = ({ name }: { readonly name: string }): boolean =>
    canonicalPluginServiceName(name) === canonicalPluginServiceName(delegation.service);
  const declaration = provided?.services?.provides?.find(isMeant);
  const requirement = required?.services?.requires?.find(isMeant);
  if (row?.authorization !== 'delegated-service' || !provided || !required || !declaration || !requirement) {
    throw new TunnelError('tunnel_delegation_invalid');
  }
  const effect = resolvePluginServiceDelegatedEffect({
    contractDigest: delegation.contractDigest,
    operation: { id: delegation.operationId, delegatedEffect: 'network-tunnel' },
    provider: {
      tier: plugins.isBuiltin(provider.packageId) ? 'product' : 'standard',
      capabilities: pluginDeclaredCapabilities(provided),
      effectBindings: declaration.effectBindings,
    },
    consumer: {
      capabilities: pluginDeclaredCapabilities(required),
      delegatedEffects: requirement.delegatedEffects,
    },
    // The window has spent it before the request came here.
    actionSlots: ['service-gesture'],
  });
  const { localToolId, operationId, class: tunnelClass, targetIds, addressFamilies } = row;
  const { refusal } = planPluginTunnel({
    effect,
    request,
    nowMs: Date.now(),
    declaration: {
      localToolId,
      operationId,
      class: tunnelClass,
      targetIds,
      bindScope: 'loopback',
      params: [{ id: 'addressFamily', values: addressFamilies }],
      bindingIds: [],
    },
  });
  if (refusal !== null) throw new TunnelError(effect.refusal ?? refusal);
}
