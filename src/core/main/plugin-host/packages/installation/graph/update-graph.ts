/*
 * Builds the rows that updates are planned against from the product catalogue, the installed
 * manifests and the records of other features, and connects the installer's ports to those who
 * take part. Stores and manifests are read anew for each request, so the graph itself holds only
 * the attached participants and the progress of the catalogue transition. That transition and the
 * rows depend on each other: while it runs, it can have the product's row made from an earlier
 * plan. A handover is composed from two package folders first and applied later against the
 * journals as they then are.
 */
import { HOST_AGENT_CONTRIBUTIONS } from '#contracts/plugin-api/agents/host-contributions.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginSelectionRequirementDigests } from '#contracts/plugin-api/services/selection-records.ts';
import {
  currentPluginHostCatalogue,
  pluginHostReleaseCompatibility,
} from '#core/shared/plugin-api/packages/release-compatibility.ts';
import type { PluginServiceCataloguePlan } from '#core/shared/plugin-api/services/catalogue.ts';
import type { PluginUpdatePorts } from '../../updates/contract.ts';
import { shortDigest } from '../../updates/rules/basics.ts';
import { type InstallationRow, pluginUpdateCandidate, productUpdateRows } from '../../updates/rules/candidates.ts';
import type { PluginUpdateHandover } from '../../updates/rules/handover.ts';
import type { HealthEvidence } from '../../updates/rules/health.ts';
import type { PluginInstallUpdatePorts } from '../contract.ts';
import { createPluginApplicationReleaseGate, type PluginApplicationReleaseGate } from '../release/gate.ts';
import { restorePluginRollbackSet } from '../rollback-set.ts';
import { readManifestAt, updateCandidateAt } from '../sources/manifest.ts';
import {
  type PluginUpdateGraphSource,
  type PluginUpdateParticipants,
  productCatalogueOperationId,
} from './contract.ts';
import {
  applyPluginUpdateHandover,
  type DeclaredDigests,
  type PackageRecords,
  planPluginUpdateHandover,
  readPackageRecords,
  recordsOfPackage,
} from './handover.ts';

/**
 * Condenses records into one comparable value. Sorting makes it independent of the journal's
 * order: [b, 2], [a, 1] and [a, 1], [b, 2] give the same digest. An empty list gets a digest too,
 * so it stays distinct from a store that is absent or can't be read.
 */
function generationOf(entries: readonly (readonly (string | number)[])[] | undefined): string {
  return entries ? shortDigest(entries.map((entry) => JSON.stringify(entry)).toSorted()) : 'unreadable';
}

/** The installed set as updates are planned against it, and the way from an update to everybody who takes part. */
export class PluginUpdateGraph {
  readonly #source: PluginUpdateGraphSource;
  #participants: PluginUpdateParticipants = {};
  /**
   * Release operations are resumed at the first attach only, however many features attach later.
   */
  #hasResumedRelease = false;
  /**
   * While set, the product's rows are made from this plan and not from the current catalogue.
   */
  #previousPlan: PluginServiceCataloguePlan | null = null;
  /**
   * The attempt under way or the one that succeeded. Callers share it; a failure sets it back to
   * null.
   */
  #revalidation: Promise<void> | null = null;
  #isCatalogueReady = false;

  constructor(source: PluginUpdateGraphSource) {
    this.#source = source;
  }

  installations(): readonly InstallationRow[] {
    const collect = (): InstallationRow[] => {
      const { entries, generation } = this.#previousPlan ?? this.#catalogue();
      const configTargets = this.#source.composition?.configTargetIdentities ?? [];
      // Read once for the whole set, so that the rows describe the same state and the journals
      // aren't read for each plugin.
      const records = this.#records();
      return [
        ...productUpdateRows({ hostServices: entries, configTargets, agents: HOST_AGENT_CONTRIBUTIONS }, generation),
        ...this.#manifests().map((manifest) => this.#row(manifest, records)),
      ];
    };
    return this.#source.observeDeclarations?.(collect) ?? collect();
  }

  productCatalogueReady(): boolean {
    return this.#isCatalogueReady;
  }

  /** Once, before plugins are first listed. After a failure the next call starts again. */
  revalidateProductCatalogue(): Promise<void> {
    // A turn later, so that the quiesce port finds it under way.
    return (this.#revalidation ??= Promise.resolve()
      .then(() => this.#transition())
      .then(
        () => {
          // From here on the rows show the current catalogue, before anybody is told that it is
          // ready.
          this.#previousPlan = null;
          this.#isCatalogueReady = true;
        },
        (error: unknown) => {
          // Cleared before the error goes on, so that a caller who catches it can start again at
          // once. Those who shared this attempt get the same error.
          this.#revalidation = null;
          throw error;
        },
      ));
  }

  hostPorts(quiesce: PluginUpdatePorts['quiesce']): PluginInstallUpdatePorts {
    const source = this.#source;
    // All four must hold. The id matters because another operation may want to drain while the
    // transition is under way: at generation 3 only product-catalogue-3 is skipped. Where no
    // participant answers hasRuntimeOwners, the comparison with false fails and the notice goes
    // through.
    const isFirstTransition = (opId: string): boolean =>
      this.#revalidation !== null &&
      !this.#isCatalogueReady &&
      this.#participants.hasRuntimeOwners?.() === false &&
      opId === productCatalogueOperationId(this.#catalogue().generation);
    return {
      installations: () => this.installations(),
      quiesce: (notice) => (isFirstTransition(notice.opId) ? undefined : quiesce?.(notice)),
      rollBack: (plan) =>
        restorePluginRollbackSet(plan, {
          installs: source.installs(),
          pluginsDir: () => source.pluginsDir,
          candidateAt: updateCandidateAt,
          forget: (id) => source.forget(id),
          restored: async () => source.restored?.(plan.opId),
          report: (line) => source.report(line),
        }),
      holdRetained: (directory) => source.holdRetained(directory),
      holdRetainedAhead: (directory) => source.holdRetainedAhead(directory),
      onRetainedDiscarded: () => source.collectUnleased(),
      handover: {
        compose: (pluginId, previous, candidate) => this.composeHandover(pluginId, previous, candidate),
        apply: (plan) => this.applyHandover(plan),
      },
    };
  }

  /** Adds to the participants. Answers whom to tell before a plugin does something that can't be undone. */
  attach(participants: PluginUpdateParticipants): (pluginId: string) => void {
    // A shallow merge: a later schedules or storage replaces the earlier one as a whole, and a key
    // given as undefined clears it.
    this.#participants = { ...this.#participants, ...participants };
    const observe = (pluginId: string, evidence: HealthEvidence): void =>
      this.#source.installs().health.observe(pluginId, evidence);
    const reportEffect = (pluginId: string): void => observe(pluginId, { kind: 'effect' });
    // Taken from the argument and not from the merged set, so that attaching one feature leaves
    // the callbacks of the others as they are.
    const { schedules, storage } = participants;
    if (schedules) {
      schedules.onSettled = (id, outcome) =>
        observe(id, { kind: 'work', surface: 'schedule', origin: 'host', outcome });
    }
    // A commit point in storage counts as the same evidence as a call of the returned function.
    if (storage) storage.onCommitPoint = reportEffect;
    if (!this.#hasResumedRelease) {
      // Set before the loop, so that an attach during it can't resume a second time.
      this.#hasResumedRelease = true;
      // Each operation that the gate hands back is accepted in the health records, which needs
      // installs() to answer by the time of the first attach.
      for (const opId of this.releaseGate().resume()) this.#source.installs().health.decide(opId, 'accept');
    }
    return reportEffect;
  }

  releaseGate(): PluginApplicationReleaseGate {
    const source = this.#source;
    return createPluginApplicationReleaseGate({
      userDataDir: source.userDataDir,
      version: source.appVersion,
      compatibility: pluginHostReleaseCompatibility(source.composition ?? {}),
      keys: source.releaseKeys,
      // Evaluated when the gate asks, so it sees the packages installed at that moment.
      installed: () =>
        this.#manifests().map((manifest) => {
          return { installationId: source.row(manifest.id, manifest).installationId, manifest };
        }),
      healthWindows: () => source.installs().health.snapshot().health,
    });
  }

  /** Null when either folder has no valid manifest of the plugin. */
  composeHandover(pluginId: string, previousDir: string, candidateDir: string): PluginUpdateHandover | null {
    const previous = readManifestAt(previousDir, pluginId);
    const candidate = readManifestAt(candidateDir, pluginId);
    if (!previous || !candidate) return null;
    // One installation id serves both versions. The task digests can then differ only through the
    // manifests, not through the id they are made with.
    const { installationId } = this.#source.row(pluginId, candidate);
    const declared = (manifest: PluginManifest): DeclaredDigests => ({
      requirements: pluginSelectionRequirementDigests(pluginId, manifest),
      tasks: this.#participants.taskDigests?.(manifest, pluginId, installationId) ?? {},
    });
    // Narrowed to this plugin first: choices by the consumer in their key, schedules and
    // automations by installation id.
    const records = recordsOfPackage(this.#records(), pluginId, installationId);
    return planPluginUpdateHandover(installationId, declared(previous), declared(candidate), records);
  }

  applyHandover(plan: PluginUpdateHandover): Promise<void> {
    // The stores are asked for now and not when the plan was composed. A null selection store
    // matters only if the plan drops a choice; it throws then.
    return applyPluginUpdateHandover(plan, this.#source.stores().selections, this.#participants.schedules);
  }

  #catalogue(): PluginServiceCataloguePlan {
    return currentPluginHostCatalogue(this.#source.composition ?? {});
  }

  #records(): PackageRecords {
    return readPackageRecords(this.#source.stores(), this.#participants.schedules);
  }

  #manifests(): PluginManifest[] {
    // An id whose manifest is null is left out by the empty array, so one unreadable package
    // doesn't spoil the list.
    return this.#source.ids().flatMap((id) => this.#source.readManifest(id) ?? []);
  }

  #row(manifest: PluginManifest, all: PackageRecords): InstallationRow {
    // The stored schemas are taken out of the row because they belong inside schema, beside what
    // the manifest declares.
    const { stored, ...row } = this.#source.row(manifest.id, manifest);
    const { schema, ...capabilities } = pluginUpdateCandidate(manifest);
    const { selections, schedules, automations } = recordsOfPackage(all, manifest.id, row.installationId);
    const presence = this.#participants.presenceFor?.(manifest.id);
    // The source's row is spread after the capabilities, so its value wins where both have a
    // field.
    return {
      ...capabilities,
      ...row,
      dialogGeneration: presence?.dialogs ?? 0,
      draftGeneration: presence?.drafts ?? 0,
      selectionGeneration: generationOf(selections?.map(({ key, revision }) => [key, revision])),
      scheduleGeneration: generationOf(
        schedules?.map((record) => [record.key, record.scheduleGeneration, record.state]),
      ),
      configAutomationGeneration: generationOf(
        automations?.map(({ automationId, revision, decision }) => [automationId, revision, decision]),
      ),
      schema: { ...schema, stored },
    };
  }

  async #transition(): Promise<void> {
    const source = this.#source;
    const next = this.#catalogue();
    const plans = Object.values(source.composition?.serviceCataloguePlans ?? {});
    const { revalidateProductServiceCatalogue } = source.stores();
    if (!revalidateProductServiceCatalogue) {
      // No package can have been installed under a catalogue before the first.
      if (next.generation === 1) return;
      // From generation 2 on, packages may date from an earlier catalogue, so going on without the
      // transition isn't allowed.
      throw new Error('product_catalogue_transition_unavailable');
    }
    // With generations 1, 2 and 3 and next at 3, this is 2 and the historical list holds 1. If
    // there is no direct predecessor, next stands in for it.
    const bootstrapPrevious = plans.find(({ generation }) => generation === next.generation - 1) ?? next;
    await revalidateProductServiceCatalogue({
      userDataDir: source.userDataDir,
      opId: productCatalogueOperationId(next.generation),
      next,
      bootstrapPrevious,
      trustedHistoricalPlans: plans.filter(({ generation }) => generation < next.generation - 1),
      // Looks at the previous plan on each call, so a usePrevious in between changes what the next
      // call returns.
      installations: () => this.installations(),
      usePrevious: (plan) => (this.#previousPlan = plan),
      coordinator: source.installs().productCoordinator,
    });
  }
}
