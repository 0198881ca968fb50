/*
 * Keeps one resolver for each loaded workspace folder and answers snapshots, selections, start
 * facts and terminal variables from it. A request for a folder that is not loaded creates its
 * entry and starts a first refresh, in which the resolver calls back through its ports to search
 * and to probe versions. Folders can be retired while a call waits, so several methods check after
 * an await that their entry is still the one in the map. The active folder points into the same
 * map, and a counter tells a slow activation that a newer one has replaced it.
 */
import { homedir } from 'node:os';
import {
  DEVELOPER_ENVIRONMENT_LANGUAGES,
  type DeveloperEnvironmentSelections,
  type DeveloperEnvironmentSnapshot as Snapshot,
  type EnvironmentBindingRef,
  type EnvironmentLanguage,
  type EnvironmentSelectionPatch,
  NO_WORKSPACE_ENVIRONMENT_SNAPSHOT,
} from '#contracts/shared/developer/environment.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import type { FileEvent } from '../../filesystem/watch/known-tree.ts';
import { isInsideFsPath, pathForPlatform } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import {
  type DiscoveryFact,
  environmentError,
  type StartFacts,
  type ToolchainSource,
  type Variables,
} from './contract.ts';
import { PYTHON_VENV_DIRECTORIES } from './candidates.ts';
import { discoverLanguage } from './discovery.ts';
import { VENV_SETTLE_MS } from './limits.ts';
import { realEnvironmentProbeFs } from './probe-fs.ts';
import { ProjectEnvironmentResolver, type ResolverPorts, unknownCandidateError } from './resolver.ts';
import { type BoundToolchains, derivedTerminalEnvironment } from './terminal-environment.ts';
import { probeExecutableVersion, VERSION_PATTERNS } from './versions.ts';

/**
 * What the host needs from its surroundings. Left out, the clock, platform, variables and home
 * folder fall back to those of the running process and system.
 */
export interface EnvironmentHostPorts {
  readonly clock?: Clock;
  readonly platform?: NodeJS.Platform;
  readonly env?: Environment;
  readonly homeDir?: string;
  /** The variables to search in, where they are more than `env`: a login shell takes a while to tell its own. */
  readonly searchEnvironment?: () => Promise<Environment>;
  readonly pathWithUserToolDirectories?: (path: string) => string;
  readonly exec: ExecuteProcess;
  /**
   * Read anew at each search and each question of the resolver, so a selection stored by another
   * window is seen without being pushed here.
   */
  readonly getSelections: (folder: string) => DeveloperEnvironmentSelections;
  /**
   * Called once the resolver has taken the choice; a null identity means that the choice was
   * cleared.
   */
  readonly persistSelection: (folder: string, language: EnvironmentLanguage, identity: string | null) => void;
  readonly bundledGoExecutable?: () => string | null;
  /** Gets every snapshot of the active folder. */
  readonly onSnapshot?: (snapshot: Snapshot) => void;
  readonly createResolver?: (ports: ResolverPorts) => ProjectEnvironmentResolver;
}

/**
 * One loaded folder. A folder that is retired and then loaded again gets a new entry under the
 * same id, so whether an entry is still current is a question of the object, not of its id.
 */
interface Entry {
  readonly id: string;
  readonly folder: string;
  readonly resolver: ProjectEnvironmentResolver;
  readonly subscription: Subscription;
  /** The first refresh. */
  readonly ready: Promise<unknown>;
  /** The newest refresh. */
  refreshing: Promise<Snapshot>;
  /**
   * Stops the search that waits for a virtual environment to settle. Must be called on retirement,
   * or the timer would outlive the entry.
   */
  cancelSearch?: CancelTimer;
}

/** A file ".env" with variables has the name of such a folder, and is often written. */
function isOfVenv(name: string, type: FileEvent['type']): boolean {
  // Creating or deleting a folder named like a virtual environment counts, an update of that name
  // does not. For "pyvenv.cfg" any kind of event counts.
  return name === 'pyvenv.cfg' || (type !== 'update' && PYTHON_VENV_DIRECTORIES.includes(name));
}

const detachedError = (): Error =>
  environmentError('VORN_ENV_UNAVAILABLE', 'Workspace environment is no longer attached');

/**
 * Stores the promise in the same step that starts the refresh, so searchesEnd sees it from the
 * first moment.
 */
function searchAgain(entry: Entry): Promise<Snapshot> {
  return (entry.refreshing = entry.resolver.refresh());
}

/**
 * Waits until no newer refresh has taken the place of the awaited one. If B starts while A is
 * awaited, the loop sees that the field changed, awaits B too, and ends when the field still holds
 * the promise it awaited last. A failed refresh rejects here as well.
 */
async function searchesEnd(entry: Entry): Promise<void> {
  for (let last; last !== entry.refreshing; await last) last = entry.refreshing;
}

/** The toolchains of one window's folders. A folder is searched at the first request for it. */
export class DeveloperEnvironmentHost implements ToolchainSource {
  readonly #ports: EnvironmentHostPorts;
  readonly #platform: NodeJS.Platform;
  readonly #entries = new Map<string, Entry>();
  /**
   * Set as soon as an activation begins, before its entry is loaded. The listener made in #load
   * goes by it, so changes during the first search are already published.
   */
  #activeFolder: string | null = null;
  /** The active folder's entry, once it is loaded. */
  #active: Entry | null = null;
  /**
   * Raised by each activation, deactivation and disposal. If activation 1 finishes after
   * activation 2 began, it finds 2 here and leaves the active entry alone.
   */
  #workspaceOperation = 0;
  #disposed = false;

  constructor(ports: EnvironmentHostPorts) {
    this.#ports = ports;
    this.#platform = ports.platform ?? process.platform;
  }

  get currentFolder(): string | null {
    return this.#activeFolder;
  }

  /**
   * While a newly chosen folder is still loading there is no active entry, and the answer is the
   * snapshot for no workspace.
   */
  snapshot(): Snapshot {
    return this.#active?.resolver.snapshot() ?? NO_WORKSPACE_ENVIRONMENT_SNAPSHOT;
  }

  async refresh(): Promise<Snapshot> {
    return this.#active ? await searchAgain(this.#active) : NO_WORKSPACE_ENVIRONMENT_SNAPSHOT;
  }

  async select(patch: EnvironmentSelectionPatch): Promise<Snapshot> {
    if (!this.#active) throw environmentError('VORN_ENV_UNAVAILABLE', 'No active workspace environment');
    return await this.#select(this.#active, patch);
  }

  async snapshotFor(workspaceRoot: string): Promise<Snapshot> {
    const entry = await this.#ensureWorkspace(workspaceRoot);
    // A program of the project is asked for its version once it is selected. What starts right then needs the answer.
    if (entry.resolver.isBehindSelections()) await searchesEnd(entry);
    return entry.resolver.snapshot();
  }

  async refreshFor(workspaceRoot: string): Promise<Snapshot> {
    return await this.#refresh(await this.#ensureWorkspace(workspaceRoot));
  }

  async selectFor(workspaceRoot: string, patch: EnvironmentSelectionPatch): Promise<Snapshot> {
    return await this.#select(await this.#ensureWorkspace(workspaceRoot), patch);
  }

  /** Catches up with selections that were changed elsewhere: on the settings screen, or in another window. Answers whether there were any. */
  async followSelections(): Promise<boolean> {
    let changed = false;
    // The map may change during the awaits. Its iterator passes over entries deleted before their
    // turn and still reaches those added meanwhile.
    for (const entry of this.#entries.values()) {
      // After a selection in this window its own refresh runs. Another would overtake it, and end a start under way.
      await searchesEnd(entry);
      // Asked only after the wait: the refresh that just ended may have caught up already, and the
      // folder may have been retired.
      if (!this.#holds(entry) || !entry.resolver.isBehindSelections()) continue;
      changed = true;
      await searchAgain(entry);
    }
    return changed;
  }

  /** Searches again where a virtual environment came or went. */
  filesChanged(events: readonly FileEvent[]): void {
    const { basename } = pathForPlatform(this.#platform);
    const venvs = events.filter(({ type, path }) => isOfVenv(basename(path), type));
    if (venvs.length === 0) return;
    const { clock = systemClock } = this.#ports;
    for (const entry of this.#entries.values()) {
      if (!venvs.some(({ path }) => isInsideFsPath(path, entry.folder, this.#platform))) continue;
      // Each further event starts the wait again. With events at 0 ms and 1500 ms and a settle
      // time of 2000 ms, one search starts at 3500 ms.
      entry.cancelSearch?.();
      const search = async (): Promise<void> => {
        await searchesEnd(entry);
        if (this.#holds(entry)) await searchAgain(entry);
      };
      // Nobody awaits a search started by a timer, so its failure is caught here instead of
      // becoming an unhandled rejection.
      entry.cancelSearch = clock.after(VENV_SETTLE_MS, () => void search().catch(() => undefined), {
        background: true,
      });
    }
  }

  /**
   * Makes a folder the active one, loading it if needed; null leaves none active. A call that a
   * newer one overtakes neither throws its load error nor publishes, and answers with whatever is
   * active by then.
   */
  async setActiveWorkspace(folder: string | null): Promise<Snapshot> {
    if (this.#disposed) throw environmentError('VORN_ENV_DISPOSED', 'Environment host is disposed');
    if (folder === null) {
      if (this.#activeFolder !== null) this.#deactivate();
      return NO_WORKSPACE_ENVIRONMENT_SNAPSHOT;
    }
    const operation = ++this.#workspaceOperation;
    this.#activeFolder = folder;
    // The former folder's entry must not answer snapshot() while the new one loads. Choosing the
    // same folder again keeps its entry, so there is no gap.
    if (this.#active?.id !== this.#idOf(folder)) this.#active = null;
    const entry = await this.#ensureWorkspace(folder).catch((error: unknown) => {
      if (operation === this.#workspaceOperation) throw error;
      return null;
    });
    if (operation === this.#workspaceOperation) {
      this.#active = entry;
      this.#ports.onSnapshot?.(this.snapshot());
    }
    return this.snapshot();
  }

  async retainWorkspaceRoots(workspaceRoots: readonly string[]): Promise<void> {
    const wanted = new Set(workspaceRoots.map((root) => this.#idOf(root)));
    // Takes the entries out of the map at once; only the closing of their resolvers is awaited, at
    // the end.
    const retiring = this.#retire([...this.#entries.values()].filter(({ id }) => !wanted.has(id)));
    // Goes by the folder and not by the active entry, so that an activation that is still loading
    // is ended too.
    if (this.#activeFolder !== null && !wanted.has(this.#idOf(this.#activeFolder))) this.#deactivate();
    await retiring;
  }

  /**
   * Never loads a folder: a reference to a workspace without an entry is refused. It waits for the
   * first refresh only, and checks the signal and the entry again afterwards, because both may
   * have changed during the wait.
   */
  async resolveForStart(ref: EnvironmentBindingRef, signal?: AbortSignal): Promise<StartFacts> {
    signal?.throwIfAborted();
    const entry = this.#entries.get(ref.workspaceId);
    if (!entry) throw environmentError('VORN_ENV_UNAVAILABLE', 'Workspace environment is not loaded');
    await entry.ready;
    signal?.throwIfAborted();
    if (!this.#holds(entry)) throw detachedError();
    return await entry.resolver.resolveForStart(ref, signal);
  }

  /**
   * Can't wait, so it uses what is loaded already. Without a folder it takes the active one; a
   * named folder that isn't loaded gives no variables, not those of the active folder.
   */
  terminalLaunchEnvironment(workspaceRoot?: string | null): Variables {
    const resolver = (workspaceRoot ? this.#entries.get(this.#idOf(workspaceRoot)) : this.#active)?.resolver;
    if (!resolver) return {};
    const toolchains: BoundToolchains = Object.fromEntries(
      DEVELOPER_ENVIRONMENT_LANGUAGES.map((language) => {
        const facts = resolver.bindingFacts(language);
        return [language, facts && { executablePath: facts.executablePath, isVenv: facts.source === 'project-venv' }];
      }),
    );
    const java = resolver.bindingFacts('java');
    return derivedTerminalEnvironment({
      ...toolchains,
      javaHome: java && this.javaHomeOf(java.realPath),
      platform: this.#platform,
      baseEnv: this.#ports.env ?? process.env,
      pathWithUserToolDirectories: this.#ports.pathWithUserToolDirectories,
    });
  }

  /**
   * Goes two folders up from the program: "/opt/jdk/bin/java" gives "/opt/jdk" if
   * "/opt/jdk/release" is a file, and null otherwise. It needs the real path, since a link at
   * "/usr/bin/java" would lead to "/usr".
   */
  javaHomeOf(realPath: string): string | null {
    const path = pathForPlatform(this.#platform);
    const folder = path.dirname(realPath);
    const home = path.dirname(folder);
    const isKit =
      path.basename(folder).toLowerCase() === 'bin' && realEnvironmentProbeFs.isFile(path.join(home, 'release'));
    return isKit ? home : null;
  }

  /** Never loads the folder. */
  pythonExecutableForLsp(workspaceRoot: string): string | null {
    return this.#entries.get(this.#idOf(workspaceRoot))?.resolver.bindingExecutable('python') ?? null;
  }

  async discover(folder: string, language: EnvironmentLanguage, signal?: AbortSignal): Promise<DiscoveryFact[]> {
    const { exec, getSelections, searchEnvironment, bundledGoExecutable, homeDir = homedir() } = this.#ports;
    // The first of the three that is present is used whole; they are not merged.
    const env = (await searchEnvironment?.()) ?? this.#ports.env ?? process.env;
    const bundledGo = language === 'go' ? bundledGoExecutable?.() : null;
    return await discoverLanguage(language, {
      workspaceRoot: folder,
      explicitPath: getSelections(folder)[language] ?? null,
      platform: this.#platform,
      pathEnv: env['PATH'] ?? env['Path'],
      env,
      homeDir,
      bundledToolchain: bundledGo ? { executablePath: bundledGo } : null,
      exec,
      signal,
    });
  }

  /**
   * The flag is set first, so no folder can be loaded while the resolvers close. Raising the
   * counter keeps a running activation from publishing.
   */
  dispose(): Promise<void> {
    this.#disposed = true;
    this.#workspaceOperation += 1;
    this.#active = null;
    return this.#retire([...this.#entries.values()]);
  }

  /**
   * Answers with an entry whose first refresh succeeded. Concurrent requests for a folder share
   * one load, and a failed load is retired, so the next request tries anew.
   */
  async #ensureWorkspace(folder: string): Promise<Entry> {
    if (this.#disposed) throw detachedError();
    const entry = this.#entries.get(this.#idOf(folder)) ?? this.#load(folder);
    try {
      await entry.ready;
    } catch (error) {
      // When several callers wait for the same failing load, the first to wake retires the entry
      // and throws the cause; the others find it gone.
      if (!this.#holds(entry)) throw detachedError();
      // The failure of the refresh is the one to tell.
      await this.#retire([entry]).catch(() => undefined);
      throw error;
    }
    if (!this.#holds(entry)) throw detachedError();
    return entry;
  }

  /**
   * Has no await between creating the entry and putting it in the map, so a folder can't get two.
   * The listener is attached before the first refresh starts, so it misses none of its changes.
   */
  #load(folder: string): Entry {
    const { exec, getSelections, onSnapshot, createResolver } = this.#ports;
    const id = this.#idOf(folder);
    const ports: ResolverPorts = {
      workspaceId: id,
      discover: (language, signal) => this.discover(folder, language, signal),
      selectedIdentity: (language) => getSelections(folder)[language] ?? null,
      async probeVersion(language, executablePath, signal) {
        const { args, pattern } = VERSION_PATTERNS[language];
        return (await probeExecutableVersion(exec, executablePath, args, pattern, { signal })).version;
      },
    };
    const resolver = createResolver?.(ports) ?? new ProjectEnvironmentResolver(ports);
    const subscription = resolver.onDidChange((snapshot) => {
      // Compared at each change, because the active folder may switch while this entry stays
      // loaded.
      if (this.#activeFolder !== null && this.#idOf(this.#activeFolder) === id) onSnapshot?.(snapshot);
    });
    const ready = resolver.refresh();
    const entry = { id, folder, resolver, subscription, ready, refreshing: ready };
    this.#entries.set(id, entry);
    return entry;
  }

  async #refresh(entry: Entry): Promise<Snapshot> {
    const snapshot = await searchAgain(entry);
    if (!this.#holds(entry)) throw detachedError();
    return snapshot;
  }

  async #select(entry: Entry, { language, candidateId }: EnvironmentSelectionPatch): Promise<Snapshot> {
    const { resolver, folder } = entry;
    // Looked up before anything is changed, so an unknown candidate is refused with nothing
    // selected or stored.
    const identity = candidateId === null ? null : resolver.identityOf(language, candidateId);
    if (candidateId !== null && identity === null) throw unknownCandidateError();
    const snapshot = resolver.select(language, candidateId);
    this.#ports.persistSelection(folder, language, identity);
    // Searches again only if the resolver, after the choice is stored, still lags behind the
    // selections.
    return resolver.isBehindSelections() ? await this.#refresh(entry) : snapshot;
  }

  /**
   * Raises the counter so that an activation still loading can't bring its folder back. The empty
   * snapshot is published here because no resolver would send it.
   */
  #deactivate(): void {
    this.#workspaceOperation += 1;
    this.#activeFolder = null;
    this.#active = null;
    this.#ports.onSnapshot?.(NO_WORKSPACE_ENVIRONMENT_SNAPSHOT);
  }

  /**
   * Everything but the disposals is done before the promise is returned, so whoever still waits
   * for an entry finds it no longer held. Pass only entries that are held: deletion goes by id and
   * would otherwise remove a newer entry of the same folder.
   */
  #retire(entries: readonly Entry[]): Promise<void> {
    for (const { id, subscription, cancelSearch } of entries) {
      cancelSearch?.();
      this.#entries.delete(id);
      subscription.dispose();
    }
    const disposals = entries.map((entry) => () => entry.resolver.dispose());
    return runConcurrentCleanup('Developer environment cleanup', disposals);
  }

  #holds(entry: Entry): boolean {
    return this.#entries.get(entry.id) === entry;
  }

  #idOf(folder: string): string {
    return workspaceKey(folder, this.#platform);
  }
}
