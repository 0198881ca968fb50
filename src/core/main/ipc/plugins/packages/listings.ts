/** How a window learns of the plugins. Every listing brings the window's bearers in line with what it lists. */
import { isPluginCatalogueProgress } from '#contracts/plugin-api/activation/catalogue-progress.ts';
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import type { PluginRuntimeEntry } from '#contracts/plugin-api/activation/runtime-plan.ts';
import {
  HOST_ACTION_CATALOGUE_FORMAT,
  parseTrustedHostActionCatalogue,
} from '#contracts/plugin-api/agents/host-action-catalogue.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import { type Call, sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginListingChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { canExecutePlugin, isPluginActivationCandidate } from '#core/shared/plugin-api/activation/code-preparation.ts';
import type { PluginManager } from '../../../plugin-host/manager/plugin-manager.ts';
import type { PluginActivationPreparation } from '../../../plugin-host/manager/ports.ts';
import { GENERATION_FENCED } from '../../../filesystem/access/workspace-frame.ts';
import type { PluginListings } from './listing-channels.ts';
import type { PluginRuntimeChannelPorts } from '../runtime-contract.ts';

type Progress = ((entry: PluginPackageEntry) => void) | undefined;

/**
 * Decides which entries of the runtime listing get a principal. A missing manifest rules an entry
 * out even when it is enabled.
 */
export function isExecutableEntry(entry: PluginPackageEntry): boolean {
  return entry.enabled && entry.manifest !== null && canExecutePlugin(entry);
}

/**
 * Without a manifest the id serves as the name. Panels are cut down to three fields, so nothing
 * else of a declaration goes out with a progress event.
 */
export function pluginCatalogueEntry({ id, manifest }: PluginPackageEntry) {
  const panels = pluginDeclaredPanels(manifest).map(({ id, title, icon }) => ({ id, title, icon }));
  return { id, name: manifest?.name ?? id, panels };
}

/** Tells the page of each plugin with panels while the listing still runs. Whatever goes wrong only silences it. */
export function pluginCatalogueProgressObserver(
  page: Page,
  requestId: string | undefined,
  preparation: Pick<PluginActivationPreparation, 'assertCurrent'> | null,
): Progress {
  // With no request id the page could not match events to its request, and with no preparation
  // there is nothing to check them against, so the catalogue then runs without an observer.
  if (requestId === undefined || !preparation) return undefined;
  // Serves as duplicate filter, as counter for the limit and as source of the sequence number.
  const sent = new Set<string>();
  let quiet = false;
  return (listed) => {
    if (quiet || page.destroyed || sent.has(listed.id) || sent.size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) return;
    try {
      // The listing may outlive the preparation. A throw here lands in the catch below and ends
      // the reports, not the listing.
      preparation.assertCurrent();
      // The number grows only after a successful send, so the page sees no gaps: of three plugins
      // where the second has no panels, the first gets 1 and the third gets 2.
      const event = { requestId, sequence: sent.size + 1, entry: pluginCatalogueEntry(listed) };
      if (event.entry.panels.length === 0 || !isPluginCatalogueProgress(event)) return;
      sendEvent(page, pluginListingChannels.onPluginCatalogueProgress, event);
      sent.add(listed.id);
    } catch {
      // One failure silences the observer for good, so no event can follow a lost one.
      quiet = true;
    }
  };
}

/** Nobody waits for it, and it fails no request. */
export function startPrewarm(preparation: PluginActivationPreparation, entries: readonly PluginRuntimeEntry[]): void {
  // `Promise.try` turns a synchronous throw of `prewarm` into a rejection too, so this one catch
  // covers both kinds of failure.
  Promise.try(() => preparation.prewarm(entries)).catch((error: unknown) =>
    console.warn('[plugins] runtime prewarm refused:', error instanceof Error ? error.message : error),
  );
}

/**
 * Hands over the ids that may keep a bearer in this page, then revokes the resources of those the
 * registry reports as dropped. An empty list is passed on as an empty set, not skipped.
 */
function reconcile(ports: PluginRuntimeChannelPorts, page: Page, eligible: readonly PluginPackageEntry[]): void {
  const dropped = ports.principals.reconcile(page, new Set(eligible.map(({ id }) => id)));
  for (const pluginId of dropped) ports.revokePluginResources(page, pluginId, 'reconcile');
}

/**
 * Marks a copy and leaves the listed entry as it was. A disabled entry is returned unmarked
 * without asking about its rights.
 */
function withAgentRight({ plugins }: PluginRuntimeChannelPorts, entry: PluginPackageEntry): PluginPackageEntry {
  return entry.enabled && plugins.deniesAgents(entry.id, entry.manifest) ? { ...entry, agentsDenied: true } : entry;
}

/**
 * The listing behind a runtime plan. It reconciles bearers but issues none, unlike
 * `listPluginRuntimeEntries`.
 */
export async function listPluginDeclarationEntries(
  ports: PluginRuntimeChannelPorts,
  page: Page,
  progress: Progress,
  assertCurrent: () => void,
): Promise<readonly PluginPackageEntry[]> {
  if (!ports.plugins.packagesAvailable) throw new Error('plugin_catalogue_unavailable');
  ports.ensureRendererResources(page);
  const entries = await ports.plugins.catalogue(progress);
  // The page or the preparation may have ended during the await. The check has to come before
  // `reconcile`, which would otherwise change bearers on behalf of an outdated request.
  assertCurrent();
  // Refuses the whole catalogue if an entry already has one of these fields. `Object.hasOwn` also
  // catches a field whose value is undefined.
  if (entries.some((entry) => Object.hasOwn(entry, 'principal') || Object.hasOwn(entry, 'attestation'))) {
    throw new Error('plugin_catalogue_authority_refused');
  }
  // The candidates decide who keeps a bearer, not what is listed: disabled and unsuitable entries
  // are still in the answer.
  const candidates = entries.filter((entry) => entry.enabled && isPluginActivationCandidate(entry));
  reconcile(ports, page, candidates);
  return entries.map((entry) => withAgentRight(ports, entry));
}

/**
 * Lists the plugins and issues a principal for each executable one. Reconciling comes first, so
 * bearers of plugins that dropped out are gone before new ones are handed out.
 */
export async function listPluginRuntimeEntries(
  ports: PluginRuntimeChannelPorts,
  page: Page,
  progress: Progress,
  assertCurrent: () => void,
): Promise<readonly PluginRuntimeEntry[]> {
  const { plugins, principals } = ports;
  ports.ensureRendererResources(page);
  const entries = await plugins.list(progress);
  assertCurrent();
  reconcile(ports, page, entries.filter(isExecutableEntry));
  ports.applyPluginReadPaths();
  return entries.map((entry) => {
    if (!isExecutableEntry(entry)) return entry;
    const installationTag = pluginViewInstallationTag(plugins.installationIdentity(entry.id, entry));
    // The principal and the tag come after the spread, so the values made here win over fields of
    // the same name in the entry.
    return { ...withAgentRight(ports, entry), principal: principals.issue(page, entry.id), installationTag };
  });
}

/** The text of the product's actions for agents, while the plugin that provides them is on. */
export async function discoverPluginHostActions(plugins: PluginManager, call: Call): Promise<string | null> {
  const { ideActionProviders = [], ideActions: actions = [] } = plugins.composition;
  if (!plugins.packagesAvailable || ideActionProviders.length === 0 || actions.length === 0) return null;
  // Taken before the first await. If the installed set changes while the catalogue is read, the
  // numbers differ and the request fails instead of answering from the old set.
  const generation = plugins.installGeneration();
  const assertCurrent = (): void => {
    call.assertCurrent();
    if (!plugins.packagesAvailable || plugins.installGeneration() !== generation) throw new Error(GENERATION_FENCED);
  };
  assertCurrent();
  // An adopted catalogue spares a new reading. An empty one counts as adopted too, since `??`
  // gives way to null or undefined alone.
  const entries = plugins.adoptedCatalogue()?.map(({ entry }) => entry) ?? (await plugins.catalogue());
  assertCurrent();
  // The order of `ideActionProviders` decides, not that of the catalogue: with providers a and b,
  // where a is disabled and b enabled, b is taken.
  const provider = ideActionProviders.find((id) => entries.some((entry) => entry.id === id && entry.enabled));
  if (provider === undefined) return null;
  plugins.proveDeclarations([provider]);
  assertCurrent();
  if (!plugins.declarationManifest(provider)) return null;
  const text = JSON.stringify({ format: HOST_ACTION_CATALOGUE_FORMAT, provider, actions });
  // The parsed result is dropped. The call is there so that a text the parser refuses fails here
  // and is not returned.
  parseTrustedHostActionCatalogue(text);
  return text;
}

export function createPluginListings(ports: PluginRuntimeChannelPorts): PluginListings {
  const { plugins } = ports;
  // Common start of both runtime requests. The joint check runs once at once, before any listing
  // begins, and is then handed on to be repeated after each await.
  const begin = (call: Call, requestId: string | undefined) => {
    const preparation = plugins.ports.activationPreparation(call.page);
    const assertCurrent = (): void => {
      call.assertCurrent();
      preparation?.assertCurrent();
    };
    assertCurrent();
    return { preparation, assertCurrent, progress: pluginCatalogueProgressObserver(call.page, requestId, preparation) };
  };
  return {
    // Takes no notice of the calling page and does not go through `reconcile`, unlike the two
    // runtime requests.
    list: () => plugins.describe(),
    hostActions: (call) => discoverPluginHostActions(plugins, call),
    async runtimeList(call, requestId) {
      const { progress, assertCurrent } = begin(call, requestId);
      return await listPluginRuntimeEntries(ports, call.page, progress, assertCurrent);
    },
    async runtimePlan(call, requestId) {
      const { runtimePlan } = plugins.ports;
      // Comes before `begin`, so a host without a planner fails before bearers or resources are
      // touched.
      if (!runtimePlan) throw new Error('plugin_service_main_unavailable');
      const { preparation, progress, assertCurrent } = begin(call, requestId);
      const entries = await listPluginDeclarationEntries(ports, call.page, progress, assertCurrent);
      assertCurrent();
      const plan = await runtimePlan(call.page, entries);
      assertCurrent();
      // Stands after the last check, so an outdated plan starts no prewarm. It is not awaited, so
      // the answer does not wait for it.
      if (preparation) startPrewarm(preparation, entries);
      // Spreading null adds nothing: without a preparation the answer has no `facts` field at all.
      return { entries, plan, ...(preparation && { facts: preparation.facts }) };
    },
  };
}
