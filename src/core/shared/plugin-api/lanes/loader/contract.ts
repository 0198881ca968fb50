import type { PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import type { PluginLanePort, PluginLanePorts, PluginWireMessage } from '../ports.ts';

export interface PluginLoaderLaneEnds extends PluginLaneIdentity {
  readonly hostData: PluginLanePort;
  readonly hostControl: PluginLanePort;
  readonly grants: PluginLaneGrants;
  now(): number;
  /**
   * Starts the worker with the host's init, unstamped and unchecked; the worker owes one credit for it. Answers the
   * loader's ends of the worker's lanes, or nothing after having reported a fault.
   */
  startWorker(init: PluginWireMessage, grant: number): PluginLanePorts | null | undefined;
  computeStart(name: string): void;
  computeStop(name: string): void;
  /** The host's order to end the session. */
  terminate(): void;
  /** Tells the host and ends the session, which closes the lanes. */
  fault(code: PluginContainerCode, error: string): void;
}
