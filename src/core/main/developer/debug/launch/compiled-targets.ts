/** What a project has built from its sources. Nothing outside the root is ever answered. */
import { dirname, join, resolve } from 'node:path';
import { resolveCMakeRunTarget } from '../../run/targets/cmake.ts';
import { singleExeAssembly } from '../../run/targets/dotnet-assembly.ts';
import { LanguageRunProjectFs } from '../../run/targets/project-fs.ts';
import type { CompiledTarget } from '../contract.ts';
import { extensionOf } from './adapter-choice.ts';
import { NATIVE_SOURCE_EXTENSIONS } from './project-launch.ts';

type Authorize = (path: string) => string;

/**
 * One part of a dotted Java name. It admits no slash, dot or empty text, so the parts joined into
 * a path can't climb out of a class folder; "1st" fails on its leading digit.
 */
const JAVA_NAME = /^[\p{L}_$][\p{L}\p{N}_$]*$/u;

/**
 * Null both where the source isn't found and where nothing usable was built from it. The program's
 * own folder becomes the working directory.
 */
export function compiledDebugTarget(root: string, source: string, authorize: Authorize): CompiledTarget | null {
  const project = new LanguageRunProjectFs(root, authorize);
  const file = project.file(resolve(root, source));
  const program = file && builtProgram(project, file);
  return program ? { program, cwd: dirname(program) } : null;
}

/**
 * A reason that CMake gives for finding no target is dropped here; the caller sees just null.
 */
function builtProgram(project: LanguageRunProjectFs, file: string): string | null {
  if (extensionOf(file) === 'cs') return singleExeAssembly(project, file);
  if (!NATIVE_SOURCE_EXTENSIONS.includes(extensionOf(file))) return null;
  const target = resolveCMakeRunTarget(project, file);
  return target.ok ? target.executable : null;
}

/**
 * Looks for the class file below each folder: "module/app.Main" loses "module/", splits into "app"
 * and "Main", and is sought as app/Main.class.
 */
export function javaCompiledMainExists(
  root: string,
  mainClass: string,
  classPaths: readonly string[],
  modulePaths: readonly string[],
  authorize: Authorize,
): boolean {
  // The name of its module may stand before it.
  const names = mainClass.slice(mainClass.lastIndexOf('/') + 1).split('.');
  // An empty main class gives one empty part and ends here, before any file is looked up.
  if (!names.every((name) => JAVA_NAME.test(name))) return false;
  const project = new LanguageRunProjectFs(root, authorize);
  return [...classPaths, ...modulePaths].some((folder) => project.file(`${join(folder, ...names)}.class`) !== null);
}
