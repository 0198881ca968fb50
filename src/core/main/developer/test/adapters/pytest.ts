/*
 * Plans a pytest run of one file or one node in it, reported as JUnit XML, once the checks have
 * passed.
 */
import {
  type AdapterInput,
  demand,
  demandReportPath,
  demandRun,
  pathArgument,
  planOf,
  reportCeiling,
} from './plan-parts.ts';

interface PytestInput extends AdapterInput {
  readonly reportPath: string;
  readonly runner: { readonly executablePath: string };
}

export function preparePytestRun(input: PytestInput) {
  const { scope, reportPath } = input;
  demandRun(input, 'pytest', 'pytest run');
  demandReportPath(reportPath, 'pytest');
  const maxBytes = reportCeiling(input, 'pytest');
  // The colons close the path: "tests/test_a.py::test_x" belongs to "tests/test_a.py", a node of
  // another file does not.
  demand(
    scope.kind === 'file' || scope.selector.startsWith(`${scope.path}::`),
    'pytest node selector must belong to the selected file',
  );
  const target = pathArgument(scope.selector ?? scope.path);
  // Switching off the cache provider keeps pytest from leaving its cache folder in the project.
  const args = ['-m', 'pytest', target, '-p', 'no:cacheprovider', '--junitxml', reportPath];
  const plan = planOf(
    input,
    { command: input.runner.executablePath, args, cwd: '' },
    { format: 'junit-xml', maxBytes },
    'pytest adapter produced an invalid run plan',
  );
  return { plan, environment: Object.freeze({ ...input.environment }) };
}
