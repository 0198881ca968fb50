/** The search indexes of the projects that are in use, each opened at its first use. */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { SessionMessage, SessionTexts } from '../host/contract.ts';
import { isStateKey } from '../../../workspace/store/state-directory.ts';
import { SessionSearchIndex, type SearchedSession, type SessionSearchResult } from './search-index.ts';

export interface SessionSearch extends SessionTexts {
  search(ownerId: string, projectKey: string, query: unknown): SessionSearchResult;
  /** Removes what the owner's ledger no longer has. */
  retainOwner(ownerId: string, projectKey: string, taskIds: ReadonlySet<string>): void;
  close(): void;
}

export interface SessionSearchPorts {
  /** What the person calls the session's task. */
  readonly titleOf: (record: AgentSessionRecord) => string;
  /** The tasks that an owner has now; null when nobody can tell. */
  readonly tasksOf: (ownerId: string, projectKey: string) => ReadonlySet<string> | null;
}

export function createSessionSearch(directory: string, { titleOf, tasksOf }: SessionSearchPorts): SessionSearch {
  const indexes = new Map<string, SessionSearchIndex>();

  function indexOf(projectKey: string): SessionSearchIndex {
    const known = indexes.get(projectKey);
    if (known) return known;
    if (!isStateKey(projectKey)) throw new Error('session_search_project_invalid');
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    const index = new SessionSearchIndex(path.join(directory, `${projectKey}.sqlite`), projectKey);
    indexes.set(projectKey, index);
    return index;
  }

  function sessionOf(record: AgentSessionRecord): SearchedSession {
    const { ownerId, taskId } = record;
    return { ownerId, taskId, title: titleOf(record), native: false };
  }

  return {
    index(record, messages: readonly SessionMessage[]) {
      const { attemptId, generation, projectKey } = record;
      const texts = messages.map((message) => ({ ...message, attemptId, generation }));
      indexOf(projectKey).add(sessionOf(record), texts);
    },
    degraded: (record) => indexOf(record.projectKey).markDegraded(sessionOf(record)),
    search(ownerId, projectKey, query) {
      const index = indexOf(projectKey);
      // A task may have been deleted while the index was closed.
      const tasks = tasksOf(ownerId, projectKey);
      if (tasks) index.retainOwner(ownerId, tasks);
      return index.search(query, ownerId);
    },
    retainOwner: (ownerId, projectKey, taskIds) => indexes.get(projectKey)?.retainOwner(ownerId, taskIds),
    close() {
      for (const index of indexes.values()) index.close();
      indexes.clear();
    },
  };
}
