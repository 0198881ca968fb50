/*
 * Hands the page's calls about run configurations and tasks to the services that prepare them.
 * Each handler looks up the service of the calling page at the time of the call and keeps no
 * reference to it. Arguments go on unchanged, and results and errors return straight through the
 * channel, so any checking of roots and requests is up to the services.
 */
import { devRunChannels } from '#contracts/shared/channels/developer/run.ts';
import { devTasksChannels } from '#contracts/shared/channels/developer/tasks.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { RunPrepareService } from '../../developer/run/run-prepare-service.ts';
import type { TaskPrepareService } from '../../developer/run/tasks/task-prepare-service.ts';

export function registerDeveloperRunIpc(channels: ChannelRegistrar, runsOf: (page: Page) => RunPrepareService): void {
  // The lookup must stay inside the handler: the page is known only once a call arrives.
  channels.handle(devRunChannels.devRunConfigurations, ({ page }, root) => runsOf(page).configurations(root));
  channels.handle(devRunChannels.devRunFacts, ({ page }, root, file) => runsOf(page).facts(root, file));
  channels.handle(devRunChannels.devRunScripts, ({ page }, root) => runsOf(page).npmScripts(root));
  channels.handle(devRunChannels.devRunPrepare, ({ page }, request) => runsOf(page).prepare(request));
  channels.handle(devRunChannels.devRunDiscard, ({ page }, runToken) => runsOf(page).discard(runToken));
}

export function registerDeveloperTasksIpc(
  channels: ChannelRegistrar,
  tasksOf: (page: Page) => TaskPrepareService,
): void {
  channels.handle(devTasksChannels.devTasksCatalog, ({ page }, root) => tasksOf(page).catalog(root));
  channels.handle(devTasksChannels.devTasksPrepare, ({ page }, request) => tasksOf(page).prepare(request));
  // Has a service method of its own, so a change to `prepare` does not by itself reach the
  // assistant's commands.
  channels.handle(devTasksChannels.devTasksPrepareAssistantCommand, ({ page }, request) =>
    tasksOf(page).prepareAssistantCommand(request),
  );
  channels.handle(devTasksChannels.devTasksDiscard, ({ page }, runToken) => tasksOf(page).discard(runToken));
  channels.handle(devTasksChannels.devTasksConfigure, ({ page }, root, label, digest) =>
    tasksOf(page).configure(root, label, digest),
  );
}
