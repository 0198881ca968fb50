import { ConfigurationTasks } from '../configuration-tasks.ts';
import type { TaskPort } from '../task-port.ts';
import { type CompoundGroup, CompoundSessions } from './compound-sessions.ts';

export interface DebugConfigurationLifecyclePorts {
  readonly stop: (sessionId: string) => Promise<unknown>;
  /** Whether the window still has that root, at that revision of its folders. */
  readonly current: (root: string, revision: number) => boolean;
  readonly failed: (error: unknown) => void;
}

type Configuration = Readonly<Record<string, unknown>>;
type ActiveFile = string | null | undefined;

interface PostRecord {
  readonly root: string;
  readonly revision: number;
  readonly file: ActiveFile;
  readonly label: unknown;
}

/** What happens around a window's debug sessions: the task before, the task after, and the stop of a compound. */
export class DebugConfigurationLifecycle {
  readonly compounds = new CompoundSessions();
  readonly #tasks = new ConfigurationTasks();
  readonly #posts = new Map<string, PostRecord>();
  readonly #ports: DebugConfigurationLifecyclePorts;

  constructor(ports: DebugConfigurationLifecyclePorts) {
    this.#ports = ports;
  }

  connect(port: TaskPort): void {
    this.#tasks.connect(port);
  }

  /** Whether the launch may go on. */
  before(root: string, configuration: Configuration, file: ActiveFile, current: () => boolean): Promise<boolean> {
    return this.#tasks.before(root, configuration['preLaunchTask'], file, current);
  }

  /** False when the session's group no longer takes it. */
  present(
    sessionId: string,
    root: string,
    revision: number,
    file: ActiveFile,
    configuration: Configuration,
    group?: CompoundGroup,
  ): boolean {
    if (group && !this.compounds.add(group, sessionId)) return false;
    this.#posts.set(sessionId, { root, revision, file, label: configuration['postDebugTask'] });
    return true;
  }

  /** Settles when its siblings have stopped and its task has been started. Never rejects. */
  async ended(sessionId: string): Promise<void> {
    const { stop, current, failed } = this.#ports;
    const post = this.#posts.get(sessionId);
    this.#posts.delete(sessionId);
    await Promise.allSettled(this.compounds.ended(sessionId).map(async (sibling) => await stop(sibling)));
    if (!post) return;
    await this.#tasks.after(post.root, post.label, post.file, () => current(post.root, post.revision)).catch(failed);
  }

  cancelPre(): Promise<void> {
    return this.#tasks.cancelPre();
  }

  async dispose(): Promise<void> {
    this.#posts.clear();
    this.compounds.clear();
    await this.cancelPre().catch(this.#ports.failed);
  }
}
