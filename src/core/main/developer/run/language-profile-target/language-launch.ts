/** The program that runs a source file of a compiled language. Where that is not certain, there is none. */
import { resolveCMakeRunTarget } from '../targets/cmake.ts';
import { singleExeAssembly } from '../targets/dotnet-assembly.ts';
import { javaDeclaresMainMethod } from '../targets/jvm.ts';
import { MAX_PROJECT_MANIFEST_BYTES } from '../targets/limits.ts';
import { LanguageRunProjectFs } from '../targets/project-fs.ts';
import { type InspectJar, runnableJar } from './runnable-jar.ts';

export interface LanguageLaunch {
  readonly language: 'native' | 'dotnet' | 'java';
  /** Absolute. */
  readonly command: string;
  readonly args: readonly string[];
  /** The file that is launched. Like `cwd` it is relative to the workspace. */
  readonly target: string;
  /**
   * Empty for .NET and Java launches, which run at the workspace root. A native program runs in
   * the folder of its executable.
   */
  readonly cwd: string;
}

/**
 * A path that is absent, null or empty switches its language off, and files of that language then
 * get null.
 */
export interface LanguageRuntimes {
  readonly dotnet?: string | null;
  readonly java?: string | null;
}

/**
 * The usual output folders of Gradle and Maven, looked up under each ancestor of the source file.
 */
const JAR_FOLDERS = ['build/libs', 'target'];

/**
 * The target's extension picks the branch. C and C++ sources and headers go to CMake's target, C#
 * to its built assembly, and Java or Kotlin to the source itself or a built jar.
 */
export async function languageProfileTarget(
  root: string,
  target: string,
  authorize: (candidate: string) => string,
  { dotnet, java }: LanguageRuntimes,
  inspectArchive?: InspectJar,
): Promise<LanguageLaunch | null> {
  const project = new LanguageRunProjectFs(root, authorize);
  const source = project.file(project.path.resolve(root, target));
  if (source === null) return null;
  if (/\.(?:c|cc|cpp|cxx|h|hpp)$/i.test(target)) return nativeLaunch(project, source);
  if (dotnet && /\.cs$/i.test(target)) {
    const assembly = singleExeAssembly(project, source);
    if (assembly === null) return null;
    return { language: 'dotnet', command: dotnet, args: [assembly], target: project.relative(assembly), cwd: '' };
  }
  if (!java || !/\.(?:java|kts?)$/i.test(target)) return null;
  // A .java file without a main method is not refused here; like a Kotlin file, it goes on to the
  // jar search.
  if (/\.java$/i.test(target) && javaDeclaresMainMethod(project.text(source, MAX_PROJECT_MANIFEST_BYTES) ?? '')) {
    return { language: 'java', command: java, args: [source], target: project.relative(source), cwd: '' };
  }
  const jar = onlyJar(project, source);
  // The jar is looked up again after the inspection, which takes time: it must still resolve to
  // the same path.
  if (jar === null || !(await runnableJar(jar, inspectArchive)) || project.file(jar) !== jar) return null;
  return { language: 'java', command: java, args: ['-jar', jar], target: project.relative(jar), cwd: '' };
}

function nativeLaunch(project: LanguageRunProjectFs, source: string): LanguageLaunch | null {
  try {
    const built = resolveCMakeRunTarget(project, source);
    if (!built.ok) return null;
    const { executable } = built;
    const cwd = project.relative(project.path.dirname(executable));
    return { language: 'native', command: executable, args: [], target: project.relative(executable), cwd };
  } catch {
    // CMake's replies are larger than a lookup may read.
    return null;
  }
}

/** The nearest directory that has built any jar decides. */
function onlyJar(project: LanguageRunProjectFs, source: string): string | null {
  for (const directory of project.ancestors(source)) {
    const jars: (string | null)[] = [];
    // Both folders are counted together, so one jar in build/libs and one in target make two and
    // give null.
    for (const folder of JAR_FOLDERS.map((each) => project.path.join(directory, each))) {
      const names = project.entryNames(folder, 'file');
      if (names === null) return null;
      // Leaves out companions of the program, such as app-sources.jar, app-javadoc.jar and
      // original-app.jar.
      const programs = names.filter((name) => name.endsWith('.jar') && !/-sources|-javadoc|original-/.test(name));
      // A jar that project.file turns down stays in the list as null and still counts, so it can't
      // make another jar look like the only one.
      jars.push(...programs.map((name) => project.file(project.path.join(folder, name))));
    }
    if (jars.length > 0) return jars.length === 1 ? (jars[0] ?? null) : null;
  }
  return null;
}
