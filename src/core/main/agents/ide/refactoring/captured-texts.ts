import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import { IDE_REFACTORING_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import type { ChangedText } from '../verification/copy-diagnostics.ts';
import type { IdeBaseline } from '../edits/workspace-edit.ts';

/** What a refused operation on the copy makes of the refactoring. */
export function valueOfLease<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw new IdeRefactoringError(answer.code, answer.detail);
  return answer.value;
}

/** The texts of one refactoring: as each file was when it was first read, and as it is now. Null is no file. */
export class CapturedTexts {
  readonly #baselines = new Map<string, string | null>();
  readonly #current = new Map<string, string | null>();
  #bytes = 0;

  /** Nothing for a file that was not read yet. */
  get(path: string): string | null | undefined {
    return this.#current.get(path);
  }

  capture(path: string, text: string | null): void {
    this.#baselines.set(path, text);
    this.#bytes += utf8Length(text ?? '');
    this.set(path, text);
    if (this.#baselines.size > LIMITS.files) {
      throw new IdeRefactoringError('ide_refactoring_budget', 'Refactoring touches too many files');
    }
  }

  set(path: string, text: string | null): void {
    this.#bytes += utf8Length(text ?? '') - utf8Length(this.#current.get(path) ?? '');
    this.#current.set(path, text);
    if (this.#bytes > LIMITS.bytes) {
      throw new IdeRefactoringError('ide_refactoring_budget', 'Captured text exceeds the review budget');
    }
  }

  get current(): ReadonlyMap<string, string | null> {
    return this.#current;
  }

  baselines(): IdeBaseline[] {
    return [...this.#baselines].map(([path, content]) => ({ path, content }));
  }

  /** The files that are not as they were. */
  changed(): ChangedText[] {
    return [...this.#baselines]
      .map(([path, before]) => ({ path, before, after: this.#current.get(path) ?? null }))
      .filter(({ before, after }) => before !== after);
  }
}
