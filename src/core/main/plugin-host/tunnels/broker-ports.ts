/** What the tunnels ask of the plugins, of their saved connections and of the person. */
import { networkInterfaces } from 'node:os';
import path from 'node:path';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { HostCodec } from '../services/contract.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, ShellWindow } from '#contracts/shared/shell/index.ts';
import { pluginLabel, question, type ShowMessageBox } from '../permissions/disclosure.ts';
import type { TunnelBrokerPorts, TunnelDelegation } from './broker.ts';
import { targetUnavailable, TUNNEL_TARGET_UNAVAILABLE, type TunnelCatalogue } from './catalogue.ts';
import { assertDelegatedTunnelPlan } from './delegated-plan.ts';
import { TunnelError } from './errors.ts';
import type { ReadTunnelSecret } from './identity.ts';
import type { TunnelProviderLauncher } from './launcher.ts';
import { TUNNEL_PROVIDER_LIMITS } from './limits.ts';
import { describeTunnelRoute, tunnelText, tunnelVariables } from './route-description.ts';
import { readTunnelCatalog } from './saved-targets.ts';
import type { TunnelSubject } from './subjects.ts';
import { resolveTunnelTarget, type TunnelTargetAnswer } from './target-resolver.ts';

/** The manager of plugins has all of these. */
export interface TunnelPlugins {
  admittedManifest(pluginId: string): PluginManifest | null;
  localizedManifest(pluginId: string): PluginManifest | null;
  isBuiltin(pluginId: string): boolean;
  allows(pluginId: string, capability: 'network-tunnel'): boolean;
  packageDigest(pluginId: string): string | null;
  installationIdentity(pluginId: string): string;
  installGeneration(): number;
  pluginDataDir(pluginId: string): string;
}

export interface TunnelEffectPorts {
  readonly plugins: TunnelPlugins;
  readonly catalogue: TunnelCatalogue;
  readonly launcher: Pick<TunnelProviderLauncher, 'query' | 'launch'>;
  /** The program "tunnel-provider" of a package. */
  readonly codec: (packageId: string) => HostCodec;
  readonly readSecret: ReadTunnelSecret;
  /** A program is about to start. */
  readonly onDispatchedEffect: (packageId: string) => void;
  readonly pageOf: (windowId: number) => Page | undefined;
  readonly windowFor: (page: Page) => ShellWindow | null | undefined;
  readonly show: ShowMessageBox;
}

/** By which others reach this computer. */
function interfaceAddresses(): string[] {
  const addresses = Object.values(networkInterfaces()).flatMap((rows) => rows ?? []);
  return addresses.filter(({ internal }) => !internal).map(({ address }) => address);
}

type EffectPorts = Pick<
  TunnelBrokerPorts,
  'assertPlanned' | 'resolveTarget' | 'spendDirectAction' | 'spendDelegatedEffect'
>;

export function createTunnelEffects(ports: TunnelEffectPorts): EffectPorts {
  const { plugins, catalogue, launcher, readSecret } = ports;

  const label = (pluginId: string): string => pluginLabel(pluginId, plugins.localizedManifest(pluginId)?.name);

  async function ask(
    { windowId }: TunnelSubject,
    texts: { readonly title: string; readonly message: string; readonly detail: string },
  ): Promise<void> {
    const page = ports.pageOf(windowId);
    const window = page && !page.destroyed ? ports.windowFor(page) : undefined;
    if (!window) throw new TunnelError('tunnel_declined', 'tunnel_confirmation_unavailable');
    const buttons = [t('dialogs.tunnelConfirmOpen'), t('dialogs.cancel')];
    const answer = await ports.show(question({ ...texts, buttons }), window);
    if (answer !== 0) throw new TunnelError('tunnel_declined');
  }

  function consumerCatalog(
    consumerId: string,
    request: PluginTunnelRequest,
  ): ReturnType<typeof readTunnelCatalog> | null {
    const row = catalogue.productTunnelRow(request.operationId);
    const kept = row?.consumerCatalogs?.find(({ packageId }) => packageId === consumerId);
    const provider = row && catalogue.productTunnelProvider(row.packageId);
    if (!kept || !provider) return null;
    const file = path.join(plugins.pluginDataDir(consumerId), kept.catalog);
    return readTunnelCatalog(
      file,
      kept.schemaVersion,
      TUNNEL_PROVIDER_LIMITS.catalogItems,
      provider.consumerProjection,
    );
  }

  async function resolveTarget(
    ...[subject, request, delegation, turn]: Parameters<TunnelBrokerPorts['resolveTarget']>
  ): Promise<TunnelTargetAnswer> {
    const { packageId, installationId, packageDigest, generation } = subject;
    const row = catalogue.productTunnelRow(request.operationId);
    const provider = catalogue.productTunnelProvider(packageId);
    const isListed = request.targetId !== undefined && row?.targetIds.includes(request.targetId);
    if (!row || !provider || row.packageId !== packageId || !isListed) return TUNNEL_TARGET_UNAVAILABLE;

    const assertCurrent = (): void => {
      turn.assertCurrent();
      const isSame =
        plugins.installGeneration() === generation &&
        plugins.packageDigest(packageId) === packageDigest &&
        plugins.installationIdentity(packageId) === installationId;
      if (!isSame) throw new TunnelError('tunnel_owner_revoked');
    };
    assertCurrent();
    const directory = plugins.pluginDataDir(packageId);
    const { schemaVersion, maxItems, projection } = provider.catalog;
    const saved = path.join(directory, row.targetCatalog);
    const catalog = await readTunnelCatalog(saved, schemaVersion, maxItems, projection);
    const consumed = delegation && (await consumerCatalog(delegation.consumer.packageId, request));
    assertCurrent();
    const sourceId = request.params?.['sourceId'];
    const isNamed =
      typeof sourceId === 'string' && catalogue.TUNNEL_SOURCE_ID_PATTERNS[row.sourceKind]?.test(sourceId) === true;
    if (!catalog || (delegation ? !consumed : !isNamed)) return TUNNEL_TARGET_UNAVAILABLE;
    const builtinDigest = (id: string): string | null => (plugins.isBuiltin(id) ? plugins.packageDigest(id) : null);
    const operation = catalogue.productTunnelOperation(row.operationId, builtinDigest);
    if (!operation) return TUNNEL_TARGET_UNAVAILABLE;
    return resolveTunnelTarget({
      row,
      operation,
      provider,
      catalog,
      request,
      readSecret,
      directory,
      assertCurrent,
      signal: turn.signal,
      codec: ports.codec(packageId),
      consumer: delegation && consumed ? { catalog: consumed, selector: delegation.selector } : null,
      interfaces: interfaceAddresses(),
      manifest: plugins.admittedManifest(packageId),
      launcher: {
        query: (...query) => launcher.query(...query),
        launch(...launch) {
          ports.onDispatchedEffect(packageId);
          return launcher.launch(...launch);
        },
      },
    });
  }

  return {
    assertPlanned(subject, request, delegation) {
      if (delegation) {
        const mayConsume = plugins.allows(delegation.consumer.packageId, 'network-tunnel');
        if (!mayConsume) throw new TunnelError('delegated_effect_not_permitted');
        const known = { ...pickManifests(plugins), catalogue };
        assertDelegatedTunnelPlan(known, subject, delegation.consumer, request, delegation);
        return;
      }
      const row = catalogue.productTunnelRow(request.operationId);
      if (row?.authorization !== 'direct-action' || row.localToolId !== request.localToolId) throw targetUnavailable();
    },
    resolveTarget,
    spendDirectAction: (subject, _operation, _request, target) => ask(subject, describeTunnelRoute(target)),
    spendDelegatedEffect(subject, { consumer, selector }: TunnelDelegation, _operation, _request, target) {
      const { remoteHost, remotePort } = membersOf(selector);
      // Where it leads is what the consumer asked for, whatever the provider calls it.
      const remote = typeof remoteHost === 'string' && { remote: `${remoteHost}:${remotePort}` };
      const variables = {
        ...tunnelVariables({ ...membersOf(target.variables), ...remote }),
        consumer: label(consumer.packageId),
        provider: label(subject.packageId),
      };
      return ask(subject, {
        title: t('dialogs.tunnelConfirmTitle'),
        message: tunnelText('dialogs.tunnelDelegatedMessage', variables),
        detail: tunnelText('dialogs.tunnelDelegatedDetail', variables),
      });
    },
  };
}

function pickManifests(plugins: TunnelPlugins): Pick<TunnelPlugins, 'admittedManifest' | 'isBuiltin'> {
  return {
    admittedManifest: (id) => plugins.admittedManifest(id),
    isBuiltin: (id) => plugins.isBuiltin(id),
  };
}
