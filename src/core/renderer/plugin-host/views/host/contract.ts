/**
 * A view host shows everything of one running plugin. It mounts views and carries their operations and events; tabs,
 * documents, widgets and the like are its facets. A facet joins from the `worker` of a plugin host feature that stands
 * after the views in `bootstrap/plugins/features.ts`, and brings its own ports:
 *
 *     worker: ({ ports: { views } }) => (views?.join('tabs', new TabInstances(views, ports)), {})
 */
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginMessage, PluginWorkerClientMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PanelSpec } from '../../../ui/docks/contract.ts';
import type { PluginActionContexts } from '../../api/action-contexts.ts';
import type { PluginDispatchPolicy } from '../../api/invocation-scopes.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { PluginConfig } from '../../internals.ts';
import type { OwnDocuments } from '../documents/own-documents.ts';
import type { FileViews } from '../files/file-views.ts';
import type { TabInstances } from '../tabs/tab-instances.ts';
import type { ViewMarkdown } from '../markdown/view-markdown.ts';
import type { ViewMedia } from '../media/view-media.ts';
import type { NotebookFiles } from '../notebooks/notebook-files.ts';
import type { ViewProviders } from '../providers/view-providers.ts';
import type { PluginViewSurfacePorts, ViewSurface } from '../surface/contract.ts';
import type { ViewRequestOptions, ViewRequestTable } from './request-table.ts';
import type { ViewNames } from './view-names.ts';
import type { PluginWorkspaceAccess } from '../../workers/request.ts';

/** Without its `protocol`. */
export interface ViewHostMessage {
  readonly type: string;
  readonly [member: string]: unknown;
}

export interface WorkerViewHostPorts {
  readonly pluginId: string;
  readonly manifest: PluginManifest;
  readonly tier: PluginTrustTier;
  readonly workspaceAccess: PluginWorkspaceAccess;
  readonly installationTag?: string | undefined;
  post(message: ViewHostMessage): void;
  /** Nobody waits for the answer to this call any more. */
  retire?(type: string, requestId: string): void;
  registerSidePanel(panel: PanelSpec): { dispose(): void };
  readonly actions: PluginActionContexts;
  readonly refs: PluginRefRegistry;
  /** The scope of each view event. */
  readonly invocations: {
    bind(requestId: string, policy?: PluginDispatchPolicy): void;
    end(requestId: string): unknown;
  };
  readonly secretDrafts?: PluginViewSurfacePorts['secretDrafts'];
  /** A fault of the plugin, in a sentence for its author. */
  onViolation(message: string): void;
  /** Tells the person that something was refused. */
  reportBlocked(message: string): void;
  onProviderWorkSucceeded(): void;
  /** The capacity holds may have changed without a message to the worker. */
  holdsChanged?(): void;
  readonly clock: Clock;
  /** Without it a batch is applied when it arrives. */
  readonly frames?: { schedule(callback: () => void): void } | undefined;
  readonly mountDeadlineMs?: number;
}

export interface ViewMount {
  readonly kind: PluginMessage<'view-mount'>['kind'];
  readonly key: string;
  readonly handlerId?: string;
  /** The refs of a tab's own documents, by slot. */
  readonly documents?: Readonly<Record<string, PluginRef>>;
}

export type ViewHostHold = 'view' | 'provider' | 'call';

export interface ViewHostFacet {
  /** None is called once the host is disposed. A throw or a rejection is reported as a violation. */
  readonly messages?: {
    readonly [Type in PluginWorkerClientMessage['type']]?: (message: PluginMessage<Type>) => unknown;
  };
  surfacePorts?(viewId: string): Partial<PluginViewSurfacePorts>;
  /** A surface was made and is still empty: the moment to join widgets to it. They end with it. */
  mounted?(surface: ViewSurface, mount: ViewMount): void;
  /** The view shows its failure, and its surface is disposed. It stays mounted until it is unmounted. */
  failed?(viewId: string): void;
  /** The view's name is released; its surface still stands. */
  unmounting?(viewId: string): void;
  /** The view's surface has gone, by `unmount` or with the host. Its refs close after this. */
  unmounted?(viewId: string): void;
  /** Beside what the host knows itself: surfaces, registrations and the asks of its request tables. */
  holds?(): readonly ViewHostHold[];
  adoptPluginConfig?(settings: PluginConfig): void;
  /** The host is disposed and its registrations are released; its views still stand. Awaited: close tabs here. */
  closing?(): unknown;
  /** Every surface has gone. */
  dispose?(): void;
}

/** The facets by name, for each other and for the broker's handlers. A facet's own type takes the place of its line. */
export interface ViewHostFacets {
  tabs?: TabInstances;
  documents?: OwnDocuments;
  files?: FileViews;
  notebooks?: NotebookFiles;

  widgets?: ViewHostFacet;
  providers?: ViewProviders;

  markdown?: ViewMarkdown;
  visuals?: ViewHostFacet;
  media?: ViewMedia;
  transfers?: ViewHostFacet;
}

/** The view host as its facets see it. */
export interface ViewHost {
  readonly ports: WorkerViewHostPorts;
  readonly disposed: boolean;
  readonly names: ViewNames;
  /** Exactly the mounted views. */
  readonly surfaces: ReadonlyMap<string, ViewSurface>;
  readonly facets: Readonly<ViewHostFacets>;
  join<Name extends keyof ViewHostFacets>(name: Name, facet: NonNullable<ViewHostFacets[Name]>): void;

  /** Draws the view, which `names` has minted, into the container. Throws "view_limit_exceeded" past `MAX_VIEWS`. */
  mount(viewId: string, container: HTMLElement, mount: ViewMount): ViewSurface;
  /** Also releases the name of a view that was never mounted. */
  unmount(viewId: string): void;
  ownsLiveView(viewId: string): boolean;
  /** Settles when the first drawing is shown; fails when it never will be. */
  whenDrawn(viewId: string): Promise<void>;
  /** The view's surface once all its operations so far are applied. Refuses "invalid_view_id", and a failed view. */
  whenApplied(viewId: string): Promise<ViewSurface>;

  /** Keeps a registration with the workbench until the host ends. */
  register(release: (() => unknown) | { dispose(): void }): void;
  requestTable<Answer>(options: ViewRequestOptions): ViewRequestTable<Answer>;
  /** Posts a message that is no view event as an action of the person. */
  postGesture(message: ViewHostMessage, slots?: readonly ActionSlotClass[]): void;
}
