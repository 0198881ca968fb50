/*
 * Turns a run plan for one source file into a command with arguments, working directory and
 * environment, or into a refusal with a reason code. resolveLanguageRunLaunch checks the plan's
 * binding before it composes an environment, then hands one shared Resolving bundle to the
 * resolver for the file's language. The resolvers read the project through LanguageRunProjectFs
 * and pass refusals back as ordinary results. Java and Kotlin look for a Gradle or Maven build
 * first and try a single-file run if there is none. languageRunFacts is a separate synchronous
 * entry that shares just the PHP docroot lookup.
 */
import { statSync } from 'node:fs';
import type { EnvironmentBindingRef } from '#contracts/shared/developer/environment.ts';
import { languageRunKindOf, languageRunToolchain, runFileExtension } from '#contracts/shared/developer/language-run.ts';
import type { LanguageRunMode, LanguageRunPlan, RunProjectFacts } from '#contracts/shared/developer/runs.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import {
  type LaunchEnvironment,
  refused,
  resolved,
  type RunResolution,
  type RunResolutionPorts,
  type StartToolchain,
} from './contract.ts';
import { resolveCMakeRunTarget } from './targets/cmake.ts';
import { csprojIsExecutable, solutionProjectPaths } from './targets/dotnet.ts';
import { gradleApplicationMainClass, javaDeclaresMainMethod, mavenExecMainClass } from './targets/jvm.ts';
import { MAX_PROJECT_MANIFEST_BYTES } from './targets/limits.ts';
import { phpServerDocroot } from './targets/php.ts';
import { LanguageRunProjectFs } from './targets/project-fs.ts';

/** Nobody but this machine reaches the server. */
const PHP_SERVER_ADDRESS = '127.0.0.1:8000';

/** In the order of preference within one directory. */
const JVM_BUILDS = [
  {
    files: ['build.gradle.kts', 'build.gradle'],
    mainClassOf: gradleApplicationMainClass,
    tool: 'gradle',
    wrapper: { posix: 'gradlew', windows: 'gradlew.bat' },
    args: ['run'],
    missing: 'gradle-missing',
  },
  {
    files: ['pom.xml'],
    mainClassOf: mavenExecMainClass,
    tool: 'mvn',
    wrapper: { posix: 'mvnw', windows: 'mvnw.cmd' },
    args: ['-q', 'exec:java'],
    missing: 'maven-missing',
  },
] as const;

/**
 * What the resolvers share for one request. It is put together after the binding fits and the
 * source file is found, so a resolver need not repeat those checks.
 */
interface Resolving {
  readonly project: LanguageRunProjectFs;
  /** Canonical. */
  readonly file: string;
  /**
   * Composed without an env file or explicit variables. Commands are looked up with the same
   * environment that the launch gets, so both see the same search path.
   */
  readonly env: LaunchEnvironment;
  /** The absolute path of a command's program. */
  readonly find: (command: string, cwd: string) => string | null;
}

/**
 * Authorization and the project view get the same root here, so a target is judged against the
 * root that it is read under.
 */
export function projectFsFor(ports: RunResolutionPorts, root: string): LanguageRunProjectFs {
  return new LanguageRunProjectFs(root, (target) => ports.authorizeWithin(target, root), ports.platform);
}

/** Whether a binding is one of this root and of the language that a launch needs; null stands for none needed. */
export function bindingFits(
  bindingRef: EnvironmentBindingRef | null,
  language: string | null,
  { root, platform }: LanguageRunProjectFs,
): boolean {
  // A missing binding fits a language that needs no toolchain and is a misfit for one that does.
  if (bindingRef === null) return language === null;
  // The key is worked out anew from the root, so a binding made for another folder fails even when
  // its language matches.
  return bindingRef.language === language && bindingRef.workspaceId === workspaceKey(root, platform);
}

/** The command that runs a C#, C, C++, PHP, Java or Kotlin file, by what its project says. Builds and starts nothing. */
export async function resolveLanguageRunLaunch(
  ports: RunResolutionPorts,
  root: string,
  plan: LanguageRunPlan,
): Promise<RunResolution> {
  const kind = languageRunKindOf(plan.file);
  if (kind === null) return refused('run_start_failed');
  // This kind is recognised but has no resolver, so it gets its own reason instead of the general
  // failure.
  if (kind === 'csharp-script') return refused('csharp-script-unsupported');
  const project = projectFsFor(ports, root);
  if (!bindingFits(plan.bindingRef, languageRunToolchain(kind), project)) return refused('environment_stale_binding');
  const env = await ports.composeEnvironment({ workspaceRoot: root, envFile: null, explicitEnv: {} });
  // A null binding passes through as null without a call to resolveBinding. The C++ branch below
  // is the one that goes on without a toolchain.
  const toolchain = plan.bindingRef && (await ports.resolveBinding(plan.bindingRef));
  const file = project.file(project.path.join(root, plan.file));
  if (file === null) return refused('run_start_failed');
  // A command that resolves to a relative path counts as not found, because its meaning would
  // change with the working directory.
  const find = (command: string, cwd: string): string | null => {
    const found = ports.resolveCommand({ command, cwd, env });
    return found !== null && project.path.isAbsolute(found) ? found : null;
  };
  const resolving = { project, file, env, find };
  if (kind === 'cpp') return resolveCpp(resolving);
  // Must stay below the C++ branch. From here on, a binding that resolved to nothing is reported
  // as stale.
  if (!toolchain) return refused('environment_stale_binding');
  if (kind === 'csharp') return resolveCsharp(resolving, toolchain.executablePath);
  if (kind === 'php') return resolvePhp(resolving, toolchain.executablePath, plan.mode);
  // Null from resolveJvmBuild means that no build script was found. A refusal, such as a missing
  // Gradle, is a result and stops the fallback to a single-file run.
  return (
    resolveJvmBuild(resolving) ?? (kind === 'kotlin' ? resolveKotlin(resolving) : resolveJava(resolving, toolchain))
  );
}

/** What a window must know before it offers PHP's server. */
export function languageRunFacts(
  ports: RunResolutionPorts,
  root: string,
  file: string,
): Pick<RunProjectFacts, 'phpDocroot'> {
  // An absent phpDocroot means that the file is not PHP, while null means PHP with no usable
  // script or docroot.
  if (languageRunKindOf(file) !== 'php') return {};
  const project = projectFsFor(ports, root);
  // Backslashes become slashes before the join, so 'public\\index.php' also finds its file on
  // POSIX, where a backslash is an ordinary character.
  const script = project.file(project.path.join(root, file.replaceAll('\\', '/')));
  const docroot = script === null ? null : phpServerDocroot(project, script);
  return { phpDocroot: docroot === null ? null : project.relative(docroot) };
}

/**
 * Where the text is null the parsers get an empty string, so a caller needs no null case of its
 * own.
 */
function textOf(project: LanguageRunProjectFs, file: string): string {
  return project.text(file, MAX_PROJECT_MANIFEST_BYTES) ?? '';
}

/**
 * Runs the nearest project if it is executable. Otherwise, as for a library, it looks for a
 * solution from that project upwards and runs the one executable project that the solution lists.
 */
function resolveCsharp({ project, file, env }: Resolving, dotnet: string): RunResolution {
  const launch = (csproj: string): RunResolution =>
    resolved(`dotnet run --project ${project.relative(csproj)}`, {
      command: dotnet,
      args: ['run', '--project', csproj],
      cwd: project.path.dirname(csproj),
      env,
    });
  const isExecutable = (csproj: string): boolean => csprojIsExecutable(textOf(project, csproj));
  const own = nearestOnly(project, file, /\.csproj$/i, 'dotnet-project-missing');
  // A string is the path that was found; anything else is already the refusal to hand on.
  if (typeof own !== 'string') return own;
  if (isExecutable(own)) return launch(own);
  const solution = nearestOnly(project, own, /\.slnx?$/i, 'dotnet-project-not-executable');
  if (typeof solution !== 'string') return solution;
  // Entries are relative to the solution's folder, and '..' strips the solution's file name:
  // /w/App.sln with src/App/App.csproj gives /w/src/App/App.csproj. The empty array drops entries
  // for which project.file gives null.
  const listed = solutionProjectPaths(textOf(project, solution), /\.slnx$/i.test(solution) ? 'slnx' : 'sln').flatMap(
    (each) => project.file(project.path.resolve(solution, '..', each)) ?? [],
  );
  // The set merges a project that is listed twice. Two different executables leave `other`
  // defined, and the launch is refused rather than one of them guessed.
  const [program, other] = new Set(listed.filter(isExecutable));
  return program === undefined || other !== undefined ? refused('dotnet-project-not-executable') : launch(program);
}

/** The one file of a sort in the nearest directory that has any. */
function nearestOnly(
  project: LanguageRunProjectFs,
  from: string,
  sort: RegExp,
  missing: string,
): string | RunResolution {
  // The first directory with a match decides. Two projects beside the file are ambiguous even if a
  // parent holds exactly one.
  for (const directory of project.ancestors(from)) {
    const names = project.entryNames(directory, 'file');
    // Climbing on past a directory without a listing could pick a farther file while a nearer one
    // exists.
    if (names === null) return refused('run_start_failed');
    const [name, other] = names.filter((each) => sort.test(each));
    if (other !== undefined) return refused('dotnet-project-ambiguous');
    if (name !== undefined) return project.path.join(directory, name);
  }
  return refused(missing);
}

function resolveCpp({ project, file, env, find }: Resolving): RunResolution {
  const target = resolveCMakeRunTarget(project, file);
  if (!target.ok) return target;
  const cwd = project.path.dirname(target.executable);
  const command = find(target.executable, cwd);
  // The lookup may answer with another path than it was given, so its answer must be a file of the
  // project too.
  if (command === null || project.file(command) === null) return refused('cpp-binary-missing');
  return resolved(target.targetName, { command, args: [], cwd, env });
}

function resolvePhp({ project, file, env }: Resolving, command: string, mode: LanguageRunMode): RunResolution {
  // Any mode other than 'file' goes on to PHP's built-in server.
  if (mode === 'file') return resolved(project.relative(file), { command, args: [file], cwd: project.root, env });
  const docroot = phpServerDocroot(project, file);
  if (docroot === null) return refused('php-docroot-missing');
  // The relative path is empty when the docroot is the root itself, and the label then ends in '-t
  // .'.
  const label = `php -S ${PHP_SERVER_ADDRESS} -t ${project.relative(docroot) || '.'}`;
  return resolved(label, { command, args: ['-S', PHP_SERVER_ADDRESS, '-t', docroot], cwd: docroot, env });
}

/** Null for a file outside any Gradle or Maven project. */
function resolveJvmBuild(resolving: Resolving): RunResolution | null {
  const { project, file, env } = resolving;
  // Directories are the outer loop, so a pom.xml beside the file wins over a build.gradle higher
  // up. Within one directory the order of JVM_BUILDS decides, and Gradle wins.
  for (const cwd of project.ancestors(file)) {
    for (const build of JVM_BUILDS) {
      const script = build.files.map((name) => project.path.join(cwd, name)).find((each) => project.file(each));
      if (script === undefined) continue;
      const mainClass = build.mainClassOf(textOf(project, script));
      // The nearest build has the last word: without a main class the run is refused, and no
      // higher build or single-file run is tried.
      if (mainClass === null) return refused('java-project-not-runnable');
      const wrapper = project.platform === 'win32' ? build.wrapper.windows : build.wrapper.posix;
      const tool = buildTool(resolving, cwd, wrapper, build.tool);
      if (!tool) return refused(build.missing);
      const label = `${tool.name} ${build.args.join(' ')} (${mainClass})`;
      return resolved(label, { command: tool.command, args: build.args, cwd, env });
    }
  }
  return null;
}

/** A project that has a wrapper is never built by another version of its tool. */
function buildTool({ project, find }: Resolving, start: string, wrapperName: string, toolName: string) {
  // The start folder comes first, then its parents, so a subproject without a wrapper of its own
  // uses the one at the top of the project.
  const wrapper = [start, ...project.ancestors(start)]
    .map((directory) => project.path.join(directory, wrapperName))
    .find((each) => project.file(each) !== null);
  const command = find(wrapper ?? toolName, start);
  if (command === null) return null;
  if (wrapper === undefined) return { command, name: toolName };
  // The wrapper is checked again after the lookup, which may have answered with another path.
  return project.file(command) === null ? null : { command, name: project.relative(command) };
}

function resolveKotlin({ project, file, env, find }: Resolving): RunResolution {
  // Without a Gradle or Maven build only a .kts script can run, since kotlinc takes it directly
  // with -script.
  if (runFileExtension(file) !== 'kts') return refused('kotlin-build-tool-required');
  const command = find('kotlinc', project.root);
  if (command === null) return refused('kotlin-runner-missing');
  return resolved(project.relative(file), { command, args: ['-script', file], cwd: project.root, env });
}

function resolveJava({ project, file, env }: Resolving, { executablePath, realPath }: StartToolchain): RunResolution {
  if (!javaDeclaresMainMethod(textOf(project, file))) return refused('java-main-missing');
  const compiler = project.platform === 'win32' ? 'javac.exe' : 'javac';
  // '..' strips the program's name, so /opt/jdk/bin/java leads to /opt/jdk/bin/javac. The real
  // path goes first because the folder of a link like /usr/bin/java need not be the JDK's own. A
  // missing compiler gives undefined here instead of an exception.
  const status = statSync(project.path.join(realPath ?? executablePath, '..', compiler), { throwIfNoEntry: false });
  if (!status?.isFile()) return refused('java-jdk-required');
  return resolved(project.relative(file), { command: executablePath, args: [file], cwd: project.root, env });
}
