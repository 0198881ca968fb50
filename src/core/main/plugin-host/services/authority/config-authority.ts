/** The gate before the configuration services. Each of them is made at its first use, and only once. */
import type {
  PluginConfigAutomationConfigureResult,
  PluginConfigAutomationStatus,
} from '#contracts/plugin-api/configuration/automation.ts';
import {
  isPluginConfigMutationResult,
  type PluginConfigMutationResult,
  type PluginConfigTargetMutationResult,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginConfigAutomationOwners } from '../../config/automation/composition.ts';
import type { ConfigAutomationRuntime, ConfigAutomationSubject } from '../../config/automation/consent-subject.ts';
import type { ConfigAutomationPresenter, ResolveConfigAutomationSubject } from '../../config/automation/consent.ts';
import { codedError, type HostCodec } from '../contract.ts';
import type {
  ConfigApplyContext,
  ConfigApplyManyCoordinator,
  ConfigApplySurface,
  ConfigCollaborators,
  ConfigLookups,
  ConfigMutations,
  ConfigTargetCatalogue,
  ConfigTargetRequest,
  ConfigTargetSubject,
  ProtectedConfigEditor,
} from './config-ports.ts';

/**
 * What an automation gets back from applyConfigTargetsInternal: failures in planning or applying
 * arrive as one of three codes and not as a thrown error.
 */
export type AutomationApplyAnswer =
  | { readonly ok: true; readonly result: PluginConfigMutationResult }
  | { readonly ok: false; readonly code: 'unavailable' | 'recovery-required' | 'stale' };

const UNAVAILABLE = Object.freeze({ ok: false, code: 'unavailable' } as const);

/**
 * Stands in when a provider has no such codec. Its run resolves to a refusal and does not throw,
 * so the caller can treat it like any failed run.
 */
const MISSING_CODEC: HostCodec = Object.freeze({
  run: async () =>
    ({ ok: false, code: 'utility_task_rejected', message: 'Captured config codec is unavailable' }) as const,
});

function catalogueUnavailable(): Error {
  return codedError('config_target_unavailable', 'Product config-target catalogue is unavailable');
}

/**
 * Only a stale target keeps a code of its own. The other codes are folded into "unavailable", so
 * the caller cannot tell them apart.
 */
function refusedAs(code: string): AutomationApplyAnswer {
  return code === 'config_target_stale' ? Object.freeze({ ok: false, code: 'stale' }) : UNAVAILABLE;
}

/**
 * The services are made from ports that may be absent, so most methods answer null, false or 0
 * without one, and those that apply configuration throw or answer "unavailable". Making a service
 * makes the catalogue first where it needs one.
 */
export class PluginConfigAuthority {
  /**
   * Nothing in this class writes this map or the next. Services read them through the lookups, so
   * they see the state at the moment they ask and not at the moment they were made.
   */
  protected readonly configInstallationIds = new Map<string, string>();
  protected readonly configTargetGenerations = new Map<string, number>();
  /**
   * Made at the first apply. It has no null state, because applyConfigTargets throws when the
   * factory is missing.
   */
  protected configApplySurface: ConfigApplySurface | undefined;
  #ports: ConfigCollaborators;
  /**
   * Arrow functions keep "this" bound when the pair is spread into a factory's arguments.
   */
  readonly #lookups: ConfigLookups = [(id) => this.admittedGenerationFor(id), (id) => this.installationIdFor(id)];
  // Undefined until asked for; null when the factory yielded none.
  #catalogue: ConfigTargetCatalogue | null | undefined;
  #mutations: ConfigMutations | null | undefined;
  #configApplyManyCoordinator: ConfigApplyManyCoordinator | null | undefined;
  #configProtectedEditor: ProtectedConfigEditor | null | undefined;

  constructor(ports: ConfigCollaborators) {
    this.#ports = ports;
  }

  /** Before anything is asked. Each service has one supplier. */
  useConfiguration(ports: ConfigCollaborators): void {
    // Own keys are compared, so a port that is present with the value undefined also counts as
    // taken. The throw comes before anything is changed.
    const taken = Object.keys(ports).filter((name) => Object.hasOwn(this.#ports, name));
    if (taken.length > 0) throw new Error(`Another feature supplies ${taken.join(', ')} already`);
    this.#ports = { ...this.#ports, ...ports };
    // What was asked for before its supplier came is asked for again.
    this.#catalogue ??= undefined;
    // The operator turns null into undefined and leaves a service that exists alone, so that one
    // goes on with the ports it was made from.
    this.#mutations ??= undefined;
    this.#configApplyManyCoordinator ??= undefined;
    this.#configProtectedEditor ??= undefined;
  }

  admittedGenerationFor(pluginId: string): number | null {
    return this.configTargetGenerations.get(pluginId) ?? null;
  }

  installationIdFor(pluginId: string): string | null {
    return this.configInstallationIds.get(pluginId) ?? null;
  }

  configCatalogue(): ConfigTargetCatalogue | null {
    // A missing factory and one that yields nothing both end as null, which marks the question as
    // asked; the factory is then not called again.
    if (this.#catalogue === undefined) this.#catalogue = this.#ports.createConfigTargetCatalogue?.() ?? null;
    return this.#catalogue;
  }

  configDescriptors(): Required<Pick<ConfigTargetCatalogue, 'automationFor'>> {
    // The catalogue is looked up at each call, so handing out this object does not create it, and
    // a supplier that comes later is still found.
    return { automationFor: (pluginId, id) => this.configCatalogue()?.automationFor?.(pluginId, id) ?? null };
  }

  /** Throws "config_target_unavailable" when the host has no configuration services. */
  configTargets(): ConfigMutations {
    const mutations = this.#configMutations();
    if (!mutations) throw catalogueUnavailable();
    return mutations;
  }

  /**
   * Asking this creates the mutations service if it does not exist yet. Without one the answer is
   * false.
   */
  configPublisherAvailable(): boolean {
    return this.#configMutations()?.publisherAvailable() ?? false;
  }

  applyManyCoordinator(): ConfigApplyManyCoordinator | null {
    if (this.#configApplyManyCoordinator === undefined) {
      // The catalogue may be null here, and the factory has to cope with that. The lookups follow
      // it as two separate arguments.
      this.#configApplyManyCoordinator =
        this.#ports.createConfigApplyMany?.(this.configCatalogue(), ...this.#lookups) ?? null;
    }
    return this.#configApplyManyCoordinator;
  }

  /** The person is asked before anything is written. */
  async applyConfigTargets(
    pluginId: string,
    manifest: unknown,
    subject: ConfigTargetSubject,
    requests: readonly ConfigTargetRequest[],
    options?: unknown,
  ): Promise<PluginConfigTargetMutationResult> {
    const context = this.#contextOf(pluginId, subject);
    const { createConfigApplySurface, configApplyPresenter } = this.#ports;
    // A missing catalogue, a catalogue without a digest and a missing surface factory all give the
    // same error.
    if (!context || !createConfigApplySurface) throw catalogueUnavailable();
    // The surface is kept for later calls, with the coordinator and presenter of the first one.
    // The callback is asked later: it holds only while the plugin still has the installation that
    // was asked about and a target generation is recorded for it.
    this.configApplySurface ??= createConfigApplySurface(
      this.applyManyCoordinator(),
      configApplyPresenter,
      (asked) =>
        this.installationIdFor(asked.pluginId) === asked.installationId &&
        this.configTargetGenerations.has(asked.pluginId),
    );
    return this.configApplySurface.applyMany(context, manifest, requests, options);
  }

  /** For an automation that the person has agreed to: it confirms its plan itself. */
  async applyConfigTargetsInternal(
    pluginId: string,
    manifest: unknown,
    subject: ConfigTargetSubject,
    requests: readonly ConfigTargetRequest[],
    idempotencyKey: string,
  ): Promise<AutomationApplyAnswer> {
    const context = this.#contextOf(pluginId, subject);
    // Without a context the coordinator is not even created.
    const coordinator = context && this.applyManyCoordinator();
    if (!context || !coordinator) return UNAVAILABLE;
    const localIds = requests.map(({ localId }) => localId);
    // One blocked target refuses the whole set, before a plan is made. Without a recovery blocker
    // nothing counts as blocked.
    if (localIds.some((localId) => this.#ports.configRecoveryBlocker?.isBlocked(subject.installationId, localId))) {
      return Object.freeze({ ok: false, code: 'recovery-required' });
    }
    try {
      const plan = await coordinator.plan(context, manifest, requests, idempotencyKey);
      if (!plan.ok) return refusedAs(plan.code);
      // A plan can already be complete; its result is then returned and nothing is applied.
      if (plan.outcome === 'complete') return Object.freeze({ ok: true, result: plan.result });
      // The automation confirms in the person's place, so no presenter takes part on this path.
      const result = await coordinator.apply(plan.planId, 'confirm');
      // A failure is told from a result by its "ok" member: "config_target_stale" becomes "stale",
      // and another code becomes "unavailable".
      if ('ok' in result) return refusedAs(result.code);
      // The result is checked against the ids that were requested, in their order in the request,
      // before it is passed on. One that does not fit is answered as "unavailable".
      return isPluginConfigMutationResult(result, localIds) ? Object.freeze({ ok: true, result }) : UNAVAILABLE;
    } catch {
      // This also catches a throw during the apply, so "unavailable" does not prove that nothing
      // was written.
      return UNAVAILABLE;
    }
  }

  protectedEditor(): ProtectedConfigEditor | null {
    if (this.#configProtectedEditor === undefined) {
      const { createConfigProtectedEditor, protectedConfigDocuments } = this.#ports;
      // The editor gets the document port as its last argument. revokeProtectedConfigLifecycle
      // falls back to that same port while no editor exists.
      this.#configProtectedEditor =
        createConfigProtectedEditor?.(this.configCatalogue(), ...this.#lookups, protectedConfigDocuments) ?? null;
    }
    return this.#configProtectedEditor;
  }

  openProtectedConfig(
    pluginId: string,
    manifest: unknown,
    owner: unknown,
    localId: string,
    presenter: unknown,
  ): unknown {
    return this.protectedEditor()?.open(pluginId, manifest, owner, localId, presenter) ?? null;
  }

  /** It makes no editor only to end it. */
  revokeProtectedConfigLifecycle(windowId: string | number, lifecycleId: string): unknown {
    // Reads the field and not protectedEditor(), which would create one. With neither an editor
    // nor the document port, the answer is 0.
    const holder = this.#configProtectedEditor ?? this.#ports.protectedConfigDocuments;
    return holder ? holder.revokeLifecycle(windowId, lifecycleId) : 0;
  }

  openConfigRecovery(installationId: string, presenter: unknown): unknown {
    return this.#ports.configRecovery?.open(installationId, presenter) ?? null;
  }

  configAutomationOwners(): PluginConfigAutomationOwners | null {
    // The port answers with a flag, and a refusal becomes null here, just like a missing port.
    const answer = this.#ports.configAutomation?.getOwners();
    return answer?.ok ? answer.owners : null;
  }

  markConfigAutomationConnected(): void {
    this.#ports.configAutomation?.markExecutionConnected();
  }

  inspectConfigAutomation(
    subject: ConfigAutomationSubject,
    runtime: ConfigAutomationRuntime,
    legacySetting?: unknown,
  ): PluginConfigAutomationStatus | null {
    return this.configAutomationOwners()?.consent.inspect(subject, runtime, legacySetting) ?? null;
  }

  async configureConfigAutomation(
    subject: ConfigAutomationSubject,
    runtime: ConfigAutomationRuntime,
    presenter: ConfigAutomationPresenter,
    resolveCurrent: ResolveConfigAutomationSubject,
  ): Promise<PluginConfigAutomationConfigureResult | null> {
    const consent = this.configAutomationOwners()?.consent;
    // Without owners the optional call gives undefined, which the next line turns into null
    // together with the outcome "unavailable". Other outcomes reach the caller unchanged.
    const result = await consent?.configureAfterPermission(subject, runtime, presenter, resolveCurrent);
    return !result || result.outcome === 'unavailable' ? null : result;
  }

  /** Once: the registry of sources refuses a second binding. */
  bindProductConfigCodecFor(forProvider: (pluginId: string, codecId: string) => HostCodec | null | undefined): void {
    // Each of these functions asks for the catalogue when it is called, so binding does not create
    // it. Until there is a catalogue, a coordinate has no descriptor and no source has a consumer.
    this.#ports.configHostSources?.bindDescriptors({
      descriptorForCoordinate: (coordinate) => this.configCatalogue()?.descriptorForCoordinate(coordinate) ?? null,
      hasSourceConsumer: (...question) => this.configCatalogue()?.hasSourceConsumer(...question) ?? false,
      codec: ({ pluginId, codecId }) => forProvider(pluginId, codecId) ?? MISSING_CODEC,
    });
  }

  #configMutations(): ConfigMutations | null {
    // Undefined means not yet asked. A null from an earlier call is returned as it is, without
    // trying the factory again.
    if (this.#mutations === undefined) {
      this.#mutations = this.#ports.createConfigMutations?.(this.configCatalogue(), ...this.#lookups) ?? null;
    }
    return this.#mutations;
  }

  #contextOf(pluginId: string, { installationId, packageDigest }: ConfigTargetSubject): ConfigApplyContext | null {
    // The digest records which catalogue the request was made against. No catalogue, or an empty
    // digest, gives no context, and both ways of applying then refuse.
    const catalogueDigest = this.configCatalogue()?.digest();
    return catalogueDigest ? { pluginId, installationId, packageDigest, catalogueDigest } : null;
  }
}
