/*
 * Builds for each worker the ports through which it reaches processes, repositories, terminals,
 * streams, tunnels and PDF documents. The way to open a terminal and the problems reader are made
 * once and shared by all workers, while the bridges are made anew for each and owned by its scope,
 * which ends them with it. Most bridges take the same link, which carries the worker's identity
 * and its way to post messages back.
 */
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { WorkerTerminalLaunchBridge } from '../../plugin-host/terminals/launch-bridge.ts';
import { WorkerHttpStreamBridge } from '../../plugin-host/workers/bridges/http-stream-bridge.ts';
import { createWorkerPdfPort } from '../../plugin-host/workers/bridges/pdf-port.ts';
import { createProblemsReader } from '../../plugin-host/workers/bridges/problems-reader.ts';
import { WorkerProcessBridge, type WorkerBridgeOptions } from '../../plugin-host/workers/bridges/process-bridge.ts';
import { WorkerRepositoryBridge } from '../../plugin-host/workers/bridges/repository-bridge.ts';
import {
  launchInTerminal,
  type OpenTerminal,
  type PluginTerminalOptions,
} from '../../plugin-host/workers/bridges/terminal-launches.ts';
import { WorkerTunnelBridge } from '../../plugin-host/workers/bridges/tunnel-bridge.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import type { PluginNeighbours } from './features.ts';

/** Gives each running plugin its way to processes, git, terminals, HTTP streams and PDF documents. */
export function composeBridges(
  { hostApi: api, product }: WorkbenchServices,
  { internals }: PluginHost,
  { code, terminals }: PluginNeighbours,
): PluginHostFeature {
  const openTerminal: OpenTerminal = (request) => terminals.terminalTabs.open(request);
  const problemsReader = createProblemsReader(code.hub.diagnostics);
  // The folder is asked for at each use, so a change of folders is followed. Of several the first
  // counts, and with none open the answer is undefined.
  const gitInternals = { api, currentFolder: () => internals.currentFolders()[0] };
  return {
    worker(worker) {
      const { id: pluginId, principal, scope, refs } = worker;
      const link: WorkerBridgeOptions = { api, pluginId, principal, post: (message) => worker.post(message) };
      // The views port is not made here and may be missing, so it is looked up at the time of the
      // capture. Without it the answer is undefined.
      const canvas = async (viewId: string, nodeId: number) =>
        worker.ports.views?.facets.media?.captureDecodedCanvas(viewId, nodeId);
      return {
        ports: {
          openTerminal,
          // With noopener the new page gets no handle on this window, and there is none to return.
          openAddress: (address) => void window.open(address, '_blank', 'noopener'),
          problemsReader,
          nativeOutputCatalogue: product.nativeOutputCatalogue ?? [],
          processes: scope.own(
            new WorkerProcessBridge({ ...link, release: (handle) => refs.release('ProcessRef', handle) }),
          ),
          repository: scope.own(new WorkerRepositoryBridge({ pluginId, principal, internals: gitInternals })),
          httpStreams: scope.own(new WorkerHttpStreamBridge(link)),
          tunnels: scope.own(new WorkerTunnelBridge(link)),
          pdf: scope.own(createWorkerPdfPort(api, principal, { canvas })),
          terminalLaunches: scope.own(
            new WorkerTerminalLaunchBridge<PluginTerminalOptions>({
              ...link,
              // Goes through the same openTerminal as the port above, so both kinds of terminal
              // open in the window's tabs.
              launch: (...launch) => launchInTerminal(openTerminal, ...launch),
            }),
          ),
          // The request id goes along so that the worker can tell which of its requests has moved
          // on.
          onPackageProgress: (requestId, progress) => worker.post({ type: 'package-progress', requestId, progress }),
          onRuntimeProgress: (requestId, progress) => worker.post({ type: 'runtime-progress', requestId, progress }),
        },
      };
    },
  };
}
