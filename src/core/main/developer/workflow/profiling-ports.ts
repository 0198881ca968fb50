/** What profiling needs of a window: an owner of runs for each root, git, the tools at hand, and file dialogs. */
import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import { isCommitId } from '#contracts/shared/developer/profiling/evidence.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { SnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import { readsTypeScript } from '../debug/launch/generated-launch.ts';
import { PerRootMap } from '../environment/per-root-map.ts';
import type { DeveloperWorkflow } from './developer-workflow.ts';

export type ProfileGit = Pick<SnapshotGit, 'run'>;

/**
 * What one owner may use. `profilesFor` binds the root into these functions, which is why
 * `authorize` and `environment` take none.
 */
export interface ProfileOwnerPorts {
  readonly workspaceRoot: () => string;
  readonly authorize: (target: string) => string;
  readonly authorizeEntry: (target: string) => string;
  readonly exec: ExecuteProcess;
  readonly environment: () => Promise<Environment>;
  readonly gitRevision: () => Promise<string>;
  readonly revealPath: (target: string) => Promise<void>;
  readonly openPath: (target: string) => Promise<void>;
}

/**
 * All that is asked of an owner here: `retain` calls `stop` once its root is dropped, and waits
 * for the promise without using its value.
 */
export interface ProfileOwner {
  stop(): Promise<unknown>;
}

export interface NativeProfilerTools {
  readonly dotnetTraceExecutable: string | null;
  readonly perfExecutable: string | null;
  readonly wprExecutable: string | null;
  readonly asyncProfilerLibrary: string | null;
}

type ProfiledLanguage = Exclude<EnvironmentLanguage, 'php'>;
/**
 * One key for each language, so `python` gives `pythonExecutable`. `profilingFacts` builds its
 * keys with the same template, and the two must stay alike.
 */
type ToolchainExecutables = Record<`${ProfiledLanguage}Executable`, string | null>;

export interface ProfilingFacts extends NativeProfilerTools, Readonly<ToolchainExecutables> {
  readonly platform: NodeJS.Platform;
  readonly recordingInstance: string;
  readonly nodeReadsTypeScript: boolean;
  /** The person's own tool: it counts only once profiling has found and verified it. */
  readonly pySpyExecutable: null;
}

/** What the profiling feature brings of its own. */
export interface ProfilingCollaborators<Owner extends ProfileOwner> {
  readonly createOwner: (ports: ProfileOwnerPorts) => Owner;
  readonly createSnapshotGit: (options: { executable: string; home: string }) => ProfileGit;
  readonly nativeProfilerTools: (
    selections: Readonly<Record<string, string>>,
    resolveCommand: (command: string) => string | null,
  ) => NativeProfilerTools;
  /**
   * Stands between the host's `openPath`, which answers a string, and the owner's, which answers
   * nothing.
   */
  readonly openProfileArtifact: (
    absolutePath: string,
    ports: { exec: ExecuteProcess; openPath: (target: string) => Promise<string> },
  ) => Promise<void>;
}

export interface ProfilingHostPorts {
  readonly workflow: Pick<
    DeveloperWorkflow,
    'authorizeWithin' | 'resolveToolchain' | 'environment' | 'composeEnvironment'
  >;
  readonly dataDirectory: string;
  /** Null once the window is gone. */
  readonly windowId: () => string | null;
  /**
   * A function, like `windowId`, so that each call of `profilingFacts` reads the present value and
   * not the one from construction.
   */
  readonly profilerSelections: () => Readonly<Record<string, string>>;
  readonly resolveUserTool: (command: string) => string | null;
  readonly authorizeEntry: (target: string) => string;
  readonly exec: ExecuteProcess;
  readonly reveal: (target: string) => Promise<void>;
  readonly openPath: (target: string) => Promise<string>;
  readonly chooseFile: (title: string) => Promise<readonly string[] | null>;
}

/**
 * The type rejects a wrong entry but does not notice a missing one. A language added to
 * `ProfiledLanguage` must be added here too, or its executable stays undefined behind the cast in
 * `profilingFacts`.
 */
const PROFILED_LANGUAGES: readonly ProfiledLanguage[] = ['python', 'go', 'node', 'dotnet', 'java'];
/** An object name and a line end; a profile does not wait long for it. */
const REVISION_LIMITS = { maxBytes: 128, timeoutMs: 3000 };

export class ProfilingPorts<Owner extends ProfileOwner> {
  readonly #host: ProfilingHostPorts;
  readonly #collaborators: ProfilingCollaborators<Owner>;
  /**
   * At most one owner for each root. An owner stays until `retain` is called without its root.
   */
  readonly #owners = new PerRootMap<Owner>();

  constructor(host: ProfilingHostPorts, collaborators: ProfilingCollaborators<Owner>) {
    this.#host = host;
    this.#collaborators = collaborators;
  }

  /** With a home of its own, so that none of the person's settings runs a program. */
  readonly profileGit = (): ProfileGit => {
    const executable = this.#host.resolveUserTool('git');
    if (executable === null) throw new Error('Git evidence is unavailable');
    const home = path.join(this.#host.dataDirectory, 'git-home');
    // `recursive` lets later calls find the folder in place without failing. The mode, which
    // admits only the owner on POSIX systems, applies when the folder is created and does not
    // change an existing one.
    mkdirSync(home, { recursive: true, mode: 0o700 });
    return this.#collaborators.createSnapshotGit({ executable, home });
  };

  /**
   * Looks up, creates and stores without an await in between, so two callers cannot end up with
   * different owners for one root.
   */
  readonly profilesFor = (root: string): Owner => {
    const { workflow, authorizeEntry, exec, reveal, openPath } = this.#host;
    const owner =
      this.#owners.get(root) ??
      this.#collaborators.createOwner({
        workspaceRoot: () => root,
        authorize: (target) => workflow.authorizeWithin(target, root),
        authorizeEntry,
        exec,
        // Composed anew whenever the owner asks, so a toolchain selected later reaches the next
        // profile without a new owner.
        environment: () => workflow.composeEnvironment({ workspaceRoot: root }),
        gitRevision: () => this.#gitRevision(root),
        revealPath: reveal,
        openPath: (target) => this.#collaborators.openProfileArtifact(target, { exec, openPath }),
      });
    this.#owners.set(root, owner);
    return owner;
  };

  /**
   * Compares the object and not just the root. After a root was closed and opened again, work that
   * still holds the earlier owner gets false, as it does while the root has no owner.
   */
  readonly profileOwnerIsCurrent = (root: string, owner: Owner): boolean => this.#owners.get(root) === owner;

  /** A toolchain that no longer answers counts as not selected. */
  readonly profilingFacts = async (root: string, signal?: AbortSignal): Promise<ProfilingFacts> => {
    const { workflow, windowId, profilerSelections, resolveUserTool } = this.#host;
    signal?.throwIfAborted();
    // A failure here rejects the whole call, whereas a failure in the loop below costs only the
    // one language.
    await workflow.environment.snapshotFor(root);
    const executables: Partial<ToolchainExecutables> = {};
    let nodeReadsTypeScript = false;
    for (const language of PROFILED_LANGUAGES) {
      const facts = await workflow.resolveToolchain(root, language, signal).catch(() => null);
      // The catch above also swallows the rejection of an aborted lookup. Without this check an
      // abort would look like a toolchain that is not selected, and the loop would go on.
      signal?.throwIfAborted();
      executables[`${language}Executable`] = facts?.executablePath ?? null;
      if (language === 'node') nodeReadsTypeScript = readsTypeScript(facts?.version ?? null);
    }
    // The name depends only on window and root, so repeated calls for the same pair agree while
    // another window or root gets a different one. `VornProfile` and 24 hex digits make 35
    // characters. Once the window is gone, `closed` takes the place of its id, so the name then
    // differs from the one used while it was open.
    const instance = createHash('sha256').update(`${windowId() ?? 'closed'}:${root}`);
    return {
      ...(executables as ToolchainExecutables),
      ...this.#collaborators.nativeProfilerTools(profilerSelections(), resolveUserTool),
      platform: process.platform,
      recordingInstance: `VornProfile${instance.digest('hex').slice(0, 24)}`,
      nodeReadsTypeScript,
      pySpyExecutable: null,
    };
  };

  readonly pickProfilerTool = (tool: string): Promise<string | null> => this.#pick(t('profiles.selectTool', { tool }));

  readonly pickPySpyExecutable = (): Promise<string | null> => this.#pick(t('menu.selectPySpy'));

  /** Stops the owners of all other roots. */
  retain(roots: readonly string[]): Promise<void> {
    // The owners are taken out of the map first and then stopped together, so one that fails to
    // stop does not remain registered. An empty list of roots stops every owner.
    const stops = this.#owners.retain(roots).map((owner) => () => owner.stop());
    return runConcurrentCleanup('Stopping profiles', stops);
  }

  async #pick(title: string): Promise<string | null> {
    // A cancelled dialog (null) and an empty choice both give null; of several files the first
    // counts.
    return (await this.#host.chooseFile(title))?.[0] ?? null;
  }

  async #gitRevision(root: string): Promise<string> {
    // Git prints 40 hex digits for SHA-1 or 64 for SHA-256, plus a line end: 41 or 65 bytes, both
    // within the limit of 128.
    const output = await this.profileGit().run(['rev-parse', '--verify', 'HEAD'], { cwd: root, ...REVISION_LIMITS });
    const revision = new TextDecoder().decode(output).trim();
    // Checked after trimming, since the line end is not part of the id. Any other output fails
    // here instead of being recorded as a revision.
    if (!isCommitId(revision)) throw new Error('Profile git revision is unavailable');
    return revision;
  }
}
