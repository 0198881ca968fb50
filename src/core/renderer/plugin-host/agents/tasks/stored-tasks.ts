import {
  AGENT_TASK_DURABLE_FORMAT,
  PLUGIN_TASK_STORE_LIMITS as LIMITS,
  type DurableAgentTaskEntry,
} from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { AgentTaskRefusedError } from './contract.ts';
import { endedTasks, isFurtherAlong } from './records.ts';

/** The document that all windows of a project share. Throws for more than it may hold. */
export function agentTaskDocument(entries: readonly DurableAgentTaskEntry[]): string {
  const text =
    entries.length > LIMITS.tasks ? null : JSON.stringify({ schemaVersion: AGENT_TASK_DURABLE_FORMAT, entries });
  if (text === null || utf8Length(text) > LIMITS.storeBytes)
    throw new AgentTaskRefusedError('task_store_capacity_exceeded');
  return text;
}

/**
 * The stored tasks with this window's own. Of two copies the one that is further along stays, and in a tie the own.
 * When both windows took the last place, ended tasks go.
 */
export function mergeEntries(
  local: readonly DurableAgentTaskEntry[],
  remote: readonly DurableAgentTaskEntry[],
  removed: ReadonlySet<string>,
): DurableAgentTaskEntry[] {
  const merged = new Map(remote.filter(({ id }) => !removed.has(id)).map((entry) => [entry.id, entry]));
  for (const entry of local) {
    const other = merged.get(entry.id);
    if (!other || !isFurtherAlong(other.authority, entry.authority)) merged.set(entry.id, entry);
  }
  for (const { id } of merged.size > LIMITS.tasks ? endedTasks([...merged.values()]) : []) {
    if (merged.size > LIMITS.tasks) merged.delete(id);
  }
  return [...merged.values()].slice(0, LIMITS.tasks);
}

/**
 * Joins this window's tasks with the stored ones again and again, and remembers who has deleted what. Without that, a
 * task that one window deletes would come back with the next save of another.
 */
export class StoredTasks {
  #known: ReadonlySet<string> = new Set();
  readonly #removedHere = new Set<string>();
  readonly #removedElsewhere = new Set<string>();

  remove(ids: readonly string[]): void {
    for (const id of ids) this.#removedHere.add(id);
  }

  join(local: readonly DurableAgentTaskEntry[], stored: readonly DurableAgentTaskEntry[]): DurableAgentTaskEntry[] {
    const present = new Set(stored.map(({ id }) => id));
    for (const id of this.#known) if (!present.has(id)) this.#removedElsewhere.add(id);
    this.#known = present;
    const own = local.filter(({ id }) => !this.#removedElsewhere.has(id));
    return mergeEntries(own, stored, this.#removedHere);
  }

  /** Call it before the write. The answer is for when the write has succeeded. */
  writing(entries: readonly DurableAgentTaskEntry[]): () => void {
    const removed = [...this.#removedHere];
    return () => {
      this.#known = new Set(entries.map(({ id }) => id));
      for (const id of removed) this.#removedHere.delete(id);
    };
  }
}
