import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import {
  type AdapterInput,
  below,
  demand,
  demandReportPath,
  demandRun,
  isProjectDirectory,
  namePattern,
  pathArgument,
  planOf,
  reportCeiling,
} from './plan-parts.ts';
import type { JavaScriptRunner } from './runner-probes.ts';

interface JavaScriptInput extends AdapterInput {
  readonly packageDir: string;
  readonly reportPath: string;
  readonly runner: JavaScriptRunner;
}

interface Framework {
  readonly id: 'vitest' | 'jest';
  readonly name: string;
  arguments(file: string, reportPath: string): string[];
  pattern(selector: string): string;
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
  ],
  // From version 5 on it joins titles with " > ", before that with a space.
  pattern: (selector) => namePattern([selector]).replaceAll(' ', ' (?:> )?'),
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
    '--runTestsByPath',
    file,
  ],
  pattern: (selector) => namePattern([selector]),
};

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
  const args = [runner.entryPath, ...framework.arguments(file, reportPath)];
  if (scope.kind === 'node') args.push('--testNamePattern', framework.pattern(scope.selector));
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
