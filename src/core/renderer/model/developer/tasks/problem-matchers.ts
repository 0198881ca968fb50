/*
 * Turns what a task declares as its problem matchers, in whatever shape it comes, into checked
 * records that can be run over lines of output. Each reference goes down one chain: its name or
 * base is looked up, its pattern resolved, the regular expressions compiled, then its file
 * location and background read. A step that can't go on returns null and leaves a warning in one
 * list shared by the whole call, so a bad matcher drops out while its neighbours still compile.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { BUILTIN_PROBLEM_MATCHERS, BUILTIN_PROBLEM_PATTERNS } from './builtin-matchers.ts';
import {
  MAX_FILE_PREFIX_CHARS,
  MAX_MATCHER_NAME_CHARS,
  MAX_MATCHER_REGEXP_CHARS,
  MAX_PATTERNS_PER_MATCHER,
  MAX_PROBLEM_MATCHERS_PER_TASK,
} from './limits.ts';

/**
 * Single quotes keep the placeholder as plain text; it is handed on unreplaced in `filePrefix`.
 */
export const DEFAULT_FILE_PREFIX = '${workspaceFolder}';
/**
 * `compilePattern` walks this list to pick up group numbers, so a field that isn't named here is
 * ignored in a pattern.
 */
export const PROBLEM_FIELDS = [
  'file',
  'location',
  'line',
  'column',
  'endLine',
  'endColumn',
  'severity',
  'code',
  'message',
] as const;
const SEVERITIES = ['error', 'warning', 'info'] as const;
/** A matcher's problems apply to all documents, whatever its "applyTo" says. */
const KNOWN_MATCHER_KEYS = ['base', 'owner', 'source', 'severity', 'fileLocation', 'pattern', 'background', 'applyTo'];

export type ProblemField = (typeof PROBLEM_FIELDS)[number];
export type ProblemSeverity = (typeof SEVERITIES)[number];

export interface CompiledPattern {
  readonly regexp: RegExp;
  readonly kind: 'file' | 'location';
  /** Which capture group supplies each field; 0 is the whole match. */
  readonly groups: Readonly<Partial<Record<ProblemField, number>>>;
  readonly loop: boolean;
}

/** The lines with which a watching task begins and ends each round of its work. */
export interface CompiledBackground {
  /**
   * When true, the reading counts as busy before any begin line has been seen.
   */
  readonly activeBegin: boolean;
  readonly begins: RegExp;
  /**
   * The group of `begins` that names a file. With null, a new round outdates all problems of the
   * matcher, not those of one file.
   */
  readonly beginsFile: number | null;
  readonly ends: RegExp;
}

export interface CompiledMatcher {
  readonly owner: string;
  readonly source: string | null;
  readonly severity: ProblemSeverity | null;
  readonly fileLocation: 'relative' | 'absolute' | 'autoDetect';
  readonly filePrefix: string;
  readonly patterns: readonly CompiledPattern[];
  readonly background: CompiledBackground | null;
}

type Declaration = Readonly<Record<string, unknown>>;

/** Names the part of a declaration that is being compiled, and takes its warnings. */
class Place {
  readonly #name: string;
  readonly #warnings: string[];

  constructor(name: string, warnings: string[]) {
    this.#name = name;
    this.#warnings = warnings;
  }

  /**
   * The new place shares the same array, so a warning from any depth reaches the caller's list,
   * under a name such as "problemMatcher 1 pattern 2".
   */
  inside(part: string | number): Place {
    return new Place(`${this.#name} ${part}`, this.#warnings);
  }

  /**
   * Returns null so that a caller can warn and give up in one expression.
   */
  warn(warning: string): null {
    this.#warnings.push(`${this.#name}: ${warning}`);
    return null;
  }
}

/** A task's matchers. One that can't be used is left out, and a warning says why. */
export function compileProblemMatchers(value: unknown): { matchers: CompiledMatcher[]; warnings: string[] } {
  // A missing value becomes an empty list and a lone matcher a list of one, since `flat` opens one
  // level of array.
  const references: unknown[] = [value ?? []].flat();
  const warnings: string[] = [];
  const place = new Place('problemMatcher', warnings);
  if (references.length > MAX_PROBLEM_MATCHERS_PER_TASK) {
    place.warn(`only the first ${MAX_PROBLEM_MATCHERS_PER_TASK} matchers are used`);
  }
  // The numbers in warnings are positions in the declared list, counted from 1, and don't shift
  // when an earlier matcher is dropped.
  const matchers = references
    .slice(0, MAX_PROBLEM_MATCHERS_PER_TASK)
    .flatMap((reference, index) => compileMatcher(reference, place.inside(index + 1)) ?? []);
  return { matchers, warnings };
}

function named<T>(table: Readonly<Record<string, T>>, name: string): T | undefined {
  const key = name.replace(/^\$/, '');
  // The own-key test keeps a name like "constructor" from finding what every object inherits.
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

function declarationOf(reference: unknown, place: Place): Declaration | null {
  if (typeof reference === 'string') {
    return named(BUILTIN_PROBLEM_MATCHERS, reference) ?? place.warn(`unknown problem matcher ${reference}`);
  }
  if (!isPlainRecord(reference)) return place.warn('a problem matcher is a name or an object');
  // An unsupported field only warns; the matcher is still compiled.
  for (const key of Object.keys(reference))
    if (!KNOWN_MATCHER_KEYS.includes(key)) place.warn(`unsupported field ${key}`);
  const { base } = reference;
  if (typeof base !== 'string') return reference;
  const inherited = named(BUILTIN_PROBLEM_MATCHERS, base);
  // Whole fields of the declaration win over those of the base: `{ base: '$go', fileLocation }`
  // keeps the pattern of `$go`, but a `pattern` of its own would replace it entirely.
  return inherited ? { ...inherited, ...reference } : place.warn(`unknown base matcher ${base}`);
}

function compileMatcher(reference: unknown, place: Place): CompiledMatcher | null {
  const declaration = declarationOf(reference, place);
  // A null passes through this chain untouched, so a later step doesn't add a second warning for
  // the same failure.
  const declared = declaration && resolvePatternReference(declaration['pattern'], place);
  const patterns = declared && compilePatterns(declared, place);
  if (!declaration || !patterns) return null;
  const { owner, source, severity, fileLocation, background } = declaration;
  // A background that isn't an object is read as an empty one. That warns about both markers and
  // gives null, but the matcher stays in use.
  return {
    owner: textOf(owner, MAX_MATCHER_NAME_CHARS) ?? 'external',
    source: textOf(source, MAX_MATCHER_NAME_CHARS),
    severity: SEVERITIES.find((each) => each === severity) ?? null,
    ...fileLocationOf(fileLocation, place),
    patterns,
    background: background === undefined ? null : backgroundOf(isPlainRecord(background) ? background : {}, place),
  };
}

function resolvePatternReference(reference: unknown, place: Place): readonly unknown[] | null {
  if (typeof reference === 'string') {
    return named(BUILTIN_PROBLEM_PATTERNS, reference) ?? place.warn(`unknown problem pattern ${reference}`);
  }
  return Array.isArray(reference) || isPlainRecord(reference) ? [reference].flat() : place.warn('pattern is missing');
}

function compilePatterns(declared: readonly unknown[], place: Place): CompiledPattern[] | null {
  if (declared.length === 0 || declared.length > MAX_PATTERNS_PER_MATCHER) {
    return place.warn(`a matcher takes 1 to ${MAX_PATTERNS_PER_MATCHER} patterns`);
  }
  const patterns: CompiledPattern[] = [];
  for (const [index, each] of declared.entries()) {
    const pattern = compilePattern(each, declared.length === 1, place.inside(`pattern ${index + 1}`));
    if (!pattern) return null;
    patterns.push(pattern);
  }
  // A lone pattern leaves an empty slice here, so it may loop.
  if (patterns.slice(0, -1).some(({ loop }) => loop)) {
    return place.warn('only the last pattern of a multi-line matcher may loop');
  }
  // Fields are looked for across all patterns, because one line may give the file and a later one
  // the message.
  const has = (field: ProblemField): boolean => patterns.some(({ groups }) => groups[field] !== undefined);
  // A first pattern of kind "file" needs no line. The kind of later patterns isn't asked.
  const hasPlace = patterns[0]?.kind === 'file' || has('line') || has('location');
  if (has('file') && has('message') && hasPlace) return patterns;
  return place.warn('a pattern must capture a file, a message and a line or location');
}

function compilePattern(declared: unknown, standsAlone: boolean, place: Place): CompiledPattern | null {
  if (!isPlainRecord(declared)) return place.warn('pattern is not an object');
  const regexp = compileRegExp(declared['regexp'], place);
  if (!regexp) return null;
  const kind = declared['kind'] === 'file' ? 'file' : 'location';
  const given: Partial<Record<ProblemField, number>> = {};
  // A group that isn't a whole number from 0 up counts as not given, so a default may take its
  // place.
  for (const field of PROBLEM_FIELDS) if (isGroup(declared[field])) given[field] = declared[field];
  const position = kind === 'file' || given.location !== undefined ? {} : { line: 2, column: 3 };
  const groups = standsAlone ? { file: 1, message: 0, ...position, ...given } : given;
  return { regexp, kind, groups, loop: declared['loop'] === true };
}

function compileRegExp(source: unknown, place: Place): RegExp | null {
  if (typeof source !== 'string' || source === '') return place.warn('regexp is missing');
  if (source.length > MAX_MATCHER_REGEXP_CHARS) {
    return place.warn(`regexp is longer than ${MAX_MATCHER_REGEXP_CHARS} characters`);
  }
  try {
    // Without flags the expression keeps no position between calls, so one instance can be used on
    // line after line.
    return new RegExp(source);
  } catch {
    return place.warn('regexp does not compile');
  }
}

function fileLocationOf(value: unknown, place: Place): Pick<CompiledMatcher, 'fileLocation' | 'filePrefix'> {
  // Takes a kind alone or a pair of kind and prefix. Only undefined falls back to "relative"
  // silently; null is warned about as unknown.
  const [kind = 'relative', prefix]: unknown[] = [value].flat();
  const filePrefix = textOf(prefix, MAX_FILE_PREFIX_CHARS) ?? DEFAULT_FILE_PREFIX;
  if (kind === 'relative' || kind === 'absolute' || kind === 'autoDetect') return { fileLocation: kind, filePrefix };
  if (kind === 'search') place.warn('fileLocation "search" is read as "autoDetect"');
  else place.warn(`unknown fileLocation ${typeof kind === 'string' ? kind : JSON.stringify(kind)}`);
  return { fileLocation: kind === 'search' ? 'autoDetect' : 'relative', filePrefix };
}

function backgroundOf(background: Declaration, place: Place): CompiledBackground | null {
  // Both markers are compiled before either is checked, so one call can warn about both. A plain
  // string stands for `{ regexp }` without a file group.
  const [begins, ends] = ['beginsPattern', 'endsPattern'].map((name) => {
    const marker = typeof background[name] === 'string' ? { regexp: background[name] } : background[name];
    if (!isPlainRecord(marker)) return place.inside(name).warn('background pattern is missing');
    const regexp = compileRegExp(marker['regexp'], place.inside(name));
    return regexp && { regexp, file: isGroup(marker['file']) ? marker['file'] : null };
  });
  if (!begins || !ends) return null;
  const activeBegin = background['activeBegin'] === true;
  return { activeBegin, begins: begins.regexp, beginsFile: begins.file, ends: ends.regexp };
}

function isGroup(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}

/**
 * Text that is too long is cut, not refused. An empty string gives null, so that the callers' `??`
 * fallbacks apply to it.
 */
function textOf(value: unknown, maxChars: number): string | null {
  return typeof value === 'string' && value !== '' ? value.slice(0, maxChars) : null;
}
