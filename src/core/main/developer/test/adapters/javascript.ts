/*
 * Builds the plan for running one file, or one test in it, with Vitest or Jest. Both exported
 * functions pass through prepareRun with a table of what differs between the two runners. It
 * checks the input, derives a file filter and a name pattern, and leaves it to planOf to freeze
 * and check the plan. The environment is handed back beside the plan as a frozen copy, not inside
 * it.
 */
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';
import { chosenTest, exactNamePattern, isToldByName } from './javascript-names.ts';
import {
  type AdapterInput,
  below,
  demand,
  demandReportPath,
  demandRun,
  isProjectDirectory,
  pathArgument,
  planOf,
  reportCeiling,
} from './plan-parts.ts';
import type { JavaScriptRunner } from './runner-probes.ts';

interface JavaScriptInput extends AdapterInput {
  readonly packageDir: string;
  readonly reportPath: string;
  readonly runner: JavaScriptRunner;
  /** Those that the file declares. */
  readonly tests: readonly JavaScriptTest[];
}

interface Framework {
  readonly id: 'vitest' | 'jest';
  readonly name: string;
  arguments(file: string, reportPath: string): string[];
  /** What stands between the titles in a test's full name. */
  separator(majorVersion: number): string;
  /** From which version on a file's name may be followed by a test's line. */
  readonly takesLinesFrom: number;
}

const VITEST: Framework = {
  id: 'vitest',
  name: 'Vitest',
  arguments: (file, reportPath) => [
    'run',
    file,
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${reportPath}`,
    '--maxWorkers=1',
    // It would write what one file has covered into the project's settings, as the threshold for all.
    '--coverage.thresholds.autoUpdate=false',
  ],
  // Version 5 gives "cart > buys", version 4 gives "cart buys". A wrong separator would make the
  // anchored name pattern match nothing.
  separator: (majorVersion) => (majorVersion >= 5 ? ' > ' : ' '),
  takesLinesFrom: 3,
};

const JEST: Framework = {
  id: 'jest',
  name: 'Jest',
  arguments: (file, reportPath) => [
    '--runInBand',
    '--ci',
    '--no-cache',
    '--json',
    '--testLocationInResults',
    `--outputFile=${reportPath}`,
    // Projects set it for all their tests, and some measure at every run. Jest takes the option for the whole setting.
    '--coverageThreshold={}',
    '--runTestsByPath',
    file,
  ],
  separator: () => ' ',
  takesLinesFrom: Infinity,
};

/**
 * The runner starts in the package, so its file must be relative to that:
 * "packages/app/src/a.test.ts" in "packages/app" becomes "src/a.test.ts".
 */
function packageRelativeFile(packageDir: string, file: string, framework: string): string {
  const rest = below(packageDir, file);
  demand(rest !== null, `${framework} file is outside its package`);
  demand(isWorkspaceRelativePath(rest), `invalid ${framework} file`);
  return rest;
}

function prepareRun(framework: Framework, input: JavaScriptInput) {
  const { scope, packageDir, reportPath, runner } = input;
  const { id, name } = framework;
  demandRun(input, id, name);
  demand(isProjectDirectory(packageDir), 'invalid package');
  demandReportPath(reportPath, name);
  const maxBytes = reportCeiling(input, name);
  const file = pathArgument(packageRelativeFile(packageDir, scope.path, name));
  // Only the major number counts: "3.2.4" gives 3. An empty version gives NaN, which fails every
  // comparison, so the run gets no line and the titles are joined by a space.
  const version = Number.parseInt(runner.version, 10);
  const separator = framework.separator(version);
  const test = scope.kind === 'node' ? chosenTest(input.tests, scope.selector) : null;
  const needsLine = version >= framework.takesLinesFrom && test?.declared && !isToldByName(test, separator);
  const filter = needsLine ? `${file}:${test.declared?.callLine}` : file;
  const args = [runner.entryPath, ...framework.arguments(filter, reportPath)];
  // The pattern is passed even where a line is given: the line adds to the name and does not
  // replace it.
  if (test) args.push('--testNamePattern', exactNamePattern(test, separator));
  const plan = planOf(
    input,
    { command: runner.nodeExecutablePath, args, cwd: packageDir },
    { format: `${id}-json`, maxBytes },
    `${name} adapter produced an invalid run plan`,
  );
  return { plan, environment: Object.freeze({ ...input.environment }), manifestDigest: runner.manifestDigest };
}

export function prepareVitestRun(input: JavaScriptInput) {
  return prepareRun(VITEST, input);
}

export function prepareJestRun(input: JavaScriptInput) {
  return prepareRun(JEST, input);
}
