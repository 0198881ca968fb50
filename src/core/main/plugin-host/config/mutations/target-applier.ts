/*
 * Plans an edit of one config target, holds the staged text in memory, and writes it once somebody
 * confirms. Planning finds the location, reads the file and stages the new text. Applying reads
 * the file again and writes only if it still holds what the plan was made from. Automations take
 * the same steps without a stored plan or a question, limited to one operation and a budget.
 * Refusals from the checks are kept in a short list of diagnostics, while the caller gets only
 * their code.
 */
import { randomBytes } from 'node:crypto';
import type { PluginConfigTargetInspection } from '#contracts/plugin-api/configuration/inspection.ts';
import { MAX_PLUGIN_CONFIG_APPLY_TARGETS } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import {
  pluginConfigAutomationById,
  pluginConfigTargetById,
} from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { ConfigRefusal } from '../../services/authority/config-ports.ts';
import { PluginConfigAutomationBudget } from '../automation/budget.ts';
import type {
  ConfigChange,
  ConfigParser,
  ConfigTargetLocation,
  ConfigTargetPorts,
  PreparedConfigRequest,
} from '../catalog/contract.ts';
import type { PluginConfigParserProcess } from '../catalog/parser-process.ts';
import type { SignedConfigTargetPorts } from '../catalog/target-ports.ts';
import { planConfigEdit } from '../publication/edit-plan.ts';
import { type InspectionFacts, inspectPluginConfigTargets } from './inspection.ts';
import { CONFIG_TARGET_PLAN_TTL_MS, MAX_CONFIG_TARGET_DIAGNOSTICS, MAX_EXPIRED_CONFIG_PLANS } from './limits.ts';

/** What a change does. Neither the value nor any text of the file is in it. */
export interface ConfigTargetDiff {
  readonly format: ConfigTargetLocation['format'];
  readonly operation: string;
  readonly owner: string;
  readonly change: ConfigChange;
  readonly secret: boolean;
}

export type ConfigTargetPlanAnswer =
  | ConfigRefusal
  | {
      readonly ok: true;
      readonly outcome: 'unchanged';
      /**
       * With nothing to write there is nothing to confirm, so no plan is stored and both ids are
       * null.
       */
      readonly planId: null;
      readonly mutationKey: null;
      readonly targetId: string;
      readonly diff: ConfigTargetDiff;
    }
  | {
      readonly ok: true;
      readonly outcome: 'planned';
      readonly planId: string;
      readonly mutationKey: string;
      readonly targetId: string;
      readonly diff: ConfigTargetDiff;
    };

export type ConfigTargetApplyAnswer =
  | ConfigRefusal
  | {
      readonly ok: true;
      readonly outcome: 'applied' | 'dismissed' | 'cancelled';
      readonly targetId: string;
      readonly mutationKey: string;
    };

export type ConfigAutomationEffect =
  | { readonly localId: string; readonly state: 'applied' | 'unchanged' | 'not-attempted' }
  | { readonly localId: string; readonly state: 'failed'; readonly errorCode: string };

export type ConfigAutomationRunAnswer =
  | ConfigRefusal
  | {
      readonly ok: true;
      readonly automationId: string;
      readonly outcome: 'applied' | 'partial';
      readonly targets: readonly ConfigAutomationEffect[];
    };

/**
 * A row may leave out its operation, as an automation has only one. A row that names another is
 * refused.
 */
export type ConfigAutomationRequest = Partial<PreparedConfigRequest> & { readonly targetId: string };

export interface ConfigTargetDiagnostic {
  readonly at: number;
  readonly pluginId: string;
  readonly targetId: string;
  readonly code: string;
  readonly detail: string;
}

export interface ConfigTargetApplierOptions {
  readonly planTtlMs?: number;
  readonly automationBudget?: PluginConfigAutomationBudget;
  readonly configInspector?: ConfigParser & Partial<Pick<PluginConfigParserProcess, 'bindProductCodecFor'>>;
  readonly inspectionFacts?: InspectionFacts;
  readonly now?: () => number;
}

interface Context {
  readonly pluginId: string;
  readonly targetId: string;
}

interface StagedText {
  readonly ok: true;
  readonly outcome: 'unchanged' | 'edited';
  /** Null for a file that isn't there. */
  readonly snapshot: string | null;
  readonly text: string;
  readonly diff: ConfigTargetDiff;
}

/**
 * Holds the finished text, so `apply` writes exactly what was planned and doesn't ask the parser
 * again. `snapshot` is the text that the file must still have.
 */
interface OpenPlan extends Context, Omit<StagedText, 'ok' | 'outcome'> {
  readonly mutationKey: string;
  readonly location: ConfigTargetLocation;
  readonly expiresAt: number;
}

type TargetPorts = ConfigTargetPorts &
  Partial<Pick<SignedConfigTargetPorts, 'adoptDescriptors' | 'providerForAdapter'>>;

/**
 * The one operation that an automation may use. `runAutomation` refuses others, and `#runRow` sets
 * it again for each row.
 */
const MONOTONIC = 'upsert-owned-if-absent';
const PLANNER_REFUSAL = 'config_target_unsupported';

/**
 * Takes the place of a parser that wasn't given. Inspections of files that can be read then answer
 * 'unavailable', and edits have no parser to plan them.
 */
const NO_PARSER: ConfigParser = Object.freeze<ConfigParser>({
  inspect: async () => 'unavailable',
  planCst: async () => ({ ok: false, state: 'unavailable' }),
  planProduct: async () => ({ ok: false, state: 'unavailable' }),
});

/**
 * 16 bytes make a plan id of 22 characters, and 32 bytes make a mutation key of 43.
 */
const mint = (size: number): string => randomBytes(size).toString('base64url');

/**
 * Changes one target at a time. A plan is good for one attempt, and writes only over the text that it was made from.
 * It keeps nothing on disk: `PluginConfigMutationCoordinator` remembers what was done.
 */
export class PluginConfigTargetApplier {
  readonly #ports: TargetPorts;
  readonly #options: ConfigTargetApplierOptions;
  readonly #parser: ConfigParser;
  readonly #budget: PluginConfigAutomationBudget;
  readonly #now: () => number;
  readonly #plans = new Map<string, OpenPlan>();
  /**
   * Ids of plans that ran out, oldest first. They let a late answer hear 'expired' and not
   * 'unknown'.
   */
  readonly #expired = new Set<string>();
  readonly #diagnostics: ConfigTargetDiagnostic[] = [];

  constructor(ports: TargetPorts, options: ConfigTargetApplierOptions = {}) {
    this.#ports = ports;
    this.#options = options;
    this.#parser = options.configInspector ?? NO_PARSER;
    this.#budget = options.automationBudget ?? new PluginConfigAutomationBudget();
    this.#now = options.now ?? Date.now;
  }

  /** The latest refusals, oldest first. */
  diagnostics(): readonly ConfigTargetDiagnostic[] {
    return Object.freeze([...this.#diagnostics]);
  }

  /** Writes nothing. */
  async plan(
    pluginId: string,
    manifest: unknown,
    targetId: string,
    request: Partial<PreparedConfigRequest>,
    mutationKey: string = mint(32),
  ): Promise<ConfigTargetPlanAnswer> {
    this.#sweep();
    // An operation that isn't a string must not reach the manifest check or the ports as it is.
    const operation = typeof request.operation === 'string' ? request.operation : '';
    const context = { pluginId, targetId };
    const located = this.#locate(context, manifest, operation);
    if (!located.ok) return located;
    const { location } = located;
    const staged = await this.#stage(context, location, { ...request, operation });
    if (!staged.ok) return staged;
    const { outcome, snapshot, text, diff } = staged;
    if (outcome === 'unchanged') {
      return Object.freeze({ ok: true, outcome, planId: null, mutationKey: null, targetId, diff });
    }
    // Stands after the waits, right before the plan is stored, so plans made side by side can't
    // pass the ceiling together. An unchanged target needs no place and is answered even when all
    // are taken.
    if (this.#plans.size >= MAX_PLUGIN_CONFIG_APPLY_TARGETS) {
      return this.#refuse(context, 'config_target_capacity', 'plan-ceiling');
    }
    const planId = mint(16);
    const expiresAt = this.#now() + (this.#options.planTtlMs ?? CONFIG_TARGET_PLAN_TTL_MS);
    this.#plans.set(planId, { ...context, mutationKey, location, snapshot, text, diff, expiresAt });
    return Object.freeze({ ok: true, outcome: 'planned', targetId, planId, mutationKey, diff });
  }

  /** `beforePublish` runs once it is certain that the file will be written. When it fails, nothing is, and this rejects. */
  async apply(planId: unknown, decision: unknown, beforePublish?: () => unknown): Promise<ConfigTargetApplyAnswer> {
    this.#sweep();
    const id = typeof planId === 'string' ? planId : '';
    const plan = this.#plans.get(id);
    if (!plan) {
      // An id that was used, discarded, never given out or pushed out of `#expired` is unknown. No
      // plan is left to name a plugin or a target, so the diagnostic has neither.
      const code = this.#expired.has(id) ? 'config_target_plan_expired' : 'config_target_plan_unknown';
      return this.#refuse({ pluginId: '', targetId: '' }, code, 'plan-absent');
    }
    // Removed before the first wait. Two confirms at once can't both write, and a refused attempt
    // needs a new plan.
    this.#plans.delete(id);
    const { targetId, mutationKey, location, snapshot } = plan;
    if (decision !== 'confirm') {
      const outcome = decision === 'dismiss' ? 'dismissed' : 'cancelled';
      return Object.freeze({ ok: true, outcome, targetId, mutationKey });
    }
    // A failed read gives undefined, which equals no snapshot, so it ends as stale. A file that
    // was missing and still is gives null both times and passes.
    const held = await this.#ports.read(location).catch(() => undefined);
    if (held !== snapshot) return this.#refuse(plan, 'config_target_stale', 'identity-moved');
    await beforePublish?.();
    // The snapshot goes along to the port, because the file can still change between the read
    // above and the write.
    const failure = await this.#publish(plan, location, plan);
    return failure ?? Object.freeze({ ok: true, outcome: 'applied', targetId, mutationKey });
  }

  /** Answers whether there was such a plan. */
  discard(planId: string): boolean {
    return this.#plans.delete(planId);
  }

  /** Only ever adds the plugin's own entries where there are none. Nobody is asked. */
  async runAutomation(
    installationId: string,
    pluginId: string,
    manifest: unknown,
    automationId: string,
    requests: readonly ConfigAutomationRequest[],
  ): Promise<ConfigAutomationRunAnswer> {
    const context = { pluginId, targetId: '' };
    const automation = pluginConfigAutomationById(manifest, automationId);
    if (!automation) return this.#refuse(context, 'config_target_automation_undeclared', 'automation-absent');
    // Anything but an array counts as no rows, and is refused just below.
    const rows = Array.isArray(requests) ? (requests as readonly ConfigAutomationRequest[]) : [];
    // With two targets per run, one or two rows pass, and none or three are refused.
    if (rows.length === 0 || rows.length > this.#budget.policy.targetsPerRun) {
      return this.#refuse(context, 'config_target_automation_budget', 'targets-per-run');
    }
    if (rows.some(({ operation = MONOTONIC }) => operation !== MONOTONIC)) {
      return this.#refuse(context, 'config_target_automation_operation', 'not-monotonic');
    }
    // A single foreign target refuses the whole run before anything is written.
    const stranger = rows.find(({ targetId }) => !automation.targetIds.includes(String(targetId)));
    if (stranger) {
      return this.#refuse({ pluginId, targetId: String(stranger.targetId) }, 'config_target_undeclared', 'not-in-plan');
    }
    // Taken once per run, whatever the number of rows, and only after the checks above, so a
    // refused request costs nothing. A run whose rows fail later has still used its place.
    if (!this.#budget.take(installationId, automationId, this.#now())) {
      return this.#refuse(context, 'config_target_automation_budget', 'bucket-empty');
    }
    const targets: ConfigAutomationEffect[] = [];
    // One row after the other. Once one fails, the rest are listed as 'not-attempted', and what
    // was written before stays. If the second of three fails, the answer reads applied, failed,
    // not-attempted.
    for (const row of rows) {
      const hasFailed = targets.some(({ state }) => state === 'failed');
      const effect = hasFailed
        ? ({ localId: row.targetId, state: 'not-attempted' } as const)
        : await this.#runRow(pluginId, manifest, row);
      targets.push(effect);
    }
    const isWhole = targets.every(({ state }) => state === 'applied' || state === 'unchanged');
    // A run that stopped halfway is still `ok: true`. Callers have to look at `outcome` to notice
    // it.
    return freezeTree({ ok: true, automationId, outcome: isWhole ? 'applied' : 'partial', targets });
  }

  inspect(pluginId: string, manifest: unknown, localIds: readonly string[]): Promise<PluginConfigTargetInspection> {
    const { inspectionFacts } = this.#options;
    return inspectPluginConfigTargets(this.#ports, this.#parser, pluginId, manifest, localIds, inspectionFacts);
  }

  bindProductCodecFor(forProvider: Parameters<PluginConfigParserProcess['bindProductCodecFor']>[0]): void {
    // Ports that know no adapters answer null for each. An inspector without this method is left
    // as it is.
    const providerForAdapter = this.#ports.providerForAdapter ?? (() => null);
    this.#options.configInspector?.bindProductCodecFor?.(forProvider, providerForAdapter);
  }

  adoptDescriptors(...adopted: Parameters<SignedConfigTargetPorts['adoptDescriptors']>) {
    return this.#ports.adoptDescriptors?.(...adopted);
  }

  async #runRow(pluginId: string, manifest: unknown, row: ConfigAutomationRequest): Promise<ConfigAutomationEffect> {
    // `targetId` is split off, so that only the parts of a prepared request go on to staging.
    const { targetId: localId, ...request } = row;
    const failed = ({ code }: ConfigRefusal) => ({ localId, state: 'failed', errorCode: code }) as const;
    const context = { pluginId, targetId: localId };
    const located = this.#locate(context, manifest, MONOTONIC);
    if (!located.ok) return failed(located);
    const staged = await this.#stage(context, located.location, { ...request, operation: MONOTONIC });
    if (!staged.ok) return failed(staged);
    if (staged.outcome === 'unchanged') return { localId, state: 'unchanged' };
    // No plan is stored and the file isn't read a second time here. The snapshot from staging goes
    // straight to the port with the write.
    const failure = await this.#publish(context, located.location, staged);
    return failure ? failed(failure) : { localId, state: 'applied' };
  }

  /**
   * Checks the manifest before the ports are asked, so an undeclared target or operation never
   * gets as far as a location.
   */
  #locate(
    context: Context,
    manifest: unknown,
    operation: string,
  ): { readonly ok: true; readonly location: ConfigTargetLocation } | ConfigRefusal {
    const { pluginId, targetId } = context;
    const target = pluginConfigTargetById(manifest, targetId);
    if (!target) return this.#refuse(context, 'config_target_undeclared', 'target-absent');
    if (!target.operations.includes(operation)) {
      return this.#refuse(context, 'config_target_operation_undeclared', 'operation-not-in-row');
    }
    // Partial on purpose: what the port gives isn't relied on until `handle` and `format` are seen
    // to be strings. A throw leaves null, which is refused in the same way.
    let location: Partial<ConfigTargetLocation> | null = null;
    try {
      location = this.#ports.resolve(pluginId, target, operation);
    } catch {
      // Answered below.
    }
    if (typeof location?.handle !== 'string' || typeof location.format !== 'string') {
      return this.#refuse(context, 'config_target_unavailable', 'unresolved');
    }
    return { ok: true, location: location as ConfigTargetLocation };
  }

  /**
   * Shared by plans and automations. It reads and computes but writes nothing, and a refusal is
   * already in the diagnostics when it returns.
   */
  async #stage(
    context: Context,
    location: ConfigTargetLocation,
    request: PreparedConfigRequest,
  ): Promise<StagedText | ConfigRefusal> {
    const { pluginId: owner } = context;
    let snapshot: string | null;
    try {
      snapshot = await this.#ports.read(location);
    } catch {
      return this.#refuse(context, 'config_target_unavailable', 'read-failed');
    }
    const { operation } = request;
    // A missing file is edited as empty text, but the snapshot stays null. If an empty file
    // appears before the confirm, '' differs from null and the plan is stale.
    const plan = await planConfigEdit(this.#parser, location, owner, request, snapshot ?? '');
    if (!plan.ok) return this.#refuse(context, PLANNER_REFUSAL, plan.state);
    const { outcome, change, text, secret } = plan;
    const diff = Object.freeze({ format: location.format, operation, owner, change, secret });
    return { ok: true, outcome, snapshot, text, diff };
  }

  async #publish(
    { pluginId, targetId }: Context,
    location: ConfigTargetLocation,
    { snapshot, text, diff }: Pick<StagedText, 'snapshot' | 'text' | 'diff'>,
  ): Promise<ConfigRefusal | null> {
    try {
      await this.#ports.writeAtomic(location, text, { pluginId, targetId, snapshot, secret: diff.secret });
      return null;
    } catch (error) {
      const code = errorCode(error);
      // Codes of the config layer pass through. Others, such as a file system's 'EACCES', become
      // 'config_target_unavailable', and so does an error without a code.
      return Object.freeze({ ok: false, code: code?.startsWith('config_') ? code : 'config_target_unavailable' });
    }
  }

  #refuse({ pluginId, targetId }: Context, code: string, detail: string): ConfigRefusal {
    // Drops the oldest first, so the list never grows past its maximum. With 256 entries, the next
    // refusal pushes out the first.
    if (this.#diagnostics.length >= MAX_CONFIG_TARGET_DIAGNOSTICS) this.#diagnostics.shift();
    this.#diagnostics.push(Object.freeze({ at: this.#now(), pluginId, targetId, code, detail }));
    return Object.freeze({ ok: false, code });
  }

  /**
   * Expiry has no timer. `plan` and `apply` call this before they look at the plans, so an old
   * plan neither takes up a place nor can be confirmed.
   */
  #sweep(): void {
    const now = this.#now();
    for (const [id, { expiresAt }] of this.#plans) {
      // A plan that ends at 1100 is still good at 1099 and expired at 1100.
      if (expiresAt > now) continue;
      this.#plans.delete(id);
      this.#expired.add(id);
      const [oldest] = this.#expired;
      // A Set keeps the order of insertion, so its first id is the oldest. Once the 257th is
      // added, the first is forgotten and from then on counts as unknown.
      if (this.#expired.size > MAX_EXPIRED_CONFIG_PLANS && oldest !== undefined) this.#expired.delete(oldest);
    }
  }
}
