/*
 * Assembles the host's features on one `HostFeatures` registry. A few are composed and joined at
 * once, while the others are registered with the channel families whose first call loads them.
 * Their composers sit behind dynamic imports, so that code is not read before it is needed. A
 * composer may await the handle of an earlier statement, so one load can pull in others:
 * intelligence loads languages, which loads workflow. Statement order therefore matters, because a
 * handle has to exist before a later statement passes it on by value.
 */
import { debugChannels } from '#contracts/shared/channels/developer/debug.ts';
import { developerEnvironmentChannels } from '#contracts/shared/channels/developer/environment.ts';
import { developerQualityChannels } from '#contracts/shared/channels/developer/quality.ts';
import { devProfileChannels } from '#contracts/shared/channels/developer/profile.ts';
import { devRunChannels } from '#contracts/shared/channels/developer/run.ts';
import { devTasksChannels } from '#contracts/shared/channels/developer/tasks.ts';
import { devTestChannels } from '#contracts/shared/channels/developer/test.ts';
import { ideIntelligenceChannels } from '#contracts/shared/channels/agents/ide-intelligence.ts';
import { lspChannels, packageChannels } from '#contracts/shared/channels/lsp.ts';
import { hostServiceRecoveryChannels } from '#contracts/shared/channels/plugins/host-services.ts';
import { toolChannels } from '#contracts/shared/channels/platform.ts';
import { managedRuntimeChannels } from '#contracts/shared/channels/plugins/managed-runtime.ts';
import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import { terminalHistoryChannels } from '#contracts/shared/channels/terminal-history.ts';
import { webPreviewChannels } from '#contracts/shared/channels/web-preview.ts';
import { registerPluginConfigChannels } from '../ipc/plugins/config-channels.ts';
import { ProtocolJsonPool } from '../language-services/protocol/json-pool.ts';
import { composeUpdates } from './compose-updates.ts';
import { composeWorkspace } from './compose-workspace.ts';
import type { HostServices } from './feature.ts';
import type { HostFeatures } from './host-features.ts';
import type { PluginNeighbours } from './plugins/feature.ts';

/**
 * The features of the host, one statement each. `lazy` is the rule; `join` is for what the first frame needs, and for
 * a thin registration whose `provides` or `onStarted` must be there before its first use. Both answer the feature, to
 * be handed to a later one.
 */
export function joinFeatures(features: HostFeatures, host: HostServices): PluginNeighbours {
  // `features.project` and `onFilesChanged` look up the joined features at each call, so features
  // that join after the workspace still take part in project changes and file events.
  features.join(composeWorkspace(host, features.project, (page, events) => features.onFilesChanged(page, events)));
  features.join(composeUpdates(host));
  // The inner `host` shadows the outer one on purpose: it is a copy whose `channels` is the
  // registrar for this feature's families. Handlers set on the outer host would bypass the
  // deferred serving.
  features.lazy([webPreviewChannels], async (host) =>
    (await import('./compose-web-preview.ts')).composeWebPreview(host),
  );
  features.lazy([toolChannels], async (host) => (await import('./developer/compose-tools.ts')).composeTools(host));
  // This registers straight on the host's channels and joins nothing, so the registry has no
  // release or shutdown step to call for it.
  registerPluginConfigChannels(host.channels, host.plugins);
  features.lazy([hostServiceRecoveryChannels], async (host) =>
    (await import('./compose-host-service-recovery.ts')).composeHostServiceRecovery(host),
  );
  const workflow = features.lazy([developerEnvironmentChannels], async (host) =>
    (await import('./developer/compose-developer-workflow.ts')).createDeveloperWorkflowIpcComposition(host),
  );
  // The provider is joined now although the workflow stays lazy. The `provides` of a lazy feature
  // takes effect only once it has loaded, whereas this one can be asked earlier and then loads the
  // workflow itself.
  features.join({
    provides: { developerEnvironment: async (cwd) => (await workflow.load()).terminalEnvironment(cwd) },
  });
  // If the workflow fails to load, this load fails with it, and the next call on a quality channel
  // tries both again.
  features.lazy([developerQualityChannels], async (host) =>
    (await import('./developer/compose-quality.ts')).composeQuality(host, await workflow.load()),
  );
  features.lazy([terminalChannels], async (host) =>
    (await import('./compose-terminals.ts')).composeTerminals(host, await workflow.load()),
  );
  features.lazy([terminalHistoryChannels], async (host) =>
    (await import('./compose-terminal-history.ts')).composeTerminalHistory(host),
  );
  // One feature serves both families, so the first call on either loads it.
  const runs = features.lazy([devRunChannels, devTasksChannels], async (host) =>
    (await import('./developer/compose-runs.ts')).composeRuns(host, await workflow.load()),
  );
  const tests = features.lazy([devTestChannels], async (host) =>
    (await import('./developer/compose-tests.ts')).composeTests(host, await workflow.load()),
  );
  const profiling = features.lazy([devProfileChannels], async (host) =>
    (await import('./developer/compose-profiling.ts')).composeProfiling(host, await workflow.load()),
  );
  // Language servers and debug adapters share it. Its threads start with their first large message.
  const protocolPool = new ProtocolJsonPool(host.worker('protocol-json'));
  const packages = features.lazy([packageChannels, managedRuntimeChannels], async (host) =>
    (await import('./compose-packages.ts')).composePackages(host),
  );
  // The workflow is loaded with the language services, but `packages` is not: the wrapper loads it
  // at the first `ensureInstalled`.
  const languages = features.lazy([lspChannels], async (host) =>
    (await import('./compose-language-services.ts')).composeLanguageServices(host, protocolPool, {
      ...(await workflow.load()).forLanguageServers,
      installer: { ensureInstalled: async (...args) => (await packages.load()).installer.ensureInstalled(...args) },
    }),
  );
  features.lazy([ideIntelligenceChannels], async (host) =>
    (await import('./developer/compose-intelligence.ts')).composeIntelligence(host, await languages.load()),
  );
  // `languages` goes in as a handle, so debugging does not load it here. `tests.loaded` never
  // starts a load either: while the tests feature is not loaded, `consumeDebug` answers null.
  const debugging = features.lazy([debugChannels], async (host) =>
    (await import('./developer/compose-debug.ts')).composeDebug(host, protocolPool, await workflow.load(), languages, {
      tests: { consumeDebug: (...redemption) => tests.loaded?.consumeDebug(...redemption) ?? null },
      taskOwner: (...question) => host.plugins.debugTaskOwner(...question),
    }),
  );
  // These are handles, not features: a neighbour calls `load()` to get the feature, or reads
  // `loaded`, which is undefined until then.
  return { workflow, languages, runs, tests, profiling, debugging };
}
