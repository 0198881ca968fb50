/*
 * Plans and carries out a change to several plugin config targets in two steps, with a person's
 * answer in between. Planning expands the requests into stage specs, opens a journal record for
 * the caller's key, stages the targets through the ports and keeps them under a random plan id.
 * Applying takes that plan out, checks its stages again, and then commits them or drops them. Maps
 * by key and by plan id let repeated calls with one key share a plan, while the journal answers
 * for a key that has already finished.
 */
import { randomBytes } from 'node:crypto';
import {
  pluginConfigApplyManyIssue,
  type PluginConfigTargetRequest,
} from '#contracts/plugin-api/configuration/apply-many.ts';
import type { PluginConfigMutationLookup } from '#contracts/plugin-api/configuration/inspection.ts';
import {
  MAX_PLUGIN_CONFIG_APPLY_TARGETS,
  type PluginConfigMutationResult,
  type PluginConfigTargetMutationResult,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import { pluginConfigTargets } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import type { PluginConfigRecoveryStore } from '../recovery/recovery-store.ts';
import {
  type ConfigApplyContext,
  type ConfigApplyManyPorts,
  type ConfigRefusal,
  type ConfigStage,
  type ConfigStagePreview,
  type ConfigStageSpec,
  configTargetRefusal,
  stageIdOf,
} from './contract.ts';
import { foldOwnedDirectoryPreviews, foldOwnedDirectoryResult, unchangedResult } from './fold.ts';
import { imageIdentity, samePluginConfigRecoveryIdentity } from './images.ts';
import type { PluginConfigMutationJournal, PluginConfigMutationRecord } from './journal/mutation-journal.ts';
import { ConfigPublication, type StagedMutation } from './publication.ts';
import { pluginConfigRecoveryRecordIssue } from './receipts.ts';

/**
 * A complete plan needs no question: either nothing had to change, or the key has already run and
 * its stored result is given again.
 */
export type ConfigApplyPlan =
  | { readonly ok: true; readonly outcome: 'complete'; readonly result: PluginConfigMutationResult }
  | {
      readonly ok: true;
      readonly outcome: 'planned';
      readonly planId: string;
      readonly previews: readonly ConfigStagePreview[];
    }
  /** With `issue` when the call itself is wrong. */
  | (ConfigRefusal & { readonly issue?: unknown });

export type ConfigApplyDecision = 'confirm' | 'dismiss' | 'cancel' | (string & {});

/**
 * What apply() needs once the answer is in. The scoped key is kept so that taking a plan by its id
 * can also clear the entry under its key.
 */
interface OpenPlan extends StagedMutation {
  readonly manifest: unknown;
  readonly requests: readonly PluginConfigTargetRequest[];
  readonly scopedKey: string;
}

const UNAVAILABLE = configTargetRefusal('config_target_unavailable');
const MAX_LABEL_LENGTH = 128;
const START_REFUSALS = {
  conflict: 'config_mutation_key_conflict',
  capacity: 'config_target_capacity',
  unavailable: 'config_target_unavailable',
} as const;

/**
 * Checks what the stage port returned before it enters a plan. The stage must belong to the spec
 * that was asked for, and its recovery record must agree with the journal record and with both
 * images.
 */
function validStage(
  { request, entry, preview, before, staged, recovery }: ConfigStage,
  spec: ConfigStageSpec,
  record: PluginConfigMutationRecord,
): boolean {
  const [was, willBe] = [imageIdentity(before), imageIdentity(staged)];
  const isItsOwn = request === spec.request && entry === spec.entry && preview.localId === request.localId;
  // Array.from counts code points, so an emoji made of two UTF-16 units counts as one character
  // towards the limit of 128.
  if (!isItsOwn || !was || !willBe || preview.label === '' || Array.from(preview.label).length > MAX_LABEL_LENGTH)
    return false;
  const isSame = samePluginConfigRecoveryIdentity(was, willBe);
  // A stage without a recovery record passes only if nothing changes. A real change must bring
  // one, because without it there would be nothing to undo the change from.
  if (!recovery) return isSame;
  return (
    !isSame &&
    pluginConfigRecoveryRecordIssue(recovery) === null &&
    recovery.installationId === record.installationId &&
    recovery.mutationRevision === record.mutationRevision &&
    recovery.targetId === stageIdOf(spec) &&
    samePluginConfigRecoveryIdentity(recovery.before, was) &&
    samePluginConfigRecoveryIdentity(recovery.staged, willBe)
  );
}

/**
 * Changes several targets as one: all of them are staged and shown, and published only after the person's word. When one
 * fails, those before it are taken back. Whatever can't be taken back waits for recovery.
 */
export class PluginConfigApplyManyCoordinator {
  readonly #journal: PluginConfigMutationJournal;
  readonly #publication: ConfigPublication;
  readonly #ports: ConfigApplyManyPorts;
  /**
   * Plans still being staged, by scoped key. A second call with the key awaits the same promise
   * instead of staging twice.
   */
  readonly #planning = new Map<string, Promise<ConfigApplyPlan>>();
  /**
   * Finished plans that wait for an answer, by the same scoped key, so that a repeated call gets
   * the same plan id and previews.
   */
  readonly #pending = new Map<string, ConfigApplyPlan>();
  readonly #plans = new Map<string, OpenPlan>();

  constructor(
    journal: PluginConfigMutationJournal,
    recovery: Pick<PluginConfigRecoveryStore, 'put' | 'remove'>,
    ports: ConfigApplyManyPorts,
  ) {
    this.#journal = journal;
    this.#publication = new ConfigPublication(journal, recovery, ports);
    this.#ports = ports;
  }

  /**
   * Nothing is staged until the journal has accepted the key, so the refusals before that point
   * leave nothing to clean up.
   */
  async plan(
    context: ConfigApplyContext,
    manifest: unknown,
    requests: readonly PluginConfigTargetRequest[],
    idempotencyKey: string,
  ): Promise<ConfigApplyPlan> {
    const issue = pluginConfigApplyManyIssue(requests, { idempotencyKey }, pluginConfigTargets(manifest));
    if (issue) return Object.freeze({ ...UNAVAILABLE, issue });
    const { installationId, packageDigest, catalogueDigest } = context;
    // A key that is already on record is not expanded again; its target ids come from the stored
    // result.
    const recorded = this.#journal.get(installationId, idempotencyKey);
    const expansion = recorded.found ? null : await this.#expandApplyRequests(context, manifest, requests);
    // The expansion is either a list of specs or a refusal, and only the refusal has an "ok"
    // property.
    if (expansion && 'ok' in expansion) return expansion;
    const specs = expansion ?? [];
    // Requests that expand to no entries at all finish here, before a journal record is opened for
    // the key.
    if (expansion?.length === 0) return { ok: true, outcome: 'complete', result: unchangedResult(requests) };
    const targetIds = recorded.found ? recorded.result.targets.map(({ localId }) => localId) : specs.map(stageIdOf);
    const subject = { installationId, packageDigest, catalogueDigest, idempotencyKey, targetIds, requests };
    const start = this.#journal.begin(subject);
    // The NUL keeps the two parts apart: without it, "a" with "bc" and "ab" with "c" would give
    // the same key.
    const scopedKey = `${installationId}\0${idempotencyKey}`;
    if (!('record' in start)) return configTargetRefusal(START_REFUSALS[start.outcome]);
    if (start.outcome === 'pending') {
      // Neither map has the key once its plan has been taken for applying, so a repeat during the
      // commit is refused rather than staged again.
      return this.#planning.get(scopedKey) ?? this.#pending.get(scopedKey) ?? UNAVAILABLE;
    }
    const { record } = start;
    if (start.outcome === 'replay') {
      if (!record.result) return UNAVAILABLE;
      return { ok: true, outcome: 'complete', result: foldOwnedDirectoryResult(requests, record.result) };
    }
    // The journal has opened a record by now, so a refusal from here on must drop it, or the key
    // would stay pending.
    if (recorded.found || this.#plans.size >= MAX_PLUGIN_CONFIG_APPLY_TARGETS) {
      await this.#publication.drop({ record, stages: [] });
      return recorded.found ? UNAVAILABLE : configTargetRefusal('config_target_capacity');
    }
    const preparation = this.#prepare({ context, manifest, requests, record, scopedKey }, specs);
    // No await lies between begin() and this line on this path, so a concurrent call that finds
    // the record pending also finds the promise.
    this.#planning.set(scopedKey, preparation);
    try {
      // The await matters: a bare return would run the finally block before the staging is over.
      return await preparation;
    } finally {
      if (this.#planning.get(scopedKey) === preparation) this.#planning.delete(scopedKey);
    }
  }

  /** Each plan can be applied or discarded once. */
  async apply(
    planId: string,
    decision: ConfigApplyDecision,
  ): Promise<PluginConfigTargetMutationResult | ConfigRefusal> {
    // Taking the plan comes before any await, so of two simultaneous calls only one gets it and
    // the other is refused.
    const plan = this.#take(planId);
    if (!plan) return UNAVAILABLE;
    // Every word but "confirm" drops the plan, including strings this code does not know; those
    // are reported as cancelled.
    if (decision !== 'confirm') {
      await this.#publication.drop(plan);
      return { outcome: decision === 'dismiss' ? 'dismissed' : 'cancelled', targets: [] };
    }
    const { context, manifest, requests, stages } = plan;
    let refusal: ConfigRefusal | undefined;
    // All stages are checked before the first one is published. If the third target has gone
    // stale, the first two have not been touched yet.
    for (const stage of stages) {
      try {
        const holds = await this.#ports.revalidate({ context, manifest, stage });
        if (!holds) refusal = configTargetRefusal('config_target_stale');
      } catch {
        refusal = UNAVAILABLE;
      }
      if (refusal) break;
    }
    if (refusal) {
      await this.#publication.drop(plan);
      return refusal;
    }
    const result = await this.#publication.commit(plan);
    // A refusal from the commit carries "ok" and passes through; a result is folded back to the
    // targets that were requested.
    return 'ok' in result ? result : foldOwnedDirectoryResult(requests, result);
  }

  /** Nobody waits for the staged files to go. */
  discard(planId: string): boolean {
    const plan = this.#take(planId);
    if (plan) void this.#publication.drop(plan);
    return plan !== undefined;
  }

  getMutation(installationId: string, idempotencyKey: string): PluginConfigMutationLookup {
    return this.#journal.get(installationId, idempotencyKey);
  }

  #take(planId: string): OpenPlan | undefined {
    const plan = this.#plans.get(planId);
    this.#plans.delete(planId);
    if (plan) this.#pending.delete(plan.scopedKey);
    return plan;
  }

  async #expandApplyRequests(
    context: ConfigApplyContext,
    manifest: unknown,
    requests: readonly PluginConfigTargetRequest[],
  ): Promise<readonly ConfigStageSpec[] | ConfigRefusal> {
    const specs: ConfigStageSpec[] = [];
    for (const request of requests) {
      const expansion = this.#ports.expand
        ? await this.#ports.expand({ context, manifest, request }).catch(() => UNAVAILABLE)
        : ({ ok: true, entries: null } as const);
      if (!expansion.ok) return expansion;
      // Null entries mean that the request stays one stage of its own. An empty list adds no
      // stage, and a list of three adds three.
      if (expansion.entries) specs.push(...expansion.entries.map((entry) => ({ request, entry })));
      else specs.push({ request });
    }
    // The limit holds for the stages after expansion, so a few requests can exceed it.
    return specs.length > MAX_PLUGIN_CONFIG_APPLY_TARGETS ? configTargetRefusal('config_target_capacity') : specs;
  }

  async #prepare(plan: Omit<OpenPlan, 'stages'>, specs: readonly ConfigStageSpec[]): Promise<ConfigApplyPlan> {
    const { context, manifest, record, scopedKey } = plan;
    const { mutationRevision } = record;
    const noteStaged = (stagedPath: string): void => this.#journal.noteStaged(record, stagedPath);
    const stages: ConfigStage[] = [];
    try {
      for (const spec of specs) {
        const answer = await this.#ports.stage({ ...spec, context, manifest, mutationRevision, noteStaged });
        const isValid = answer.ok && validStage(answer.stage, spec, record);
        if (isValid) {
          stages.push(Object.freeze(answer.stage));
          continue;
        }
        // One bad stage ends the whole plan: the stages collected so far are dropped together with
        // the journal record.
        await this.#publication.drop({ record, stages });
        return answer.ok ? UNAVAILABLE : answer;
      }
      // 24 random bytes give 32 base64url characters.
      const planId = randomBytes(24).toString('base64url');
      const previews = foldOwnedDirectoryPreviews(stages);
      const outcome = Object.freeze({ ok: true, outcome: 'planned', planId, previews } as const);
      // Both maps are filled before the promise in #planning resolves, so a repeated call finds
      // the plan in one or the other without a gap.
      this.#plans.set(planId, { ...plan, stages: Object.freeze(stages) });
      this.#pending.set(scopedKey, outcome);
      return outcome;
    } catch {
      await this.#publication.drop({ record, stages });
      return UNAVAILABLE;
    }
  }
}
