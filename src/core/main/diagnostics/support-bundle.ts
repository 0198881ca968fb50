/*
 * Asks for a place, gathers the state of host, plugins and window, and writes it there as one JSON
 * file. Everything outside comes in through the ports, and the size limit is left to the
 * diagnostics service.
 */
import type { SupportBundleAnswer } from '#contracts/shared/channels/diagnostics.ts';
import { isResourceScopeDiagnosticsSnapshot } from '#core/shared/lifecycle/resource-scope-snapshot.ts';
import type { DiagnosticsService, SupportBundleInput } from './diagnostics-service.ts';
import type { PluginDiagnosticsRegistry } from './plugin-diagnostics.ts';

export interface SupportBundlePorts {
  /** Null when the person chose no place. */
  readonly pickPath: (defaultName: string) => Promise<string | null>;
  readonly diagnostics: Pick<DiagnosticsService, 'buildSupportBundle'>;
  readonly pluginDiagnostics: PluginDiagnosticsRegistry;
  readonly application: () => SupportBundleInput['application'];
  readonly mainResources: () => unknown;
  readonly write: (path: string, text: string) => Promise<unknown>;
  readonly maxBytes?: number;
  readonly now?: () => number;
}

/** Writes what helps to find a fault into one file that the person picks. */
export class SupportBundleExporter {
  readonly #ports: SupportBundlePorts;

  constructor(ports: SupportBundlePorts) {
    this.#ports = ports;
  }

  async export(rendererResources: unknown): Promise<SupportBundleAnswer> {
    const ports = this.#ports;
    const { now = Date.now, maxBytes } = ports;
    // The first ten characters of the ISO text are the day in UTC, which near midnight can differ
    // from the local one.
    const path = await ports.pickPath(`vorn-support-${new Date(now()).toISOString().slice(0, 10)}.json`);
    if (path === null) return { ok: false, reason: 'cancelled' };
    // Gathered only after the choice, so events that arrive while the dialog is open are included.
    // Window resources that are not a valid snapshot become null and do not stop the export.
    const { json, bytes } = ports.diagnostics.buildSupportBundle({
      application: ports.application(),
      plugins: ports.pluginDiagnostics.snapshot(),
      resources: {
        main: ports.mainResources(),
        renderer: isResourceScopeDiagnosticsSnapshot(rendererResources) ? rendererResources : null,
      },
      ...(maxBytes === undefined ? {} : { maxBytes }),
    });
    // A failed write rejects the whole call; there is no answer for it.
    await ports.write(path, json);
    return { ok: true, path, bytes };
  }
}
