/*
 * Hands the page's calls about tests to the test service of that page, looked up anew for every
 * call. Nothing is checked, translated or caught here, so the service receives roots and paths
 * just as the page sent them.
 */
import { devTestChannels } from '#contracts/shared/channels/developer/test.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { TestPrepareService } from '../../developer/test/test-prepare-service.ts';

export function registerDeveloperTestIpc(channels: ChannelRegistrar, tests: (page: Page) => TestPrepareService): void {
  channels.handle(devTestChannels.devTestArtifact, ({ page }, root, id) => tests(page).artifact(root, id));
  channels.handle(devTestChannels.devTestCoverageFacts, ({ page }, root, path, runner) =>
    tests(page).coverageAvailability(root, path, runner),
  );
  channels.handle(devTestChannels.devTestDiscover, ({ page }, root) => tests(page).discover(root));
  // The names differ here: the source channel is served by the service's `document`.
  channels.handle(devTestChannels.devTestSource, ({ page }, root, path) => tests(page).document(root, path));
  channels.handle(devTestChannels.devTestFacts, ({ page }, root, path) => tests(page).facts(root, path));
  channels.handle(devTestChannels.devTestPrepare, ({ page }, request) => tests(page).prepare(request));
  // A report ends in `complete`, which needs the token as well as the completion; cleanup below
  // goes by the token alone.
  channels.handle(devTestChannels.devTestReport, ({ page }, token, completion) =>
    tests(page).complete(token, completion),
  );
  channels.handle(devTestChannels.devTestCleanup, ({ page }, token) => tests(page).cleanup(token));
}
