/**
 * What the package authority needs of the services that change other tools' configuration. Every one may be absent; the
 * authority then refuses. What it only passes through is `unknown` here.
 */
import type { PluginConfigTargetInspection } from '#contracts/plugin-api/configuration/inspection.ts';
import type {
  PluginConfigMutationResult,
  PluginConfigTargetMutationResult,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginConfigAutomationComposition } from '../../config/automation/composition.ts';
import type { CapturedConfigAutomation, CapturedConfigDescriptor } from '../../config/catalog/contract.ts';
import type { HostCodec } from '../contract.ts';

/**
 * Describes, in types alone, how a plugin's configuration targets are looked up, inspected,
 * changed and revoked. A catalogue answers for descriptors under one digest and generation. The
 * factories among the collaborators take that catalogue and two lookups by plugin id, and may
 * answer null. A change goes through the coordinator in two steps: a plan is either complete at
 * once or yields the id that the second step takes. The apply surface is built over that
 * coordinator, a presenter and a check of whether a context still holds.
 */
export interface ConfigTargetSubject {
  readonly installationId: string;
  readonly packageDigest: string;
}

/**
 * Pins an apply to one plugin, installation, package digest and catalogue digest. The `isCurrent`
 * callback of the apply surface receives exactly these values, so they are what it can compare
 * with the present state.
 */
export interface ConfigApplyContext extends ConfigTargetSubject {
  readonly pluginId: string;
  readonly catalogueDigest: string;
}

export interface ConfigTargetRequest {
  readonly localId: string;
}

/** Under which catalogue generation and installation a plugin was loaded; null when it wasn't. */
export type ConfigLookups = [
  admittedGenerationFor: (pluginId: string) => number | null,
  installationIdFor: (pluginId: string) => string | null,
];

export interface ConfigTargetCatalogue {
  digest(): string | null;
  /**
   * Null must be tested for as null: a truthiness test would treat generation 0 as if there were
   * none.
   */
  generation(): number | null;
  descriptorForCoordinate(coordinate: string): CapturedConfigDescriptor | null;
  /**
   * Has the same signature as its namesake in `ConfigHostSourcePorts`, as
   * `descriptorForCoordinate` has. A change to one side has to be made on the other if a
   * catalogue's answers are to be handed on.
   */
  hasSourceConsumer(pluginId: string, sourceId: string, compatibility: unknown): boolean;
  /** The captured recipe of an automation. */
  automationFor?(pluginId: string, automationId: string): CapturedConfigAutomation | null | undefined;
}

export interface ConfigMutations {
  inspect(pluginId: string, manifest: unknown, localIds: readonly string[]): Promise<PluginConfigTargetInspection>;
  publisherAvailable(): boolean;
}

export interface ConfigRefusal {
  readonly ok: false;
  readonly code: string;
}

export interface ConfigApplyManyCoordinator {
  /**
   * Narrow on `ok` first and then on `outcome`. Only 'planned' carries an id for `apply`;
   * 'complete' already holds the result, so no second step follows.
   */
  plan(
    context: ConfigApplyContext,
    manifest: unknown,
    requests: readonly ConfigTargetRequest[],
    idempotencyKey: string,
  ): Promise<
    | { readonly ok: true; readonly outcome: 'complete'; readonly result: PluginConfigMutationResult }
    | { readonly ok: true; readonly outcome: 'planned'; readonly planId: string }
    | ConfigRefusal
  >;
  /** A result has no `ok`. */
  apply(planId: string, decision: 'confirm'): Promise<ConfigRefusal | { readonly outcome: string }>;
}

export interface ConfigApplySurface {
  applyMany(
    context: ConfigApplyContext,
    manifest: unknown,
    requests: readonly ConfigTargetRequest[],
    options: unknown,
  ): Promise<PluginConfigTargetMutationResult>;
  revoke(pluginId: string): void;
}

export interface ProtectedConfigDocuments {
  revokeLifecycle(windowId: string | number, lifecycleId: string): unknown;
}

/**
 * Extends the document port, so an editor can stand wherever only `revokeLifecycle` is needed.
 */
export interface ProtectedConfigEditor extends ProtectedConfigDocuments {
  open(pluginId: string, manifest: unknown, owner: unknown, localId: string, presenter: unknown): unknown;
}

export interface ConfigHostSourcePorts {
  descriptorForCoordinate(coordinate: string): CapturedConfigDescriptor | null;
  hasSourceConsumer(pluginId: string, sourceId: string, compatibility: unknown): boolean;
  codec(binding: { readonly pluginId: string; readonly codecId: string }): HostCodec;
}

type MaybeCatalogue = ConfigTargetCatalogue | null;

export interface ConfigCollaborators {
  /**
   * Two cases of absence need handling: the factory may be missing, and a factory that is present
   * may still answer null.
   */
  readonly createConfigMutations?: (catalogue: MaybeCatalogue, ...lookups: ConfigLookups) => ConfigMutations | null;
  readonly createConfigTargetCatalogue?: () => MaybeCatalogue;
  readonly configAutomation?: Pick<PluginConfigAutomationComposition, 'getOwners' | 'markExecutionConnected'>;
  readonly configRecovery?: { open(installationId: string, presenter: unknown): unknown };
  readonly createConfigApplyMany?: (
    catalogue: MaybeCatalogue,
    ...lookups: ConfigLookups
  ) => ConfigApplyManyCoordinator | null;
  /** Asks the person to confirm an apply. */
  readonly configApplyPresenter?: unknown;
  /**
   * The coordinator may be null here, yet the return type allows no null, so a surface has to
   * exist even without a coordinator.
   */
  readonly createConfigApplySurface?: (
    coordinator: ConfigApplyManyCoordinator | null,
    presenter: unknown,
    isCurrent: (context: ConfigApplyContext) => boolean,
  ) => ConfigApplySurface;
  /**
   * The last element of the tuple may be undefined but is not optional, so a caller without
   * documents still passes undefined in its place.
   */
  readonly createConfigProtectedEditor?: (
    catalogue: MaybeCatalogue,
    ...rest: [...ConfigLookups, documents: ProtectedConfigDocuments | undefined]
  ) => ProtectedConfigEditor | null;
  readonly protectedConfigDocuments?: ProtectedConfigDocuments;
  /**
   * The direction is reversed here: the collaborator is handed the lookups and calls them itself.
   */
  readonly configHostSources?: { bindDescriptors(ports: ConfigHostSourcePorts): void };
  readonly configRecoveryBlocker?: { isBlocked(installationId: string, localId: string): boolean };
}
