/*
 * Stands between a plugin's request and the coordinator: it has the change planned, shows the
 * previews through a presenter and passes the person's answer on. Refusals become coded errors,
 * and a plan that is already complete returns without a question. Open questions are kept by plan
 * id, so repeated calls share one, and revoking a plugin aborts its questions.
 */
import type { PluginConfigTargetMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { isPluginConfigTargetRequests } from '#contracts/plugin-api/configuration/apply-many.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ConfigApplySurface } from '../../services/authority/config-ports.ts';
import { codedError } from '../../services/contract.ts';
import type { PluginConfigApplyManyCoordinator } from './apply-many-coordinator.ts';
import type { ConfigApplyContext, ConfigStagePreview } from './contract.ts';
import type { ConfigApplyPresenter, ConfigApplyPreview } from './window-presenters.ts';

/**
 * The plugin id lets revoke() find its questions, and the shared promise serves every call that
 * repeats the same plan.
 */
interface OpenQuestion {
  readonly pluginId: string;
  readonly controller: AbortController;
  readonly result: Promise<PluginConfigTargetMutationResult>;
}

const CHANGES = {
  add: 'configQuestions.changeAdd',
  update: 'configQuestions.changeUpdate',
  remove: 'configQuestions.changeRemove',
  unchanged: 'configQuestions.changeUnchanged',
} as const;

function shown({ label, change, secret }: ConfigStagePreview): ConfigApplyPreview {
  const recovery = change === 'unchanged' ? 'configQuestions.recoveryUnneeded' : 'configQuestions.recoveryReady';
  return { label, change: t(CHANGES[change]), secret, recovery: t(recovery) };
}

/** Puts a plugin's planned change before the person. Nothing is written without their word. */
export class PluginConfigApplySurface implements ConfigApplySurface {
  /**
   * Null when there is no coordinator; each request is then refused as unavailable.
   */
  readonly #coordinator: Pick<PluginConfigApplyManyCoordinator, 'plan' | 'apply'> | null;
  readonly #presenter: ConfigApplyPresenter;
  readonly #isCurrent: (context: ConfigApplyContext) => boolean;
  /** By plan: a repeated call waits for the question that is already open. */
  readonly #questions = new Map<string, OpenQuestion>();

  constructor(
    coordinator: Pick<PluginConfigApplyManyCoordinator, 'plan' | 'apply'> | null,
    presenter: ConfigApplyPresenter,
    isCurrent: (context: ConfigApplyContext) => boolean,
  ) {
    this.#coordinator = coordinator;
    this.#presenter = presenter;
    this.#isCurrent = isCurrent;
  }

  async applyMany(
    context: ConfigApplyContext,
    manifest: unknown,
    requests: readonly unknown[],
    options: unknown,
  ): Promise<PluginConfigTargetMutationResult> {
    const idempotencyKey = isRecord(options) ? options['idempotencyKey'] : undefined;
    if (!this.#coordinator || typeof idempotencyKey !== 'string' || !isPluginConfigTargetRequests(requests)) {
      throw codedError('config_target_unavailable');
    }
    const plan = await this.#coordinator.plan(context, manifest, requests, idempotencyKey);
    // Only the code reaches the caller; an issue that came with the refusal is not passed on.
    if (!plan.ok) throw codedError(plan.code);
    if (plan.outcome === 'complete') return plan.result;
    const { planId, previews } = plan;
    // No await separates this lookup from the set() below, so two calls that resume with the same
    // plan id can't both open a question.
    const open = this.#questions.get(planId);
    if (open) return open.result;
    const controller = new AbortController();
    const result = this.#ask(context, planId, previews, controller.signal);
    this.#questions.set(planId, { pluginId: context.pluginId, controller, result });
    // The entry goes whether the question ends in a result or an error, so the map holds open
    // questions only.
    return result.finally(() => this.#questions.delete(planId));
  }

  /** Takes the plugin's questions back, and drops their plans. */
  revoke(pluginId: string): void {
    // This only sends the signal. The plan is dropped in #ask(), once the presenter has settled.
    for (const question of this.#questions.values()) if (question.pluginId === pluginId) question.controller.abort();
  }

  async #ask(
    context: ConfigApplyContext,
    planId: string,
    previews: readonly ConfigStagePreview[],
    signal: AbortSignal,
  ): Promise<PluginConfigTargetMutationResult> {
    // A presenter that fails counts as a dismissal, so an error can't leave the plan open or be
    // taken for consent.
    const answer = await this.#presenter
      .present({ previews: previews.map(shown), signal })
      .catch(() => 'dismiss' as const);
    // Checked after the answer, because the plugin may have been revoked or replaced while the
    // question was open. Even a "confirm" then becomes a dismissal.
    const decision = signal.aborted || !this.#isCurrent(context) ? 'dismiss' : answer;
    // A dismissal goes to the coordinator too, since that call is what drops the staged files and
    // the journal record.
    const result = await this.#coordinator!.apply(planId, decision);
    if ('ok' in result) throw codedError(result.code);
    return result;
  }
}
