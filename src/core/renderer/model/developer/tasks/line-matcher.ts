/*
 * Turns lines of task output into problems with zero-based ranges. `handle` tries the matcher's
 * patterns on successive lines, and the captured fields gather until a problem can be made of
 * them. When the last pattern loops, the fields from before it are kept, and `next` combines them
 * with each further line until one doesn't match. File names are resolved against a base directory
 * fixed at construction.
 */
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { resolveTaskVariables } from '#core/shared/developer/tasks/task-variables.ts';
import { MAX_PROBLEM_CODE_CHARS, MAX_PROBLEM_MESSAGE_CHARS, WHOLE_LINE } from './limits.ts';
import {
  type CompiledMatcher,
  type CompiledPattern,
  DEFAULT_FILE_PREFIX,
  PROBLEM_FIELDS,
  type ProblemField,
  type ProblemSeverity,
} from './problem-matchers.ts';

type LspRange = LspDiagnostic['range'];

export interface Problem {
  readonly owner: string;
  readonly source: string | null;
  readonly filePath: string;
  readonly severity: ProblemSeverity;
  readonly code: string | null;
  readonly message: string;
  readonly range: LspRange;
}

export interface MatcherContext {
  readonly workspaceFolder: string;
  /** Where the task runs. "autoDetect" without a prefix reads relative paths from here, as tools print them. */
  readonly cwd: string;
}

type Fields = Readonly<Partial<Record<ProblemField, string>>>;

/**
 * The order is the one in which `spanOf` takes its numbers.
 */
const NUMBER_FIELDS = ['line', 'column', 'endLine', 'endColumn'] as const;
/**
 * The whole captured word must match, in either case. A word not listed here falls back to the
 * matcher's own severity.
 */
const SEVERITY_WORDS: readonly (readonly [RegExp, ProblemSeverity])[] = [
  [/^(?:error|e)$/i, 'error'],
  [/^(?:warning|warn|w)$/i, 'warning'],
  [/^(?:info|i|hint|note)$/i, 'info'],
];

/** Applies one matcher to the lines of a task's output. */
export class LineMatcher {
  /** How many lines `handle` reads. */
  readonly length: number;
  readonly #matcher: CompiledMatcher;
  readonly #base: string;
  /** What the lines before a looping pattern have given. */
  #loopBase: Fields | null = null;

  constructor(matcher: CompiledMatcher, context: MatcherContext) {
    this.length = matcher.patterns.length;
    this.#matcher = matcher;
    this.#base = baseOf(matcher, context);
  }

  get looping(): boolean {
    return this.#loopBase !== null;
  }

  /** When it `continues`, give the following lines to `next`. */
  handle(lines: readonly string[], start: number): { problem: Problem | null; continues: boolean } {
    this.#loopBase = null;
    let fields: Fields = {};
    for (const [index, pattern] of this.#matcher.patterns.entries()) {
      // A line past the end of the output is read as empty, which a pattern may still match.
      const match = pattern.regexp.exec(lines[start + index] ?? '');
      if (!match) return { problem: null, continues: false };
      // Kept before this pattern's own captures are added, so that the next line starts from the
      // shared fields, such as the file, and not from the previous problem.
      if (pattern.loop) this.#loopBase = fields;
      fields = filled(fields, pattern, match);
    }
    return { problem: this.#problemOf(fields), continues: this.looping };
  }

  /** The first line that does not match ends the loop. */
  next(line: string): Problem | null {
    const pattern = this.#matcher.patterns.at(-1);
    const match = this.#loopBase && pattern?.regexp.exec(line);
    // A matching line may still give null when it lacks a field that a problem needs. `looping`
    // then stays true, which tells this from the end of the loop.
    if (this.#loopBase && pattern && match) return this.#problemOf(filled(this.#loopBase, pattern, match));
    this.#loopBase = null;
    return null;
  }

  /** Where a file lies that the output names. */
  pathOf(file: string): string {
    // Absolute means a leading slash or backslash, or a drive such as "C:\". With the location
    // "absolute" the name is taken as printed.
    const isAbsolute = this.#matcher.fileLocation === 'absolute' || /^(?:[\\/]|[a-z]:[\\/])/i.test(file);
    return isAbsolute ? file : joinMatcherPath(this.#base, file);
  }

  #problemOf(fields: Fields): Problem | null {
    const { owner, source, severity, patterns } = this.#matcher;
    const { file, message, code } = fields;
    // A pattern of the kind "file" has no position, so its problem covers the first line.
    const range = patterns[0]?.kind === 'file' ? spanOf([1]) : rangeOf(fields);
    // A problem needs a place, a file and a message; an empty file or message counts as missing.
    if (!range || !file || !message) return null;
    return {
      owner,
      source,
      filePath: this.pathOf(file),
      severity: SEVERITY_WORDS.find(([word]) => word.test(fields.severity ?? ''))?.[1] ?? severity ?? 'error',
      code: code?.slice(0, MAX_PROBLEM_CODE_CHARS) || null,
      message: message.slice(0, MAX_PROBLEM_MESSAGE_CHARS),
      range,
    };
  }
}

/** By spelling alone, with the separator that the base has. */
export function joinMatcherPath(base: string, relative: string): string {
  const separator = /^[a-z]:|\\/i.test(base) ? '\\' : '/';
  // The first segment is set apart, so that ".." can't remove the drive or root: "C:\w" with
  // "..\..\a.ts" gives "C:\a.ts".
  const [first = '', ...rest] = `${base}${separator}${relative}`.split(/[\\/]+/);
  const segments: string[] = [];
  for (const segment of rest) {
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  // Splitting merges the two leading separators of a network path into one, so the second is put
  // back.
  return `${/^[\\/]{2}/.test(base) ? separator : ''}${first}${separator}${segments.join(separator)}`;
}

function baseOf({ fileLocation, filePrefix }: CompiledMatcher, { workspaceFolder, cwd }: MatcherContext): string {
  if (fileLocation === 'autoDetect' && filePrefix === DEFAULT_FILE_PREFIX) return cwd;
  const prefix = resolveTaskVariables(filePrefix, {
    workspaceFolder,
    file: null,
    relativeFile: null,
    pathSeparator: workspaceFolder.startsWith('/') ? '/' : '\\',
    env: {},
    envCaseInsensitive: false,
    inputs: {},
  });
  // Only the workspace folder has a value here. A prefix that can't be resolved falls back to that
  // folder, and a relative one is joined to it.
  if (!prefix.ok) return workspaceFolder;
  return /^(?:[\\/]|[a-z]:)/i.test(prefix.value) ? prefix.value : joinMatcherPath(workspaceFolder, prefix.value);
}

function filled(before: Fields, { groups }: CompiledPattern, match: RegExpExecArray): Fields {
  // A copy, because the loop base is used again for later lines.
  const fields = { ...before };
  for (const field of PROBLEM_FIELDS) {
    // A field without a group reads the index just past the last group, which is undefined, and is
    // skipped.
    const captured = match[groups[field] ?? match.length];
    if (captured === undefined) continue;
    const value = NUMBER_FIELDS.some((each) => each === field) ? captured : captured.trim();
    // Messages from several lines are joined with line breaks; for other fields the first value
    // stays.
    if (field === 'message' && fields.message !== undefined) fields.message += `\n${value}`;
    else fields[field] ??= value;
  }
  return fields;
}

function rangeOf(fields: Fields): LspRange | null {
  if (fields.location === undefined) return spanOf(NUMBER_FIELDS.map((field) => numberOf(fields[field])));
  const parts = fields.location.split(',').map(numberOf);
  // Fewer than four numbers are read as line and column: "3,5,9" is taken as 3,5. One part that is
  // no number voids the whole location.
  return parts.includes(undefined) ? null : spanOf(parts.length < 4 ? parts.slice(0, 2) : parts);
}

/**
 * Nine digits at most keep the value below WHOLE_LINE; a longer number counts as missing.
 */
function numberOf(text: string | undefined): number | undefined {
  return text !== undefined && /^\s*\d{1,9}\s*$/.test(text) ? Number(text) : undefined;
}

/** From numbers as tools print them, which begin at 1. */
function spanOf([line, column, endLine, endColumn]: readonly (number | undefined)[]): LspRange | null {
  if (line === undefined) return null;
  const at = (row: number, place: number) => ({ line: Math.max(row - 1, 0), character: Math.max(place - 1, 0) });
  const start = at(line, column ?? 1);
  // Without a column the whole line is covered; without an end column the range is empty and sits
  // at its start.
  if (column === undefined) return { start, end: { line: start.line, character: WHOLE_LINE } };
  return { start, end: endColumn === undefined ? start : at(endLine ?? line, endColumn) };
}
