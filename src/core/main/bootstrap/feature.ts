/**
 * How a feature joins the host: a function `composeThing(host: HostServices): HostFeature` in a file
 * `compose-thing.ts`, and one line in `features.ts`. It registers its handlers on `host.channels` and answers what the
 * host must call when a window, a plugin, a project or the application ends. `compose-terminals.ts` is a model.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page, Shell } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { DiagnosticsService } from '../diagnostics/diagnostics-service.ts';
import type { FileAccess } from '../filesystem/access/file-access.ts';
import type { FileEvent } from '../filesystem/watch/known-tree.ts';
import type { TerminalLaunchStores } from '../ipc/terminal/launch-stores.ts';
import type { createProcessExecution } from '../platform/process/process-execution.ts';
import type { RunningPrograms } from '../platform/process/running-programs.ts';
import type { SecretsStore } from '../settings/secrets/secrets-store.ts';
import type { SettingsAnnouncer } from '../settings/settings-announcer.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import type { WorkbenchWindowRegistry } from '../windows/registry.ts';
import type { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import type { ApplicationInstances } from '../workspace/instances.ts';
import type { WindowQuestions } from '../filesystem/access/window-questions.ts';
import type { WorkspaceStore } from '../workspace/store/workspace-store.ts';
import type { PageRooms } from '../windows/page-rooms.ts';
import type { PersonEnvironment } from './start/person-environment.ts';
import type { PluginCollaborators } from './plugin-collaborators.ts';
import type { PluginStartup } from './start/plugin-startup.ts';
import type { LocalHistoryStore } from '../workspace/history/local-history-store.ts';
import type { ReleaseSteps, RevokeSteps, WindowOwner } from './release.ts';
import type { ShutdownOwners } from './shutdown.ts';

/** What all features share. For `compose-….ts` alone, which hands the code behind it only what that needs. */
export interface HostServices {
  readonly shell: Shell;
  /** The folder with the built page, bridge and workers. */
  readonly built: string;
  /** The built script of a `NAME.worker.ts`. */
  readonly worker: (name: string) => URL;
  readonly commandLine: readonly string[];
  readonly environment: NodeJS.ProcessEnv;
  /** True in automated end-to-end runs. */
  readonly automation: boolean;
  readonly userDataDirectory: string;
  readonly homeDirectory: string;
  readonly pluginStartup: PluginStartup;

  readonly channels: ChannelRegistrar;
  readonly registry: WorkbenchWindowRegistry;
  readonly contexts: WindowWorkspaceContexts;
  readonly rooms: Pick<PageRooms, 'resourcesFor' | 'resourcesOf' | 'owners'>;
  readonly questions: WindowQuestions;
  /** Keys everything that is kept per window. It outlasts a reload, and no window of any process shares it. */
  readonly windowOwnerId: (page: Page) => string;
  readonly instances: ApplicationInstances;

  readonly settings: SettingsStore;
  readonly announcer: SettingsAnnouncer;
  readonly secrets: SecretsStore;
  readonly workspaces: WorkspaceStore;
  readonly history: LocalHistoryStore;
  readonly access: FileAccess;
  readonly processes: ReturnType<typeof createProcessExecution>;
  /** Told of each program that is started past `processes` and goes on running. */
  readonly programs: Pick<RunningPrograms, 'watch'>;
  /** Whoever hands out run tokens registers its store here. */
  readonly terminalLaunches: TerminalLaunchStores;
  readonly person: PersonEnvironment;
  readonly diagnostics: DiagnosticsService;
  readonly reportFailure: (failure: FailureInput) => void;

  /** Each answers "none" or refuses until a feature `provides` it. They may be kept: they follow the provider. */
  readonly plugins: PluginCollaborators;
  /** Runs every feature's `revoke` steps. The promise, which never rejects, tells when their late work has ended. */
  readonly revokePluginResources: (page: Page, pluginId: string, reason: string) => Promise<void>;
}

/** A feature's part in a window's change of project. Each runs inside that window's invocation. */
export interface ProjectSteps {
  /** Brackets the change; it is released whether the change succeeds or not. */
  readonly beginProjectTransition: (window: WindowOwner) => { release(): void };
  readonly revokeProjectSessions: (window: WindowOwner) => void;
  /** The window's roots are these now, also after a change that was taken back. */
  readonly syncRoots: (window: WindowOwner, roots: readonly string[]) => void;
  readonly forgetProductRoots: (window: WindowOwner) => void;
  readonly onProjectActivated: (window: WindowOwner) => void;
}

/** What the host calls of a feature. A feature may answer more, for the features that build on it. */
export interface HostFeature {
  /** Ends the feature's processes and whatever else it has for one life of a page. A quit waits for it. */
  readonly releaseWindow?: (page: Page) => unknown;
  readonly release?: Partial<ReleaseSteps>;
  readonly revoke?: Partial<RevokeSteps>;
  readonly project?: Partial<ProjectSteps>;
  readonly shutdown?: Partial<ShutdownOwners>;
  /** A quit begins with this, and may still be cancelled afterwards. */
  readonly flushHistory?: () => unknown;
  /** The person chose to stay. */
  readonly onQuitCancelled?: () => void;
  /** The very last call before the process ends. */
  readonly disposeHistory?: () => void;
  /** Settings changed, whoever did it. */
  readonly onSettingsChanged?: () => void;
  /** Something changed on disk in the folders that a window has open, whoever did it. */
  readonly onFilesChanged?: (page: Page, events: readonly FileEvent[]) => void;
  /** The first window is open: time for recoveries and sweeps. */
  readonly onStarted?: () => unknown;
  /** The members of `host.plugins` that this feature answers. */
  readonly provides?: Partial<PluginCollaborators>;
}

/** A feature whose code comes with the first call on one of its channels, or with `load`. */
export interface LazyFeature<Feature> {
  /** Rejects once the application is ending. */
  load(): Promise<Feature>;
  /** Nothing while nobody has used it. */
  readonly loaded: Feature | undefined;
}
