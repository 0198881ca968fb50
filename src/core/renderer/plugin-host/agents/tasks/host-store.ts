import {
  NEUTRAL_TASK_STORE_OWNER,
  parseDurableAgentTaskEntries,
  type DurableAgentTaskEntry,
} from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import type { AgentLedgerPublication, AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { AgentTaskRefusedError, type AgentTaskDurableStore } from './contract.ts';
import { STORE_RETRIES } from './limits.ts';
import { agentTaskDocument, StoredTasks } from './stored-tasks.ts';

type Entries = readonly DurableAgentTaskEntry[];

export interface NeutralTaskStorePorts {
  read(): Promise<AgentLedgerRead>;
  publish(expected: string | null, text: string): Promise<AgentLedgerPublication>;
  /** Tells of a new digest, also of one that this window has written. */
  onChanged(listener: (digest: string) => void): () => void;
  failed(error: unknown): void;
}

/** What the window knows of the stored document of one project. */
class Project {
  readonly tasks = new StoredTasks();
  local: Entries = [];
  stored: AgentLedgerRead & { readonly entries: Entries } = { text: null, digest: null, entries: [] };
  /** Why nothing can be stored now. */
  failure: unknown = null;
}

/**
 * The agent tasks of the open project, in the host. A save is taken at once and written in the background, over what
 * other windows have written meanwhile. While the document can't be read or written, every save is refused.
 */
export class HostAgentTaskStore implements AgentTaskDurableStore {
  readonly ready: Promise<Entries>;
  readonly #ports: NeutralTaskStorePorts;
  readonly #listeners = new Set<(entries: Entries) => void>();
  readonly #unsubscribe: () => void;
  readonly #first = Promise.withResolvers<Entries>();
  #project: Project | null = null;
  #work: Promise<void> = Promise.resolve();

  constructor(ports: NeutralTaskStorePorts) {
    this.#ports = ports;
    this.ready = this.#first.promise;
    this.#unsubscribe = ports.onChanged((digest) => {
      const project = this.#project;
      if (project && digest !== project.stored.digest) this.#queue(project, true);
    });
  }

  /** It has none before its first answer. */
  load(): Entries {
    return [];
  }

  save(entries: Entries, removed: readonly string[] = []): void {
    const project = this.#project;
    if (!project) throw new AgentTaskRefusedError('task_store_unavailable');
    agentTaskDocument(entries);
    if (project.failure !== null) {
      // The next save may find the store well again.
      this.#queue(project, true);
      throw new AgentTaskRefusedError('task_store_unavailable', { cause: project.failure });
    }
    project.local = entries;
    project.tasks.remove(removed);
    this.#queue(project, false);
  }

  onChanged(listener: (entries: Entries) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Reads the tasks of the project that the window shows now. */
  open(): void {
    const project = (this.#project ??= new Project());
    this.#queue(project, true);
  }

  /** Before the window leaves the project: writes what is still to be written, and forgets the tasks. */
  async close(): Promise<void> {
    for (let work; work !== this.#work; await work) work = this.#work;
    this.#project = null;
  }

  dispose(): void {
    this.#unsubscribe();
    this.#listeners.clear();
    this.#project = null;
  }

  #queue(project: Project, readsAgain: boolean): void {
    this.#work = this.#work.then(async () => {
      if (this.#project !== project) return;
      try {
        if (readsAgain) await this.#read(project);
        await this.#publish(project);
        project.failure = null;
      } catch (error) {
        if (this.#project !== project) return;
        project.failure = error;
        this.#first.resolve(project.local);
        this.#ports.failed(error);
      }
    });
  }

  async #read(project: Project): Promise<void> {
    const stored = await this.#ports.read();
    if (this.#project !== project) return;
    const entries = parseDurableAgentTaskEntries(stored.text);
    if (!entries) throw new AgentTaskRefusedError('task_store_damaged');
    const isNews = stored.text !== project.stored.text;
    project.stored = { ...stored, entries };
    project.local = project.tasks.join(project.local, entries);
    this.#first.resolve(project.local);
    // What this leads to may be saved before it returns.
    if (isNews) for (const listener of this.#listeners) listener(project.local);
  }

  async #publish(project: Project): Promise<void> {
    for (let retries = 0; retries < STORE_RETRIES; retries += 1) {
      const { stored } = project;
      const entries = project.tasks.join(project.local, stored.entries);
      const text = agentTaskDocument(entries);
      if (text === stored.text || (stored.text === null && entries.length === 0)) return;
      const written = project.tasks.writing(entries);
      const answer = await this.#ports.publish(stored.digest, text);
      if (this.#project !== project) return;
      if (answer.ok) {
        project.stored = { text, digest: answer.digest, entries };
        written();
        return;
      }
      if (answer.code !== 'ledger_concurrent_owner') throw new AgentTaskRefusedError(answer.code);
      await this.#read(project);
    }
    throw new AgentTaskRefusedError('ledger_concurrent_owner');
  }
}

/** None with a host that keeps no tasks. */
export function neutralTaskStore(
  api: Partial<Pick<HostApi, 'agentTasksRead' | 'agentTasksPublish' | 'onAgentLedgerChanged'>> | undefined,
  failed: (error: unknown) => void,
): HostAgentTaskStore | null {
  const { agentTasksRead: read, agentTasksPublish: publish, onAgentLedgerChanged: onLedgerChanged } = api ?? {};
  if (!read || !publish || !onLedgerChanged) return null;
  return new HostAgentTaskStore({
    read: () => read(),
    publish: (expected, text) => publish(expected, text),
    onChanged: (listener) =>
      onLedgerChanged(({ pluginId, digest }) => {
        if (pluginId === NEUTRAL_TASK_STORE_OWNER) listener(digest);
      }),
    failed,
  });
}
