/** The runners of Java, .NET, PHP and CMake projects. A selector is a method's or a test's name. */
import { readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { TestProcessPlan, TestRunPlan, TestRunRef, TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import { escapePattern } from '#core/shared/files/text-search.ts';
import type { Authorize } from '../../../filesystem/reads/read-control.ts';
import { findExecutableSync } from '../../../platform/process/tools/executable.ts';
import type { Variables } from '../../environment/contract.ts';
import { DEFAULT_REPORT_BYTES } from '../limits.ts';
import { below, demand, pathArgument, planOf } from './plan-parts.ts';
import { nearestWith, packageDirectories, projectFile } from './test-adapter-plan.ts';

/**
 * Created beside the init script, with one subfolder for each test task: the reports of
 * ":app:test" go to "_app_test", so modules do not overwrite each other.
 */
export const GRADLE_REPORT_FOLDER = 'junit';

interface BuildToolInput {
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly root: string;
  readonly authorize: Authorize;
  /** The selected toolchain's program; empty for CTest. */
  readonly executablePath: string;
  readonly environment: Variables;
  /**
   * Takes the files of a run: the Gradle script with its reports, and the results of .NET.
   */
  readonly directory: string;
  /**
   * The PHPUnit and CTest plans tell their runner to write the report to this file.
   */
  readonly reportPath: string;
}

const PROJECT_FILE = /\.(?:[cf]sproj|sln)$/;
// The folder is found from the script's own place, so no path is written into code.
const GRADLE_SCRIPT = `def reportFolder = new File(initscript.sourceFile.parentFile, '${GRADLE_REPORT_FOLDER}')
allprojects {
  tasks.withType(Test).configureEach { task ->
    task.reports.junitXml.required.set(true)
    task.reports.junitXml.outputLocation.set(new File(reportFolder, task.path.replace(':', '_')))
    task.filter.failOnNoMatchingTests = false
    task.outputs.upToDateWhen { false }
  }
}
`;

/**
 * Surefire adds this to the names of its reports, so those of this run can be told from older ones
 * in the same folder.
 */
export function mavenReportSuffix(ref: TestRunRef): string {
  return `vorn-${ref.runId}`;
}

/** The project's own wrapper, else the person's program. */
function tool({ root, authorize, environment }: BuildToolInput, name: string, wrapper?: string): string {
  // The wrapper is looked for in the root, even if the run starts in a subfolder.
  const found =
    (wrapper && projectFile(authorize, root, wrapper)) || findExecutableSync(name, { cwd: root, env: environment });
  if (!found) throw new Error('test_runner_missing');
  return found;
}

function found<Value>(value: Value | null | undefined): Value {
  // Compares with null and undefined only, because an empty string is a valid directory: the root
  // itself.
  if (value === null || value === undefined) throw new Error('test_project_missing');
  return value;
}

/** The class that a file is named for, with the method of a node scope. The filters have no way to escape. */
function member({ path: file, selector }: TestRunScope, separator: string): string {
  // Drops everything up to the last "#", "." or ":" of the selector. "src/FooTest.java" with
  // "demo.FooTest#adds" and the separator "#" gives "FooTest#adds".
  const names = [path.posix.parse(file).name, ...(selector === null ? [] : [selector.replace(/^.*[#.:]/, '')])];
  // Filter characters such as "*" or "," would select other tests, so a name containing one is
  // refused.
  demand(
    names.every((name) => /^[\p{L}_$][\p{L}\p{N}_$ ]*$/u.test(name)),
    'invalid test class or method',
  );
  return names.join(separator);
}

function maven(input: BuildToolInput): TestProcessPlan {
  found(projectFile(input.authorize, input.root, 'pom.xml'));
  // In a build of several modules most lack the named class; the failIfNoSpecifiedTests setting
  // keeps those from failing the run.
  const args = [
    '-B',
    'test',
    `-Dtest=${member(input.scope, '#')}`,
    '-Dsurefire.failIfNoSpecifiedTests=false',
    `-Dsurefire.reportNameSuffix=${mavenReportSuffix(input.ref)}`,
  ];
  return { command: tool(input, 'mvn', process.platform === 'win32' ? 'mvnw.cmd' : 'mvnw'), args, cwd: '' };
}

async function gradle(input: BuildToolInput): Promise<TestProcessPlan> {
  const { authorize, root, scope } = input;
  const cwd = found(nearestWith(authorize, root, scope.path, 'build.gradle', 'build.gradle.kts'));
  const script = path.join(input.directory, 'reports.gradle');
  // The script switches on XML reports, makes tests run even if Gradle holds them up to date, and
  // tolerates modules where the filter matches nothing.
  await writeFile(script, GRADLE_SCRIPT);
  const args = ['--no-daemon', '--console=plain', '--init-script', script, 'test', '--tests', member(scope, '.')];
  return { command: tool(input, 'gradle', process.platform === 'win32' ? 'gradlew.bat' : 'gradlew'), args, cwd };
}

async function dotnet({ root, scope, authorize, executablePath, directory }: BuildToolInput): Promise<TestProcessPlan> {
  const isProject = PROJECT_FILE.test(scope.path);
  for (const cwd of packageDirectories(scope.path)) {
    // A scope that is itself a project or solution needs no listing: its own name is the only
    // candidate and no filter is added.
    const names = isProject ? [path.posix.basename(scope.path)] : await readdir(authorize(path.join(root, cwd)));
    // For a source file only project files count, so a folder with just a solution is passed over.
    const project = names.find((name) => (isProject ? PROJECT_FILE : /\.[cf]sproj$/).test(name));
    if (project === undefined) continue;
    // The "~" operator means "contains", so the namespace before the class need not be known.
    const filter = isProject ? [] : ['--filter', `FullyQualifiedName~${member(scope, '.')}`];
    const args = ['test', pathArgument(project), '--logger', 'trx', '--results-directory', directory, ...filter];
    return { command: executablePath, args, cwd };
  }
  throw new Error('test_project_missing');
}

function phpunit(input: BuildToolInput): TestProcessPlan {
  const { root, scope, authorize } = input;
  const cwd = nearestWith(authorize, root, scope.path, 'phpunit.xml', 'phpunit.xml.dist', 'composer.json') ?? '';
  // The PHPUnit of the nearest package comes first, then that of the root, then an installed one.
  // It is the first argument, as the program started is PHP.
  const entry = projectFile(authorize, root, cwd, 'vendor/bin/phpunit') ?? tool(input, 'phpunit', 'vendor/bin/phpunit');
  const method = scope.selector?.replace(/^.*::/, '');
  // "FooTest::testAdd" becomes "~::testAdd(?: with data set .*)?$~". This matches the method and
  // its data sets but not testAddMore. As "~" delimits the pattern, it is escaped inside the name.
  const filter =
    method === undefined
      ? []
      : ['--filter', `~::${escapePattern(method).replaceAll('~', '\\~')}(?: with data set .*)?$~`];
  // PHPUnit runs in cwd, so the file is given relative to it; a file outside cwd ends as a missing
  // project.
  const file = pathArgument(found(below(cwd, scope.path)));
  const args = [entry, '--do-not-cache-result', '--log-junit', input.reportPath, ...filter, file];
  return { command: input.executablePath, args, cwd };
}

function ctest(input: BuildToolInput): TestProcessPlan {
  const { scope, reportPath } = input;
  // CTest takes a regular expression that may match anywhere in a name. The anchors keep "add"
  // from also running "add_more".
  const filter = scope.kind === 'node' ? ['-R', `^${escapePattern(scope.selector)}$`] : [];
  const args = ['--output-on-failure', '--output-junit', reportPath, ...filter];
  return { command: tool(input, 'ctest'), args, cwd: packageDirectories(scope.path)[0] ?? '' };
}

const PLANNERS = { 'junit-maven': maven, 'junit-gradle': gradle, 'dotnet-test': dotnet, phpunit, ctest };

export async function prepareBuildToolRun(runner: keyof typeof PLANNERS, input: BuildToolInput): Promise<TestRunPlan> {
  // Only .NET writes TRX; the other runners are told to write JUnit XML or do so by default.
  const report = { format: runner === 'dotnet-test' ? 'trx' : 'junit-xml', maxBytes: DEFAULT_REPORT_BYTES } as const;
  return planOf(input, await PLANNERS[runner](input), report, `${runner} adapter produced an invalid run plan`);
}
