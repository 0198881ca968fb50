import type {
  PluginConfigMutationResult,
  PluginConfigTargetEffect,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginConfigRecoveryStore } from '../recovery/recovery-store.ts';
import {
  type ConfigApplyContext,
  type ConfigApplyManyPorts,
  type ConfigRefusal,
  type ConfigStage,
  configTargetRefusal,
  stageIdOf,
} from './contract.ts';
import { mutationOutcomeOf } from './fold.ts';
import type { PluginConfigMutationJournal, PluginConfigMutationRecord } from './journal/mutation-journal.ts';
import { pluginConfigMutationPlanDigest } from './journal/record.ts';
import type { PluginConfigNativeEffectReceipt, PluginConfigRecoveryIntentReceipt } from './receipts.ts';

/** A reservation in the journal, with what was staged for it. */
export interface StagedMutation {
  readonly context: ConfigApplyContext;
  readonly record: PluginConfigMutationRecord;
  readonly stages: readonly ConfigStage[];
}

interface AppliedStage {
  readonly index: number;
  readonly effect: PluginConfigNativeEffectReceipt;
}

type Receipts = readonly (PluginConfigRecoveryIntentReceipt | null)[];
type Ports = Pick<ConfigApplyManyPorts, 'announce' | 'settled' | 'publish' | 'rollback' | 'cleanup' | 'tidy'>;

/**
 * Puts staged files in their targets' places. What is needed to undo it is durable before the first target is touched;
 * after a failure the targets before it are taken back, and what can't be taken back waits for recovery.
 */
export class ConfigPublication {
  readonly #journal: PluginConfigMutationJournal;
  readonly #recovery: Pick<PluginConfigRecoveryStore, 'put' | 'remove'>;
  readonly #ports: Ports;

  constructor(
    journal: PluginConfigMutationJournal,
    recovery: Pick<PluginConfigRecoveryStore, 'put' | 'remove'>,
    ports: Ports,
  ) {
    this.#journal = journal;
    this.#recovery = recovery;
    this.#ports = ports;
  }

  /** A refusal says that no target was touched. */
  async commit(plan: StagedMutation): Promise<PluginConfigMutationResult | ConfigRefusal> {
    const { stages } = plan;
    const receipts: (PluginConfigRecoveryIntentReceipt | null)[] = [];
    let { record } = plan;
    try {
      const planned = stages.map((stage) => ({
        localId: stageIdOf(stage),
        before: stage.before,
        staged: stage.staged,
      }));
      const planDigest = pluginConfigMutationPlanDigest(record.requestDigest, planned);
      for (const { recovery } of stages) receipts.push(recovery ? await this.#recovery.put(recovery) : null);
      for (const stage of stages) if (stage.recovery) this.#ports.announce?.({ stage });
      record = this.#journal.markIntent(record, { planDigest, recoveryReceipts: receipts });
    } catch {
      // No target was touched.
      await this.#forget(receipts);
      await this.drop(plan);
      return configTargetRefusal('config_target_unavailable');
    }
    const targets = stages.map((stage): PluginConfigTargetEffect => {
      const localId = stageIdOf(stage);
      return stage.recovery ? { localId, state: 'not-attempted' } : { localId, state: 'unchanged' };
    });
    const applied = await this.#publish(plan, record, receipts, targets);
    if (mutationOutcomeOf(targets) === 'partial') await this.#rollBack(plan, targets, applied);
    const { mutationRevision } = record;
    const result: PluginConfigMutationResult = { outcome: mutationOutcomeOf(targets), mutationRevision, targets };
    const needsRecovery = targets.some(({ state }) => state === 'recovery-required');
    try {
      if (needsRecovery) this.#journal.requireRecovery(record, result);
      else this.#journal.settle(record, result);
    } catch {
      // The journal still says "intent", so the next start looks after the targets, for which it needs all that is left.
      return result;
    }
    await this.#tidy(plan, targets, needsRecovery ? null : receipts);
    return result;
  }

  /** Fills in the rows up to the first failure. */
  async #publish(
    { stages, context }: StagedMutation,
    record: PluginConfigMutationRecord,
    receipts: Receipts,
    targets: PluginConfigTargetEffect[],
  ): Promise<readonly AppliedStage[]> {
    const applied: AppliedStage[] = [];
    for (const [index, stage] of stages.entries()) {
      const receipt = receipts[index];
      if (!receipt) continue;
      const localId = stageIdOf(stage);
      const publication = await this.#ports
        .publish(stage, receipt, context)
        // It fails only before the program runs.
        .catch(() => ({ ok: false, certainty: 'not-applied', code: 'io' }) as const);
      if (!publication.ok) {
        const isUnknown = publication.certainty === 'unknown';
        targets[index] = isUnknown
          ? { localId, state: 'recovery-required', errorCode: 'recovery_required' }
          : { localId, state: 'failed', errorCode: publication.code };
        break;
      }
      applied.push({ index, effect: publication.effect });
      targets[index] = { localId, state: 'applied' };
      try {
        this.#journal.recordEffect(record, publication.effect);
      } catch {
        // What can't be recorded is taken back below.
        targets[index] = { localId, state: 'failed', errorCode: 'io' };
        break;
      }
    }
    return applied;
  }

  async #rollBack(
    { stages }: StagedMutation,
    targets: PluginConfigTargetEffect[],
    applied: readonly AppliedStage[],
  ): Promise<void> {
    for (const { index, effect } of applied.toReversed()) {
      const stage = stages[index]!;
      const localId = stageIdOf(stage);
      const state = await this.#ports.rollback(stage, effect).catch(() => 'recovery-required' as const);
      targets[index] =
        state === 'rolled-back' ? { localId, state } : { localId, state, errorCode: 'recovery_required' };
    }
  }

  /** Removes what the change has left beside its targets. Without receipts some target still needs its own. */
  async #tidy(
    { stages }: StagedMutation,
    targets: readonly PluginConfigTargetEffect[],
    receipts: Receipts | null,
  ): Promise<void> {
    for (const [index, stage] of stages.entries()) {
      const { state } = targets[index]!;
      const end = state === 'applied' || state === 'unchanged' ? state : 'rolled-back';
      if (state === 'recovery-required') continue;
      try {
        this.#ports.settled?.({ stage }, end);
      } catch {
        // The record of owned files keeps both texts then.
      }
      if (state === 'applied') await this.#ports.tidy(stage).catch(() => {});
      await this.#ports.cleanup?.(stage).catch(() => {});
    }
    if (receipts) await this.#forget(receipts);
  }

  async #forget(receipts: Receipts): Promise<void> {
    for (const receipt of receipts) if (receipt) await this.#recovery.remove(receipt).catch(() => {});
  }

  /** The staged files go first: the journal knows them only as long as the reservation stands. */
  async drop({ record, stages }: Pick<StagedMutation, 'record' | 'stages'>): Promise<void> {
    for (const stage of stages.toReversed()) await this.#ports.cleanup?.(stage).catch(() => {});
    try {
      this.#journal.abandon(record);
    } catch {
      // It only ever drops a reservation.
    }
  }
}
