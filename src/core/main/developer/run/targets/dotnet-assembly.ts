/*
 * Finds the built assembly of the C# project around a source file without running a build.
 * singleExeAssembly walks up to the nearest directory with a project file, takes the expected name
 * from assemblyName and lets onlyAssembly search the output of one configuration. When the name or
 * the result is in doubt, the answer is null instead of a guess.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { stripXmlComments } from './comments.ts';
import { csprojIsExecutable } from './dotnet.ts';
import { MAX_PROJECT_MANIFEST_BYTES } from './limits.ts';
import type { LanguageRunProjectFs } from './project-fs.ts';

/** Room for several frameworks and runtimes with their translations, within one turn of the host. */
const OUTPUT_LIMITS = { directories: 128, depth: 5 };

/** The one built program of the C# project that holds a source file; null where there is none or there are several. */
export function singleExeAssembly(project: LanguageRunProjectFs, source: string): string | null {
  const { path } = project;
  for (const directory of project.ancestors(source)) {
    const projectFiles = project.entryNames(directory, 'file')?.filter((name) => name.endsWith('.csproj'));
    if (projectFiles?.length === 0) continue;
    // Covers both several project files and a directory that could not be listed; neither tells
    // which project owns the source.
    if (projectFiles?.length !== 1) return null;
    const text = project.text(path.join(directory, projectFiles[0]!), MAX_PROJECT_MANIFEST_BYTES);
    const name =
      text !== null && csprojIsExecutable(text) && assemblyName(text, path.basename(projectFiles[0]!, '.csproj'));
    const built = project.entryNames(path.join(directory, 'bin'), 'directory');
    // Debug wins when both exist, and Release is not tried afterwards even if Debug holds no
    // program.
    const configuration = ['Debug', 'Release'].find((each) => built?.includes(each));
    return name && configuration ? onlyAssembly(project, path.join(directory, 'bin', configuration), name) : null;
  }
  return null;
}

function onlyAssembly(project: LanguageRunProjectFs, output: string, name: string): string | null {
  const found: string[] = [];
  const waiting = [{ directory: output, depth: 0 }];
  for (let visited = 1, next = waiting.pop(); next; visited += 1, next = waiting.pop()) {
    const { directory, depth } = next;
    const below = project.entryNames(directory, 'directory');
    // Giving up beats a partial search, which could report one assembly as the only one while
    // another lies unvisited. Directories at depth 5 are still searched, but must have none below
    // them.
    if (visited > OUTPUT_LIMITS.directories || !below || (below.length > 0 && depth >= OUTPUT_LIMITS.depth))
      return null;
    const stem = project.path.join(directory, name);
    const assembly =
      validRuntimeConfig(project.json(`${stem}.runtimeconfig.json`, MAX_PROJECT_MANIFEST_BYTES)) &&
      project.file(`${stem}.dll`);
    if (assembly) found.push(assembly);
    waiting.push(...below.map((each) => ({ directory: project.path.join(directory, each), depth: depth + 1 })));
  }
  return found.length === 1 ? found[0]! : null;
}

/** Null for a name that only a build can tell, or that is no plain file name. */
export function assemblyName(text: string, fallback: string): string | null {
  const project = stripXmlComments(text);
  const declared = project.matchAll(/<AssemblyName(?:\s[^<>]*)?>([^<]*)<\/AssemblyName\s*>/gi);
  const names = new Set(Array.from(declared, ([, value = '']) => value.trim()));
  // Repeated equal names count as one. A condition anywhere in the project may decide whether a
  // declared name applies, so the name is then unknown; without a declared name, conditions don't
  // matter here.
  if (names.size > 1 || (names.size === 1 && /Condition\s*=/i.test(project))) return null;
  const [name = fallback] = names;
  // Refusing "$" rules out names built from properties, such as $(Prefix).Tool. An empty element
  // is refused too and does not lead to the fallback.
  return /^[^\\/:<>$\0-\x1f]{1,256}$/.test(name) && name !== '.' && name !== '..' ? name : null;
}

export function validRuntimeConfig(value: unknown): boolean {
  const tfm = isPlainRecord(value) && isPlainRecord(value.runtimeOptions) && value.runtimeOptions.tfm;
  // Accepts net8.0 and netcoreapp3.1, but not netstandard2.0.
  return typeof tfm === 'string' && /^net(?:coreapp)?\d[\w.]*$/.test(tfm);
}
