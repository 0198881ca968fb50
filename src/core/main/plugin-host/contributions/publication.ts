/*
 * Takes the rows that a manifest offers through the registry and answers a manifest without those
 * that were turned down. The rows are collected for the points bound to a manifest field, admitted
 * in one call and then read back with `deliver`, so admission has to come first. Faults leave
 * through the two functions of the report, which `publishManagerPluginContributions` turns into a
 * diagnostic event or a failure.
 */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { manifestContribution } from '#contracts/plugin-api/packages/manifest-reading.ts';
import type { DiagnosticEvent, FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { DIAGNOSTIC_EVENT_VERSION } from '#core/shared/diagnostics/limits.ts';
import type { PluginContributionRegistry } from './registry.ts';

export interface ContributionFault {
  readonly pluginId: string;
  readonly point: string;
  readonly reason: string;
  readonly detail: string;
}

/**
 * A partly admitted list goes to `degraded`, as does a delivery refused for its owner; a list of
 * which nothing was taken goes to `refused`.
 */
export type ContributionReport = Readonly<Record<'degraded' | 'refused', (fault: ContributionFault) => void>>;

export interface DiagnosticsSink {
  record?(event: DiagnosticEvent): unknown;
}

type Registry = Pick<PluginContributionRegistry, 'manifestBoundPoints' | 'admissionOf' | 'admit' | 'deliver'>;

/** Answers the manifest that everybody else sees: the same one, or a copy with the admitted rows alone. */
export function publishAdmittedContributions(
  registry: Registry,
  pluginId: string,
  manifest: PluginManifest,
  report: ContributionReport,
): PluginManifest {
  const points = registry.manifestBoundPoints();
  if (points.length === 0) return manifest;
  // Only undefined means that nothing is offered. A null stays in the list and is refused by the
  // registry as no list of rows.
  const contributions = points
    .map(({ id, manifestKey }) => ({ point: id, payload: manifestContribution(manifest, manifestKey) }))
    .filter(({ payload }) => payload !== undefined);
  if (contributions.length === 0) {
    // The plugin offered rows earlier and offers none now. Admitting an empty list drops the old
    // ones, which would otherwise still be delivered.
    if (registry.admissionOf(pluginId)) registry.admit(pluginId, []);
    return manifest;
  }
  let degraded = false;
  for (const { point, status, changed, reason, detail } of registry.admit(pluginId, contributions).points) {
    if (status === 'admitted') continue;
    degraded = true;
    // A fault that repeats the last outcome is not reported again, but `degraded` is set above all
    // the same, because the manifest must be cut down each time.
    if (changed) report[status === 'refused' ? 'refused' : 'degraded']({ pluginId, point, reason, detail });
  }
  const delivered: Record<string, readonly unknown[]> = {};
  // This goes over all bound points, not just those the plugin contributed to, so a cut-down
  // manifest has a list under each bound field.
  for (const { id, owner, manifestKey } of points) {
    const delivery = registry.deliver(id, owner);
    // A delivery holds the rows of every contributor, so this plugin's entry is picked out. If all
    // its rows were refused it has no entry, and the field becomes an empty list.
    delivered[manifestKey] = (delivery.ok && delivery.rows.find((entry) => entry.pluginId === pluginId)?.rows) || [];
    if (delivery.ok || delivery.code !== 'contribution_point_owner_scope') continue;
    degraded = true;
    report.degraded({ pluginId, point: id, reason: 'owner-scope', detail: delivery.detail });
  }
  // Without a fault the caller gets the very same object. In the copy the delivered lists replace
  // the bound fields, and other fields of `contributes` stay as they were.
  return degraded ? { ...manifest, contributes: { ...manifest.contributes, ...delivered } } : manifest;
}

/** Without a `record` the event is one line on the console. */
export function recordThrough(diagnostics: DiagnosticsSink, event: DiagnosticEvent): void {
  if (diagnostics.record) diagnostics.record(event);
  else console.info(JSON.stringify(event));
}

/**
 * Both kinds of report carry the same origin, so those of plugin "notes" share the owner
 * "main:plugins:notes".
 */
export function publishManagerPluginContributions(
  registry: Registry,
  id: string,
  manifest: PluginManifest,
  diagnostics: DiagnosticsSink,
  reportFailure: (failure: FailureInput) => void,
): PluginManifest {
  const origin = { ownerId: `main:plugins:${id}`, operationId: 'plugin.contributions.admit' };
  return publishAdmittedContributions(registry, id, manifest, {
    degraded: ({ point, reason, detail }) =>
      recordThrough(diagnostics, {
        version: DIAGNOSTIC_EVENT_VERSION,
        level: 'warn',
        kind: 'plugin.contributions',
        code: 'contribution_point_degraded',
        ...origin,
        message: `Contribution point ${point} degraded (${reason}): ${detail}`,
      }),
    refused: ({ point, detail }) =>
      reportFailure({
        ...origin,
        code: 'plugin_contribution_refused',
        message: `Contribution to ${point} refused: ${detail}`,
        error: new Error(`${id}: ${point}: ${detail}`),
      }),
  });
}
