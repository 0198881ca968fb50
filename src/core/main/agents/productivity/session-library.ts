/** The library of a plugin's agent sessions: finding them again, and those that came from a tool's own history. */
import type { Page } from '#contracts/shared/shell/index.ts';
import { hasOnlyKeys, isRecord } from '#contracts/shared/records/members.ts';
import type { CapturedSessionCaller, SessionLedgerReads } from '../sessions/service/contract.ts';

/**
 * Limits the answer of `historyList` alone; the check before a resume looks at every imported
 * session.
 */
const MAX_HISTORY_ROWS = 64;

/** It is asked again after every wait, and carries the caller's signal. */
export type SessionCurrency = (() => void) & { readonly signal: AbortSignal };

export interface SessionProductivityPorts {
  readonly search: (ownerId: string, projectKey: string, query: string, current: SessionCurrency) => unknown;
  readonly ledger: Pick<SessionLedgerReads, 'readOptional'>;
}

export interface ImportedSession {
  readonly taskId: string;
  readonly title: string;
  readonly providerId: string;
  readonly sessionId: string;
}

type Caller = CapturedSessionCaller;

const NO_KEYS: readonly string[] = [];

/**
 * Checks the caller and the input, but neither the window nor the switch. The composition below
 * does that before it calls in here.
 */
export class SessionProductivityService {
  readonly #ports: SessionProductivityPorts;

  constructor(ports: SessionProductivityPorts) {
    this.#ports = ports;
  }

  async call(operation: string, input: unknown, caller: Caller): Promise<unknown> {
    caller.assertCurrent();
    const { ownerId, projectKey, signal } = caller;
    if (operation === 'search') {
      // Input that is no record, or has another key, becomes null and so meets the same refusal as
      // a query that is no string.
      const query = isRecord(input) && hasOnlyKeys(input, ['query']) ? input['query'] : null;
      if (typeof query !== 'string') throw new Error('session_search_query_invalid');
      // The arrow function keeps `assertCurrent` bound to its caller and gives `signal` a new
      // object to sit on, so the caller itself isn't changed.
      const current = Object.assign(() => caller.assertCurrent(), { signal });
      return await this.#ports.search(ownerId, projectKey, query, current);
    }
    if (operation !== 'historyList') throw new Error('agent_session_operation_unavailable');
    if (!isRecord(input) || !hasOnlyKeys(input, NO_KEYS)) throw new Error('history_request_invalid');
    // The cut comes after the filter, so sessions that weren't imported take up none of the rows.
    return { sessions: this.#imported(caller).slice(0, MAX_HISTORY_ROWS) };
  }

  /** A session from a tool's own history stays as it is. */
  assertResume(input: unknown, caller: Caller): void {
    caller.assertCurrent();
    const taskId = isRecord(input) ? input['taskId'] : null;
    if (typeof taskId !== 'string') throw new Error('history_request_invalid');
    // Only a known import is refused. An unknown id passes, and so does every id when the ledger
    // answers null.
    if (this.#imported(caller).some((row) => row.taskId === taskId)) throw new Error('history_import_read_only');
  }

  dispose(): void {}

  #imported(caller: Caller): ImportedSession[] {
    // An empty array drops a record from the result, and an object adds one row.
    return (this.#ports.ledger.readOptional(caller)?.records ?? []).flatMap(({ task, session }) => {
      const isImported = task.ownerPlugin === caller.ownerId && task.origin?.entrypoint === 'import';
      // An import whose session is missing, or has a null or empty id, is left out, and so isn't
      // held back from a resume either.
      if (!isImported || !session?.sessionId) return [];
      const { providerId, sessionId } = session;
      // The id stands in only for a missing title; an empty title stays empty.
      return { taskId: task.id, title: task.presentation.title ?? task.id, providerId, sessionId };
    });
  }
}

export interface SessionProductivityCompositionPorts extends SessionProductivityPorts {
  readonly contexts: {
    /** The window that the running work belongs to. */
    sender(): Page | null;
    projectKey(page: Page): string;
  };
  readonly enabled: (caller: Caller) => boolean;
}

export function createSessionProductivityComposition(ports: SessionProductivityCompositionPorts) {
  const service = new SessionProductivityService(ports);

  // The caller must still be current, and the sender must be a live page with both the caller's
  // window and its project. The project key is asked for last, so never of a null or destroyed
  // page.
  function assertWindow(caller: Caller): void {
    caller.assertCurrent();
    const page = ports.contexts.sender();
    const isOwn =
      page !== null &&
      !page.destroyed &&
      page.id === caller.windowId &&
      ports.contexts.projectKey(page) === caller.projectKey;
    if (!isOwn) throw new Error('agent_session_authority_missing');
  }

  return {
    async call(operation: string, input: unknown, caller: Caller): Promise<unknown> {
      // The window comes before the switch, so a foreign window gets the authority error whether
      // or not the library is on.
      assertWindow(caller);
      if (!ports.enabled(caller)) throw new Error('session_library_disabled');
      return await service.call(operation, input, caller);
    },
    resumeGuard(input: unknown, caller: Caller): void {
      // The switch isn't asked here, so imported sessions stay read-only while the library is off.
      assertWindow(caller);
      service.assertResume(input, caller);
    },
    dispose: () => service.dispose(),
  };
}
