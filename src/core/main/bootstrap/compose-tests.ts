/*
 * Gives the test channels fixed answers in the shapes their callers expect, so that a window can
 * show an empty state without special handling. Nothing is stored between calls, and the feature
 * returned has no hooks.
 */
import { devTestChannels } from '#contracts/shared/channels/dev-test.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** Answers that there are no tests, and refuses every run. */
export function composeTests({ channels }: HostServices): HostFeature {
  channels.handle(devTestChannels.devTestDiscover, () => []);
  channels.handle(devTestChannels.devTestSource, () => null);
  // Reports neither test runner as declared, whatever the project's manifest says.
  channels.handle(devTestChannels.devTestFacts, () => ({ vitestDeclared: false, jestDeclared: false }));
  channels.handle(devTestChannels.devTestCoverageFacts, () => ({
    available: false as const,
    reason: 'test_workspace_unavailable' as const,
  }));
  channels.handle(devTestChannels.devTestPrepare, () => ({
    ok: false as const,
    failureCode: 'test_prepare_failed' as const,
  }));
  // The one handler here that throws. Prepare never succeeds, so no caller can hold a prepared
  // test to report on.
  channels.handle(devTestChannels.devTestReport, () => {
    throw new Error('Prepared test is unknown or expired');
  });
  // Succeeds silently, as there is nothing to clean up.
  channels.handle(devTestChannels.devTestCleanup, () => undefined);
  channels.handle(devTestChannels.devTestArtifact, () => null);
  channels.handle(devTestChannels.devCoverageImport, () => ({
    ok: false as const,
    failureCode: 'coverage_report_failed' as const,
    message: 'Coverage import was cancelled or could not be completed',
  }));
  return {};
}
