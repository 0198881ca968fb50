import { agentAutomationChannels } from './agent-automations.ts';
import { agentContentChannels } from './agent-content.ts';
import { agentGatewayChannels } from './agent-gateway.ts';
import { agentEnvironmentChannels } from './agent-environment.ts';
import { agentIdeChannels } from './agent-ide.ts';
import { agentLedgerChannels } from './agent-ledgers.ts';
import { agentRegistryChannels } from './agent-registries.ts';
import { agentTaskChannels } from './agent-tasks.ts';
import { agentWorkspaceChannels } from './agent-workspaces.ts';
import { applicationChannels } from './application.ts';
import { closeChannels } from './close.ts';
import { debugChannels } from './debug.ts';
import { developerEnvironmentChannels } from './developer-environment.ts';
import { developerQualityChannels } from './developer-quality.ts';
import { devProfileChannels } from './dev-profile.ts';
import { devRunChannels } from './dev-run.ts';
import { devTasksChannels } from './dev-tasks.ts';
import { devTestChannels } from './dev-test.ts';
import { diagnosticsChannels } from './diagnostics.ts';
import { fileChannels } from './files.ts';
import { historyChannels } from './history.ts';
import { lspChannels, packageChannels } from './lsp.ts';
import { reportingChannels, toolChannels } from './platform.ts';
import { managedRuntimeChannels } from './managed-runtime.ts';
import { pluginConfigChannels, pluginConfigTargetChannels } from './plugin-config.ts';
import { pluginDecoderChannels } from './plugin-decoder.ts';
import { pluginHttpChannels, pluginNetworkChannels } from './plugin-http.ts';
import {
  hostServiceRecoveryChannels,
  pluginHostServiceCallChannels,
  pluginHostServiceStatusChannels,
} from './plugin-host-services.ts';
import { pluginHealthChannels, pluginSelectionChannels } from './plugin-updates.ts';
import { pluginToolRelinkChannels } from './plugin-relinks.ts';
import { pluginResourceChannels, pluginRootChannels, pluginTargetChannels } from './plugin-resources.ts';
import {
  pluginServiceControlChannels,
  pluginServiceRefChannels,
  pluginSubscriptionSourceChannels,
} from './plugin-services.ts';
import { pluginScheduleChannels } from './plugin-schedules.ts';
import { pluginServiceSessionChannels } from './plugin-service-sessions.ts';
import { pluginSecretChannels, pluginStorageChannels, pluginStorageSessionChannels } from './plugin-storage.ts';
import { pluginTunnelChannels } from './plugin-tunnels.ts';
import { remoteStagingChannels, sidecarTransferChannels } from './plugin-transfers.ts';
import { pluginVisualChannels } from './plugin-visuals.ts';
import { pluginWorkerChannels } from './plugin-workers.ts';
import { pluginContainerChannels } from './plugin-containers.ts';
import { pluginInstallChannels, pluginListingChannels, pluginManagerChannels } from './plugins.ts';
import { pluginNativeChannels, pluginServiceProcessChannels, textStreamProducerChannels } from './plugin-processes.ts';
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
