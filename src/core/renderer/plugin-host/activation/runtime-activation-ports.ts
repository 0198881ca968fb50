/*
 * Assembles the object through which an activation coordinator prepares, promotes and reports.
 * Runtime calls go to the host API unless the options replace them, and entries are reduced to
 * their id and declaration tag on the way. The failures map is passed on as the same object, so
 * the coordinator and the owner of the options see each other's changes.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { describePluginFailure } from '../administration/catalogue-text.ts';
import type { PluginFailureReporter } from '../workers/runtime/contract.ts';

type Prepare<Priority, Prepared> = (
  id: string,
  declarationTag: string,
  deadlineAt: number,
  priority: Priority,
  requestId?: string,
) => Promise<Prepared>;
type Promote = (id: string, declarationTag: string, requestId: string) => Promise<boolean>;

export interface PluginRuntimeActivationOptions<Priority, Prepared> {
  readonly api: {
    readonly pluginsPrepareRuntime: Prepare<Priority, Prepared>;
    /**
     * Optional: an API without it makes the host's promotion answer false.
     */
    readonly pluginsPromoteRuntime?: Promote | undefined;
  };
  readonly lifecycle: { isLive(generation: number): boolean };
  /** The last failure of each plugin's activation. */
  readonly failures: Map<string, string>;
  readonly reportFailure: PluginFailureReporter;
  readonly internals: { notify(text: string, isError: boolean): void };
  /** In place of the host's. The host can't promote what another has prepared. */
  readonly prepareRuntime?: Prepare<Priority, Prepared> | undefined;
  readonly promoteRuntime?: Promote | undefined;
}

interface DeclaredEntry {
  readonly id: string;
  readonly declarationTag: string;
}

/** The ports of the window's activation coordinator. `effects` are its `hasActive`, `release` and `activate`. */
export function createRuntimeActivationPorts<Priority, Prepared, Effects extends object>(
  options: PluginRuntimeActivationOptions<Priority, Prepared>,
  effects: Effects,
) {
  const { api, lifecycle, failures, reportFailure, internals, prepareRuntime, promoteRuntime } = options;
  // Called through `api` at the time of use, which keeps its `this` and picks up a method replaced
  // later.
  const prepare: Prepare<Priority, Prepared> = prepareRuntime ?? ((...all) => api.pluginsPrepareRuntime(...all));
  const promoteInHost: Promote = async (...all) => (await api.pluginsPromoteRuntime?.(...all)) ?? false;
  // An explicit `promoteRuntime` wins. With only `prepareRuntime` replaced there is no promotion
  // at all, and with neither replaced the host does both.
  const promote = promoteRuntime ?? (prepareRuntime ? undefined : promoteInHost);
  // `effects` is spread first, so a member defined below wins over one of the same name. `promote`
  // is left out entirely, not set to undefined, when there is nothing to promote with.
  return {
    ...effects,
    isLive: (generation: number) => lifecycle.isLive(generation),
    // Without a request id the function is called with four arguments, not with a trailing
    // undefined, so its argument count tells the two cases apart.
    prepare: ({ id, declarationTag }: DeclaredEntry, deadlineAt: number, priority: Priority, requestId?: string) =>
      requestId === undefined
        ? prepare(id, declarationTag, deadlineAt, priority)
        : prepare(id, declarationTag, deadlineAt, priority, requestId),
    ...(promote && {
      promote: ({ id, declarationTag }: DeclaredEntry, requestId: string) => promote(id, declarationTag, requestId),
    }),
    failures,
    // Passes on the raw error for diagnosis, while `notify` below shows the person only a summary
    // of its text.
    report: (id: string, error: unknown) =>
      reportFailure(id, 'plugin.lifecycle.activate', 'plugin_activation_failed', 'Plugin activation failed', error),
    notify: (id: string, error: unknown) =>
      internals.notify(
        t('plugins.activationFailed', { id, error: describePluginFailure(pluginErrorText(error)).summary }),
        true,
      ),
  };
}
