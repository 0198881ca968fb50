/** How one worker follows the window: its settings, its language and what it subscribes to. */
import type { PluginWorkerStart } from '../../feature.ts';
import type { PluginHostInternals } from '../../internals.ts';
import { readWorkerLocale } from '../locale-catalogues.ts';
import { readPluginRuntimePrerequisites } from '../runtime-prerequisites.ts';
import { adoptWorkerSchedulePregrants } from '../schedule-pregrants.ts';
import type { PluginRuntimeSettings } from './runtime-settings.ts';
import { createWorkerSubscriptionBridge } from './subscription-bridge.ts';
import type { PluginWorkerFactoryPorts, PluginWorkerWiring } from './worker-generation.ts';
import type { PluginWorker } from './worker-lifecycle.ts';

/** A host without schedules lacks the member. */
interface PluginScheduleApi {
  readonly platform: string;
  /**
   * Taken from the API as an optional member, so its presence is tested before use.
   */
  readonly scheduleAdoptPregrants?: (pluginId: string, seeds: Record<string, number>) => unknown;
}

/**
 * Serves both the first read, before the start, and the reads after a language change, so both log
 * in the same way.
 */
function readLocale(
  worker: Pick<PluginWorker, 'id' | 'manifest' | 'principal'>,
  internals: PluginHostInternals,
  language: string,
) {
  return readWorkerLocale(worker, language, internals.api.pluginsReadFile, (line) => internals.reportPluginLog(line));
}

export function readWorkerPrerequisites(
  worker: PluginWorker,
  { internals, features }: PluginWorkerFactoryPorts,
  source: Promise<string | null> | undefined,
  assertCurrent: () => void,
): Promise<PluginWorkerStart['prerequisites']> {
  const { api } = internals;
  return readPluginRuntimePrerequisites(worker, {
    source,
    assertCurrent,
    missingSource: () => new Error(`Plugin ${worker.id} has no entry script`),
    nativeServices: features.ports.nativeServices,
    readFile: api.pluginsReadFile,
    // The language is asked for when this runs, not when the prerequisites are requested. It can
    // still change before the worker follows the window, which `followWorkbench` makes up for.
    locale: () => readLocale(worker, internals, internals.language()),
    installationIdentity: api.pluginInstallationIdentity,
    consent: api.pluginAgentTaskConsent,
  });
}

/**
 * Leaves out `onTerminated`, which the caller must add before the factory can take the wiring.
 */
export function workerWiring(
  worker: PluginWorker,
  { internals, features, contributions }: PluginWorkerFactoryPorts,
): Omit<PluginWorkerWiring, 'onTerminated'> {
  // Made at the first control that needs it and then kept. It holds the accepted revisions and its
  // own listeners, so a second one would forget the former and double the latter.
  let bridge: ReturnType<typeof createWorkerSubscriptionBridge> | undefined;
  return {
    onSettingChanged(key, value) {
      const { id, builtin, manifest } = worker;
      contributions.notifyConfigChanged(id, key, value);
      const { scheduleAdoptPregrants }: PluginScheduleApi = internals.api;
      // Only a built-in plugin's tasks count. If one names `interval` as its `intervalSetting`, a
      // change of `interval` adopts the pregrants again, and a change of another key only
      // notifies.
      const tasks = builtin ? (manifest.contributes?.backgroundTasks ?? []) : [];
      if (scheduleAdoptPregrants && tasks.some(({ productPregrant }) => productPregrant?.intervalSetting === key)) {
        adoptWorkerSchedulePregrants(manifest, () => internals.getPluginConfig(id), scheduleAdoptPregrants);
      }
    },
    onSubscriptionControl(control) {
      // Handled before the check for native services, so an editor control is served by the
      // worker's own parts in either kind of window.
      if (control.kind === 'editorDoc') {
        const sync = worker.parts.find((parts) => parts.editorDocumentSync)?.editorDocumentSync;
        if (!sync) throw new Error('plugin_editor_subscription_refused');
        sync(control);
        return;
      }
      if (features.ports.nativeServices) throw new Error('plugin_subscription_main_required');
      bridge ??= createWorkerSubscriptionBridge(worker, internals, contributions);
      bridge(control);
    },
  };
}

/**
 * From the moment its initialization is fixed, so that no change falls between the two. `localeLanguage` is the one for
 * which the catalogue in that was read.
 */
export function followWorkbench(
  worker: Pick<PluginWorker, 'id' | 'manifest' | 'principal' | 'post' | 'runtime' | 'scope'>,
  {
    internals,
    contributions,
    reportFailure,
  }: Pick<PluginWorkerFactoryPorts, 'internals' | 'contributions' | 'reportFailure'>,
  settings: Pick<PluginRuntimeSettings, 'subscribe'>,
  localeLanguage: string,
): void {
  const { id, manifest, scope } = worker;
  scope.own(settings.subscribe(worker, internals.getPluginConfig(id), contributions));
  // Marks the newest request. If a change to `ru` is followed by one to `en` and the `ru`
  // catalogue arrives last, its mark no longer matches and it is discarded.
  let latest: unknown;
  function speak(language: string, request: unknown, sequence?: { epoch: number; seq: number }): void {
    latest = request;
    // Without catalogues there is nothing to read, so the worker hears of the language at once.
    if (!manifest.contributes?.locales) return worker.runtime?.setLanguage(language, sequence);
    // The language is sent together with its catalogue. If the read fails, the failure is reported
    // and the worker keeps the language it had.
    readLocale(worker, internals, language).then(
      (locale) => latest === request && worker.runtime?.setLanguage(language, sequence, locale),
      (error: unknown) =>
        reportFailure(id, 'plugin.locale.read', 'plugin_locale_failed', 'Plugin locale was not read', error),
    );
  }
  scope.own(
    contributions.subscribeTo(id, 'language', (event) =>
      speak(String(event.payload), event, { epoch: event.partitionEpoch, seq: event.seq }),
    ),
  );
  // Compared only after subscribing, so a change is caught either here or by the listener. With a
  // catalogue for `en` and a window in `ru`, this sends `ru` without a sequence, and
  // `localeLanguage` merely serves as the mark of the request.
  const language = internals.language();
  if (language !== localeLanguage) speak(language, localeLanguage);
}
