import type { Extension } from '@codemirror/state';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { Cleanup } from '#core/shared/lifecycle/resource-scope.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import type { CodeFeatures } from '../../application/documents/contract.ts';
import type { EditorExtensionFactories } from '../../application/documents/editor-extensions.ts';
import type { FileHandlers } from '../../application/file-handlers/file-handlers.ts';
import type { AppLifecycle } from '../../application/lifecycle/app-lifecycle.ts';
import type { Cleanups } from '../../application/lifecycle/cleanup-steps.ts';
import type { CloseGuard, CloseGuards } from '../../application/lifecycle/close-guards.ts';
import type { RestoreTarget } from '../../application/session/restore-targets.ts';
import type { Tabs } from '../../application/tabs/compose-tabs.ts';
import type { CoreView } from '../../application/tabs/core-view.ts';
import type { RootsSnapshot } from '../../application/workspace/roots.ts';
import type { WindowPluginHost } from '../../plugin-host/contract.ts';
import type { SideViewBody } from '../../plugin-host/views/panel-registry.ts';
import type { SettingsFollower } from '../../settings/settings-followers.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { RendererDiagnostics } from '../../ui/adapters/host/diagnostics.ts';
import type { Sidebar } from '../../ui/explorer/sidebar.ts';
import type { IconName } from '../../ui/kit/icon.ts';
import type { MenuEntry } from '../../ui/menus/context-menu.ts';
import type { BottomPanelTab } from '../../ui/panels/contract.ts';
import type { ProblemStore } from '../../ui/panels/problems/contract.ts';
import type { SettingsAdditions } from '../../ui/settings/contract.ts';
import type { Skeleton } from '../../ui/skeleton.ts';
import type { NoticeAction } from '../../ui/statusbar/notices.ts';
import type { StatusBarSection } from '../../ui/statusbar/status-bar.ts';
import type { RunningWork, RunningWorkSource } from '../../ui/views/running/running-work.ts';
import type { EditorHandle, EditorServices } from '../../workbench/editor/contract.ts';
import type { Commands } from '../compose-commands.ts';
import type { Panels } from '../compose-panels.ts';
import type { Status } from '../compose-status.ts';
import type { RendererProductOptions } from '../product-options.ts';
import type { FeaturePorts } from './ports.ts';

export type CommandRoutes = { readonly [Action in MenuAction]?: () => void };
export type CommandConditions = { readonly [Action in MenuAction]?: () => boolean };

export interface PaletteCommand {
  readonly id: string;
  readonly label: string;
  run(): void;
}

export interface FeatureSideView {
  readonly id: string;
  readonly titleKey: MessageKey;
  readonly icon: IconName;
  readonly view: SideViewBody;
}

/**
 * All that a feature adds to the window. Making the record is the only thing that runs at the start: its members load
 * the feature's code at first use (`lazy`, `LazyView`), and do nothing while that has not happened.
 */
export interface WindowFeature extends SettingsFollower {
  /** Of several routes for one command runs the last joined whose condition holds, else the first. */
  readonly routes?: CommandRoutes;
  /** When a command would do something; always, for those that are not named. */
  readonly conditions?: CommandConditions;
  /** Asked again with every `status.update()`, at most once a frame. */
  statusSections?(): readonly StatusBarSection[];
  /** Call `runningWork.changed()` when its rows have changed. */
  readonly runningWork?: RunningWorkSource;
  /** The panels own these views from then on. `docks.panels` has their handles by id. */
  readonly sideViews?: readonly FeatureSideView[];
  readonly bottomViews?: readonly BottomPanelTab[];
  /** What the Problems view and the status bar show. A window has one. */
  readonly problems?: ProblemStore;
  /** Asked whenever the settings screen opens. */
  settingsScreen?(): Promise<SettingsAdditions>;

  /** For every document's editor, and asked again by `refreshEditorExtensions`. */
  editorExtensions?(tabId: string, filePath: string | undefined): readonly Extension[];
  /** Rows above those of the text in an editor's menu. */
  editorMenu?(tabId: string, offset: number): readonly MenuEntry[];
  /** Commands that stand in the palette alone, and only while they would do something. */
  paletteCommands?(): readonly PaletteCommand[];
  /** Rows at the end of a tab's menu, and of the explorer's. */
  tabMenu?(tabId: string): readonly MenuEntry[];
  explorerMenu?(): readonly MenuEntry[];
  /** Follows the open documents. */
  readonly code?: Partial<Omit<CodeFeatures, 'showNavigationMenu'>>;

  /** Tabs came, went or moved, or another is active. */
  tabsChanged?(): void;
  documentSaved?(): void;
  projectChanged?(roots: RootsSnapshot, primaryChanged: boolean): void;
  folderChanged?(changes: FolderChanges): void;
  /** The window moved a file or folder. What is kept by path follows; the documents do so right after. */
  pathMoved?(oldPath: string, newPath: string): void;

  /** What the workbench asks of exactly one feature. */
  readonly ports?: Partial<FeaturePorts>;
  readonly restoreTarget?: RestoreTarget;
  readonly closeGuard?: CloseGuard;
  /** A sentence for each program that would end with the window, where finding that out takes a while. */
  runningPrograms?(): Promise<readonly string[]>;
  /** Clean-ups that have a fixed place in the window's end. */
  readonly cleanups?: Cleanups;
  /** Any other clean-up: before the panels and documents go, the last joined first. */
  readonly dispose?: Cleanup;
}

/** What every feature may use. A feature picks the few that it needs. */
export interface WorkbenchServices {
  readonly hostApi: HostApi;
  /** For failures in the background, which the support bundle should tell of. */
  readonly diagnostics: RendererDiagnostics;
  readonly product: RendererProductOptions;
  readonly settings: SettingsService;
  readonly lifecycle: AppLifecycle;
  readonly page: Skeleton;
  readonly tabs: Tabs;
  readonly docks: Panels;
  readonly sidebar: Sidebar;
  readonly status: Status;
  readonly commands: Commands;
  readonly closeGuards: CloseGuards;
  readonly runningWork: RunningWork;
  readonly fileHandlers: FileHandlers;
  /** For an editor that belongs to no tab. */
  readonly editorServices: EditorServices;
  readonly editorExtFactories: EditorExtensionFactories;
  /** Undefined before the workbench stands, in a window without plugins, and once they have stopped. */
  readonly pluginHost: () => WindowPluginHost | undefined;
  /** Answers how to take the message back, once it no longer holds. */
  readonly notify: (message: string, isError?: boolean, action?: NoticeAction) => () => void;
  /** Runs work that nobody waits for, and tells the person of its failure. */
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
  readonly reportBackgroundError: (label: string, error: unknown) => void;
  readonly activeEditor: () => EditorHandle | undefined;
  /** The folder that holds the active file; without a file, the window's default folder. */
  readonly workspaceRootForActiveFile: () => string | undefined;
  /** Asks plugins and features anew for the extensions of every open editor. */
  readonly refreshEditorExtensions: () => void;
  readonly openCoreView: (title: string, render: (root: HTMLElement) => void, onClose?: () => void) => CoreView;
  /** Joins a record, and answers it. Code that was loaded late may join one of its own. */
  readonly join: <Feature extends WindowFeature>(feature: Feature) => Feature;
}
