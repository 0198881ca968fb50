/** The search indexes of the projects that are in use, each opened at its first use and made anew when it is damaged. */
import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { type AgentSessionRecord, isFinalSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { isStateKey } from '../../../workspace/store/state-directory.ts';
import { ALWAYS_CURRENT } from '../../content/currency.ts';
import { taskContentNamespace } from '../../content/namespace.ts';
import type { SessionMessage, SessionTexts } from '../host/contract.ts';
import type { SessionTranscript } from '../transcripts/transcript.ts';
import { DAMAGE_CODES, SEARCH_TRIES } from './limits.ts';
import { SessionSearchIndex, type SearchedSession, type SessionSearchResult } from './search-index.ts';
import { TranscriptMessages } from './transcript-messages.ts';

export interface SessionSearch extends SessionTexts {
  search(ownerId: string, projectKey: string, query: unknown): Promise<SessionSearchResult>;
  /** Removes what the owner's ledger no longer has. */
  retainOwner(ownerId: string, projectKey: string, taskIds: ReadonlySet<string>): void;
  close(): void;
}

export interface SessionSearchPorts {
  /** The tasks that an owner has now, with their sessions. It may throw. */
  readonly tasksOf: (ownerId: string, projectKey: string) => readonly SearchedTask[];
  readonly transcript: Pick<SessionTranscript, 'readAsync'>;
  readonly report: (code: string, error: unknown) => void;
}

type SearchedTask = Pick<TaskLedgerRecord, 'task' | 'session'>;

interface OpenIndex {
  readonly index: SessionSearchIndex;
  /** The sessions of which the index has all that their transcripts have. */
  readonly complete: Set<string>;
}

function isDamage(error: unknown): boolean {
  const { errcode } = error as { readonly errcode?: unknown };
  // The lowest byte is the kind of the failure.
  return typeof errcode === 'number' && DAMAGE_CODES.has(errcode & 0xff);
}

/** A session that has ended meanwhile may have said more. */
function stageOf({ ownerId, taskId, attemptId, state }: AgentSessionRecord): string {
  return JSON.stringify([ownerId, taskId, attemptId, isFinalSessionState(state)]);
}

export function createSessionSearch(directory: string, ports: SessionSearchPorts): SessionSearch {
  const { tasksOf, transcript, report } = ports;
  const indexes = new Map<string, OpenIndex>();
  const fillings = new Map<string, Promise<number>>();
  let isClosed = false;

  function opened(projectKey: string): OpenIndex {
    const known = indexes.get(projectKey);
    if (known) return known;
    if (isClosed || !isStateKey(projectKey)) throw new Error('session_search_project_invalid');
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    const file = path.join(directory, `${projectKey}.sqlite`);
    const open = { index: new SessionSearchIndex(file, projectKey), complete: new Set<string>() };
    indexes.set(projectKey, open);
    return open;
  }

  function forget(projectKey: string): void {
    const open = indexes.get(projectKey);
    indexes.delete(projectKey);
    open?.index.close();
  }

  /** All that an index has is in the transcripts as well, so a damaged one is given up. */
  function using<Result>(projectKey: string, work: (open: OpenIndex) => Result): Result {
    // Another instance may have made it anew already.
    for (const isLast of [false, true]) {
      try {
        return work(opened(projectKey));
      } catch (error) {
        if (!isDamage(error)) throw error;
        forget(projectKey);
        if (!isLast) continue;
        report('session_search_index_damaged', error);
      }
    }
    for (const end of ['', '-wal', '-shm']) {
      rmSync(path.join(directory, `${projectKey}.sqlite${end}`), { force: true, recursive: true });
    }
    return work(opened(projectKey));
  }

  function sessionOf({ ownerId, projectKey, taskId }: AgentSessionRecord, tasks = tasksOf(ownerId, projectKey)) {
    const title = tasks.find(({ task }) => task.id === taskId)?.task.presentation.title ?? taskId;
    return { ownerId, taskId, title, native: false };
  }

  /** Adds what the index does not have: after a turn that was cut off, and of an index that was lost. */
  async function complete(session: SearchedSession, record: AgentSessionRecord): Promise<void> {
    const { ownerId, projectKey, taskId, lastSeq } = record;
    const open = using(projectKey, (each) => each);
    const messages = new TranscriptMessages(open.index.seen(ownerId, taskId));
    if (messages.seen >= lastSeq) return;
    const namespace = taskContentNamespace(ownerId, taskId, projectKey);
    for (const segment of record.transcript) {
      if (segment.lastSeq <= messages.seen) continue;
      const rows = await transcript.readAsync(namespace, [segment], ALWAYS_CURRENT);
      open.index.add(session, messages.read(rows.map(({ event }) => event)));
    }
    if (isFinalSessionState(record.state)) open.index.add(session, messages.rest());
    open.index.markSeen(ownerId, taskId, messages.seen);
  }

  /** Answers of how many sessions something is missing. */
  async function fill(projectKey: string, tasks: readonly SearchedTask[]): Promise<number> {
    let missing = 0;
    for (const { session } of tasks) {
      if (!session || using(projectKey, (open) => open.complete.has(stageOf(session)))) continue;
      try {
        await complete(sessionOf(session, tasks), session);
        using(projectKey, (open) => open.complete.add(stageOf(session)));
      } catch (error) {
        if (isClosed) throw error;
        // The next search tries it again.
        missing += 1;
        if (!isDamage(error)) report('session_search_index_failed', error);
      }
    }
    return missing;
  }

  function filled(ownerId: string, projectKey: string, tasks: readonly SearchedTask[]): Promise<number> {
    const key = JSON.stringify([ownerId, projectKey]);
    const filling = fillings.get(key) ?? fill(projectKey, tasks).finally(() => fillings.delete(key));
    fillings.set(key, filling);
    return filling;
  }

  return {
    index(record, messages: readonly SessionMessage[]) {
      const { attemptId, generation, projectKey } = record;
      const texts = messages.map((message) => ({ ...message, attemptId, generation }));
      try {
        using(projectKey, ({ index }) => index.add(sessionOf(record), texts));
      } catch (error) {
        // The next search reads them from the transcript.
        indexes.get(projectKey)?.complete.clear();
        report('session_search_index_failed', error);
      }
    },
    degraded(record) {
      try {
        using(record.projectKey, ({ index }) => index.markDegraded(sessionOf(record)));
      } catch (error) {
        report('session_search_index_failed', error);
      }
    },
    async search(ownerId, projectKey, query) {
      let tasks: readonly SearchedTask[] | null = null;
      try {
        tasks = tasksOf(ownerId, projectKey);
      } catch {
        // Nobody can tell what is gone.
      }
      for (let tries = 1; ; tries += 1) {
        const before = using(projectKey, (open) => open);
        const missing = tasks ? await filled(ownerId, projectKey, tasks) : 0;
        const found = using(projectKey, ({ index }) => {
          // A task may have been deleted while the index was closed.
          if (tasks) index.retainOwner(ownerId, new Set(tasks.map(({ task }) => task.id)));
          return index.search(query, ownerId);
        });
        // Its damage may have shown itself only now.
        if (before === indexes.get(projectKey) || tries === SEARCH_TRIES)
          return { ...found, degraded: found.degraded + missing };
      }
    },
    retainOwner(ownerId, projectKey, taskIds) {
      if (indexes.has(projectKey)) using(projectKey, ({ index }) => index.retainOwner(ownerId, taskIds));
    },
    close() {
      isClosed = true;
      for (const projectKey of indexes.keys()) forget(projectKey);
    },
  };
}
