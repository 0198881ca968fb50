/**
 * How a feature joins a window's plugin host: a function `composeThing(services, host): PluginHostFeature` in a file
 * `bootstrap/plugins/compose-thing.ts`, and one line in `bootstrap/plugins/features.ts`. None of it loads in a window
 * without plugins. Its broker methods are a file in `workers/broker/handlers` and a line in `workers/broker/families.ts`;
 * what it adds to the workbench itself it joins with `services.join`.
 */
import type { PluginCatalogueProgress } from '#contracts/plugin-api/activation/catalogue-progress.ts';
import type { AgentTaskConsent } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { PluginServiceOffers } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginPorts } from '../application/tabs/compose-tabs.ts';
import type { CoreIdeTaskPorts } from './agents/window-agents.ts';
import type { RetainedDocuments } from './administration/contract.ts';
import type { PluginEntry, PluginLifecycleTurn } from './activation/contract.ts';
import type { ScheduleParticipant } from './activation/schedule-participation.ts';
import type { PluginRuntimePrerequisites } from './activation/runtime-prerequisites.ts';
import type { PluginViewRecovery } from './activation/runtimes/view-recovery.ts';
import type { WindowPluginHost } from './contract.ts';
import type { EditorAiHost } from './views/files/file-views.ts';
import type { PluginContainerControl } from './workers/container/transport.ts';
import type { PluginWorkerAuthority, PluginWorkerEntry, PluginWorkerPorts } from './workers/request.ts';
import type { PluginWorkerReports, PluginWorkerRuntimeOptions } from './workers/runtime/contract.ts';
import type { PluginRuntimePhase } from './workers/runtime/readiness.ts';
import type { PluginWorkerRuntime } from './workers/runtime/worker-runtime.ts';

/** One generation of one plugin in this window. */
export interface PluginWorkerRecord extends PluginWorkerEntry, PluginWorkerAuthority {
  readonly tier: PluginTrustTier;
  /** Counts the window's workers. */
  readonly generation: number;
  readonly lifecycleGeneration: number;
  /** Ends with the generation, for any cause, the last owned first. Every bridge belongs to it. */
  readonly scope: DefaultResourceScope;
  /** Those of all features. Complete from the moment the worker starts. */
  readonly ports: PluginWorkerPorts;
  /** Null while the features make their parts. */
  readonly runtime: PluginWorkerRuntime | null;
  readonly control: PluginContainerControl;
  readonly phase: PluginRuntimePhase<PluginLifecycleTurn>;
  readonly activated: boolean;
  /** Its tabs close when it ends. */
  readonly tabIds: Set<string>;
  /** Sends a host message, given without its `protocol`. It is dropped when the worker doesn't run. */
  post(message: { readonly type: string; readonly [member: string]: unknown }): void;
  /** Opens the scope of a dispatch, and gives it the gesture that was just begun. */
  readonly invocations: {
    bind(requestId: string, policy?: Parameters<PluginWorkerAuthority['scopes']['open']>[1]): void;
    end(requestId: string): Promise<void>;
  };
}

export interface PluginWorkerStart {
  readonly prerequisites: PluginRuntimePrerequisites<AgentTaskConsent>;
  readonly reports: PluginWorkerReports;
}

/** What a feature adds to one generation. */
export interface PluginWorkerParts {
  /** For the broker's handlers, and for the census of what the plugin holds. */
  readonly ports?: PluginWorkerPorts;
  readonly runtime?: Partial<
    Pick<
      PluginWorkerRuntimeOptions,
      | 'views'
      | 'closeGuard'
      | 'services'
      | 'serviceCallbacks'
      | 'answerAgentAction'
      | 'onDeliveredServiceResult'
      | 'onUndeliveredServiceResult'
      | 'onLateServiceAnswer'
      | 'hostFacets'
    >
  >;
  /** Takes the worker's subscriptions of the kind "editorDoc". */
  readonly editorDocumentSync?: (control: PluginMessage<'subscription-control'>) => void;
  /** The worker has activated; its ready hook comes later. A failure fails the activation. */
  activated?(): unknown;
  /** The generation is about to end and all of it still stands: the moment to hold its open views. */
  stopping?(): unknown;
}

/** What the plugin host asks of exactly one feature each. */
export interface PluginHostPorts {
  /** Plugins' unsaved texts across a change of their packages. Undefined in a window that keeps none. */
  readonly documentRecovery:
    | (RetainedDocuments &
        Pick<PluginViewRecovery, 'prepareDocumentReplacement'> & {
          finishDocumentReplacement(opId: string, committed: boolean): unknown;
        })
    | undefined;
  /** The titles of files whose unsaved changes only this plugin has: they end with it. */
  unsavedInPlugin(pluginId: string): readonly string[];
  /** Undefined in a window without an assistant for the files that plugins draw. */
  readonly editorAi: EditorAiHost | undefined;
  /** True once the host process plans the activation and runs the services. */
  readonly nativeServices: boolean;
  /** What running providers offer, for the window's own planning. */
  availableContracts(): PluginServiceOffers;
  /** Has the host process record the person's choice of a provider. */
  readonly chooseNative:
    | ((consumerId: string, requirementId: string, coordinate: string, revision: number) => Promise<unknown>)
    | undefined;
  /** Takes what the workbench has for an agent. Undefined while no feature does. */
  readonly agentContext: Pick<WindowPluginHost, 'stageWebPreview' | 'fileForAgent' | 'hasAgentFor'> | undefined;
  /** How the workbench's own assistants have agents work. Undefined in a window without that feature. */
  readonly coreIdeTasks: (() => CoreIdeTaskPorts) | undefined;
  adoptHostActions(current: () => boolean, signal?: AbortSignal): Promise<void>;
  /** Which of these plugins declares the handler that a path goes to. */
  fileOwnerAmong(entries: readonly PluginEntry[], path: string): string | null;
  /** The keys that a plugin declares and doesn't get, as people read them. */
  refusedKeys(pluginId: string): readonly string[];
  /** The id of the language that a plugin declares for the file. */
  declaredLanguageId(path: string): string | undefined;
  viewShown(pluginId: string, viewId: string): boolean;
  /** Runs background tasks. Undefined while the window's plugins are not up. */
  schedules(): ScheduleParticipant | undefined;
}

export const NO_PLUGIN_HOST_PORTS: PluginHostPorts = {
  documentRecovery: undefined,
  unsavedInPlugin: () => [],
  editorAi: undefined,
  nativeServices: false,
  availableContracts: () => new Map(),
  chooseNative: undefined,
  agentContext: undefined,
  coreIdeTasks: undefined,
  adoptHostActions: async () => undefined,
  fileOwnerAmong: () => null,
  refusedKeys: () => [],
  declaredLanguageId: () => undefined,
  viewShown: () => true,
  schedules: () => undefined,
};

export interface PluginHostFeature {
  /** Asked for every generation, before its worker starts, in the order of joining. A failure fails the activation. */
  worker?(worker: PluginWorkerRecord, start: PluginWorkerStart): PluginWorkerParts;
  /** Mounts what exactly these plugins declare, whether they run, wait or are held, and takes the rest away. */
  syncDeclared?(entries: readonly PluginEntry[]): void;
  /** While the catalogue loads: panels to show, with nothing behind them yet. */
  syncProvisionalPanels?(entries: readonly PluginCatalogueProgress['entry'][]): void;
  /** The plugins of the open project are about to start: with the window, or after a change of the project. */
  starting?(): void;
  /** All plugins have stopped, and the window leaves the project once this has settled. */
  suspended?(): unknown;
  /** A pass has completed, and the window has been drawn. */
  afterFirstFrame?(generation: number): void;
  readonly tabClosed?: PluginPorts['tabClosed'];
  /** False keeps the tab open. */
  readonly prepareClose?: PluginPorts['prepareClose'];
  readonly ports?: Partial<PluginHostPorts>;
  /** At the first moment of the stop, for what must start no more plugins. */
  stopping?(): void;
  /** After all plugins have ended and the contribution registry is gone, the last joined first. */
  dispose?(): unknown;
}

/** The joined features, and what they answer together. */
export class PluginHostFeatures {
  readonly all: PluginHostFeature[] = [];
  ports = NO_PLUGIN_HOST_PORTS;

  join<Feature extends PluginHostFeature>(feature: Feature): Feature {
    this.all.push(feature);
    this.ports = { ...this.ports, ...feature.ports };
    return feature;
  }

  /** One that fails leaves the others to theirs. */
  tell(tell: (feature: PluginHostFeature) => void): void {
    for (const feature of this.all) {
      try {
        tell(feature);
      } catch (error) {
        console.error('[plugins] a feature failed:', error);
      }
    }
  }
}
