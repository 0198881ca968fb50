/*
 * Joins two parties: the applier, which plans and writes a target, and the journal, which
 * remembers under an idempotency key what came of it. A request first reserves its key in the
 * journal, then is planned, and the open plan waits here in memory until it is applied or
 * discarded. Just before the file is written the reservation becomes an intent. A failure before
 * that point frees the key, and a failure after it is recorded as needing recovery, because the
 * file may have changed by then.
 */
import type {
  PluginConfigMutationLookup,
  PluginConfigTargetInspection,
} from '#contracts/plugin-api/configuration/inspection.ts';
import type {
  PluginConfigMutationResult,
  PluginConfigTargetEffect,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { ConfigApplyContext, ConfigRefusal } from '../../services/authority/config-ports.ts';
import type { ConfigOperationPlans, PreparedConfigRequest } from '../catalog/contract.ts';
import { configTargetRefusal } from '../publication/contract.ts';
import type {
  PluginConfigMutationJournal,
  PluginConfigMutationRecord,
} from '../publication/journal/mutation-journal.ts';
import type { ConfigTargetApplyAnswer, ConfigTargetPlanAnswer, PluginConfigTargetApplier } from './target-applier.ts';

type Planned = Extract<ConfigTargetPlanAnswer, { outcome: 'planned' }>;
type Declined = Extract<ConfigTargetApplyAnswer, { ok: true }>;

export type ConfigMutationPlan =
  | ConfigRefusal
  | { readonly ok: true; readonly outcome: 'complete'; readonly result: PluginConfigMutationResult }
  | { readonly ok: true; readonly outcome: 'planned'; readonly plan: Planned };

/**
 * What must outlive planning, so that `apply` and `discard` can end the journal record. `key`
 * leads back to the answer held in `#pending`.
 */
interface OpenPlan {
  readonly record: PluginConfigMutationRecord;
  readonly targetId: string;
  readonly key: string;
}

interface Preparation extends OpenPlan {
  readonly context: ConfigApplyContext;
  readonly manifest: unknown;
  /** What the applier is asked for. */
  readonly request: () => Promise<Partial<PreparedConfigRequest> | ConfigRefusal>;
}

const UNAVAILABLE = configTargetRefusal('config_target_unavailable');
const START_REFUSALS = {
  conflict: 'config_mutation_key_conflict',
  capacity: 'config_target_capacity',
  unavailable: 'config_target_unavailable',
} as const;

function isRefusal(value: object): value is ConfigRefusal {
  return 'ok' in value && value.ok === false;
}

/**
 * The road of a change of one target, from the plan that a person sees to its result. A repeated call gets the answer of
 * the first. Several targets at once take `PluginConfigApplyManyCoordinator`, which shares the journal.
 */
export class PluginConfigMutationCoordinator {
  readonly #applier: PluginConfigTargetApplier;
  readonly #journal: PluginConfigMutationJournal;
  readonly #operationPlanner: ConfigOperationPlans | undefined;
  /**
   * Plans still being made, by installation and idempotency key. A second call with the same key
   * waits for the same promise and doesn't plan again.
   */
  readonly #preparing = new Map<string, Promise<ConfigMutationPlan>>();
  /**
   * Finished plans that nobody has decided on, under the same key. A repeated request gets the
   * very same answer, with the same plan id.
   */
  readonly #pending = new Map<string, ConfigMutationPlan>();
  /**
   * The same open plans by plan id, which is all that `apply` and `discard` are given. `#take`
   * removes a plan from both maps together.
   */
  readonly #plans = new Map<string, OpenPlan>();

  constructor(
    applier: PluginConfigTargetApplier,
    journal: PluginConfigMutationJournal,
    operationPlanner?: ConfigOperationPlans,
  ) {
    this.#applier = applier;
    this.#journal = journal;
    this.#operationPlanner = operationPlanner;
  }

  /** Rejects for a subject that is malformed, as the journal does. */
  async plan(
    context: ConfigApplyContext,
    manifest: unknown,
    targetId: string,
    request: Partial<PreparedConfigRequest>,
    idempotencyKey: string,
  ): Promise<ConfigMutationPlan> {
    const { operation: operationId, value, secret } = request;
    // The subject that the journal ties to the key. An absent `value` and a `secret` that isn't
    // true are left out, so `secret: false` and no `secret` at all make the same subject.
    const asked = {
      localId: targetId,
      operationId,
      ...(value === undefined ? {} : { value }),
      ...(secret === true ? { secret } : {}),
    };
    return this.#begin(context, manifest, targetId, [asked], idempotencyKey, async () => request);
  }

  /** The same for a request as a plugin makes it. */
  async planOperation(
    context: ConfigApplyContext,
    manifest: unknown,
    request: PluginConfigTargetRequest,
    idempotencyKey: string,
  ): Promise<ConfigMutationPlan> {
    const planner = this.#operationPlanner;
    if (!planner) return UNAVAILABLE;
    // Preparation runs inside the callback, after the key is reserved, so a replayed or
    // conflicting key never reaches the planner. The journal sees the request as the plugin made
    // it, not its prepared form.
    return this.#begin(context, manifest, request.localId, request, idempotencyKey, async () => {
      const prepared = await planner.prepare(context.installationId, context.pluginId, manifest, request);
      return prepared.ok ? prepared.request : prepared;
    });
  }

  /** "confirm" publishes, "dismiss" dismisses, and anything else cancels. */
  async apply(planId: string, decision: string): Promise<PluginConfigMutationResult | Declined | ConfigRefusal> {
    // Taken before the first wait, so one plan id leads to one attempt. A second call finds
    // nothing here, and the applier answers it.
    const open = this.#take(planId);
    if (!open) return this.#applier.apply(planId, decision);
    const { record, targetId } = open;
    // Set only when the applier is about to write. `failed` reads it to choose between freeing the
    // key and asking for recovery.
    let intent: PluginConfigMutationRecord | undefined;
    const failed = (refusal: ConfigRefusal) => {
      if (intent) return this.#requireRecovery(intent);
      this.#abandon(record);
      return refusal;
    };
    try {
      // The applier calls back after its last check of the file and before it writes. If
      // `markIntent` throws, `intent` stays unset, nothing is written, and the catch below frees
      // the key.
      const answer = await this.#applier.apply(planId, decision, () => {
        intent = this.#journal.markIntent(record);
      });
      if (!answer.ok) return failed(answer);
      if (answer.outcome !== 'applied') {
        this.#abandon(record);
        return answer;
      }
      return intent ? this.#settle(intent, { localId: targetId, state: 'applied' }) : UNAVAILABLE;
    } catch {
      // Also reached when the file is written but the journal can't settle. `intent` is set by
      // then, so the record goes to recovery and the key isn't freed.
      return failed(UNAVAILABLE);
    }
  }

  /** Answers whether there was such a plan. */
  discard(planId: string): boolean {
    // The applier may have dropped the plan as expired, and the answer is then false. The journal
    // record is abandoned all the same, which frees the key.
    const isDiscarded = this.#applier.discard(planId);
    const open = this.#take(planId);
    if (open) this.#abandon(open.record);
    return isDiscarded;
  }

  getMutation(installationId: string, idempotencyKey: string): PluginConfigMutationLookup {
    return this.#journal.get(installationId, idempotencyKey);
  }

  inspect(pluginId: string, manifest: unknown, localIds: readonly string[]): Promise<PluginConfigTargetInspection> {
    return this.#applier.inspect(pluginId, manifest, localIds);
  }

  bindProductCodecFor(...binding: Parameters<PluginConfigTargetApplier['bindProductCodecFor']>): void {
    this.#applier.bindProductCodecFor(...binding);
  }

  adoptDescriptors(...adopted: Parameters<PluginConfigTargetApplier['adoptDescriptors']>) {
    return this.#applier.adoptDescriptors(...adopted);
  }

  async #begin(
    context: ConfigApplyContext,
    manifest: unknown,
    targetId: string,
    requests: unknown,
    idempotencyKey: string,
    request: Preparation['request'],
  ): Promise<ConfigMutationPlan> {
    const { installationId, packageDigest, catalogueDigest } = context;
    // The NUL keeps the two parts apart, so 'a' with 'bc' and 'ab' with 'c' give different keys.
    const key = `${installationId}\0${idempotencyKey}`;
    const subject = { installationId, packageDigest, catalogueDigest, idempotencyKey, targetIds: [targetId], requests };
    const start = this.#journal.begin(subject);
    if (!('record' in start)) return configTargetRefusal(START_REFUSALS[start.outcome]);
    const { record } = start;
    if (start.outcome === 'replay') {
      // A settled key gets its recorded result again and nothing is planned.
      return record.result ? Object.freeze({ ok: true, outcome: 'complete', result: record.result }) : UNAVAILABLE;
    }
    // `#pending` is filled before the preparation ends, so the key is in one map or the other
    // until the plan is taken. After that, a key that the journal still calls pending gets a
    // refusal.
    if (start.outcome === 'pending') return this.#preparing.get(key) ?? this.#pending.get(key) ?? UNAVAILABLE;
    const preparation = this.#prepare({ context, manifest, targetId, record, key, request });
    // Nothing waits between `begin` and here, so no other call can meet a reserved key without its
    // preparation.
    this.#preparing.set(key, preparation);
    try {
      return await preparation;
    } finally {
      // A failed preparation frees the key before this runs. Another call may have begun a new one
      // by then, and that one must stay.
      if (this.#preparing.get(key) === preparation) this.#preparing.delete(key);
    }
  }

  async #prepare(preparation: Preparation): Promise<ConfigMutationPlan> {
    const { context, manifest, targetId, record, key, request } = preparation;
    try {
      const asked = await request();
      const plan = isRefusal(asked)
        ? asked
        : await this.#applier.plan(context.pluginId, manifest, targetId, asked, record.idempotencyKey);
      if (!plan.ok) {
        this.#abandon(record);
        return plan;
      }
      if (plan.outcome === 'unchanged') {
        // The entry is there already, so nobody has to confirm. The record still passes through an
        // intent, as `#settle` takes one, and later calls with the key replay this result.
        const result = this.#settle(this.#journal.markIntent(record), { localId: targetId, state: 'unchanged' });
        return Object.freeze({ ok: true, outcome: 'complete', result });
      }
      const answer = Object.freeze({ ok: true, outcome: 'planned', plan } as const);
      this.#plans.set(plan.planId, { record, targetId, key });
      this.#pending.set(key, answer);
      return answer;
    } catch {
      this.#abandon(record);
      return UNAVAILABLE;
    }
  }

  #take(planId: string): OpenPlan | undefined {
    const open = this.#plans.get(planId);
    this.#plans.delete(planId);
    if (open) this.#pending.delete(open.key);
    return open;
  }

  #settle(intent: PluginConfigMutationRecord, target: PluginConfigTargetEffect): PluginConfigMutationResult {
    const { mutationRevision } = intent;
    const settled = this.#journal.settle(intent, { outcome: 'applied', mutationRevision, targets: [target] });
    // In `apply` this throw ends in recovery, not in a result that is missing.
    if (!settled.result) throw new Error('config mutation has no result');
    return settled.result;
  }

  #requireRecovery(intent: PluginConfigMutationRecord): PluginConfigMutationResult | ConfigRefusal {
    try {
      return this.#journal.requireRecovery(intent).result ?? UNAVAILABLE;
    } catch {
      return UNAVAILABLE;
    }
  }

  /** Only a reservation can be; what went further has its own end. */
  #abandon(record: PluginConfigMutationRecord): void {
    try {
      this.#journal.abandon(record);
    } catch {
      // It has an end of its own.
    }
  }
}
