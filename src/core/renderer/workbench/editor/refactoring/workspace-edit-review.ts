import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { READS_AT_ONCE } from '../find/limits.ts';
import { currentFileBaseline, initialPathOf, readWorkspaceBaselines } from './baselines.ts';
import { carriedPlan, editedTexts, type EditedTexts } from './carried-edits.ts';
import type { ChangedPlaces, ChangeExcerpt } from './change-projection.ts';
import type {
  EditSource,
  FileBaseline,
  PlannedChange,
  ReviewOptions,
  ReviewOutcome,
  ReviewPresenter,
  ReviewQuestion,
  ReviewTopic,
  WorkspaceEditPlan,
  WorkspaceReviewWriter,
} from './contract.ts';
import { isUnchanged } from './file-edits.ts';
import { MAX_WORKSPACE_EDIT_CHANGES, MAX_WORKSPACE_EDIT_FILES, SERVER_REVIEW_DEADLINE_MS } from './limits.ts';
import {
  PendingReview,
  type CheckState,
  type ReviewCounts,
  type ReviewSelection,
  type ReviewView,
} from './pending-review.ts';
import type { IdePlanComputation } from './plan/contract.ts';
import type { IdePlanReviewState } from './plan/plan-review-state.ts';
import type { HistoryRecord } from './refactoring-history.ts';
import { planWorkspaceEdit } from './workspace-edit-plan.ts';
import type { WriteOptions } from './write-workspace-edit.ts';
import { messageOf, WrittenEdits } from './written-edits.ts';

export interface WorkspaceEditReviewPorts {
  readonly writer: WorkspaceReviewWriter;
  /** The path that a document's URI names; null for one that is no file. */
  readonly toPath: (uri: string) => string | null;
  readonly clock: Clock;
}

/**
 * The one way by which edits of several files, or of files that nobody looks at, reach the project: shows them for review
 * where they need it, writes what the person keeps, and remembers how to take it back.
 */
export class WorkspaceEditReview {
  readonly #ports: WorkspaceEditReviewPorts;
  readonly #edits: WrittenEdits;
  readonly #listeners = new Set<(topic: ReviewTopic) => void>();
  #presenter: ReviewPresenter | null = null;
  #pending: PendingReview | null = null;
  /** The end of the write or undo that runs; never rejects. */
  #writing: Promise<unknown> | null = null;
  #isDisposed = false;

  constructor(ports: WorkspaceEditReviewPorts) {
    this.#ports = ports;
    this.#edits = new WrittenEdits({
      writer: ports.writer,
      clock: ports.clock,
      notify: (message, isError) => this.#notify(message, isError),
      changed: () => this.#tell('history'),
    });
  }

  /**
   * Applies a workspace edit in the form of the language server protocol; a document may also be named by its path.
   * Answers once the edit is written, refused or discarded.
   */
  async review(edit: unknown, options: ReviewOptions): Promise<ReviewOutcome> {
    if (this.#isDisposed) return 'cancelled';
    const plan = this.#plan(edit);
    if (!plan || (plan.files.length === 0 && !options.afterApply)) return 'failed';
    // What runs after a write can't wait for an edit that itself must wait for the write.
    if (this.#edits.isFinishing) {
      this.#notify(t('refactorPreview.editDuringApply'), true);
      return 'failed';
    }
    const texts = editedTexts(plan, options, this.#writer);
    if (!texts) {
      this.#notify(t('refactorPreview.typedMeanwhile', { label: options.label }), true);
      return 'failed';
    }
    const isOfAgent = options.idePlan !== undefined || options.computedBaselines !== undefined;
    if (!isOfAgent && !needsReview(plan, options)) return this.#alone(() => this.#applyAtOnce(plan, options, texts));
    if (!this.#presenter) {
      this.#notify(t('refactorPreview.presenterUnavailable'), true);
      return 'failed';
    }
    await this.written();
    return this.#isDisposed ? 'cancelled' : this.#open(plan, options, texts);
  }

  current(): ReviewView | null {
    return this.#pending?.view() ?? null;
  }
  counts(): ReviewCounts | null {
    return this.#pending?.counts() ?? null;
  }
  checkStateOf(file: number): CheckState {
    return this.#pending?.checkStateOf(file) ?? 'unchecked';
  }
  isChecked(change: PlannedChange): boolean {
    return this.#pending?.checked.has(change.id) ?? false;
  }
  excerpt(file: number, change: PlannedChange): ChangeExcerpt | null {
    return this.#pending?.excerpt(file, change) ?? null;
  }
  /** What the edit changes in the selected file. */
  diff(): ChangedPlaces | null {
    return this.#pending?.diff() ?? null;
  }

  select(selection: ReviewSelection): void {
    if (!this.#pending) return;
    this.#pending.select(selection);
    this.#tell('review');
  }

  /** Keeps or leaves out one change, or all of a file. */
  setChecked(target: { readonly file: number; readonly change?: string | undefined }, isChecked: boolean): void {
    const review = this.#pending;
    if (!review || review.busy || review.idePlan) return;
    review.setChecked(target.file, target.change, isChecked);
    this.#tell('review');
  }

  /** Takes or leaves out a step of an agent's plan. The edit is computed anew for the steps that are then taken. */
  async setPlanStepChecked(id: string, isChecked: boolean): Promise<void> {
    await this.#changePlan((steps) => steps.toggle(id, isChecked));
  }

  /** Has the agent mend a step of its plan. */
  async fixPlanStep(id: string): Promise<void> {
    await this.#changePlan((steps) => steps.fix(id));
  }

  /** Writes the checked changes. With none, a review of moved files moves them alone. */
  async apply(): Promise<void> {
    const review = this.#pending;
    if (!review?.view().canApply) return;
    if (review.checked.size === 0) return this.moveOnly();
    await this.#whileBusy(review, () => this.#alone(() => this.#applyReview(review)));
  }

  /** Writes them although their check did not pass, if the person confirms exactly that. */
  async applyWithoutVerification(): Promise<void> {
    const review = this.#pending;
    if (!review?.verification || review.busy || review.verification.status === 'passed') return;
    if (review.view().isOutdated || (review.idePlan && review.checked.size === 0)) return;
    const { summary } = review.verification;
    await this.#whileBusy(review, () =>
      this.#alone(async () => {
        const label = t('refactorPreview.applyUnverified');
        const answer = await this.#ask({
          title: label,
          details: summary,
          options: [{ id: 'apply', label }],
          dismissId: 'cancel',
          dismissLabel: t('dialogs.cancel'),
        });
        if (answer === 'apply' && this.#isCurrent(review)) await this.#applyReview(review);
      }),
    );
  }

  /** Whether files are being changed right now. */
  get isWriting(): boolean {
    return this.#writing !== null;
  }

  /** Settles once nothing is being written. */
  async written(): Promise<void> {
    while (this.#writing) await this.#writing;
  }

  /** Ends a write after the file that is being written, and waits for that. */
  async stopWriting(): Promise<void> {
    this.stop();
    await this.#writing;
  }

  /** Ends a write after the file that is being written. What is changed already can be taken back. */
  stop(): void {
    if (this.#pending) this.#pending.isStopped = true;
  }

  async recompute(): Promise<void> {
    const review = this.#pending;
    if (review && !review.busy) await this.#whileBusy(review, () => this.#recompute(review));
  }

  async moveOnly(): Promise<void> {
    const review = this.#pending;
    const { moveOnly } = review?.options ?? {};
    if (!review || review.busy || !moveOnly) return;
    await this.#whileBusy(review, async () => {
      if (!(await moveOnly())) return;
      this.#edits.moved({ ...review.options, source: review.source });
      this.#finish(review, 'applied');
    });
  }

  /** Ends the review with nothing written. While the edit is being written, `stop` is what helps. */
  discard(): void {
    if (this.#pending && this.#pending.progress === null) this.#finish(this.#pending, 'cancelled');
  }

  attach(presenter: ReviewPresenter | null): void {
    this.#presenter = presenter;
  }

  onChange(listener: (topic: ReviewTopic) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** The edits that can be taken back, the newest first. */
  history(): readonly HistoryRecord[] {
    return this.#edits.list();
  }

  /** Takes back the latest edit. */
  async undoLatest(): Promise<void> {
    const [latest] = this.history();
    if (latest) await this.undo(latest.id);
    else this.#notify(t('refactorPreview.nothingToUndo'));
  }

  /** Takes back an edit, as far as its files are as it left them. The rest stays in the history. */
  async undo(id: number): Promise<void> {
    await this.#alone(() => this.#edits.undo(id, (question) => this.#ask(question)));
  }

  dispose(): void {
    this.#isDisposed = true;
    if (this.#pending) this.#finish(this.#pending, 'cancelled');
    this.#listeners.clear();
    this.#edits.clear();
  }

  get #writer(): WorkspaceReviewWriter {
    return this.#ports.writer;
  }

  #notify(message: string, isError = false): void {
    if (!this.#isDisposed) this.#writer.notify(message, isError);
  }

  #tell(topic: ReviewTopic): void {
    for (const listener of this.#listeners) listener(topic);
  }

  #isCurrent(review: PendingReview): boolean {
    return this.#pending === review && !review.isSettled && !this.#isDisposed;
  }

  /** Without a presenter nobody can answer, and nothing happens. */
  async #ask(question: ReviewQuestion): Promise<string> {
    return this.#presenter ? this.#presenter.choose(question) : question.dismissId;
  }

  #plan(edit: unknown): WorkspaceEditPlan | null {
    const { toPath, writer } = this.#ports;
    const plan = planWorkspaceEdit(edit, { toPath, comparablePath: (path) => writer.comparablePath(path) });
    if (typeof plan === 'object') return plan;
    const limits = { files: MAX_WORKSPACE_EDIT_FILES, changes: MAX_WORKSPACE_EDIT_CHANGES };
    this.#notify(plan === 'invalid' ? t('refactorPreview.invalidEdit') : t('refactorPreview.tooLarge', limits), true);
    return null;
  }

  /** A language server waits for its edit only so long. */
  #deadlineFor(source: EditSource | undefined): number | undefined {
    return source === 'server' ? this.#ports.clock.now() + SERVER_REVIEW_DEADLINE_MS : undefined;
  }

  /** Lets one write or undo run at a time. */
  async #alone<Result>(run: () => Promise<Result>): Promise<Result> {
    await this.written();
    const running = run();
    const end = running.then(
      () => undefined,
      () => undefined,
    );
    this.#writing = end;
    try {
      return await running;
    } finally {
      this.#writing = null;
    }
  }

  async #applyAtOnce(plan: WorkspaceEditPlan, options: ReviewOptions, texts: EditedTexts): Promise<ReviewOutcome> {
    const deadline = this.#deadlineFor(options.source);
    const isCurrent = (): boolean =>
      !this.#isDisposed && (deadline === undefined || this.#ports.clock.now() < deadline);
    const read = await readWorkspaceBaselines(this.#writer, plan, isCurrent, options.baselines);
    if (!read) return 'cancelled';
    const refusal = read.refusals.find((each) => each !== null);
    if (refusal) {
      this.#notify(refusal, true);
      return 'failed';
    }
    const write = { baselines: read.baselines, texts, isCurrent, publishBefore: deadline };
    return this.#edits.write(plan, write, { ...options, source: options.source ?? 'code-action' }, true);
  }

  async #open(plan: WorkspaceEditPlan, options: ReviewOptions, texts: EditedTexts): Promise<ReviewOutcome> {
    const deadline = this.#deadlineFor(options.source);
    const review = new PendingReview(plan, options, deadline, (path) => this.#writer.comparablePath(path));
    if (this.#pending) this.#finish(this.#pending, 'cancelled');
    this.#pending = review;
    const cancelDeadline =
      deadline !== undefined
        ? this.#ports.clock.after(SERVER_REVIEW_DEADLINE_MS, () => this.#expire(review))
        : undefined;
    try {
      await this.#readBaselines(review, texts);
      if (this.#isCurrent(review)) {
        review.busy = false;
        this.#tell('review');
        this.#presenter?.reveal();
      }
    } catch (error) {
      if (this.#isCurrent(review)) {
        this.#notify(messageOf(error, t('refactorPreview.refusedMissing')), true);
        this.#finish(review, 'failed');
      }
    }
    const outcome = await review.outcome.promise;
    cancelDeadline?.();
    return outcome;
  }

  /** The server gave up waiting. What is being written ends by itself, and is remembered. */
  #expire(review: PendingReview): void {
    review.isStopped = true;
    if (review.progress !== null || !this.#isCurrent(review)) return;
    this.#notify(t('refactorPreview.expired', { label: review.label }), true);
    this.#finish(review, 'cancelled');
  }

  /** What is typed while the files are read moves the edit's places. */
  async #readBaselines(review: PendingReview, texts: EditedTexts | null): Promise<void> {
    const isCurrent = (): boolean => this.#isCurrent(review);
    const read = await readWorkspaceBaselines(this.#writer, review.plan, isCurrent, review.options.baselines);
    if (!read || !this.#isCurrent(review)) return;
    const carried = texts && carriedPlan(review.plan, texts, read.baselines, this.#writer);
    if (!carried) throw new Error(t('refactorPreview.typedMeanwhile', { label: review.label }));
    review.takeBaselines({ ...read, baselines: carried.baselines }, carried.plan);
  }

  #finish(review: PendingReview, outcome: ReviewOutcome): void {
    if (review.isSettled) return;
    review.isSettled = true;
    if (this.#pending === review) this.#pending = null;
    review.outcome.resolve(outcome);
    this.#tell('review');
  }

  async #whileBusy(review: PendingReview, run: () => Promise<void>): Promise<void> {
    review.busy = true;
    this.#tell('review');
    try {
      await run();
    } catch (error) {
      this.#notify(messageOf(error, t('refactorPreview.operationFailed')), true);
    } finally {
      review.busy = false;
      review.progress = null;
      review.isStopped = false;
      if (this.#isCurrent(review)) this.#tell('review');
    }
  }

  async #changePlan(compute: (steps: IdePlanReviewState) => Promise<IdePlanComputation | null>): Promise<void> {
    const review = this.#pending;
    const steps = review?.idePlan;
    if (!review || !steps || review.busy) return;
    await this.#whileBusy(review, async () => this.#adoptIdeComputation(review, await compute(steps)));
  }

  async #adoptIdeComputation(review: PendingReview, computed: IdePlanComputation | null): Promise<void> {
    if (!this.#isCurrent(review)) return;
    if (!computed) {
      if (review.idePlan?.selected().length === 0) review.uncheckAll();
      return;
    }
    const plan = this.#plan(computed.edit);
    if (!plan) throw new Error(t('refactorPreview.recomputeFailed'));
    review.adoptIdeComputation(plan, computed);
    await this.#readBaselines(review, new Map());
  }

  async #recompute(review: PendingReview): Promise<void> {
    if (review.idePlan) return this.#adoptIdeComputation(review, await review.idePlan.recompute());
    const computed = await review.options.recompute?.().catch(() => null);
    if (!this.#isCurrent(review)) return;
    const plan = computed?.edit ? this.#plan(computed.edit) : null;
    if (!plan || plan.files.length === 0) {
      this.#notify(t('refactorPreview.recomputeFailed'), true);
      return;
    }
    const texts = editedTexts(plan, { ...review.options, madeFor: computed?.madeFor }, this.#writer);
    review.replacePlan(plan);
    await this.#readBaselines(review, texts);
  }

  async #applyReview(review: PendingReview): Promise<void> {
    const { plan, checked, options } = review;
    // What was saved meanwhile has another revision by now.
    const baselines = new Map(review.baselines);
    review.progress = 0;
    this.#tell('review');
    const wanted = plan.files.flatMap(({ changes }, index) =>
      changes.some(({ id }) => checked.has(id)) ? [index] : [],
    );
    const refused = await this.#changedFiles(review, wanted, baselines);
    if (!this.#isCurrent(review) || review.isStopped) return;
    if (refused.length > 0) {
      const paths = refused.map((index) => plan.files[index]!.filePath);
      const answer = await this.#ask(partialApplyQuestion(paths, wanted.length, review.view().canRecompute));
      if (!this.#isCurrent(review)) return;
      if (answer !== 'apply-rest') {
        review.progress = null;
        return answer === 'recompute' ? this.#recompute(review) : undefined;
      }
    }
    const total = plan.steps.length;
    const write: WriteOptions = {
      baselines,
      checked,
      skipped: new Set(refused),
      publishBefore: review.deadline,
      isCurrent: () => this.#isCurrent(review) && !review.isStopped,
      progress: (done) => {
        review.progress = done / total;
        this.#tell('review');
      },
    };
    const isComplete = refused.length === 0 && checked.size === review.counts().changes;
    const outcome = await this.#edits.write(plan, write, { ...options, source: review.source }, isComplete);
    this.#finish(review, outcome === 'applied' && refused.length > 0 ? 'conflict' : outcome);
  }

  /** Files that are not what the person reviewed, by their index. The others' baselines are renewed. */
  async #changedFiles(
    review: PendingReview,
    wanted: readonly number[],
    baselines: Map<string, FileBaseline | null>,
  ): Promise<readonly number[]> {
    const { plan } = review;
    const writer = this.#writer;
    const changed = await mapWithConcurrency(wanted, READS_AT_ONCE, async (index) => {
      if (!this.#isCurrent(review) || review.isStopped) return [];
      const path = initialPathOf(plan.files[index]!);
      const key = writer.comparablePath(path);
      const seen = baselines.get(key) ?? null;
      const present = await currentFileBaseline(writer, path).catch(() => undefined);
      const isFit =
        review.refusalOf(index) === null && present !== undefined && isUnchanged(writer, path, seen, present);
      if (isFit) baselines.set(key, present);
      return isFit ? [] : [index];
    });
    return changed.flat();
  }
}

function needsReview(plan: WorkspaceEditPlan, { verification, forcePreview, consented }: ReviewOptions): boolean {
  return (
    verification !== undefined ||
    forcePreview === true ||
    plan.needsConfirmation ||
    (!consented && (plan.files.length > 1 || plan.resourceOperations > 0))
  );
}

/** What to do about files that changed since the person looked at them. */
function partialApplyQuestion(refused: readonly string[], total: number, canRecompute: boolean): ReviewQuestion {
  const rest = total - refused.length;
  return {
    title: t('refactorPreview.partialTitle', { count: refused.length, total }),
    details: refused.join('\n'),
    options: [
      ...(rest > 0 ? [{ id: 'apply-rest', label: t('refactorPreview.applyRest', { count: rest }) }] : []),
      ...(canRecompute ? [{ id: 'recompute', label: t('refactorPreview.recompute'), primary: true }] : []),
    ],
    dismissId: 'keep',
    dismissLabel: t('refactorPreview.backToPreview'),
  };
}
