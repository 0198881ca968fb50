import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { BoundedLineReader } from '#core/shared/terminal/bounded-line-reader.ts';
import type { FileView } from '../../diagnostics/file-entry.ts';
import { MAX_PROBLEMS_PER_RUN, MAX_TASK_OUTPUT_CHARS } from './limits.ts';
import { LineMatcher, type MatcherContext, type Problem } from './line-matcher.ts';
import type { CompiledBackground, CompiledMatcher } from './problem-matchers.ts';

export interface TaskOutputEvents {
  readonly problemsChanged: () => void;
  /** A watching task has begun a round of its work, or has ended all that it had begun. */
  readonly busyChanged: (isBusy: boolean) => void;
}

interface Reading {
  readonly matcher: LineMatcher;
  readonly background: CompiledBackground | null;
  /** The last lines, at most as many as the matcher has patterns. */
  readonly recent: string[];
  /** By their text, since tools repeat themselves. */
  readonly problems: Map<string, Problem>;
  isBusy: boolean;
}

/** Reads what one run of a task writes: it keeps the end of the text, and the problems that its matchers find. */
export class TaskOutput {
  /** Another one whenever `text` is. */
  revision = 0;
  /** An error counts even when there was no room left to show it. */
  #hasUnlistedErrors = false;
  readonly #lines = new BoundedLineReader();
  readonly #readings: readonly Reading[];
  readonly #events: TaskOutputEvents;
  #text = '';

  constructor(matchers: readonly CompiledMatcher[], context: MatcherContext, events: TaskOutputEvents) {
    this.#events = events;
    this.#readings = matchers.map((matcher) => ({
      matcher: new LineMatcher(matcher, context),
      background: matcher.background,
      recent: [],
      problems: new Map(),
      isBusy: matcher.background?.activeBegin ?? false,
    }));
  }

  /** Without escape sequences. */
  get text(): string {
    return this.#text.slice(-MAX_TASK_OUTPUT_CHARS);
  }

  get problems(): Problem[] {
    return this.#readings.flatMap(({ problems }) => [...problems.values()]);
  }

  get hasErrors(): boolean {
    return this.#hasUnlistedErrors || this.problems.some(({ severity }) => severity === 'error');
  }

  push(chunk: string): void {
    this.#take(this.#lines.push(chunk));
  }

  end(): void {
    this.#take(this.#lines.flush());
  }

  #take(lines: readonly string[]): void {
    if (lines.length === 0) return;
    this.revision += 1;
    this.#text = `${this.#text.length > 2 * MAX_TASK_OUTPUT_CHARS ? this.text : this.#text}${lines.join('\n')}\n`;
    for (const line of lines) for (const reading of this.#readings) this.#read(reading, line);
  }

  #read(reading: Reading, line: string): void {
    const { matcher, background, recent } = reading;
    if (background && this.#readMarker(reading, background, line)) return;
    if (matcher.looping) this.#keep(reading, matcher.next(line));
    if (matcher.looping) return;
    if (recent.push(line) > matcher.length) recent.shift();
    if (recent.length < matcher.length) return;
    const { problem, continues } = matcher.handle(recent, 0);
    if (problem || continues) recent.length = 0;
    this.#keep(reading, problem);
  }

  /** A new round outdates the problems of the last: all, or those of the file that its first line names. */
  #readMarker(reading: Reading, { begins, beginsFile, ends }: CompiledBackground, line: string): boolean {
    const begun = begins.exec(line);
    // A begin pattern that takes any line must not hide the end.
    const hasEnded = ends.test(line);
    if (begun && !reading.isBusy) {
      const file = beginsFile === null ? undefined : begun[beginsFile];
      const outdated = file === undefined ? undefined : reading.matcher.pathOf(file.trim());
      for (const [key, { filePath }] of reading.problems) {
        if (outdated === undefined || filePath === outdated) reading.problems.delete(key);
      }
      this.#hasUnlistedErrors = false;
      this.#events.problemsChanged();
    } else if (!hasEnded) return false;
    reading.isBusy = !hasEnded;
    this.#events.busyChanged(this.#readings.some(({ isBusy }) => isBusy));
    return true;
  }

  #keep({ problems }: Reading, problem: Problem | null): void {
    if (!problem) return;
    if (problems.size >= MAX_PROBLEMS_PER_RUN) {
      this.#hasUnlistedErrors ||= problem.severity === 'error';
      return;
    }
    problems.set(JSON.stringify(problem), problem);
    this.#events.problemsChanged();
  }
}

/** Problems by file, in the order in which their files first occur. */
export function taskDiagnostics(problems: readonly Problem[]): FileView[] {
  const diagnosticOf = ({ range, severity, message, source, owner, code }: Problem): LspDiagnostic => ({
    range,
    severity: severity === 'error' ? 1 : severity === 'warning' ? 2 : 3,
    message,
    source: source ?? owner,
    ...(code !== null && { code }),
  });
  const byFile = Map.groupBy(problems, ({ filePath }) => filePath);
  return Array.from(byFile, ([filePath, found]) => ({ filePath, diagnostics: found.map(diagnosticOf) }));
}
