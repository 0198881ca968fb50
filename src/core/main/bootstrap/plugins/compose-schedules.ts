/*
 * Joins the schedule service to the host's windows and channels. A run goes either to a window, as
 * an event on its page, or to `runAutomation` when its token carries the automation installation;
 * a window answers through the report channel. The set `ready` gates delivery: a window enters it
 * by its candidacy call and leaves it when its project is joined anew or the window is released,
 * and `holdBack` reads it.
 */
import { AGENT_AUTOMATION_INSTALLATION } from '#contracts/plugin-api/agents/automations/limits.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginScheduleChannels } from '#contracts/shared/channels/plugins/schedules.ts';
import { attachPluginUpdateIpc } from '../../ipc/plugins/packages/update-participants.ts';
import { pluginScheduleDeclarations, scheduleTaskDigests } from '../../scheduling/manifest-schedules.ts';
import { createPluginScheduleIpcService, type PluginScheduleService } from '../../scheduling/service.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginContainers } from './compose-containers.ts';
import type { PluginHostServices } from './feature.ts';

export interface PluginSchedules extends HostFeature {
  readonly schedules: PluginScheduleService;
}

/** `runAutomation` takes the runs that belong to no plugin. They load their feature. */
export function composeSchedules(
  host: PluginHostServices,
  { hooks, watchdog }: Pick<PluginContainers, 'hooks' | 'watchdog'>,
  runAutomation: (ownerId: string, delivery: PluginScheduleDelivery) => Promise<unknown>,
): PluginSchedules {
  const { channels, contexts, manager, plugins, registry, windowOwnerId } = host;
  /** The windows whose plugins have started. To any other a run would be lost. */
  const ready = new Set<string>();
  const schedules = createPluginScheduleIpcService(
    host.userDataDirectory,
    host.instances,
    () =>
      registry.list().map(({ page }) => ({
        ownerId: windowOwnerId(page),
        send(delivery) {
          // False tells the service that nothing was sent, since a destroyed page can take no
          // event.
          if (page.destroyed) return false;
          sendEvent(page, pluginScheduleChannels.onScheduleRun, delivery);
          return true;
        },
      })),
    (ownerId, delivery) => {
      const { installationId, runId } = delivery.token;
      // False declines a run of any other installation. The true below claims the run at once,
      // before `runAutomation` has settled.
      if (installationId !== AGENT_AUTOMATION_INSTALLATION) return false;
      // Not awaited, so a rejection can only be handled here: the host gets the failure and the
      // run is recorded as `not_started`.
      runAutomation(ownerId, delivery).catch((error: unknown) => {
        host.reportFailure({
          ownerId: 'main:agents:automations',
          operationId: 'automation.dispatch',
          code: 'automation_dispatch_failed',
          message: 'A scheduled automation could not begin',
          error,
        });
        schedules.report(runId, 'not_started', 'automation_dispatch_failed');
      });
      return true;
    },
  );
  const isOverloaded = (pluginId: string, ownerId: string): boolean =>
    registry.list().some(({ page }) => windowOwnerId(page) === ownerId && watchdog.isShedding(pluginId, page.id));
  // Either reason is enough: the window has not announced itself, or the watchdog is shedding this
  // plugin on a page of the owner.
  schedules.holdBack = (pluginId, ownerId) => !ready.has(ownerId) || isOverloaded(pluginId, ownerId);
  hooks.hasLiveRun = (pluginId, ownerId) => schedules.hasLiveRun(pluginId, ownerId);

  channels.handle(pluginScheduleChannels.scheduleCandidacy, ({ page }) => {
    const ownerId = windowOwnerId(page);
    // Marked first, so that `holdBack` already finds the window ready if joining asks it.
    ready.add(ownerId);
    schedules.join(ownerId, plugins.rootGrantIds(ownerId), contexts.projectKey(page));
  });
  channels.handle(pluginScheduleChannels.scheduleReport, ({ page }, { runId, outcome, code }) => {
    // A report on a run that is not this window's is dropped, so one window cannot settle the run
    // of another.
    if (schedules.isRunOf(runId, windowOwnerId(page))) schedules.report(runId, outcome, code);
  });
  channels.handle(pluginScheduleChannels.scheduleAdoptPregrants, ({ page }, pluginId, seeds) => {
    // Only a builtin plugin with an admitted manifest may adopt; for the rest this is null and the
    // call is refused.
    const manifest = manager.isBuiltin(pluginId) ? manager.admittedManifest(pluginId) : null;
    if (!manifest) throw host.principals.principalDenied();
    const declared = pluginScheduleDeclarations(manifest, pluginId, manager.installationIdentity(pluginId));
    for (const { task, declaration } of declared) {
      const minutes = task.productPregrant && ownRow(seeds, task.id);
      // Compared with undefined, so a row of 0 minutes would count as well. With seeds of { a: 30
      // } and tasks a and b that both carry `productPregrant`, a is adopted with 30 and b is
      // passed over.
      if (minutes !== undefined) schedules.adoptPregrant(declaration, minutes, contexts.projectKey(page));
    }
  });

  // Where packages are available the service is handed to the update participants and not started
  // by this function.
  if (manager.packagesAvailable) attachPluginUpdateIpc(manager, { schedules, taskDigests: scheduleTaskDigests });
  else schedules.start();
  return {
    schedules,
    provides: {
      joinSchedules(ownerId, rootGrantIds, projectKey) {
        // Its plugins stop and start with the project, and it says so.
        ready.delete(ownerId);
        // The join takes effect at once, but runs stay held until the page makes its candidacy
        // call again.
        schedules.join(ownerId, rootGrantIds, projectKey);
      },
    },
    releaseWindow(page) {
      const ownerId = windowOwnerId(page);
      ready.delete(ownerId);
      schedules.leave(ownerId);
    },
    shutdown: { lifecycle: () => schedules.stop() },
  };
}
