/** For tests: a content store over a fresh folder, and the rows that name its blobs. */
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { AGENT_TASK_CONTENT_RECOVERY_GRACE_MS } from './limits.ts';
import { AgentTaskContentStore } from './store.ts';

const TIB = 2 ** 40;

export const TEXT_FACTS = { mediaType: 'text/plain', displayName: null } as const;

/** One process's store. Its clock moves on with `later`, past the time in which a new blob waits for its row. */
export function testContent(folder = temporaryFolder()) {
  let time = 1_000_000_000_000;
  const store = new AgentTaskContentStore(
    folder,
    () => ({ freeBytes: TIB, capacityBytes: TIB }),
    () => time,
  );
  return {
    folder,
    store,
    later: () => {
      time += AGENT_TASK_CONTENT_RECOVERY_GRACE_MS + 1;
    },
  };
}
