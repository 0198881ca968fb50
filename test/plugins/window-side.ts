import { PLUGIN_CONTAINER_WINDOW_MESSAGE } from '#contracts/plugin-api/workers/container-session.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { createContainerWorkerTransport } from '#core/renderer/plugin-host/workers/container/transport.ts';
import { PluginComputeWorkers } from '#core/renderer/plugin-host/workers/runtime/compute-workers.ts';
import type { PluginWorkerRuntimeOptions } from '#core/renderer/plugin-host/workers/runtime/contract.ts';
import { PluginWorkerRuntime } from '#core/renderer/plugin-host/workers/runtime/worker-runtime.ts';

export interface OpenedSession {
  readonly sessionId: string;
  readonly grants: PluginLaneGrants;
  /** The window's ends of the data lane, the control lane and the session's control port. */
  readonly ports: readonly unknown[];
}

/** A window's runtime and session for one plugin, without a page around them. */
export function windowSide(
  open: (generation: string) => Promise<OpenedSession>,
  options: Partial<PluginWorkerRuntimeOptions> & Pick<PluginWorkerRuntimeOptions, 'plugin' | 'declaredCommands'>,
  manifest: unknown = {},
) {
  const seen = { logs: [] as string[], notices: [] as unknown[], refusals: [] as string[], holds: [] as string[] };
  const ended = Promise.withResolvers<Error | undefined>();
  let receive: (event: never) => void;
  const window = { addEventListener: (_type: string, listener: (event: never) => void) => void (receive = listener) };
  const api = {
    async pluginContainerOpen(_principal: string, claim: string) {
      const { sessionId, grants, ports } = await open(claim);
      const data = { type: PLUGIN_CONTAINER_WINDOW_MESSAGE, claim, sessionId };
      setImmediate(() => receive({ data, source: window, ports } as never));
      return { ok: true, sessionId, grants } as const;
    },
    pluginContainerHolds: async (...all: [string, string, string, readonly string[]]) =>
      seen.holds.push(all[3].join()) > 0,
  };
  const pluginId = options.plugin.id;
  const session = createContainerWorkerTransport({ window, api: () => api }).session(
    { id: pluginId, principal: 'principal' },
    () => (runtime.hasPendingCapacityCall ? ['call'] : []),
  );
  const compute = new PluginComputeWorkers({ manifest, pluginId, ...session.compute });
  const runtime: PluginWorkerRuntime = new PluginWorkerRuntime({
    source: '',
    ...session.runtime,
    compute,
    registerCommand: () => ({ dispose() {} }),
    broker: {
      call(method, [first]) {
        if (method === 'compute.start') return compute.start(first as string);
        if (method === 'compute.stop') return compute.stop(first as string);
        return void seen.notices.push(first);
      },
    },
    onLog: (level, text) => seen.logs.push(`${level}: ${text}`),
    onBudgetRefused: (reason) => seen.refusals.push(reason),
    onTerminated: ended.resolve,
    ...options,
  });
  return { runtime, session, compute, seen, ended: ended.promise };
}
