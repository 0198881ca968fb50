/** How each runner is made to write its coverage into the run's report directory. */
import path from 'node:path';
import type { CoverageReportFormat } from '#contracts/shared/developer/test/coverage-report.ts';
import type { CoverageAvailability } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunnerId, TestRunPlan } from '#contracts/shared/developer/test/runs.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import type { TestServicePorts } from '../contract.ts';
import { PYTEST_PROBE_TIMEOUT_MS } from '../limits.ts';
import { withArguments } from './plan-parts.ts';
import { installedPackage } from './runner-probes.ts';
import { authorizerOf, runnerDirectory } from './test-adapter-plan.ts';

export interface CoverageArtifact {
  readonly path: string;
  readonly format: CoverageReportFormat;
}

const ARTIFACTS: Partial<Record<TestRunnerId, CoverageArtifact>> = {
  'go-test': { path: 'coverage.out', format: 'go-coverprofile' },
  pytest: { path: 'coverage.xml', format: 'coverage-xml' },
  jest: { path: 'coverage/lcov.info', format: 'lcov' },
  vitest: { path: 'coverage/lcov.info', format: 'lcov' },
  'dotnet-test': { path: 'coverage.cobertura.xml', format: 'coverage-xml' },
  'junit-gradle': { path: 'coverage.xml', format: 'coverage-xml' },
};

/** Looks for the plugin without loading it. */
const PYTEST_COV_QUESTION = 'import importlib.util, sys; sys.exit(importlib.util.find_spec("pytest_cov") is None)';

export function coverageArtifact(runner: TestRunnerId, directory: string): CoverageArtifact | null {
  const artifact = ARTIFACTS[runner];
  return artifact ? { ...artifact, path: path.join(directory, artifact.path) } : null;
}

/** A run covers one file or test, so the threshold that the project sets for all of them must not fail it. */
export function withCoverage(plan: TestRunPlan, directory: string): TestRunPlan {
  const { runner } = plan.ref;
  const file = coverageArtifact(runner, directory)?.path ?? '';
  const folder = path.dirname(file);
  const switches: Partial<Record<TestRunnerId, string[]>> = {
    'go-test': [`-coverprofile=${file}`],
    pytest: ['--cov=.', `--cov-report=xml:${file}`, '--cov-fail-under=0'],
    jest: ['--coverage', '--coverageReporters=lcovonly', `--coverageDirectory=${folder}`],
    vitest: [
      '--coverage.enabled',
      '--coverage.reporter=lcovonly',
      '--coverage.reportOnFailure',
      `--coverage.reportsDirectory=${folder}`,
    ],
  };
  return withArguments(plan, [...plan.process.args, ...(switches[runner] ?? [])], 'test_coverage_unavailable');
}

/** A runner would count its own reports among the project's files. */
export function testReportsOutside(reportRoot: string, root: string): boolean {
  return !isInsideFsPath(reportRoot, root);
}

/** Runs no file of the project. */
export async function testCoverageAvailability(
  root: string,
  file: string,
  runner: TestRunnerId,
  ports: TestServicePorts,
): Promise<CoverageAvailability> {
  const provided = (isThere: boolean): CoverageAvailability =>
    isThere ? { available: true } : { available: false, reason: 'test_coverage_provider_missing' };
  if (runner === 'go-test' || runner === 'jest') return { available: true };
  if (runner === 'vitest') {
    // Without its provider Vitest stops to ask about installing it.
    const directory = (await runnerDirectory(ports, root, file, 'vitest')) ?? '';
    const providers = ['@vitest/coverage-v8', '@vitest/coverage-istanbul'];
    return provided(providers.some((name) => installedPackage(authorizerOf(ports, root), root, directory, name)));
  }
  if (runner !== 'pytest') return { available: false, reason: 'test_coverage_unavailable_import_report' };
  const bindingRef = (await ports.toolchains(root)).bindingRef('python');
  if (!bindingRef) return { available: false, reason: 'test_runtime_missing' };
  const { executablePath } = await ports.resolveBinding(bindingRef);
  // Python imports from where it starts and from PYTHONPATH, so neither may lead into the project.
  const { code } = await ports.exec(executablePath, ['-E', '-c', PYTEST_COV_QUESTION], {
    cwd: path.parse(root).root,
    env: await ports.environment(root),
    timeoutMs: PYTEST_PROBE_TIMEOUT_MS,
  });
  return provided(code === 0);
}
