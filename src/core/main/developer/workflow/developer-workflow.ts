import {
  bindingRefOf,
  type DeveloperEnvironmentSnapshot,
  type EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { SettingsStore } from '../../settings/settings-store.ts';
import type { StartFacts, Variables } from '../environment/contract.ts';
import { DeveloperEnvironmentHost, type EnvironmentHostPorts } from '../environment/environment-host.ts';
import { PerRootMap } from '../environment/per-root-map.ts';
import { resolveProcessEnvironmentPlan } from '../environment/process-environment.ts';

export interface DeveloperWorkflowPorts {
  readonly access: Pick<FileAccess, 'workspaceRoot' | 'workspaceRootForPath' | 'resolveWithin'>;
  readonly settings: Pick<SettingsStore, 'activeWorkspace' | 'getProjectLayerFor' | 'setProjectFor'>;
  /** Runs work for the project that the window shows at that moment. */
  readonly inWindow: <T>(work: () => T) => T;
  /** The person's variables, completed by those of their login shell. */
  readonly personEnvironment: () => Promise<Environment>;
  readonly environment: Omit<EnvironmentHostPorts, 'getSelections' | 'persistSelection' | 'searchEnvironment'>;
  /** A selection, the active folder or the roots have changed. */
  readonly invalidateDebugAdapters: () => void;
}

/** Ends what it has for roots other than these, and may answer a promise of that. */
export type RootRetainer = (roots: readonly string[]) => unknown;

export interface LaunchEnvironmentRequest {
  readonly workspaceRoot: string;
  readonly envFile?: string | null | undefined;
  readonly explicitEnv?: Variables | undefined;
}

/**
 * What runs, tasks, tests, profiles and the debugger share in one window: its roots and their toolchains. Call it
 * inside that window's invocation, with roots as `workspaceRoot` answers them.
 */
export class DeveloperWorkflow {
  readonly environment: DeveloperEnvironmentHost;
  readonly #ports: DeveloperWorkflowPorts;
  readonly #attachments = new PerRootMap<object>();
  readonly #retainers: RootRetainer[] = [];
  #disposed = false;

  constructor(ports: DeveloperWorkflowPorts) {
    this.#ports = ports;
    this.environment = new DeveloperEnvironmentHost({
      ...ports.environment,
      searchEnvironment: ports.personEnvironment,
      getSelections: (folder) => ports.settings.getProjectLayerFor(folder).developerEnvironments ?? {},
      persistSelection: (folder, language, identity) => this.#persistSelection(folder, language, identity),
    });
  }

  /** The canonical form of a root that is open in the window, or null. */
  readonly workspaceRoot = (requested: string): string | null => this.#ports.access.workspaceRoot(requested);

  /** The same object as long as the root stays open, and another once it is opened anew. */
  readonly workspaceAttachment = (requested: string): object | null => {
    const root = this.workspaceRoot(requested);
    if (root === null) return null;
    const attachment = this.#attachments.get(root) ?? Object.freeze({});
    this.#attachments.set(root, attachment);
    return attachment;
  };

  /** The canonical path of something inside the root that the window may read; throws for any other. */
  readonly authorizeWithin = (target: string, root: string): string =>
    this.#ports.access.resolveWithin(target, root, 'read').canonicalPath;

  /** The person's variables with the root's selected toolchains laid over them. */
  readonly inheritedEnvironment = async (root: string): Promise<Environment> => {
    const [person] = await Promise.all([this.#ports.personEnvironment(), this.environment.snapshotFor(root)]);
    return { ...person, ...this.environment.terminalLaunchEnvironment(root) };
  };

  /** Every variable of a program that is started for the root. Fails with the "VORN_ENV_FILE_" codes. */
  readonly composeEnvironment = async (request: LaunchEnvironmentRequest): Promise<Record<string, string>> => {
    const { env } = await resolveProcessEnvironmentPlan({
      ...request,
      inheritedEnv: await this.inheritedEnvironment(request.workspaceRoot),
      authorize: (target) => this.authorizeWithin(target, request.workspaceRoot),
    });
    return env;
  };

  /** The selected toolchain, asked for its version once more; null without one. No root means the active one. */
  readonly resolveToolchain = async (
    root: string | null | undefined,
    language: EnvironmentLanguage,
    signal?: AbortSignal,
  ): Promise<StartFacts | null> => {
    const snapshot: DeveloperEnvironmentSnapshot = root
      ? await this.environment.snapshotFor(root)
      : this.environment.snapshot();
    const ref = bindingRefOf(snapshot, language);
    return ref && (await this.environment.resolveForStart(ref, signal));
  };

  readonly resolvePython = (root?: string | null, signal?: AbortSignal): Promise<StartFacts | null> =>
    this.resolveToolchain(root, 'python', signal);

  /** For Python's refactorings: the root that owns the document, which must be one of the given ones. */
  readonly authorizePythonDocument = (document: string, roots: readonly string[]): string => {
    const root = this.#ports.access.workspaceRootForPath(document);
    const attached = roots.flatMap((each) => this.workspaceRoot(each) ?? []);
    if (root === null || !attached.some((each) => isSameFsPath(each, root))) {
      throw new Error('Python extraction requires an authorized workspace document');
    }
    this.authorizeWithin(document, root);
    return root;
  };

  /** Makes the window's project the active folder, and does not wait for its toolchains. */
  syncEnvironmentWorkspace(): void {
    const { inWindow, settings, invalidateDebugAdapters } = this.#ports;
    invalidateDebugAdapters();
    const root = inWindow(() => settings.activeWorkspace && this.workspaceRoot(settings.activeWorkspace));
    this.environment.setActiveWorkspace(root || null).catch(warnOfRefresh);
  }

  /** Somebody has changed settings, which may be selections. */
  followSettings(): void {
    this.environment
      .followSelections()
      .then((changed) => changed && this.#ports.invalidateDebugAdapters(), warnOfRefresh);
  }

  /** For work that is tied to a root, such as a profile or a coverage import. At the window's end no root is left. */
  retainWith(retain: RootRetainer): void {
    this.#retainers.push(retain);
  }

  /** Ends what the window has for all other roots, whatever fails on the way. */
  async retainEnvironmentWorkspaces(folders: readonly string[]): Promise<void> {
    const roots = folders.flatMap((folder) => this.workspaceRoot(folder) ?? []);
    this.#attachments.retain(roots);
    for (const root of roots) this.workspaceAttachment(root);
    try {
      await runConcurrentCleanup('Detached developer workflow cleanup', [
        ...this.#retainers.map((retain) => () => retain(roots)),
        () => this.environment.retainWorkspaceRoots(roots),
      ]);
    } finally {
      if (!this.#disposed) this.syncEnvironmentWorkspace();
    }
  }

  dispose(): Promise<void> {
    this.#disposed = true;
    this.#attachments.clear();
    return runConcurrentCleanup('Developer workflow cleanup', [
      ...this.#retainers.map((retain) => () => retain([])),
      () => this.environment.dispose(),
    ]);
  }

  #persistSelection(root: string, language: EnvironmentLanguage, identity: string | null): void {
    const { settings, invalidateDebugAdapters } = this.#ports;
    invalidateDebugAdapters();
    const { [language]: _previous, ...others } = settings.getProjectLayerFor(root).developerEnvironments ?? {};
    settings.setProjectFor(root, {
      developerEnvironments: identity === null ? others : { ...others, [language]: identity },
    });
  }
}

function warnOfRefresh(error: unknown): void {
  console.warn('[dev-env] workspace environment refresh failed:', error);
}
