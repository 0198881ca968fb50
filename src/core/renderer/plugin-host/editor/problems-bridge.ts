/*
 * Turns the problems a plugin reports into diagnostics the workbench can show, and keeps track of
 * the files that have some. A write is checked as a whole, then its path is remembered or
 * forgotten, and then the rebuilt list is published. The remembered paths serve both the limit on
 * files and the clearing at disposal, so they must match what was last published.
 */
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  isPublishableProblemList,
  PLUGIN_PROBLEM_LIMITS,
} from '#contracts/plugin-api/workers/argument-primitives/problems.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { PLUGIN_NOT_RUNNING } from '../workers/worker-link.ts';

/**
 * Takes numbers and numeric strings. With missing 0 and least 0, 2.7 gives 2, -1 gives 0, and NaN,
 * Infinity or an object gives 0.
 */
function wholeOr(value: unknown, missing: number, least: number): number {
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
  return Math.max(Number.isFinite(number) ? Math.floor(number) : missing, least);
}

/** Gives each a fixed shape and the plugin as its source, whatever it says. */
export function boundPluginDiagnostics(pluginId: string, diagnostics: readonly unknown[]): LspDiagnostic[] {
  return diagnostics.map((diagnostic) => {
    const { range, severity, code, message } = membersOf(diagnostic);
    const [start, end] = [membersOf(membersOf(range)['start']), membersOf(membersOf(range)['end'])];
    const line = wholeOr(start['line'], 0, 0);
    const character = wholeOr(start['character'], 0, 0);
    // Keeps the end from preceding the start: with start 5:10 and end 3:2 the end line is raised
    // to 5 and the character to 10, which leaves an empty range.
    const endLine = wholeOr(end['line'], line, line);
    return {
      range: {
        start: { line, character },
        end: { line: endLine, character: wholeOr(end['character'], character, endLine === line ? character : 0) },
      },
      severity: [1, 2, 3, 4].find((each) => each === severity || String(each) === severity) ?? 1,
      ...(typeof code === 'number' && { code }),
      ...(typeof code === 'string' && { code: code.slice(0, PLUGIN_PROBLEM_LIMITS.code) }),
      source: pluginId,
      message: asText(message ?? '').slice(0, PLUGIN_PROBLEM_LIMITS.message),
    };
  });
}

export interface WorkerProblemsOptions {
  readonly pluginId: string;
  /** Replaces the plugin's problems of the file. */
  publish(pluginId: string, path: string, diagnostics: readonly LspDiagnostic[]): void;
}

/** The problems that one generation of a plugin has reported. They go with it. */
export class WorkerProblemsBridge {
  readonly #options: WorkerProblemsOptions;
  readonly #paths = new Set<string>();
  #disposed = false;

  constructor(options: WorkerProblemsOptions) {
    this.#options = options;
  }

  write(path: string, diagnostics: readonly unknown[]): void {
    const { pluginId } = this.#options;
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    // Only a new path with problems counts against the limit, so a plugin that has reached it can
    // still replace or clear what it has reported.
    const isOneTooMany =
      diagnostics.length > 0 && !this.#paths.has(path) && this.#paths.size >= PLUGIN_PROBLEM_LIMITS.paths;
    // Throws before the set or the workbench is touched, so a refused list leaves the previous
    // problems standing.
    if (isOneTooMany || !isPublishableProblemList([path, diagnostics])) throw new Error('Invalid plugin diagnostics');
    if (diagnostics.length > 0) this.#paths.add(path);
    else this.#paths.delete(path);
    this.#options.publish(pluginId, path, boundPluginDiagnostics(pluginId, diagnostics));
  }

  dispose(): void {
    // Set before the clearing, so that a write made from within publish is refused and can't add a
    // path to the set being walked.
    this.#disposed = true;
    for (const path of this.#paths) this.#options.publish(this.#options.pluginId, path, []);
    this.#paths.clear();
  }
}
