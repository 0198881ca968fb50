import {
  parseDurableAgentTaskEntries,
  type DurableAgentTaskEntry,
} from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import type { AgentTaskDurableStore } from './contract.ts';
import { agentTaskDocument, StoredTasks } from './stored-tasks.ts';

export const AGENT_TASKS_KEY = 'vorn.agent-tasks';

/**
 * Tasks in the page's own storage. It ends with the application's run, so a window takes the host's store
 * (`neutralTaskStore`) where there is one.
 */
export function createBrowserAgentTaskDurableStore(
  storage: Pick<Storage, 'getItem' | 'setItem'>,
): AgentTaskDurableStore {
  const tasks = new StoredTasks();
  function load(): readonly DurableAgentTaskEntry[] {
    try {
      return parseDurableAgentTaskEntries(storage.getItem(AGENT_TASKS_KEY)) ?? [];
    } catch {
      return [];
    }
  }
  return {
    load: () => tasks.join([], load()),
    save(entries, removed = []) {
      // Refused as it is given, so that the caller can take its change back.
      agentTaskDocument(entries);
      tasks.remove(removed);
      const joined = tasks.join(entries, load());
      const written = tasks.writing(joined);
      storage.setItem(AGENT_TASKS_KEY, agentTaskDocument(joined));
      written();
    },
  };
}
