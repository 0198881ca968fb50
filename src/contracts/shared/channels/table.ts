import { agentAutomationChannels } from './agents/automations.ts';
import { agentContentChannels } from './agents/content.ts';
import { agentGatewayChannels } from './agents/gateway.ts';
import { agentEnvironmentChannels } from './agents/environment.ts';
import { agentIdeChannels } from './agents/ide.ts';
import { agentLedgerChannels } from './agents/ledgers.ts';
import { agentRegistryChannels } from './agents/registries.ts';
import { agentTaskChannels } from './agents/tasks.ts';
import { agentWorkspaceChannels } from './agents/workspaces.ts';
import { applicationChannels } from './application.ts';
import { closeChannels } from './close.ts';
import { debugChannels } from './developer/debug.ts';
import { developerEnvironmentChannels } from './developer/environment.ts';
import { developerQualityChannels } from './developer/quality.ts';
import { devProfileChannels } from './developer/profile.ts';
import { devRunChannels } from './developer/run.ts';
import { devTasksChannels } from './developer/tasks.ts';
import { devTestChannels } from './developer/test.ts';
import { diagnosticsChannels } from './diagnostics.ts';
import { fileChannels } from './files.ts';
import { historyChannels } from './history.ts';
import { ideIntelligenceChannels } from './agents/ide-intelligence.ts';
import { lspChannels, packageChannels } from './lsp.ts';
import { reportingChannels, toolChannels } from './platform.ts';
import { managedRuntimeChannels } from './plugins/managed-runtime.ts';
import { pluginConfigChannels, pluginConfigTargetChannels } from './plugins/config.ts';
import { pluginDecoderChannels } from './plugins/decoder.ts';
import { pluginHttpChannels, pluginNetworkChannels } from './plugins/http.ts';
import {
  hostServiceRecoveryChannels,
  pluginHostServiceCallChannels,
  pluginHostServiceStatusChannels,
} from './plugins/host-services.ts';
import { pluginHealthChannels, pluginSelectionChannels } from './plugins/updates.ts';
import { pluginToolRelinkChannels } from './plugins/relinks.ts';
import { pluginResourceChannels, pluginRootChannels, pluginTargetChannels } from './plugins/resources.ts';
import {
  pluginServiceControlChannels,
  pluginServiceRefChannels,
  pluginSubscriptionSourceChannels,
} from './plugins/services.ts';
import { pluginScheduleChannels } from './plugins/schedules.ts';
import { pluginServiceSessionChannels } from './plugins/service-sessions.ts';
import { pluginSecretChannels, pluginStorageChannels, pluginStorageSessionChannels } from './plugins/storage.ts';
import { pluginTunnelChannels } from './plugins/tunnels.ts';
import { remoteStagingChannels, sidecarTransferChannels } from './plugins/transfers.ts';
import { pluginVisualChannels } from './plugins/visuals.ts';
import { pluginWorkerChannels } from './plugins/workers.ts';
import { pluginContainerChannels } from './plugins/containers.ts';
import { pluginInstallChannels, pluginListingChannels, pluginManagerChannels } from './plugins/plugins.ts';
import { pluginNativeChannels, pluginServiceProcessChannels, textStreamProducerChannels } from './plugins/processes.ts';
import { productCompatibilityChannels } from './product.ts';
import { sessionChannels } from './session.ts';
import { searchChannels } from './search.ts';
import { secretsChannels, settingsChannels } from './settings.ts';
import { terminalChannels } from './terminal.ts';
import { terminalHistoryChannels } from './terminal-history.ts';
import { themeChannels } from './themes.ts';
import { updateChannels } from './updates.ts';
import { webChannels } from './web.ts';
import { webPreviewChannels } from './web-preview.ts';
import { workspaceChannels } from './workspace.ts';

/** The families whose members stand directly on the host API object. Add yours here, one line. */
export const channelFamilies = {
  agentAutomations: agentAutomationChannels,
  agentContent: agentContentChannels,
  agentGateway: agentGatewayChannels,
  agentEnvironment: agentEnvironmentChannels,
  agentIde: agentIdeChannels,
  agentLedgers: agentLedgerChannels,
  agentRegistries: agentRegistryChannels,
  agentTasks: agentTaskChannels,
  agentWorkspaces: agentWorkspaceChannels,
  application: applicationChannels,
  close: closeChannels,
  debug: debugChannels,
  developerEnvironment: developerEnvironmentChannels,
  developerQuality: developerQualityChannels,
  devProfile: devProfileChannels,
  devRun: devRunChannels,
  devTasks: devTasksChannels,
  devTest: devTestChannels,
  diagnostics: diagnosticsChannels,
  files: fileChannels,
  history: historyChannels,
  hostServiceRecovery: hostServiceRecoveryChannels,
  ideIntelligence: ideIntelligenceChannels,
  lsp: lspChannels,
  managedRuntime: managedRuntimeChannels,
  productCompatibility: productCompatibilityChannels,
  packages: packageChannels,
  reporting: reportingChannels,
  pluginConfig: pluginConfigChannels,
  pluginConfigTargets: pluginConfigTargetChannels,
  pluginDecoder: pluginDecoderChannels,
  pluginHostServiceCalls: pluginHostServiceCallChannels,
  pluginHostServiceStatus: pluginHostServiceStatusChannels,
  pluginHttp: pluginHttpChannels,
  pluginNetwork: pluginNetworkChannels,
  pluginContainers: pluginContainerChannels,
  pluginListing: pluginListingChannels,
  pluginInstall: pluginInstallChannels,
  pluginManager: pluginManagerChannels,
  pluginHealth: pluginHealthChannels,
  pluginSelections: pluginSelectionChannels,
  pluginToolRelinks: pluginToolRelinkChannels,
  pluginResources: pluginResourceChannels,
  pluginRoots: pluginRootChannels,
  pluginSchedules: pluginScheduleChannels,
  pluginSecrets: pluginSecretChannels,
  pluginStorage: pluginStorageChannels,
  pluginStorageSessions: pluginStorageSessionChannels,
  pluginTargets: pluginTargetChannels,
  pluginTunnels: pluginTunnelChannels,
  remoteStaging: remoteStagingChannels,
  sidecarTransfers: sidecarTransferChannels,
  pluginVisuals: pluginVisualChannels,
  pluginWorkers: pluginWorkerChannels,
  pluginServiceControl: pluginServiceControlChannels,
  pluginServiceRefs: pluginServiceRefChannels,
  pluginSubscriptionSources: pluginSubscriptionSourceChannels,
  pluginServiceProcesses: pluginServiceProcessChannels,
  pluginServiceSessions: pluginServiceSessionChannels,
  pluginNative: pluginNativeChannels,
  textStreamProducers: textStreamProducerChannels,
  settings: settingsChannels,
  secrets: secretsChannels,
  search: searchChannels,
  session: sessionChannels,
  terminal: terminalChannels,
  terminalHistory: terminalHistoryChannels,
  themes: themeChannels,
  tools: toolChannels,
  updates: updateChannels,
  web: webChannels,
  webPreview: webPreviewChannels,
  workspace: workspaceChannels,
};
