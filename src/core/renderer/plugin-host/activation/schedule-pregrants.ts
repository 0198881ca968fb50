/*
 * Collects the background tasks of a manifest that carry a product pregrant, reads each one's
 * interval from the worker settings and hands the resulting map of task id to interval to `adopt`
 * in one call.
 */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { workerSettingsSnapshot } from '../workers/runtime/declarations.ts';

/** Offers the host the intervals that a product's plugin has in its settings. A person's own decision stands there. */
export function adoptWorkerSchedulePregrants(
  manifest: PluginManifest,
  readConfig: () => Readonly<Record<string, unknown>> | null | undefined,
  adopt: (pluginId: string, seeds: Record<string, number>) => unknown,
): void {
  const tasks = (manifest.contributes?.backgroundTasks ?? []).flatMap(({ id, productPregrant }) =>
    productPregrant ? [{ id, ...productPregrant }] : [],
  );
  if (tasks.length === 0) return;
  const settings = new Map(Object.entries(workerSettingsSnapshot(manifest, readConfig())));
  // A task whose setting is missing becomes `Number(undefined)`, which is NaN, and drops out; an
  // interval of 0 stays in.
  const seeds = tasks
    .map(({ id, intervalSetting }) => [id, Number(settings.get(intervalSetting))] as const)
    .filter(([, interval]) => Number.isFinite(interval) && interval >= 0);
  // `Promise.try` also catches a synchronous throw of `adopt`, so both kinds of failure end in
  // this warning.
  Promise.try(adopt, manifest.id, Object.fromEntries(seeds)).catch((error: unknown) =>
    console.warn('[plugins] background task pregrant was not applied:', pluginErrorText(error)),
  );
}
