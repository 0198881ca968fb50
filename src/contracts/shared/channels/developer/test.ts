import { testArtifactId } from '../../developer/test/playwright-options.ts';
import {
  type CoverageAvailability,
  type CoverageImportAnswer,
  coverageImportRequest,
  type CoverageImportRequest,
  type DiscoveredTestFile,
  type TestArtifactPreview,
  testCompletion,
  type TestCompletion,
  type TestDocument,
  type TestPrepareAnswer,
  testPrepareRequest,
  type TestPrepareRequest,
  type TestProjectFacts,
  testWorkspaceRoot as root,
} from '../../developer/test/requests.ts';
import type { TestRunResult } from '../../developer/test/results.ts';
import { testRunnerId, type TestRunnerId } from '../../developer/test/runs.ts';
import { workspaceRelativePath as file } from '../../developer/workspace-relative-path.ts';
import { request } from '../channel.ts';
import { runToken as token } from './run.ts';

/**
 * Tests and their coverage. One run is: prepare; the token goes to a terminal as its `runToken`, or to a debug start as
 * `_vornTestToken`; report; cleanup.
 */
export const devTestChannels = {
  devTestDiscover: request<(root: string) => DiscoveredTestFile[]>('dev-test:discover', [root]),
  devTestSource: request<(root: string, path: string) => TestDocument | null>('dev-test:source', [root, file]),
  devTestFacts: request<(root: string, path: string) => TestProjectFacts>('dev-test:facts', [root, file]),
  devTestCoverageFacts: request<(root: string, path: string, runner: TestRunnerId) => CoverageAvailability>(
    'dev-test:coverage-facts',
    [root, file, testRunnerId],
  ),
  devTestPrepare: request<(request: TestPrepareRequest) => TestPrepareAnswer>('dev-test:prepare', [testPrepareRequest]),
  /** Waits for the process's end. Every later report of the token answers the first one's result. */
  devTestReport: request<(token: string, completion: TestCompletion) => TestRunResult>('dev-test:report', [
    token,
    testCompletion,
  ]),
  /** Any token may be cleaned up, also twice. */
  devTestCleanup: request<(token: string) => void>('dev-test:cleanup', [token], { binding: 'window' }),
  devTestArtifact: request<(root: string, id: string) => TestArtifactPreview | null>('dev-test:artifact', [
    root,
    testArtifactId,
  ]),
  devCoverageImport: request<(request: CoverageImportRequest) => CoverageImportAnswer>('dev-coverage:import', [
    coverageImportRequest,
  ]),
};
