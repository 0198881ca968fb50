/*
 * Plans a "go test" run for one test or for the tests of one file. Go runs whole packages, so the
 * file is turned into its package and its test names into a -run pattern. The scope, module and
 * names are checked before the plan is built, and the package and names are returned beside it.
 */
import path from 'node:path';
import { MAX_TEST_NAME_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { MAX_GO_TEST_NAMES_PER_FILE } from '../limits.ts';
import {
  type AdapterInput,
  below,
  demand,
  demandRun,
  isProjectDirectory,
  namePattern,
  planOf,
  reportCeiling,
} from './plan-parts.ts';

/**
 * Benchmarks do not match, nor do subtests: "TestAdd/zero" is refused because of its slash, which
 * -run would read as a further level.
 */
const GO_TEST_NAME = /^(?:Test|Fuzz|Example)[\p{L}\p{Nd}_]*$/u;

interface GoInput extends AdapterInput {
  readonly moduleDir: string;
  readonly fileTests?: readonly string[];
  readonly runner: { readonly executablePath: string };
}

/** None for a file of benchmarks or helpers, which a package has beside its tests: it is only compiled. */
function testNamesFor(scope: TestRunScope, fileTests: readonly string[] = []): readonly string[] {
  // The list is copied, so the freeze below does not touch the caller's array.
  const names = scope.kind === 'node' ? [scope.selector] : [...fileTests];
  const areNames = names.every((name) => name.length <= MAX_TEST_NAME_CHARS && GO_TEST_NAME.test(name));
  demand(areNames && names.length <= MAX_GO_TEST_NAMES_PER_FILE, 'invalid Go test names');
  return Object.freeze(names);
}

function packageFor(moduleDir: string, file: string): string {
  const rest = below(moduleDir, file);
  demand(rest !== null, 'Go test file is outside its module');
  demand(rest.endsWith('_test.go') && isWorkspaceRelativePath(rest), 'Go test scope must name a module test file');
  const directory = path.posix.dirname(rest);
  // With module "svc", the file "svc/calc/add_test.go" gives "./calc". The leading "./" matters,
  // because Go would read a bare "calc" as an import path.
  return directory === '.' ? '.' : `./${directory}`;
}

export function prepareGoTestRun(input: GoInput) {
  const { scope, moduleDir } = input;
  demandRun(input, 'go-test', 'Go test');
  demand(isProjectDirectory(moduleDir), 'invalid Go module');
  const maxBytes = reportCeiling(input, 'Go');
  const testNames = testNamesFor(scope, input.fileTests);
  const target = packageFor(moduleDir, scope.path);
  // The -count=1 flag keeps Go from answering with a cached result.
  const args = ['test', '-json', '-count=1', '-run', namePattern(testNames), target];
  const plan = planOf(
    input,
    { command: input.runner.executablePath, args, cwd: moduleDir },
    { format: 'go-test-json', maxBytes },
    'Go adapter produced an invalid run plan',
  );
  return { plan, environment: Object.freeze({ ...input.environment }), package: target, testNames };
}
