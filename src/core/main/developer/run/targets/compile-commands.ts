/*
 * Looks for a program in compilation databases, from the directory of the source file up to the
 * project root. Each database is reduced by compileCommandExecutables to the entries that link
 * something, and resolveCompileCommandTarget keeps those whose source is the wanted file. The
 * first database with such an entry decides the result, be it a program or a failure. Null leaves
 * the question open, and the caller in cmake.ts then turns to CMake's replies.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { boundedPath, type CppRunTarget, noTarget } from './cpp-target.ts';
import {
  MAX_COMPILE_ARGUMENT_CHARS,
  MAX_COMPILE_ARGUMENTS,
  MAX_COMPILE_COMMAND_CHARS,
  MAX_COMPILE_COMMANDS_BYTES,
  MAX_COMPILE_COMMANDS_ENTRIES,
} from './limits.ts';
import type { LanguageRunProjectFs } from './project-fs.ts';

/** An entry of a compilation database that links a program. */
export interface CompiledExecutable {
  readonly directory: string;
  readonly file: string;
  readonly output: string;
}

/**
 * Tried in this order in each directory before moving up to the next.
 */
const DATABASES = ['compile_commands.json', 'build/compile_commands.json'];
const COMPILE_ONLY: ReadonlySet<string> = new Set(['-c', '-S', '-E', '/c', '/C']);
const NO_PROGRAM = /\.(?:o|obj|a|lib|so|dylib|dll)$/i;

/** Null for a command that only a shell could read. */
export function tokenizeCompileCommand(command: string): string[] | null {
  // oxlint-disable-next-line no-control-regex
  if (command.length > MAX_COMPILE_COMMAND_CHARS || /[\0-\x1f|&;<>`$]/.test(command)) return null;
  const tokens: string[] = [];
  let token = '';
  let quote: string | undefined;
  // The added space flushes the last token. Quotes are removed and may hold spaces, so g++ "my
  // app.cpp" -o app gives four tokens. Backslashes are kept as ordinary characters, which leaves
  // Windows paths whole.
  for (const character of `${command} `) {
    if (character === quote) quote = undefined;
    else if (quote !== undefined) token += character;
    else if (character === '"' || character === "'") quote = character;
    else if (!/\s/.test(character)) token += character;
    else if (token !== '') {
      tokens.push(token);
      token = '';
    }
  }
  // A quote still open at the end makes the split unreliable, so the command is refused.
  return quote === undefined && tokens.length <= MAX_COMPILE_ARGUMENTS ? tokens : null;
}

/** Null when any entry can't be read: it might be the one that matters. */
export function compileCommandExecutables(value: unknown): CompiledExecutable[] | null {
  if (!Array.isArray(value) || value.length > MAX_COMPILE_COMMANDS_ENTRIES) return null;
  const executables: CompiledExecutable[] = [];
  for (const entry of value) {
    if (!isPlainRecord(entry)) return null;
    const { directory, file } = entry;
    const vector = argumentsOf(entry);
    if (!boundedPath(directory) || !boundedPath(file) || vector === null) return null;
    // Such an entry makes no program. CMake's own databases usually consist of these, which leaves
    // the list empty but not null, so the search goes on.
    if (vector.some((item) => COMPILE_ONLY.has(item))) continue;
    // The entry's own output field wins over the one read from the arguments. With neither usable,
    // the entry is skipped, as no default name is assumed.
    const output = [entry['output'], linkedOutput(vector)].find(boundedPath);
    if (output !== undefined && !NO_PROGRAM.test(output)) executables.push({ directory, file, output });
  }
  return executables;
}

function argumentsOf({ arguments: listed, command }: Record<string, unknown>): string[] | null {
  const tokens = (): string[] | null => (typeof command === 'string' ? tokenizeCompileCommand(command) : null);
  // A ready list is preferred, since it needs no splitting.
  const vector: unknown[] | null = Array.isArray(listed) ? listed : tokens();
  if (vector === null || vector.length > MAX_COMPILE_ARGUMENTS) return null;
  const fits = (item: unknown): item is string => typeof item === 'string' && item.length <= MAX_COMPILE_ARGUMENT_CHARS;
  return vector.every(fits) ? vector : null;
}

function linkedOutput(vector: readonly string[]): string | undefined {
  const flag = vector.indexOf('-o');
  // With "-o" as the last argument the result is undefined. Otherwise /Feapp.exe gives app.exe.
  return flag === -1 ? vector.find((item) => /^\/Fe./i.test(item))?.slice('/Fe'.length) : vector[flag + 1];
}

/** Null when no database above the file links it into a program. */
export function resolveCompileCommandTarget(project: LanguageRunProjectFs, file: string): CppRunTarget | null {
  const { path } = project;
  for (const ancestor of project.ancestors(file)) {
    for (const name of DATABASES) {
      const database = project.file(path.join(ancestor, name));
      if (database === null) continue;
      const executables = compileCommandExecutables(project.json(database, MAX_COMPILE_COMMANDS_BYTES));
      // A database that is too large or not valid JSON also ends here, and no directory further up
      // is tried.
      if (executables === null) return noTarget('cpp-target-missing');
      const [output, ...others] = executables.flatMap((entry) => {
        const directory = project.directory(path.resolve(ancestor, entry.directory));
        const buildsFile = directory !== null && project.same(path.resolve(directory, entry.file), file);
        // A relative output counts from the entry's directory, where the compiler ran.
        return buildsFile ? [path.resolve(directory, entry.output)] : [];
      });
      if (output === undefined) continue;
      // Several entries may link the file into one and the same program; only differing outputs
      // are ambiguous.
      if (others.some((other) => !project.same(other, output))) return noTarget('cpp-target-ambiguous');
      const executable = project.file(output);
      if (executable === null) return noTarget('cpp-binary-missing');
      return { ok: true, targetName: path.basename(executable), executable };
    }
  }
  return null;
}
