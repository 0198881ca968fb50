/** Readers of a task's members. None throws: each warns, and then falls back or answers `INVALID`. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isEnvKey, isExactArgToken, isExactCommandToken } from '#contracts/shared/developer/launch-rules.ts';
import { MAX_RUN_ARG_CHARS, MAX_RUN_ARGS } from '#contracts/shared/developer/run-limits.ts';
import {
  MAX_PROBLEM_MATCHER_JSON_CHARS,
  MAX_PROBLEM_MATCHER_NAME_CHARS,
  MAX_PROBLEM_MATCHERS,
  MAX_TASK_DEPENDS_ON,
  MAX_TASK_ENV_KEYS,
  MAX_TASK_ENV_VALUE_CHARS,
  MAX_TASK_LABEL_CHARS,
} from '#contracts/shared/developer/task-limits.ts';
import type {
  TaskCommandValue,
  TaskDefinition,
  TaskPresentation,
  TaskShell,
  TaskWarningCode,
} from '#contracts/shared/developer/tasks.ts';
import type { WarningList } from './warning-list.ts';

/**
 * A symbol can't be mistaken for anything read from JSON, and it leaves null free to mean that a
 * member is absent.
 */
export const INVALID: unique symbol = Symbol('invalid');
export type Read<T> = T | typeof INVALID;
export type RawRecord = Readonly<Record<string, unknown>>;

const HONOURED_PRESENTATION_KEYS = ['reveal', 'focus', 'clear'];
const PRESENTATION_KEYS = [
  ...HONOURED_PRESENTATION_KEYS,
  'echo',
  'panel',
  'showReuseMessage',
  'group',
  'close',
  'revealProblems',
];
const QUOTINGS = ['escape', 'strong', 'weak'] as const;
const REVEALS = ['always', 'silent', 'never'] as const;
const BOUNDED_JSON = { textChars: 2048, items: 64, nameChars: 128, depth: 6 };

/**
 * Answers the marker so that a reader can warn and fail in one expression.
 */
export function refuse(warnings: WarningList, field: string, code: TaskWarningCode = 'invalid-field'): typeof INVALID {
  warnings.add(code, field);
  return INVALID;
}

/**
 * The limit itself still fits, and so does an empty string; callers that need text must check for
 * it.
 */
export function isTextWithin(value: unknown, maxChars: number): value is string {
  return typeof value === 'string' && value.length <= maxChars;
}

/** Warns of every member that has no effect; `prefix` is the record's path with its point. */
export function warnOfOtherMembers(
  raw: RawRecord,
  prefix: string,
  { honoured, known = honoured }: { readonly honoured: readonly string[]; readonly known?: readonly string[] },
  warnings: WarningList,
): void {
  // When no `known` list is given it equals `honoured`, so what remains is reported as unknown and
  // never as ignored.
  for (const key of Object.keys(raw)) {
    if (!honoured.includes(key)) warnings.add(known.includes(key) ? 'ignored-field' : 'unknown-field', prefix + key);
  }
}

/**
 * The code tells the two failures apart: a wrong type is `invalid-field`, a text over the limit is
 * `field-too-long`.
 */
export function textOf(raw: unknown, field: string, maxChars: number, warnings: WarningList): Read<string> {
  if (typeof raw !== 'string') return refuse(warnings, field);
  return raw.length > maxChars ? refuse(warnings, field, 'field-too-long') : raw;
}

export function commandValueOf(
  raw: unknown,
  field: string,
  maxChars: number,
  warnings: WarningList,
): Read<TaskCommandValue | null> {
  if (raw === undefined) return null;
  // A bare value is wrapped, so `"x"` and `{ "value": "x" }` pass the same checks, and a number is
  // refused as a value that is no text.
  const written: RawRecord = isPlainRecord(raw) ? raw : { value: raw };
  warnOfOtherMembers(written, `${field}.`, { honoured: ['value', 'quoting'] }, warnings);
  const quoting = QUOTINGS.find((each) => each === written['quoting']) ?? null;
  // A quoting that is written but not listed refuses the whole value, so `soft` doesn't quietly
  // become no quoting.
  if (quoting === null && written['quoting'] !== undefined) return refuse(warnings, `${field}.quoting`);
  const value = textOf(written['value'], field, maxChars, warnings);
  return value === INVALID ? INVALID : { value, quoting };
}

export function argsOf(raw: unknown, warnings: WarningList): Read<TaskCommandValue[]> {
  if (raw === undefined) return [];
  if (!Array.isArray(raw) || raw.length > MAX_RUN_ARGS) return refuse(warnings, 'args');
  // All entries are read before the verdict, so each bad one gets its own warning under its index,
  // such as `args.0.quoting`.
  const args = raw.map((each, index) => commandValueOf(each, `args.${index}`, MAX_RUN_ARG_CHARS, warnings));
  return args.every((each) => each !== INVALID && each !== null) ? args : INVALID;
}

/**
 * Never answers `INVALID`: what can't be used falls back to `base` member by member. Over the
 * built-in base, `{ reveal: 'often', focus: 'yes' }` gives `always` and `false`, with a warning
 * for `reveal` alone.
 */
export function presentationOf(raw: unknown, base: TaskPresentation, warnings: WarningList): TaskPresentation {
  if (!isPlainRecord(raw)) {
    if (raw !== undefined) warnings.add('invalid-field', 'presentation');
    return base;
  }
  const members = { honoured: HONOURED_PRESENTATION_KEYS, known: PRESENTATION_KEYS };
  warnOfOtherMembers(raw, 'presentation.', members, warnings);
  const { focus, clear } = raw;
  const reveal = REVEALS.find((each) => each === raw['reveal']);
  if (reveal === undefined && raw['reveal'] !== undefined) warnings.add('invalid-field', 'presentation.reveal');
  return {
    reveal: reveal ?? base.reveal,
    focus: typeof focus === 'boolean' ? focus : base.focus,
    clear: typeof clear === 'boolean' ? clear : base.clear,
  };
}

export function envOf(raw: unknown, warnings: WarningList): Read<Record<string, string>> {
  if (raw === undefined) return {};
  if (!isPlainRecord(raw)) return refuse(warnings, 'options.env');
  if (Object.keys(raw).length > MAX_TASK_ENV_KEYS) return refuse(warnings, 'options.env', 'field-too-long');
  // Collected as pairs because `Object.fromEntries` defines own properties, where assigning to a
  // name such as `__proto__` would set the prototype.
  const variables: [string, string][] = [];
  for (const [name, value] of Object.entries(raw)) {
    // The first bad name or value refuses the whole environment, so a task isn't left with part of
    // its variables.
    if (!isEnvKey(name) || !isTextWithin(value, MAX_TASK_ENV_VALUE_CHARS))
      return refuse(warnings, `options.env.${name}`);
    variables.push([name, value]);
  }
  return Object.fromEntries(variables);
}

export function shellOf(raw: unknown, warnings: WarningList): Read<TaskShell | null> {
  if (raw === undefined) return null;
  if (!isPlainRecord(raw)) return refuse(warnings, 'options.shell');
  const { executable, args = [] } = raw;
  warnOfOtherMembers(raw, 'options.shell.', { honoured: ['executable', 'args'] }, warnings);
  if (!isExactCommandToken(executable)) return refuse(warnings, 'options.shell.executable');
  // The count is checked before the entries, and one bad argument refuses the shell as a whole.
  const areArguments = Array.isArray(args) && args.length <= MAX_RUN_ARGS && args.every(isExactArgToken);
  return areArguments ? { executable, args } : refuse(warnings, 'options.shell.args');
}

export function groupOf(raw: unknown, warnings: WarningList): Pick<TaskDefinition, 'group' | 'isDefault'> {
  // A bare text is read as the `kind` of a record, and an absent group as `none`, so the three
  // ways share the checks below.
  const { kind, isDefault = false }: RawRecord = isPlainRecord(raw) ? raw : { kind: raw === undefined ? 'none' : raw };
  if (kind !== 'build' && kind !== 'test' && kind !== 'none') {
    warnings.add('invalid-field', 'group');
    return { group: null, isDefault: false };
  }
  if (typeof isDefault !== 'boolean') {
    // A text here is a form that is known but has no effect, so it is reported as ignored. `{
    // kind: 'build', isDefault: '*.ts' }` stays in the group `build` but is not its default.
    warnings.add(typeof isDefault === 'string' ? 'ignored-field' : 'invalid-field', 'group.isDefault');
  }
  return kind === 'none' ? { group: null, isDefault: false } : { group: kind, isDefault: isDefault === true };
}

export function dependsOnOf(raw: unknown, warnings: WarningList): Read<string[]> {
  if (raw === undefined) return [];
  const labels: unknown = typeof raw === 'string' ? [raw] : raw;
  const isLabel = (each: unknown): each is string => isTextWithin(each, MAX_TASK_LABEL_CHARS) && each !== '';
  const areLabels = Array.isArray(labels) && labels.length <= MAX_TASK_DEPENDS_ON && labels.every(isLabel);
  // Repeats are removed after the limit is checked, so they count towards it; `['b', 'c', 'b']`
  // gives `['b', 'c']`.
  return areLabels ? [...new Set(labels)] : refuse(warnings, 'dependsOn');
}

export function problemMatchersOf(raw: unknown, warnings: WarningList): unknown[] {
  if (raw === undefined) return [];
  const references: unknown[] = Array.isArray(raw) ? raw : [raw];
  const isReference = (each: unknown): boolean =>
    isTextWithin(each, MAX_PROBLEM_MATCHER_NAME_CHARS) || (isPlainRecord(each) && isBoundedJson(each));
  // The order matters: the count and the bounds of each reference are checked first, so only a
  // bounded list is turned into text for the total length.
  const fits =
    references.length <= MAX_PROBLEM_MATCHERS &&
    references.every(isReference) &&
    JSON.stringify(references).length <= MAX_PROBLEM_MATCHER_JSON_CHARS;
  // The round trip through JSON gives a copy that shares no objects with the parsed file.
  if (fits) return JSON.parse(JSON.stringify(references)) as unknown[];
  warnings.add('invalid-field', 'problemMatcher');
  // One bad reference empties the whole list, but the task stays valid.
  return [];
}

function isBoundedJson(value: unknown, depth = 0): boolean {
  if (depth > BOUNDED_JSON.depth) return false;
  if (Array.isArray(value)) {
    return value.length <= BOUNDED_JSON.items && value.every((item) => isBoundedJson(item, depth + 1));
  }
  if (isPlainRecord(value)) {
    const areNamesShort = Object.keys(value).every((name) => name.length <= BOUNDED_JSON.nameChars);
    // The values go on as an array at the same depth, and the array branch adds the one level. In
    // `{ a: { b: 1 } }` the 1 is at depth 2. The limit on items thus holds for members as well.
    return areNamesShort && isBoundedJson(Object.values(value), depth);
  }
  // `Number.isFinite` keeps out the Infinity that `JSON.parse` makes of 1e999, which
  // `JSON.stringify` would write as null.
  return (
    value === null ||
    typeof value === 'boolean' ||
    Number.isFinite(value) ||
    isTextWithin(value, BOUNDED_JSON.textChars)
  );
}

/** The task as it stands for one platform; `member` is the name of that platform's override. */
export function withPlatformOverride(raw: RawRecord, member: string, warnings: WarningList): RawRecord {
  const override = raw[member];
  // The result still holds the override under its own name, so the callers' lists of honoured
  // members must include it.
  if (isPlainRecord(override)) return overlaid(raw, override);
  if (override !== undefined) warnings.add('invalid-field', member);
  return raw;
}

/** Member by member, and so again inside "options" and its "env". */
export function overlaid(base: RawRecord, over: RawRecord, nested: readonly string[] = ['options', 'env']): RawRecord {
  // Each level uses up one name, and with none left the merge is flat. `{ cwd: 'c', env: { A: '1',
  // B: '2' } }` under `{ env: { B: '3' } }` inside `options` keeps `cwd` and `A` and changes `B`.
  // Other members, such as `args` or `presentation`, are replaced whole.
  const [name, ...deeper] = nested;
  const merged = { ...base, ...over };
  if (name === undefined || !isPlainRecord(base[name]) || !isPlainRecord(over[name])) return merged;
  return { ...merged, [name]: overlaid(base[name], over[name], deeper) };
}
