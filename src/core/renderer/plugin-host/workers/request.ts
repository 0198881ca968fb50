/** All that one plugin generation gets of the window. Its runtime and its broker are both made from this record. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginNativeOutputRow } from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { AgentContentPort } from '../agents/ledger/host-ports.ts';
import type { WorkerAgentLedger } from '../agents/ledger/worker-ledger.ts';
import type { WorkerAgentBridge } from '../agents/orchestration.ts';
import type { WorkerAgentTaskBridge } from '../agents/tasks/worker-bridge.ts';
import type { PluginActionContexts } from '../api/action-contexts.ts';
import type { ResourceOwner } from '../api/documents/generated-resources.ts';
import type { TabDocumentsHost } from '../api/documents/tab-documents.ts';
import type { WorkbenchTabs } from '../api/documents/tab-refs.ts';
import type { PluginInvocationScopes } from '../api/invocation-scopes.ts';
import type { PluginRefRegistry } from '../api/ref-registry.ts';
import type { WorkerStatusBarBridge, WorkerTitleBarBridge } from '../chrome/bar-bridges.ts';
import type { WorkerEditorBridge } from '../editor/editor-bridge.ts';
import type { WorkerProblemsBridge } from '../editor/problems-bridge.ts';
import type { WorkerTerminalAssistantBridge } from '../terminals/assistant-bridge.ts';
import type { PluginHostInternals } from '../internals.ts';
import type { WorkerViewHost } from '../views/host/worker-view-host.ts';
import type { WorkerTerminalLaunchBridge } from '../terminals/launch-bridge.ts';
import type { WorkerHttpStreamBridge } from './bridges/http-stream-bridge.ts';
import type { WorkerPdfPort } from './bridges/pdf-port.ts';
import type { ProblemsReader } from './bridges/problems-reader.ts';
import type { WorkerProcessBridge } from './bridges/process-bridge.ts';
import type { WorkerServices } from './bridges/services/worker-service-bridge.ts';
import type { WorkerRepositoryBridge } from './bridges/repository-bridge.ts';
import type { OpenTerminal, PluginTerminalOptions } from './bridges/terminal-launches.ts';
import type { TunnelDelegationPort, WorkerTunnelPort } from './bridges/tunnels.ts';
import type { PluginSecretDraftStore } from './secret-drafts/store.ts';

/** A plugin whose code the host has admitted for this window. */
export interface PluginWorkerEntry {
  readonly id: string;
  readonly builtin: boolean;
  readonly manifest: PluginManifest;
  readonly principal: PluginPrincipal;
  readonly installationTag?: string;
}

/** What every bridge answers, so that a busy plugin's container is not released as idle. */
export interface PluginBridgePort {
  capacityHolds(): readonly string[];
}

export interface PluginCancellablePort extends PluginBridgePort {
  cancel(requestId: string): unknown;
}

/**
 * The bridges of a generation. Each comes from a feature of the plugin host, whose handlers refuse while it is absent.
 * Only what the broker itself needs is typed here; a bridge's own type takes the place of its line.
 */
export interface PluginWorkerPorts {
  readonly views?: WorkerViewHost;

  readonly editor?: WorkerEditorBridge;
  readonly problems?: WorkerProblemsBridge;
  readonly problemsReader?: ProblemsReader;
  readonly tabs?: WorkbenchTabs & Required<TabDocumentsHost>;
  /** Where the window's own bytes become resources of the plugin. */
  readonly spool?: ResourceOwner;
  readonly titleBar?: WorkerTitleBarBridge;
  readonly statusBar?: WorkerStatusBarBridge;
  readonly terminalLaunches?: WorkerTerminalLaunchBridge<PluginTerminalOptions>;
  readonly openTerminal?: OpenTerminal;
  /** In the system's browser. */
  readonly openAddress?: (address: string) => void;
  readonly terminalAssistant?: WorkerTerminalAssistantBridge;

  /** Absent where the host process carries the services. */
  readonly services?: PluginCancellablePort & WorkerServices;

  readonly processes?: WorkerProcessBridge;
  readonly nativeOutputCatalogue?: readonly PluginNativeOutputRow[];
  readonly repository?: WorkerRepositoryBridge;
  readonly httpStreams?: WorkerHttpStreamBridge;
  readonly tunnels?: PluginBridgePort & WorkerTunnelPort;
  readonly delegatedTunnels?: TunnelDelegationPort;
  readonly pdf?: WorkerPdfPort;

  /** Only of the product's own plugin that runs agents, like the next two. */
  readonly agents?: WorkerAgentBridge;
  readonly agentLedger?: WorkerAgentLedger;
  readonly agentContent?: AgentContentPort;
  readonly agentTasks?: WorkerAgentTaskBridge;

  readonly onPackageProgress?: (requestId: string, progress: unknown) => void;
  readonly onRuntimeProgress?: (requestId: string, progress: unknown) => void;
  readonly setCloseGuard?: (reason: string | null) => void;
}

/** Whether a plugin may see the project's files. "denied": it asks to, and the person doesn't allow it. */
export type PluginWorkspaceAccess = 'undeclared' | 'denied' | 'allowed';

/** What a generation may do and holds. */
export interface PluginWorkerAuthority {
  readonly workspaceAccess: PluginWorkspaceAccess;
  readonly refs: PluginRefRegistry;
  readonly actions: PluginActionContexts;
  readonly scopes: PluginInvocationScopes;
  readonly secretDrafts: PluginSecretDraftStore;
}

export interface PluginWorkerRequest extends PluginWorkerPorts, PluginWorkerAuthority {
  readonly entry: PluginWorkerEntry;
  readonly host: PluginHostInternals;
  /** The host process, not the window, runs the plugins' services. */
  readonly nativeServices: boolean;
  /** The plugin has changed one of its settings. */
  readonly onSettingChanged: (key: string, value: unknown) => void;
  /** The runtime has ended, for any cause. */
  readonly onTerminated: (error: Error | undefined) => void;
}
