/*
 * Runs a configuration with its task before and its task after, and starts compounds as groups of
 * such runs. Preparing checks the catalogue, runs the first task and remembers the later one under
 * the run token; launching takes it up again and runs it once the program has ended. Each member
 * of a compound has its own run controller and tasks, but shares this path and the store of later
 * tasks. Since a stop, a newer compound or a change of workspace can come during any wait, the
 * steps check again before they go on.
 */
import type { CompoundConfiguration } from '#contracts/shared/developer/compounds.ts';
import type { RunConfigurationCatalog } from '#contracts/shared/developer/run-configurations.ts';
import { ConfigurationTasks } from '../configuration-tasks.ts';
import { isUnderWay, type RunHandle } from '../run-handle.ts';
import type { TaskPort } from '../task-port.ts';
import {
  type PreparedRun,
  RUN_CANCELLED,
  type RunPorts,
  type RunPreparation,
  type RunRequest,
  type RunSnapshot,
} from './contract.ts';
import { RunController } from './run-controller.ts';

export interface ConfigurationRunsPorts extends RunPorts {
  readonly catalog: (root: string) => Promise<RunConfigurationCatalog>;
  readonly current: (root: string, revision: number) => boolean;
  /** Relative to the root. */
  readonly activeFile: (root: string) => string | null;
  /** A member of a compound has changed. */
  readonly changed: () => void;
  readonly failed: (error: unknown) => void;
}

/** The catalogue that a compound was chosen from. */
export interface CompoundRequest {
  readonly workspaceRoot: string;
  readonly workspaceGeneration: number;
  readonly digest: string;
}

/**
 * What the later task needs, kept from the time of preparing: by the end of the program another
 * file may be active.
 */
interface PostTask {
  readonly root: string;
  readonly revision: number;
  readonly file: string | null;
  readonly label: string;
}

/**
 * One start of a compound. Once stopped is set it stays set; a restart makes a new group.
 */
interface Group {
  readonly definition: CompoundConfiguration;
  readonly request: CompoundRequest;
  readonly tasks: ConfigurationTasks;
  readonly members: { readonly controller: RunController; readonly tasks: ConfigurationTasks }[];
  stopped: boolean;
}

/** A prepared run is launched or discarded at once, so few ever wait. */
const MAX_POST_TASKS = 8;

/** Runs configurations between their tasks, alone or as one compound at a time. */
export class ConfigurationRuns {
  readonly #ports: ConfigurationRunsPorts;
  readonly #tasks = new ConfigurationTasks();
  /** By run token. */
  readonly #postTasks = new Map<string, PostTask>();
  #taskPort: TaskPort | undefined;
  #group: Group | undefined;
  #disposed = false;

  constructor(ports: ConfigurationRunsPorts) {
    this.#ports = ports;
  }

  /**
   * Must come before a compound starts, because a group's tasks take the port only when they are
   * created.
   */
  connect(port: TaskPort): void {
    this.#taskPort = port;
    this.#tasks.connect(port);
  }

  prepare(request: RunRequest): Promise<RunPreparation> {
    return this.#prepareWith(this.#tasks, request, this.#ports.activeFile(request.workspaceRoot));
  }

  /** The configuration's task for afterwards runs once, when the program has ended. */
  launch(prepared: PreparedRun): RunHandle | null {
    const post = this.#postTasks.get(prepared.runToken);
    // Taken out before launching, so that a launch that fails leaves nothing behind.
    this.#postTasks.delete(prepared.runToken);
    const handle = this.#ports.launch(prepared);
    if (!handle || !post) return handle;
    const { root, revision, file, label } = post;
    const follow = (): void => {
      if (isUnderWay(handle.snapshot().state)) return;
      // Ends the subscription first, so that a further change of the handle cannot run the task a
      // second time.
      subscription.dispose();
      this.#tasks.after(root, label, file, () => this.#isCurrent(root, revision)).catch(this.#ports.failed);
    };
    const subscription = handle.onDidChange(follow);
    // The program may have ended before the subscription began, and then no change would report
    // it.
    follow();
    return handle;
  }

  discard(runToken: string): Promise<void> {
    this.#postTasks.delete(runToken);
    return this.#ports.discard(runToken);
  }

  cancelPre(): Promise<void> {
    return this.#tasks.cancelPre();
  }

  /** Starts the members one after another. A compound that has changed since it was chosen does not start. */
  async startCompound(request: CompoundRequest, definition: CompoundConfiguration): Promise<void> {
    const { workspaceRoot: root, workspaceGeneration: revision, digest } = request;
    // The members' terminals will take the place of the editor.
    const file = this.#ports.activeFile(root);
    const previous = this.#group;
    const group: Group = { definition, request, tasks: this.#newTasks(), members: [], stopped: false };
    // Set before the first wait, so that of two overlapping starts the later one owns the field
    // and the earlier one finds itself outdated.
    this.#group = group;
    // The new compound goes on only when the previous one's tasks are cancelled and its members
    // disposed.
    if (previous) await this.#disposeGroup(previous);
    const isCurrent = (): boolean => this.#group === group && !group.stopped && this.#isCurrent(root, revision);
    const catalog = await this.#ports.catalog(root);
    if (!isCurrent() || catalog.kind !== 'ok' || catalog.digest !== digest) return;
    // Compares the whole definition as JSON, so a compound of the same name with other members
    // does not count as the chosen one.
    if (!catalog.compounds?.some((each) => JSON.stringify(each) === JSON.stringify(definition))) return;
    if (!(await group.tasks.before(root, definition.preLaunchTask, file, isCurrent))) return;
    for (const name of definition.configurations) {
      if (!isCurrent()) return;
      const { status } = await this.#addMember(group, file, isCurrent).run({ ...request, kind: 'configuration', name });
      // Stopping the group makes isCurrent false, so the loop ends at its next turn and the
      // remaining members are not started.
      if (status === 'failed' && !group.stopped) await this.#stopGroup(group);
    }
  }

  /** The compound of the same name, as the project defines it now. */
  async restartCompound(revision: number): Promise<void> {
    if (!this.#group) return;
    const { request, definition } = this.#group;
    const catalog = await this.#ports.catalog(request.workspaceRoot);
    // Tested with the caller's revision, not that of the earlier start, which may be outdated by
    // now.
    if (catalog.kind !== 'ok' || !this.#isCurrent(request.workspaceRoot, revision)) return;
    // Found by name alone, so an edited definition is accepted; the fresh digest then lets it pass
    // the checks in startCompound.
    const again = catalog.compounds?.find(({ name }) => name === definition.name);
    if (again) await this.startCompound({ ...request, workspaceGeneration: revision, digest: catalog.digest }, again);
  }

  compoundSnapshots(): RunSnapshot[] {
    return this.#group?.members.map(({ controller }) => controller.snapshot()) ?? [];
  }

  async stopCompound(): Promise<void> {
    if (this.#group) await this.#stopGroup(this.#group);
  }

  revealCompound(): boolean {
    // Shows the member added last; false when there is none.
    return this.#group?.members.at(-1)?.controller.reveal() ?? false;
  }

  async dispose(): Promise<void> {
    const group = this.#group;
    // Set before any wait: from here on #isCurrent is false, so pending preparations and later
    // tasks see that they are outdated.
    this.#disposed = true;
    this.#group = undefined;
    this.#postTasks.clear();
    await Promise.all([this.cancelPre(), group && this.#disposeGroup(group)]);
  }

  async #prepareWith(tasks: ConfigurationTasks, request: RunRequest, file: string | null): Promise<RunPreparation> {
    const { workspaceRoot: root, workspaceGeneration: revision } = request;
    const isCurrent = (): boolean => this.#isCurrent(root, revision);
    if (!isCurrent()) return RUN_CANCELLED;
    // Other kinds of run have no tasks around them and skip the catalogue.
    if (request.kind !== 'configuration') return await this.#ports.prepare(request);
    const catalog = await this.#ports.catalog(root);
    // A differing digest means that the configurations have changed since this one was chosen, so
    // the name may now stand for something else.
    if (!isCurrent() || catalog.kind !== 'ok' || catalog.digest !== request.digest) {
      return { ok: false, failureCode: 'run_configuration_stale' };
    }
    const summary = catalog.summaries.find(({ name }) => name === request.name);
    if (!summary) return { ok: false, failureCode: 'run_configuration_invalid' };
    // The task may run for long, so the workspace is checked once more even after it has
    // succeeded.
    if (!(await tasks.before(root, summary.preLaunchTask, file, isCurrent)) || !isCurrent()) return RUN_CANCELLED;
    const answer = await this.#ports.prepare(request);
    if (answer.ok && summary.postDebugTask !== undefined) {
      // A Map yields its keys in insertion order, so the oldest go first. With 8 waiting, one is
      // removed, and the new entry makes it 8 again.
      for (const oldest of this.#postTasks.keys()) {
        if (this.#postTasks.size >= MAX_POST_TASKS) this.#postTasks.delete(oldest);
      }
      this.#postTasks.set(answer.prepared.runToken, { root, revision, file, label: summary.postDebugTask });
    }
    return answer;
  }

  /**
   * Gives the member its own tasks, so that cancelling them does not touch those of a single run.
   */
  #addMember(group: Group, file: string | null, isCurrent: () => boolean): RunController {
    const tasks = this.#newTasks();
    const controller = new RunController({
      // Checked here and again at launch, since the group can be stopped while the member prepares
      // or between the two.
      prepare: async (request) => (isCurrent() ? await this.#prepareWith(tasks, request, file) : RUN_CANCELLED),
      discard: (runToken) => this.discard(runToken),
      launch: (prepared) => (isCurrent() ? this.launch(prepared) : null),
    });
    // Added before its run begins, so that stopping the group also reaches a member that is still
    // preparing.
    group.members.push({ controller, tasks });
    controller.onDidChange(({ status }) => {
      this.#ports.changed();
      const endsAll = group.definition.stopAll && !isUnderWay(status);
      // Stopping the others changes their status too. The flag is set as soon as #stopGroup is
      // called, so those changes do not start another stop.
      if (endsAll && !group.stopped) this.#stopGroup(group).catch(this.#ports.failed);
    });
    return controller;
  }

  async #stopGroup(group: Group): Promise<void> {
    // Set before the first wait, so that no further member starts meanwhile.
    group.stopped = true;
    // The group stands in the list beside its members because it has tasks of its own. Tasks are
    // cancelled before programs are stopped, and one failure does not hold up the rest.
    await Promise.allSettled([group, ...group.members].map(({ tasks }) => tasks.cancelPre()));
    await Promise.allSettled(group.members.map(({ controller }) => controller.stop()));
  }

  async #disposeGroup(group: Group): Promise<void> {
    // Follows the order of #stopGroup, but disposes the controllers, as the group will not be
    // shown again.
    group.stopped = true;
    await Promise.allSettled([group, ...group.members].map(({ tasks }) => tasks.cancelPre()));
    await Promise.allSettled(group.members.map(({ controller }) => controller.dispose()));
  }

  #newTasks(): ConfigurationTasks {
    const tasks = new ConfigurationTasks();
    if (this.#taskPort) tasks.connect(this.#taskPort);
    return tasks;
  }

  #isCurrent(root: string, revision: number): boolean {
    return !this.#disposed && this.#ports.current(root, revision);
  }
}
