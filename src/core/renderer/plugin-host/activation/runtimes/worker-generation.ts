/** Builds one generation of a plugin: its authority, the features' bridges, its broker and its runtime. */
import { pluginTrustTier } from '#contracts/plugin-api/packages/admission.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '#contracts/plugin-api/workers/limits.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { PluginActionContexts } from '../../api/action-contexts.ts';
import { PluginInvocationScopes } from '../../api/invocation-scopes.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { PluginContributionRegistry } from '../../contributions/registry.ts';
import type { PluginHostFeatures, PluginWorkerStart } from '../../feature.ts';
import type { PluginHostInternals } from '../../internals.ts';
import { pluginWorkerBrokerFor } from '../../workers/broker/broker.ts';
import { pluginContainerLiveHolds } from '../../workers/container/census.ts';
import { bindPluginRuntimeProjection } from '../../workers/container/secret-ingress.ts';
import type { PluginContainerHandle, PluginContainerWorkerTransport } from '../../workers/container/transport.ts';
import type { PluginWorkerEntry, PluginWorkerRequest } from '../../workers/request.ts';
import { PluginComputeWorkers } from '../../workers/runtime/compute-workers.ts';
import type { PluginFailureReporter, PluginWorkerRuntimeOptions } from '../../workers/runtime/contract.ts';
import { pluginWorkerDeclarations, workerSettingsSnapshot } from '../../workers/runtime/declarations.ts';
import { createWorkerRuntimeReports } from '../../workers/runtime/reports.ts';
import { PluginWorkerRuntime } from '../../workers/runtime/worker-runtime.ts';
import { PluginSecretDraftStore } from '../../workers/secret-drafts/store.ts';
import type { PluginEntry, PluginLifecycleTurn } from '../contract.ts';
import { workReporter } from '../../workers/work-reports.ts';
import type { PrincipalRelease } from './code-admissions.ts';
import type { PluginWorker } from './worker-lifecycle.ts';

/**
 * The functions that wire a worker to the window take this type too, or a pick of it.
 */
export interface PluginWorkerFactoryPorts {
  readonly internals: PluginHostInternals;
  readonly features: PluginHostFeatures;
  readonly contributions: PluginContributionRegistry;
  readonly transport: PluginContainerWorkerTransport;
  readonly reportFailure: PluginFailureReporter;
  readonly clock: Clock;
}

/**
 * The callbacks that the caller supplies to `createRuntime`. `onSubscriptionControl` goes straight
 * into the runtime's options, and the others into the worker's request.
 */
export interface PluginWorkerWiring
  extends
    Pick<PluginWorkerRequest, 'onSettingChanged' | 'onTerminated'>,
    Required<Pick<PluginWorkerRuntimeOptions, 'onSubscriptionControl'>> {}

/**
 * Makes a generation in two steps, so that the caller can read the prerequisites for a record in
 * between. `createRecord` opens the scope, the refs and the transport session; `createRuntime`
 * must then get that same record, since it looks the session up by it. Whatever is owned by the
 * record's scope is released when the generation ends, even if the second step never came.
 */
export class PluginWorkerFactory {
  /** Shared by all plugins of the window. */
  readonly refBudget = createPluginRefApplicationBudget();
  readonly #ports: PluginWorkerFactoryPorts;
  /**
   * Carries the session from the first step to the second without showing it on the record. The
   * keys are weak, so an abandoned record doesn't stay in memory because of its session.
   */
  readonly #sessions = new WeakMap<PluginWorker, PluginContainerHandle>();
  /**
   * One count for all plugins: starting a, b and then a again gives the generations 1, 2 and 3.
   */
  #generations = 0;

  constructor(ports: PluginWorkerFactoryPorts) {
    this.#ports = ports;
  }

  /** The record alone: nothing is opened yet. */
  createRecord(
    entry: PluginEntry & PluginWorkerEntry,
    lifecycleGeneration: number,
    release: PrincipalRelease,
    turn: PluginLifecycleTurn | undefined,
  ): PluginWorker {
    const { internals, transport, reportFailure, clock } = this.#ports;
    // An entry that says nothing of its attestation is ranked as unattested when its tier is
    // worked out.
    const { id, builtin, manifest, principal, installationTag, attestation = 'unattested' } = entry;
    const generation = ++this.#generations;
    // The generation is part of the name, so two runs of one plugin have scopes that can be told
    // apart.
    const scope = createResourceScope(`renderer:plugin:${id}:${generation}`);
    const refs = scope.own(
      new PluginRefRegistry(id, this.refBudget, (error) =>
        reportFailure(id, 'plugin.refs.close', 'plugin_ref_close_failed', 'A plugin ref failed to close', error),
      ),
    );
    const actions = new PluginActionContexts(refs, clock);
    const onLeak = (text: string): void => internals.reportPluginLog({ level: 'warn', pluginId: id, text });
    const scopes = new PluginInvocationScopes({ generation, refs, onLeak, clock });
    // The callback reads `worker`, which is declared below, so it may only run later: a call from
    // within `session` itself would throw a ReferenceError. It looks up the ports and the runtime
    // at each call, and so sees what `createRuntime` has added since.
    const session = transport.session({ id, principal }, () =>
      pluginContainerLiveHolds({ ...worker.ports, refs, scopes }, worker.runtime),
    );
    // Starts with the least: access denied, no ports, no runtime. The lifecycle fills these in on
    // this same object, which the closures here and the session's map both refer to, so it must
    // not be replaced by a copy.
    const worker: PluginWorker = {
      id,
      builtin,
      manifest,
      principal,
      ...(installationTag !== undefined && { installationTag }),
      tier: pluginTrustTier(builtin, attestation),
      entry,
      release,
      generation,
      lifecycleGeneration,
      scope,
      workspaceAccess: 'denied',
      refs,
      actions,
      scopes,
      secretDrafts: new PluginSecretDraftStore(refs),
      ports: {},
      parts: [],
      runtime: null,
      control: session.control,
      phase: { turn },
      activated: false,
      readiness: undefined,
      tabIds: new Set(),
      post(message) {
        const { runtime } = worker;
        // A message is dropped, not queued, while there is no runtime or when its state is neither
        // of these two.
        if (runtime?.state !== 'starting' && runtime?.state !== 'active') return;
        runtime.postHostMessage({ protocol: PLUGIN_WORKER_PROTOCOL_VERSION, ...message });
      },
      invocations: {
        // A missing policy counts as a person's doing: only an explicit `userInitiated: false`
        // leaves the request without an action.
        bind(requestId, policy) {
          scopes.open(requestId, policy);
          // What the host starts must not take the gesture that a person makes meanwhile.
          if (policy?.userInitiated !== false) actions.bind(requestId);
        },
        // Also called for a request that was never bound to an action. The result is that of
        // closing its scope.
        end(requestId) {
          actions.end(requestId);
          return scopes.close(requestId);
        },
      },
    };
    this.#sessions.set(worker, session);
    return worker;
  }

  /** Gathers the features' parts, and gives the record its runtime, which is still to be activated. */
  createRuntime(
    worker: PluginWorker,
    prerequisites: PluginWorkerStart['prerequisites'],
    { onSubscriptionControl, ...wiring }: PluginWorkerWiring,
  ): PluginWorkerRuntime {
    const { internals, features, contributions, reportFailure, clock } = this.#ports;
    const { id, manifest, refs, actions, scopes, secretDrafts } = worker;
    // Present for any record that `createRecord` of this factory has made; another record would
    // fail at the first use of the session below.
    const session = this.#sessions.get(worker)!;
    const reports = createWorkerRuntimeReports(id, { internals, reportFailure });
    const featureOptions: Partial<PluginWorkerRuntimeOptions> = {};
    // The order of the features counts. A later one sees the ports of those before it on the
    // record, replaces a port or runtime option of the same name, and is also told later to stop.
    for (const feature of features.all) {
      const parts = feature.worker?.(worker, { prerequisites, reports });
      if (!parts) continue;
      worker.parts.push(parts);
      Object.assign(worker.ports, parts.ports);
      Object.assign(featureOptions, parts.runtime);
    }
    // Built after the loop, because it copies the ports as they are now. The access is read once
    // here as well, so it must be settled on the record beforehand. The members named below win
    // over ports or wiring of the same name.
    const request: PluginWorkerRequest = {
      ...worker.ports,
      ...wiring,
      entry: worker,
      host: internals,
      nativeServices: features.ports.nativeServices,
      workspaceAccess: worker.workspaceAccess,
      refs,
      actions,
      scopes,
      secretDrafts,
    };
    // Made before the runtime, as the runtime and its broker must share this one instance.
    const compute = new PluginComputeWorkers({
      ...session.compute,
      manifest,
      pluginId: id,
      clock,
      onGone: (name, error) => reports.onLog('warn', `Compute worker ${name} ended: ${error}`),
    });
    const onTerminated = bindPluginRuntimeProjection(request, session.secrets);
    // The runtime calls it too. This is for one that is never built, or never started.
    worker.scope.own(() => onTerminated(undefined));
    // Later entries win: a feature or the session can replace a declaration or a report, but not
    // the options named after them. Language, folders, theme and settings are those of this
    // moment, so a later change has to reach the worker as a message.
    const runtime = new PluginWorkerRuntime({
      ...pluginWorkerDeclarations(manifest),
      ...reports,
      ...featureOptions,
      ...session.runtime,
      plugin: { id, version: manifest.version },
      source: prerequisites.code,
      language: internals.language(),
      locale: prerequisites.locale,
      platform: internals.api.platform,
      homeDir: internals.api.homeDir,
      folders: internals.currentFolders(),
      theme: internals.themeType(),
      ...internals.display(),
      settings: workerSettingsSnapshot(manifest, internals.getPluginConfig(id)),
      clock,
      compute,
      broker: pluginWorkerBrokerFor(request, worker.tier, compute),
      invocations: worker.invocations,
      // The plugin's id is filled in here, so the worker's side passes only the command and its
      // handler.
      registerCommand: (command, handler) => contributions.registerCommand(id, command, handler),
      onSubscriptionControl,
      onWorkSucceeded: workReporter(internals.api, worker.principal),
      onTerminated,
    });
    // Needs the finished runtime to pass the waits on to, and ends with the generation's scope.
    worker.scope.own(actions.observeDialogWaits((invocation, waiting) => runtime.dialogWaiting(invocation, waiting)));
    // Until this line `worker.post` drops its messages, and the session's callback sees no
    // runtime.
    worker.runtime = runtime;
    return runtime;
  }
}
