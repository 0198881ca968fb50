import type { PluginBrokerHost, PluginComputePort } from '../broker-host.ts';
import type { BrokerHandlers } from '../contract.ts';

function workersOf({ compute, pluginId }: PluginBrokerHost): PluginComputePort {
  if (!compute) throw new Error(`Plugin ${pluginId} declares no workerEntries, so it can start no compute worker`);
  return compute;
}

/** The worker's port reaches the plugin in a message of its own. */
export const compute: BrokerHandlers = {
  async 'compute.start'({ host }, [name]) {
    await workersOf(host).start(name);
  },
  async 'compute.stop'({ host }, [name]) {
    await workersOf(host).stop(name);
  },
};
