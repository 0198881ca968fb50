/*
 * Describes what the update graph needs from its surroundings, so that it depends on types and not
 * on the features behind them. The source is handed over once, at construction, but its installs
 * and stores are functions that are asked again at each use, which lets a store that is null at
 * first appear later. Participants arrive piece by piece through the graph's attach. A catalogue
 * transition is built by the graph and given to the revalidation store, which calls back into it.
 */
import type { KeyObject } from 'node:crypto';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginSelectionRecord } from '#contracts/plugin-api/services/selection-records.ts';
import type { PluginStoredSchemas } from '#contracts/plugin-api/updates/migrations.ts';
import type { PluginPresence, PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import type { PluginCatalogueComposition } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import type { PluginServiceCataloguePlan } from '#core/shared/plugin-api/services/catalogue.ts';
import type { PluginUpdateCoordinator } from '../../updates/coordinator.ts';
import type { InstallationRow, ProductCapabilities } from '../../updates/rules/candidates.ts';
import type { PluginInstallCoordinator } from '../coordinator.ts';

export interface PluginSelections {
  /** By selection key. Throws when the journal can't be read. */
  read(): Readonly<Record<string, PluginSelectionRecord>>;
  /**
   * The revision names the exact choice to drop. The handover reads again afterwards and fails if
   * a key still has that revision; a newer revision stays.
   */
  transfer(drop: readonly { readonly key: string; readonly revision: number }[]): Promise<unknown>;
}

export interface ScheduleRecord {
  readonly key: string;
  readonly installationId: string;
  readonly taskId: string;
  readonly scheduleGeneration: number;
  /**
   * The handover compares it with 'disabled' only; whatever else stands here counts as still
   * active.
   */
  readonly state: string;
}

export interface AutomationEntry {
  readonly installationId: string;
  readonly automationId: string;
  readonly revision: number | string;
  readonly decision: string;
}

export interface ScheduleParticipant {
  readonly journal: { all(): readonly ScheduleRecord[] };
  /**
   * May answer a promise, which the handover awaits. The answer itself isn't relied on: the
   * journal is read again to see the state.
   */
  disable(key: string): unknown;
  start(): unknown;
  /**
   * Set by the graph on attach, and undefined until then.
   */
  onSettled?: ((pluginId: string, outcome: string) => void) | undefined;
}

/** Each feature attaches its own, when it is composed. */
export interface PluginUpdateParticipants {
  readonly schedules?: ScheduleParticipant;
  readonly storage?: {
    quiesce(notice: PluginQuiesceNotice): unknown;
    onCommitPoint?: ((pluginId: string) => void) | undefined;
  };
  /** By task id. */
  readonly taskDigests?: (
    manifest: PluginManifest,
    pluginId: string,
    installationId: string,
  ) => Readonly<Record<string, string>>;
  readonly presenceFor?: (pluginId: string) => PluginPresence;
  /**
   * Only a definite false lets the first catalogue transition skip its quiesce. Left out, plugins
   * count as perhaps running.
   */
  readonly hasRuntimeOwners?: () => boolean;
}

export interface ProductCatalogueTransition {
  readonly userDataDir: string;
  /** The id of its operation. Its quiesce is skipped while no plugin runs yet. */
  readonly opId: string;
  readonly next: PluginServiceCataloguePlan;
  /**
   * The plan one generation below next, or next itself where the composition has none.
   */
  readonly bootstrapPrevious: PluginServiceCataloguePlan;
  /**
   * The plans before that: with generations 1, 2 and 3 and next at 3, only 1.
   */
  readonly trustedHistoricalPlans: readonly PluginServiceCataloguePlan[];
  installations(): readonly InstallationRow[];
  /** The plan from which the product's row is made; null for the current one. */
  usePrevious(plan: PluginServiceCataloguePlan | null): void;
  readonly coordinator: PluginUpdateCoordinator;
}

/**
 * Depends on the generation alone, so that the quiesce port can recognise the operation: 3 gives
 * product-catalogue-3.
 */
export function productCatalogueOperationId(generation: number): string {
  return `product-catalogue-${generation}`;
}

/** The stores of other features; null until they are composed. */
export interface PluginUpdateStores {
  readonly selections: PluginSelections | null;
  /** The consents to configuration automations, in one read. */
  readonly automations: (() => readonly AutomationEntry[]) | null;
  /**
   * Null is accepted at generation 1 only; later the transition throws.
   */
  readonly revalidateProductServiceCatalogue: ((transition: ProductCatalogueTransition) => Promise<unknown>) | null;
}

export interface UpdateGraphComposition extends PluginCatalogueComposition<PluginServiceCataloguePlan> {
  readonly configTargetIdentities?: ProductCapabilities['configTargets'];
}

export interface PluginUpdateGraphSource {
  readonly composition?: UpdateGraphComposition;
  readonly userDataDir: string;
  readonly pluginsDir: string;
  readonly appVersion: string;
  readonly releaseKeys?: ReadonlyMap<string, KeyObject>;
  installs(): PluginInstallCoordinator;
  stores(): PluginUpdateStores;
  ids(): readonly string[];
  readManifest(id: string): PluginManifest | null;
  row(
    id: string,
    manifest: PluginManifest,
  ): Required<Pick<InstallationRow, 'installationId' | 'activeDigest' | 'enabled' | 'consentGeneration'>> & {
    readonly stored: PluginStoredSchemas | undefined;
  };
  forget(id: string): void;
  /** The packages that an update had replaced are in place again. */
  restored?(opId: string): Promise<void>;
  holdRetained(directory: string): { release(): void };
  holdRetainedAhead(directory: string): Promise<{ release(): void } | null>;
  collectUnleased(): Promise<void>;
  observeDeclarations?<Answer>(task: () => Answer): Answer;
  report(line: string): void;
}
