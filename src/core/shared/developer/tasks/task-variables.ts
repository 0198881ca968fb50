/*
 * Finds `${...}` references in a text, sorts them by kind and replaces them with values from a
 * context that the caller supplies. Classification is kept apart from lookup, so the inputs a text
 * needs can be listed before any value is known. Missing values come back as a fault with the
 * variable's name, while an environment variable that is not set becomes empty text.
 */
import { isEnvKey } from '#contracts/shared/developer/launch-rules.ts';
import { TASK_INPUT_ID } from '#contracts/shared/developer/task-limits.ts';

export interface TaskVariableContext {
  readonly workspaceFolder: string;
  /** The variables of the active file need both. */
  readonly file: string | null;
  readonly relativeFile: string | null;
  readonly pathSeparator: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly envCaseInsensitive: boolean;
  readonly inputs: Readonly<Record<string, string>>;
}

/** `name` is without its prefix, unless that is not supported. */
export interface TaskVariable {
  readonly kind: 'builtin' | 'env' | 'input' | 'unsupported';
  readonly name: string;
}

export type TaskVariableFault = 'input-missing' | 'unsupported' | 'file-unavailable';

export type TaskSubstitution =
  | { readonly ok: true; readonly value: string }
  | { readonly ok: false; readonly reason: TaskVariableFault; readonly variable: string };

/** Rewrites a value for the place where it lands; `offset` is that of its reference in the written text. */
export type PlaceValue = (value: string, variable: TaskVariable, offset: number) => string;

/**
 * Braces can't stand inside a name, so of `${a${file}}` only the inner `${file}` is a reference.
 * The shared expression keeps no position between calls, since `matchAll` works on a copy.
 */
const REFERENCE = /\$\{([^{}]*)\}/g;

const WORKSPACE_VARIABLES = new Map<string, (context: TaskVariableContext) => string>([
  ['workspaceFolder', ({ workspaceFolder }) => workspaceFolder],
  ['workspaceRoot', ({ workspaceFolder }) => workspaceFolder],
  ['cwd', ({ workspaceFolder }) => workspaceFolder],
  ['workspaceFolderBasename', ({ workspaceFolder, pathSeparator }) => partsOf(workspaceFolder, pathSeparator).name],
  ['pathSeparator', ({ pathSeparator }) => pathSeparator],
  ['/', ({ pathSeparator }) => pathSeparator],
]);

/**
 * The base name is cut by length, because `slice(0, -0)` would empty a name that has no extension.
 */
const FILE_VARIABLES = new Map<string, (file: PathParts, relative: PathParts) => string>([
  ['file', ({ path }) => path],
  ['relativeFile', (_file, { path }) => path],
  ['relativeFileDirname', (_file, { directory }) => directory],
  ['fileDirname', ({ directory }) => directory],
  ['fileBasename', ({ name }) => name],
  ['fileExtname', ({ extension }) => extension],
  ['fileBasenameNoExtension', ({ name, extension }) => name.slice(0, name.length - extension.length)],
]);

/** Replaces the references of a text once, from the left; what a value holds is not read again. */
export function resolveTaskVariables(text: string, context: TaskVariableContext, place?: PlaceValue): TaskSubstitution {
  let value = '';
  let copied = 0;
  for (const { 0: reference, 1: name = '', index } of text.matchAll(REFERENCE)) {
    const variable = classifyTaskVariable(name);
    const found = valueOf(variable, context);
    // The first reference that fails ends the work, and its name is reported as written, with its
    // prefix.
    if (typeof found !== 'string') return { ok: false, reason: found.fault, variable: name };
    value += text.slice(copied, index) + (place ? place(found, variable, index) : found);
    // Counts in the written text, not in the result: for `a${/}b` the reference is at 1 and
    // copying goes on at 5.
    copied = index + reference.length;
  }
  return { ok: true, value: value + text.slice(copied) };
}

export function classifyTaskVariable(name: string): TaskVariable {
  if (WORKSPACE_VARIABLES.has(name) || FILE_VARIABLES.has(name)) return { kind: 'builtin', name };
  // Only the first colon separates. Without one this is the whole name, and neither prefix below
  // matches.
  const rest = name.slice(name.indexOf(':') + 1);
  if (name.startsWith('env:') && isEnvKey(rest)) return { kind: 'env', name: rest };
  if (name.startsWith('input:') && TASK_INPUT_ID.test(rest)) return { kind: 'input', name: rest };
  return { kind: 'unsupported', name };
}

export function referencedInputIds(text: string): string[] {
  // Uses the same pattern and classification as the replacement, so both agree on what an input
  // is. Repeated ids stay in the list.
  const variables = Array.from(text.matchAll(REFERENCE), ([, name = '']) => classifyTaskVariable(name));
  return variables.filter(({ kind }) => kind === 'input').map(({ name }) => name);
}

/** Empty for a variable that is not set. */
export function envValue({ env, envCaseInsensitive }: TaskVariableContext, name: string): string {
  // An exact name wins over one that differs in case, and `hasOwn` keeps inherited names such as
  // `constructor` out.
  if (Object.hasOwn(env, name)) return env[name] ?? '';
  if (!envCaseInsensitive) return '';
  return Object.entries(env).find(([each]) => each.toUpperCase() === name.toUpperCase())?.[1] ?? '';
}

/** Null for a variable of the active file while there is none. */
export function builtinValue(context: TaskVariableContext, name: string): string | null {
  // Workspace variables are answered first, so they work without an active file.
  const ofWorkspace = WORKSPACE_VARIABLES.get(name);
  if (ofWorkspace) return ofWorkspace(context);
  const { file, relativeFile, pathSeparator } = context;
  if (file === null || relativeFile === null) return null;
  return FILE_VARIABLES.get(name)?.(partsOf(file, pathSeparator), partsOf(relativeFile, pathSeparator)) ?? null;
}

function valueOf({ kind, name }: TaskVariable, context: TaskVariableContext): string | { fault: TaskVariableFault } {
  if (kind === 'builtin') return builtinValue(context, name) ?? { fault: 'file-unavailable' };
  if (kind === 'env') return envValue(context, name);
  if (kind === 'unsupported') return { fault: 'unsupported' };
  // An empty answer is a value and is kept, because `??` replaces only null and undefined.
  return (Object.hasOwn(context.inputs, name) ? context.inputs[name] : undefined) ?? { fault: 'input-missing' };
}

type PathParts = Readonly<Record<'path' | 'directory' | 'name' | 'extension', string>>;

function partsOf(path: string, separator: string): PathParts {
  // Backslashes are converted only where they separate, as elsewhere they can be part of a name.
  // The conversion keeps the length and only a last slash is cut, so positions found here also fit
  // `path`.
  const withSlashes = (separator === '/' ? path : path.replaceAll('\\', '/')).replace(/(?<=.)\/$/, '');
  const cut = withSlashes.lastIndexOf('/');
  const name = withSlashes.slice(cut + 1);
  // Directly under a root the separator belongs to the directory: `/a` gives `/` and `C:\a` gives
  // `C:\`, not `C:`.
  const isAtTop = cut === 0 || (cut === 2 && path[1] === ':');
  const point = name.lastIndexOf('.');
  const directory = cut === -1 ? '.' : path.slice(0, isAtTop ? cut + 1 : cut);
  // A point at the start is no extension: `.env` has none, and `a.test.ts` has `.ts`.
  return { path, directory, name, extension: point > 0 ? name.slice(point) : '' };
}
