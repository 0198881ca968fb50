import type { PluginContainerContainment } from '#contracts/plugin-api/workers/container-reports.ts';
import { PluginContainerPage, type PluginContainerPagePorts } from './container-page.ts';
import type { PluginContainerProcess, PluginContainerSpawnSpec } from './contract.ts';
import { PLUGIN_CONTAINER_SMOKE_STALL_MS, PLUGIN_CONTAINER_SMOKE_STALL_WORLD } from './limits.ts';

const FETCH_PROBE = `fetch('https://containment-probe.invalid/', { mode: 'no-cors' }).then(() => false, () => true)`;
const STALL_PROBE = `for (const end = Date.now() + ${PLUGIN_CONTAINER_SMOKE_STALL_MS}; Date.now() < end; );`;

/** Starts the pages of containers for their supervisor. The two probes are for the hooks of end-to-end runs alone. */
export class PluginContainerPages {
  readonly #ports: PluginContainerPagePorts;
  readonly #pages = new Map<string, PluginContainerPage>();

  constructor(ports: PluginContainerPagePorts) {
    this.#ports = ports;
  }

  /** Answers at once. Throws, and has started nothing, when the records of the runtimes are inconsistent. */
  spawn(spec: PluginContainerSpawnSpec): PluginContainerProcess {
    const container = new PluginContainerPage(spec, this.#ports);
    this.#pages.set(spec.containerId, container);
    container.page.on('destroyed', () => this.#pages.delete(spec.containerId));
    return container;
  }

  async inspectPluginContainerContainmentForSmoke(containerId: string): Promise<PluginContainerContainment | null> {
    const container = this.#pages.get(containerId);
    if (!container) return null;
    const document = await container.session.fetch(container.documentUrl).catch(() => null);
    const blocked = await container.page.run(FETCH_PROBE).catch(() => null);
    return {
      ...container.facts(),
      servedCsp: document?.headers['content-security-policy'] ?? null,
      fetchBlocked: typeof blocked === 'boolean' ? blocked : null,
    };
  }

  /** Keeps a page's main thread busy, so that a run can see the watchdog notice. */
  stallPluginContainerForSmoke(containerId: string): boolean {
    const container = this.#pages.get(containerId);
    container?.page.run(STALL_PROBE, PLUGIN_CONTAINER_SMOKE_STALL_WORLD).catch(() => null);
    return container !== undefined;
  }
}
