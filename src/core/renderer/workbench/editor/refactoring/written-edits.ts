/*
 * Carries out a planned edit through `writeWorkspaceEdit` and keeps its effects as a record, so
 * that it can later be undone by id. After a write without failures, the request's `afterApply`
 * runs. If that throws, the effects are reversed, and only those that could not be reversed are
 * recorded. Undoing shrinks a record to what remains, or removes it once nothing does.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type {
  Ask,
  EditSource,
  ReviewOptions,
  ReviewOutcome,
  TouchedFile,
  WorkspaceEditPlan,
  WorkspaceEffect,
  WorkspaceReviewWriter,
} from './contract.ts';
import { RefactoringHistory, type HistoryRecord } from './refactoring-history.ts';
import { touchedFiles, reverseWorkspaceEffects, undoWorkspaceEffects } from './undo-effects.ts';
import { writeWorkspaceEdit, type WriteOptions } from './write-workspace-edit.ts';

export interface WrittenEditsPorts {
  readonly writer: WorkspaceReviewWriter;
  readonly clock: Clock;
  readonly notify: (message: string, isError?: boolean) => void;
  /** What can be taken back changed. */
  readonly changed: () => void;
}

type WriteRequest = ReviewOptions & { readonly source: EditSource };

/** Writes edits, remembers what they did, and takes them back. */
export class WrittenEdits {
  readonly #ports: WrittenEditsPorts;
  readonly #records = new RefactoringHistory();
  #isFinishing = false;

  constructor(ports: WrittenEditsPorts) {
    this.#ports = ports;
  }

  /** Whether what an edit brought along runs after its write. */
  get isFinishing(): boolean {
    return this.#isFinishing;
  }

  list(): readonly HistoryRecord[] {
    return this.#records.list();
  }

  clear(): void {
    this.#records.clear();
  }

  /**
   * Answers 'applied' when no file failed and `afterApply` did not throw, 'conflict' when effects
   * of an unsuccessful edit remain, and 'failed' when none do.
   */
  async write(
    plan: WorkspaceEditPlan,
    options: WriteOptions,
    request: WriteRequest,
    isComplete: boolean,
  ): Promise<ReviewOutcome> {
    const { writer, notify } = this.#ports;
    const { effects, failed } = await writeWorkspaceEdit(writer, plan, options);
    const [first] = failed;
    // `afterApply` is skipped as soon as one file failed, so it never builds on a partly written
    // edit.
    if (!first && request.afterApply && !(await this.#runAfterApply(request, isComplete))) {
      const reversed = await reverseWorkspaceEffects(writer, effects);
      const rest = effects.filter((effect) => !reversed.has(effect));
      // What could not be reversed is still on record, so the person can try to undo it later.
      if (rest.length > 0) this.#remember(request, rest);
      return rest.length > 0 ? 'conflict' : 'failed';
    }
    // A full success is passed on even without effects, because the request may bring an
    // `undoOperation` that is worth a record by itself.
    if (!first || effects.length > 0) this.#remember(request, effects);
    if (!first) return 'applied';
    const { filePath, reason } = first;
    // Only the first failure is named: with three failed files, `more` is 2.
    notify(t('refactorPreview.fileFailed', { file: filePath, reason, more: failed.length - 1 }), true);
    return effects.length > 0 ? 'conflict' : 'failed';
  }

  async undo(id: number, ask: Ask): Promise<void> {
    const { writer, notify, changed } = this.#ports;
    const record = this.#records.get(id);
    if (!record) return;
    const { label, effects } = record;
    const { outcome, remaining } = await undoWorkspaceEffects(writer, effects, ask);
    let { undoOperation } = record;
    if (outcome === 'undone') {
      try {
        await undoOperation?.();
        // Cleared only after it succeeded. If it throws, it stays set and keeps the record below,
        // even when no effects remain.
        undoOperation = undefined;
        notify(t('refactorPreview.undone', { label }));
      } catch (error) {
        notify(messageOf(error, t('refactorPreview.operationFailed')), true);
      }
    } else if (outcome === 'conflict' && remaining.length === effects.length) {
      notify(t('refactorPreview.refusedUndo', { label }), true);
    }
    if (remaining.length === 0 && !undoOperation) this.#records.remove(id);
    else {
      this.#records.retain(id, { effects: remaining, files: touchedFiles(writer, remaining), undoOperation });
    }
    changed();
  }

  /** Files were moved without the edit that belongs to their move. */
  moved(request: WriteRequest): void {
    this.#remember(request, []);
  }

  async #runAfterApply({ afterApply, verification }: ReviewOptions, complete: boolean): Promise<boolean> {
    this.#isFinishing = true;
    try {
      await afterApply?.({ complete, verified: verification?.status === 'passed' });
      return true;
    } catch (error) {
      this.#ports.notify(messageOf(error, t('refactorPreview.operationFailed')), true);
      return false;
    } finally {
      // Reset on failure too, otherwise `isFinishing` would stay true after an `afterApply` that
      // threw.
      this.#isFinishing = false;
    }
  }

  #remember(
    { label, source, undoOperation, renamedFiles = [] }: WriteRequest,
    effects: readonly WorkspaceEffect[],
  ): void {
    const { writer, clock, notify, changed } = this.#ports;
    // A text effect that left the text as it was has nothing to undo. Other kinds are always kept.
    const lasting = effects.filter((effect) => effect.kind !== 'text' || effect.file.before !== effect.file.after);
    if (lasting.length === 0 && !undoOperation) return;
    // Without lasting effects, the record lists the renamed files at their new paths.
    const files =
      lasting.length > 0
        ? touchedFiles(writer, lasting)
        : renamedFiles.map(({ newPath }): TouchedFile => ({ filePath: newPath }));
    if (files.length > 1) notify(t('language.editedFiles', { count: files.length }));
    const record = this.#records.add({ label, source, time: clock.now(), files, effects: lasting, undoOperation });
    // The edit itself stays written; it just has no record to undo it by.
    if (!record) notify(t('refactorPreview.tooLargeToUndo', { label }), true);
    changed();
  }
}

export function messageOf(error: unknown, otherwise: string): string {
  // An `Error` with an empty message also falls back to `otherwise`.
  return (error instanceof Error && error.message) || otherwise;
}
