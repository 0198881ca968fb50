/*
 * Assembles the runtime for plugin containers: pages that are spawned, a supervisor that owns
 * them, a watchdog that samples them and a governor that sets the budget. A request arrives over
 * the container channels and reaches the supervisor, which spawns through the pages and starts the
 * watchdog. The watchdog reads the supervisor's snapshot, pings or kills through it, and feeds the
 * host's load to the governor with its samples. Budget changes flow on to the windows' events and
 * to the limits of host services. Members of the shared hooks object are filled in by later
 * features and read at the time of use.
 */
import { randomUUID } from 'node:crypto';
import { availableParallelism, totalmem } from 'node:os';
import { performance } from 'node:perf_hooks';
import { pluginContainerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import { selectPluginRuntimeProfile } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import {
  registerPluginContainerIpc,
  registerPluginContainerProbeIpc,
  type PluginContainerIpcPorts,
} from '../../ipc/plugins/container-channels.ts';
import { PluginContainerEvents } from '../../ipc/plugins/container-events.ts';
import { PluginDataPlane } from '../../plugin-host/runtime/broker/data-plane.ts';
import { PLUGIN_BROKER_FAILED } from '../../plugin-host/runtime/broker/session-broker.ts';
import { builtContainerRuntime } from '../../plugin-host/runtime/containers/assets/built-runtimes.ts';
import { pluginContainerBudgetProfile } from '../../plugin-host/runtime/containers/pages/budget-profile.ts';
import type { PluginContainerPagePorts } from '../../plugin-host/runtime/containers/pages/container-page.ts';
import { PluginContainerPages } from '../../plugin-host/runtime/containers/pages/container-pages.ts';
import {
  PluginRuntimeGovernor,
  type PluginHostLoad,
} from '../../plugin-host/runtime/containers/supervisor/runtime-budget.ts';
import { PluginContainerSupervisor } from '../../plugin-host/runtime/containers/supervisor/supervisor.ts';
import { describePluginContainerCapacity } from '../../plugin-host/runtime/containers/watchdog/capacity-report.ts';
import { PluginContainerWatchdog } from '../../plugin-host/runtime/containers/watchdog/watchdog.ts';
import { bindHostServiceRuntimeBudget } from '../../plugin-host/services/call-flights.ts';
import { HOST_SERVICE_BACKGROUND_CEILINGS } from '../../plugin-host/services/limits.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

/** What later features set, each once. */
export interface PluginContainerHooks {
  development: PluginContainerPagePorts['development'];
  hasLiveRun: PluginContainerIpcPorts['hasLiveRun'];
}

export interface PluginContainers extends HostFeature {
  readonly supervisor: PluginContainerSupervisor;
  readonly watchdog: PluginContainerWatchdog;
  /** A family of host-bound methods joins it from a `withManager` feature, so that no session opens without it. */
  readonly dataPlane: PluginDataPlane;
  readonly pages: PluginContainerPages;
  readonly hooks: PluginContainerHooks;
}

/** A build that keeps every processor busy slows a start of one second to many. One that died is told at once. */
const CONTAINER_START_MS = 45_000;

/** Starts no page and no timer until a window opens a session. */
export function composeContainers(host: PluginHostServices): PluginContainers {
  const { shell, plugins, manager } = host;
  const profile = pluginContainerBudgetProfile(process.platform);
  // Memory and parallelism are read once, here, so the runtime profile stays the same for the life
  // of the process. What varies later is the governor's state.
  const machine = { memoryBytes: totalmem(), parallelism: availableParallelism() };
  const runtimeBudget = new PluginRuntimeGovernor(selectPluginRuntimeProfile(machine));
  const readLoad = hostLoadReader();
  const events = new PluginContainerEvents((event) => host.diagnostics.record(event), clock);
  // These defaults hold until a later feature replaces them: no development support, and no plugin
  // counted as having a live run.
  const hooks: PluginContainerHooks = { development: undefined, hasLiveRun: () => false };
  const dataPlane = new PluginDataPlane((ownerId, error) =>
    host.reportFailure({
      ownerId,
      operationId: 'plugin.broker.data',
      code: PLUGIN_BROKER_FAILED,
      message: 'A MAIN plugin data-plane operation failed',
      error,
    }),
  );
  // Lists the registry anew on each call, so windows opened or closed since composition are taken
  // into account.
  const windowPages = (): Page[] => host.registry.list().map(({ page }) => page);

  const pages = new PluginContainerPages({
    shell,
    ...builtContainerRuntime(host.built),
    linkageViolation: pluginContainerSourceViolation,
    // A getter, because the hook is still undefined when this object is built. A plain property
    // would keep that undefined even after the development feature sets the hook.
    get development() {
      return hooks.development;
    },
  });
  // Supervisor and watchdog refer to each other. The supervisor touches `watchdog` only inside
  // functions, which must not run before the constant below is set; a call from within the
  // constructor would throw a ReferenceError.
  const supervisor: PluginContainerSupervisor = new PluginContainerSupervisor({
    clock,
    profile,
    runtimeBudget,
    readyTimeoutMs: CONTAINER_START_MS,
    spawn(spec) {
      // The watchdog starts before the page, so the container is watched from its first moment.
      // The start is repeated with each spawn and also comes from the channels below, so it has to
      // tolerate being called while running.
      watchdog.start();
      // A container outlives the request that starts it, and its events belong to no window's project.
      return host.contexts.outside(() => pages.spawn(spec));
    },
    channel: () => shell.channel(),
    metrics: () => shell.metrics(),
    partitionToken: () => randomUUID().replaceAll('-', ''),
    randomId: randomUUID,
    // The main process comes first, then the windows whose process id is known; the others are
    // dropped. With main at 100 and two windows, one known as 101, the list is [100, 101].
    hostPids: () => [process.pid, ...windowPages().flatMap(({ knownProcessId }) => knownProcessId ?? [])],
    // A window that has left the registry gives undefined. A page whose first answer is null or
    // undefined is asked exactly once more.
    async identifyWindow(windowId) {
      const page = windowPages().find(({ id }) => id === windowId);
      // An older question, which was joined, may run out of time within this start.
      return (await page?.processId()) ?? page?.processId();
    },
    sessionLiveness: (sessionId, code, deadlineAt) => watchdog.sessionLiveness(sessionId, code, deadlineAt),
  });
  const watchdog = new PluginContainerWatchdog({
    clock,
    profile,
    containers: () => supervisor.snapshot(),
    // Containers that have no pid yet are left out of the question, since there is no process to
    // measure.
    metrics: () => shell.metrics(supervisor.snapshot().flatMap(({ pid }) => pid ?? [])),
    ping: (containerId) => supervisor.ping(containerId),
    deadlineAt: (containerId) => supervisor.deadlineAt(containerId),
    kill: (containerId, reason) => supervisor.kill(containerId, reason),
    publish: (diagnostic) => events.watchdog(diagnostic),
    // Each load reading covers the time since the previous one, so the sampling interval is also
    // the measuring window. A second caller of `readLoad` would cut that window short for both.
    sampled: () => runtimeBudget.observe(readLoad()),
  });
  supervisor.onEnded((ended) => watchdog.containerEnded(ended));
  host.retirement.stopContainers.add(() => {
    for (const { containerId } of supervisor.snapshot())
      supervisor.kill(containerId, 'the shipped plugins have changed');
  });
  runtimeBudget.subscribe(() => events.budgetChanged(runtimeBudget));
  const unbindHostServices = bindHostServiceRuntimeBudget({
    subscribe: (listener) => runtimeBudget.subscribe(listener),
    // The profile's own ceilings apply only while the governor's state is normal. In any other
    // state the compact row is used, whatever the profile of the machine.
    snapshot: () =>
      HOST_SERVICE_BACKGROUND_CEILINGS[
        runtimeBudget.snapshot().state === 'normal' ? runtimeBudget.profile.name : 'compact'
      ],
  });

  registerPluginContainerIpc(host.channels, {
    clock,
    supervisor,
    events,
    dataPlane,
    windowOwnerId: host.windowOwnerId,
    captureProject: (page) => host.contexts.capture(page),
    resolvePluginPrincipal: (page, principal) => plugins.resolvePluginPrincipal(page, principal),
    resolveIssuedPrincipal: (page, principal) => plugins.resolveIssuedPrincipal(page, principal),
    captureContainerRuntime: (pluginId) => manager.captureContainerRuntime(pluginId),
    allowsDeclared: (pluginId, capability) => manager.allowsDeclared(pluginId, capability),
    readPackageBytes: (pluginId, path) => manager.readPackageBytes(pluginId, path),
    // Goes through the hooks object on each call. Passing `hooks.hasLiveRun` itself would fix the
    // default, which answers false, for good.
    hasLiveRun: (pluginId, ownerId) => hooks.hasLiveRun(pluginId, ownerId),
    startWatchdog: () => watchdog.start(),
    capacity: (windowId) =>
      describePluginContainerCapacity({
        windowId,
        runtimeBudget,
        profile,
        containers: supervisor.snapshot(),
        usage: supervisor.usage(),
        recent: watchdog.recent(),
        reading: (containerId) => watchdog.reading(containerId),
      }),
  });
  if (host.automation) registerPluginContainerProbeIpc(host.channels, pages);

  // Release closes everything that belongs to the page, while revoke closes one plugin in that
  // page and leaves its neighbours running.
  return {
    supervisor,
    watchdog,
    dataPlane,
    pages,
    hooks,
    release: { containerSessions: ({ page }) => supervisor.closeWorkbench(page.id) },
    revoke: { containerSessions: ({ page, pluginId }) => supervisor.closePlugin(page.id, pluginId) },
    shutdown: {
      // The watchdog stops before the supervisor is disposed, because its callbacks take snapshots
      // of the supervisor and kill through it. The result of the disposal is returned so that the
      // shutdown can wait for it.
      lifecycle() {
        unbindHostServices();
        watchdog.stop();
        return supervisor.dispose();
      },
    },
  };
}

/**
 * Returns a reader that remembers its previous measurement. The first reading covers the time
 * since this function was called.
 */
function hostLoadReader(): () => PluginHostLoad {
  let last = performance.eventLoopUtilization();
  return () => {
    const before = last;
    // The new total is kept for the next call, and the difference between the two totals gives the
    // share. If the loop was active for 300 ms and idle for 700 ms in between, `busyShare` is 0.3.
    last = performance.eventLoopUtilization();
    return {
      busyShare: performance.eventLoopUtilization(last, before).utilization,
      // macOS counts the memory that it would give up at once as used.
      freeBytes: process.platform === 'darwin' ? null : process.availableMemory(),
    };
  };
}
