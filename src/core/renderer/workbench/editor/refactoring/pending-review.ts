import { t } from '#contracts/shared/i18n/translation.ts';
import { initialPathOf, startingText, type Baselines, type ReadBaselines } from './baselines.ts';
import { changedPlaces, changeExcerpt, type ChangedPlaces, type ChangeExcerpt } from './change-projection.ts';
import type {
  ComputedBaseline,
  EditSource,
  PlannedChange,
  PlannedFile,
  RenamedFile,
  ReviewOptions,
  ReviewOutcome,
  Verification,
  WorkspaceEditPlan,
} from './contract.ts';
import type { IdePlanComputation, IdePlanView } from './plan/contract.ts';
import { IdePlanReviewState } from './plan/plan-review-state.ts';
import { ideComputedBaselineRefusals } from './plan/preimages.ts';

/** What the diff shows: one change, or all checked ones of a file. */
export interface ReviewSelection {
  readonly file: number;
  readonly change: string | null;
}

export type CheckState = 'checked' | 'mixed' | 'unchecked';

export interface ReviewCounts {
  readonly files: number;
  readonly changes: number;
  readonly checkedFiles: number;
  readonly checkedChanges: number;
}

/** What a view shows of the pending review. */
export interface ReviewView {
  readonly label: string;
  readonly files: readonly PlannedFile[];
  readonly refusals: readonly (string | null)[];
  /** The files that are folders, by their index. */
  readonly folders: ReadonlySet<number>;
  readonly resourceOperations: number;
  readonly canRecompute: boolean;
  readonly canMoveOnly: boolean;
  readonly canApply: boolean;
  /** An agent made the edit for other files than these: no part of it can be applied, checked or not. */
  readonly isOutdated: boolean;
  readonly idePlan?: IdePlanView;
  readonly renamedFiles: readonly RenamedFile[];
  readonly busy: boolean;
  /** How much of the edit is written, from 0 to 1, while it is. */
  readonly progress: number | null;
  readonly selection: ReviewSelection;
  readonly verification: Verification | null;
  /** Another number stands for other texts, checks or selections. */
  readonly version: number;
}

/** The review that waits for the person. Only `WorkspaceEditReview` changes it. */
export class PendingReview {
  readonly label: string;
  readonly source: EditSource;
  readonly options: ReviewOptions;
  /** The time by which a language server's edit must be written. */
  readonly deadline: number | undefined;
  readonly idePlan: IdePlanReviewState | null;
  verification: Verification | null;
  /** Nothing can be applied before the files are read. */
  busy = true;
  progress: number | null = null;
  /** The person wants no more of the edit to be written. */
  isStopped = false;
  readonly outcome = Promise.withResolvers<ReviewOutcome>();
  isSettled = false;
  #selection: ReviewSelection;
  #version = 0;
  #plan: WorkspaceEditPlan;
  #baselines: Baselines = new Map();
  #computedBaselines: readonly ComputedBaseline[] | undefined;
  /** The baselines are those of the present plan. */
  #isRead = false;
  #refusals: readonly (string | null)[] = [];
  #folders: ReadonlySet<number> = new Set();
  #checked = new Set<string>();
  /** How many changes of each file are checked. */
  #checkedIn: number[] = [];
  #changeCount = 0;
  readonly #lines = new Map<number, readonly string[]>();
  readonly #comparablePath: (path: string) => string;

  constructor(
    plan: WorkspaceEditPlan,
    options: ReviewOptions,
    deadline: number | undefined,
    comparablePath: (path: string) => string,
  ) {
    this.deadline = deadline;
    this.label = options.label;
    this.source = options.source ?? 'refactor';
    this.options = options;
    this.verification = options.verification ?? null;
    this.idePlan = options.idePlan ? new IdePlanReviewState(options.idePlan) : null;
    this.#computedBaselines = options.computedBaselines;
    this.#comparablePath = comparablePath;
    this.#plan = plan;
    this.#selection = this.#adopt(plan);
  }

  get selection(): ReviewSelection {
    return this.#selection;
  }
  get plan(): WorkspaceEditPlan {
    return this.#plan;
  }
  get baselines(): Baselines {
    return this.#baselines;
  }
  get checked(): ReadonlySet<string> {
    return this.#checked;
  }

  /** Takes another computation of the same edit. */
  replacePlan(plan: WorkspaceEditPlan): void {
    this.#selection = this.#adopt(plan);
    this.#doubtVerification(true);
  }

  /** Takes what an agent made of another selection of its steps, with the report on exactly that. */
  adoptIdeComputation(plan: WorkspaceEditPlan, computed: IdePlanComputation): void {
    this.#selection = this.#adopt(plan);
    this.#computedBaselines = computed.baselines;
    this.verification = computed.verification;
    this.idePlan?.adopt(computed);
  }

  uncheckAll(): void {
    for (const file of this.#plan.files.keys()) this.setChecked(file, undefined, false);
  }

  select(selection: ReviewSelection): void {
    this.#selection = selection;
    this.#version++;
  }

  /** The plan is the present one, with its places in these texts. */
  takeBaselines({ baselines, refusals, folders }: ReadBaselines, plan: WorkspaceEditPlan): void {
    this.#plan = plan;
    this.#baselines = baselines;
    this.#folders = folders;
    const expected = this.#computedBaselines;
    const outdated =
      expected && ideComputedBaselineRefusals(this.#plan.files, baselines, expected, this.#comparablePath);
    this.#refusals = refusals.map((refusal, file) => refusal ?? outdated?.[file] ?? null);
    this.#isRead = true;
    this.#lines.clear();
    this.#version++;
  }

  refusalOf(file: number): string | null {
    return this.#refusals[file] ?? null;
  }

  checkStateOf(file: number): CheckState {
    const count = this.#checkedIn[file];
    if (!count) return 'unchecked';
    return count === this.#plan.files[file]!.changes.length ? 'checked' : 'mixed';
  }

  /** Checks one change or, without its id, all of a file. */
  setChecked(file: number, changeId: string | undefined, isChecked: boolean): void {
    const changes = this.#plan.files[file]?.changes ?? [];
    for (const change of changeId === undefined ? changes : withDependents(changes, changeId, isChecked)) {
      if (this.#checked.has(change.id) === isChecked) continue;
      if (isChecked) this.#checked.add(change.id);
      else this.#checked.delete(change.id);
      this.#checkedIn[file]! += isChecked ? 1 : -1;
    }
    this.#doubtVerification(false);
    this.#version++;
  }

  counts(): ReviewCounts {
    return {
      files: this.#plan.files.length,
      changes: this.#changeCount,
      checkedFiles: this.#checkedIn.filter((count) => count > 0).length,
      checkedChanges: this.#checked.size,
    };
  }

  view(): ReviewView {
    const { label, busy, progress, selection, verification, options, idePlan } = this;
    const isOutdated =
      this.#computedBaselines !== undefined && (!this.#isRead || this.#refusals.some((refusal) => refusal !== null));
    return {
      label,
      busy,
      progress,
      selection,
      verification,
      version: this.#version,
      files: this.#plan.files,
      refusals: this.#refusals,
      folders: this.#folders,
      resourceOperations: this.#plan.resourceOperations,
      isOutdated,
      ...(idePlan && { idePlan: idePlan.current() }),
      renamedFiles: options.renamedFiles ?? [],
      canRecompute: options.recompute !== undefined || idePlan !== null,
      canMoveOnly: options.moveOnly !== undefined,
      canApply: !busy && !isOutdated && (!verification || verification.status === 'passed'),
    };
  }

  excerpt(file: number, change: PlannedChange): ChangeExcerpt {
    return changeExcerpt(this.#linesOf(file), change.edit);
  }

  /** Compares the selected file with what the edit makes of it. */
  diff(): ChangedPlaces {
    const { file, change } = this.#selection;
    const changes = this.#plan.files[file]?.changes ?? [];
    const shown = changes.filter(
      ({ id, resource }) => !resource && (change === null ? this.#checked.has(id) : change === id),
    );
    return changedPlaces(
      this.#linesOf(file),
      shown.map(({ edit }) => edit),
    );
  }

  #adopt(plan: WorkspaceEditPlan): ReviewSelection {
    this.#plan = plan;
    this.#isRead = false;
    this.#checkedIn = plan.files.map(({ changes }) => changes.length);
    this.#checked = new Set(plan.files.flatMap(({ changes }) => changes.map(({ id }) => id)));
    this.#changeCount = this.#checked.size;
    return { file: 0, change: plan.files[0]?.changes[0]?.id ?? null };
  }

  /** A report holds for the edit that was checked, and for no other selection of its changes. */
  #doubtVerification(always: boolean): void {
    if (!this.verification || !(always || this.verification.status === 'passed')) return;
    this.verification = { status: 'unverified', summary: t('refactorPreview.selectionUnverified') };
  }

  #linesOf(index: number): readonly string[] {
    let lines = this.#lines.get(index);
    const file = this.#plan.files[index];
    if (!lines && file) {
      const baseline = this.#baselines.get(this.#comparablePath(initialPathOf(file))) ?? null;
      lines = startingText(file, baseline).split('\n');
      this.#lines.set(index, lines);
    }
    return lines ?? [''];
  }
}

/** A file that isn't created can't get text, and one that gets text must be created. */
function withDependents(
  changes: readonly PlannedChange[],
  changeId: string,
  isChecked: boolean,
): readonly PlannedChange[] {
  const wanted = changes.filter(({ id }) => id === changeId);
  const creation = changes.find(({ resource }) => resource?.kind === 'create');
  if (!creation || wanted.length === 0) return wanted;
  if (isChecked) return [creation, ...wanted];
  return wanted[0] === creation ? changes : wanted;
}
