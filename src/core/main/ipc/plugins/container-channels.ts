/** The one road by which a window gets a container session for a plugin, and what its capacity view asks. */
import {
  pluginDeclaredFeatureEntries,
  pluginWorkerEntryFor,
} from '#contracts/plugin-api/packages/artifacts/entries.ts';
import { PLUGIN_BUILTIN_STD } from '#contracts/plugin-api/workers/builtin-library.ts';
import type {
  PluginContainerCapacityReport,
  PluginContainerOpenAnswer,
} from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_WINDOW_MESSAGE } from '#contracts/plugin-api/workers/container-session.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import {
  pluginContainerChannels,
  pluginContainerProbeChannels,
} from '#contracts/shared/channels/plugins/containers.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ContainerRuntimeSubject } from '../../plugin-host/packages/admission/verdicts/runtime-verdict.ts';
import {
  capturePluginContainerAuthority,
  type PluginContainerAuthorityPorts,
} from '../../plugin-host/runtime/broker/container-authority.ts';
import type { PluginContainerPages } from '../../plugin-host/runtime/containers/pages/container-pages.ts';
import type { PluginContainerWorkbench } from '../../plugin-host/runtime/containers/supervisor/contract.ts';
import type { PluginContainerSupervisor } from '../../plugin-host/runtime/containers/supervisor/supervisor.ts';
import type { PluginContainerEvents } from './container-events.ts';

/**
 * The two omitted callbacks need the page and the plugin of one open call, so openContainerSession
 * supplies them itself.
 */
export interface PluginContainerIpcPorts extends Omit<PluginContainerAuthorityPorts, 'onFenced' | 'reportFailure'> {
  readonly supervisor: PluginContainerSupervisor;
  readonly events: PluginContainerEvents;
  resolvePluginPrincipal(page: Page, principal: PluginPrincipal): string;
  /**
   * Null refuses the open: without a subject there is no manifest, placement or authority to build
   * from.
   */
  captureContainerRuntime(pluginId: string): ContainerRuntimeSubject | null;
  /** Whether a schedule runs this plugin in this window now. */
  hasLiveRun(pluginId: string, ownerId: string): boolean;
  /**
   * Called on every open that has a subject, so repeated calls must do no harm.
   */
  startWatchdog(): void;
  capacity(windowId: number): PluginContainerCapacityReport;
}

/**
 * Each handler takes the page from the call itself, not from an argument that the window could
 * choose.
 */
export function registerPluginContainerIpc(channels: ChannelRegistrar, ports: PluginContainerIpcPorts): void {
  const { supervisor } = ports;
  channels.handle(pluginContainerChannels.pluginContainerOpen, ({ page }, principal, claim) =>
    openContainerSession(page, principal, claim, ports),
  );
  channels.handle(pluginContainerChannels.pluginContainerHolds, ({ page }, principal, sessionId, generation, holds) =>
    supervisor.reportHolds(page.id, ports.resolveIssuedPrincipal(page, principal), sessionId, generation, holds),
  );
  channels.handle(pluginContainerChannels.pluginContainerCapacity, ({ page }) => ports.capacity(page.id));
  channels.handle(pluginContainerChannels.pluginContainerStop, (_call, containerId) =>
    supervisor.kill(containerId, 'it was stopped in the capacity view'),
  );
}

/**
 * Registered apart from the channels above, so a host that doesn't call this has no handler from
 * here for the probes.
 */
export function registerPluginContainerProbeIpc(channels: ChannelRegistrar, pages: PluginContainerPages): void {
  channels.handle(pluginContainerProbeChannels.automationContainerContainment, (_call, containerId) =>
    pages.inspectPluginContainerContainmentForSmoke(containerId),
  );
  channels.handle(pluginContainerProbeChannels.automationContainerStall, (_call, containerId) =>
    pages.stallPluginContainerForSmoke(containerId),
  );
}

/**
 * Resolves the principal to a plugin, captures its runtime, binds the authority to both and then
 * has the supervisor open the session. Refusals for a missing runtime or for lack of room come
 * back as answers with a code, not as exceptions.
 */
async function openContainerSession(
  page: Page,
  principal: PluginPrincipal,
  claim: string,
  ports: PluginContainerIpcPorts,
): Promise<PluginContainerOpenAnswer> {
  const { events } = ports;
  const pluginId = ports.resolvePluginPrincipal(page, principal);
  // Captured once: authority, placement and source entries all derive from this one subject, so
  // they can't describe different packages.
  const subject = ports.captureContainerRuntime(pluginId);
  if (!subject) {
    return { ok: false, code: PLUGIN_CONTAINER_CODES.unavailable, error: 'the package has no admitted Worker runtime' };
  }
  // The ports are spread first, and the two callbacks then fill what the interface leaves out,
  // with this page and plugin bound in.
  const { isCurrent, createBroker, readSource } = capturePluginContainerAuthority(page, principal, pluginId, subject, {
    ...ports,
    onFenced: (reason, packageReason) => events.fenced(page.id, pluginId, reason, packageReason),
    reportFailure: (error) => events.brokerFailed(page.id, pluginId, error),
  });
  const { manifest, product, containment, packageKey } = subject;
  const features = pluginDeclaredFeatureEntries(manifest);
  // An entry that the manifest doesn't declare gives null without any read.
  const read = async (artifact: string | null | undefined): Promise<string | null> =>
    artifact ? readSource(artifact) : null;
  // Comes before the open, so that watching has been started by the time a container can exist.
  ports.startWatchdog();
  const answer = await ports.supervisor.open({
    workbench: workbenchOf(page),
    pluginId,
    claim,
    createBroker,
    placement: { product, containment, packageKey, isCurrent },
    ...(product && { builtinStd: PLUGIN_BUILTIN_STD.digest }),
    // Sources are passed as functions, so nothing is read unless the supervisor asks for it.
    readSource: () => read(manifest.main),
    features: {
      ids: features.map(({ id }) => id),
      // An id that isn't among the declared features finds no entry and therefore gives null.
      readSource: (id) => read(features.find((feature) => feature.id === id)?.entry),
    },
    readComputeSource: (name) => read(pluginWorkerEntryFor(manifest, name)),
  });
  // Only a lack of room counts here; any other failed open goes back to the window without an
  // event.
  const isFull = !answer.ok && answer.code === PLUGIN_CONTAINER_CODES.capacityExceeded;
  // The event is for runs that a schedule started in this window. The window gets the same answer
  // in either case.
  if (isFull && ports.hasLiveRun(pluginId, ports.windowOwnerId(page))) events.backgroundRefused(pluginId, answer.error);
  return answer;
}

/** A page outlives its reload; the handle doesn't. */
function workbenchOf(page: Page): PluginContainerWorkbench {
  // Taken when the handle is made, to tell this document from a later one in the same page.
  const { documentId } = page;
  return {
    id: page.id,
    // Read at each call, because the page's process can change or be unknown while the handle
    // lives.
    pid: () => page.knownProcessId,
    // If the handle was made for document A and the page now shows B, this is true although the
    // page itself still lives.
    isDestroyed: () => page.destroyed || page.documentId !== documentId,
    // The delivery is spread after the type, so it must bring no type field of its own.
    deliver: (delivery, ports) => page.postMessage({ type: PLUGIN_CONTAINER_WINDOW_MESSAGE, ...delivery }, ports),
  };
}
