import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { AgentTaskConsumer } from './contract.ts';
import { closeAgentTaskRef, mintAgentTaskRef } from './records.ts';

interface ProfileRef {
  readonly ref: AgentTaskRef;
  readonly generation: number;
  readonly retired: AgentTaskRef | null;
}

/**
 * A plugin's refs to the tasks of others, which they share with the profile: the current one, and the one before the
 * last change of the task's access list, so that its holder is told of the change.
 */
export class AgentTaskProfileRefs {
  readonly #held = new Map<string, Map<string, ProfileRef>>();

  refFor(consumer: AgentTaskConsumer, taskId: string, generation: number): AgentTaskRef {
    const refs = this.#held.get(consumer.pluginId) ?? new Map<string, ProfileRef>();
    const held = refs.get(taskId);
    if (held?.generation === generation) return held.ref;
    const ref = mintAgentTaskRef(consumer, taskId, generation);
    closeAgentTaskRef(consumer, held?.retired ?? null);
    this.#held.set(consumer.pluginId, refs.set(taskId, { ref, generation, retired: held?.ref ?? null }));
    return ref;
  }

  current(consumerId: string, taskId: string): AgentTaskRef | null {
    return this.#held.get(consumerId)?.get(taskId)?.ref ?? null;
  }

  tasksOf(consumerId: string): string[] {
    return [...(this.#held.get(consumerId)?.keys() ?? [])];
  }

  drop(consumer: AgentTaskConsumer): void {
    for (const held of this.#held.get(consumer.pluginId)?.values() ?? []) close(consumer, held);
    this.#held.delete(consumer.pluginId);
  }

  dropTask(taskId: string, registryOf: (pluginId: string) => Pick<AgentTaskConsumer, 'refs'> | undefined): void {
    for (const [pluginId, refs] of this.#held) {
      const consumer = registryOf(pluginId);
      const held = refs.get(taskId);
      if (consumer && held) close(consumer, held);
      refs.delete(taskId);
    }
  }
}

function close(consumer: Pick<AgentTaskConsumer, 'refs'>, { ref, retired }: ProfileRef): void {
  closeAgentTaskRef(consumer, ref);
  closeAgentTaskRef(consumer, retired);
}
