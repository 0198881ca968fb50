/** How the owner plugin's calls reach sessions, and what later features add to them. */
import type { AgentSessionReviewOperation } from '#contracts/plugin-api/agents/session-operations.ts';
import type { TaskLedgerDocument, TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { LeaseFile } from '#contracts/shared/ai-tasks/leases.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { LedgerOwner } from '../../ledger/bridge/contract.ts';
import type { AgentSessionBinding, AgentSessionCaller } from '../contract.ts';
import type { AdmittedSession, SessionIdentity, SessionTurns } from '../host/contract.ts';

/** The plugin in the window that calls. Captured once, it is asked again after every wait. */
export interface CapturedSessionCaller extends LedgerOwner {
  readonly windowId: number;
  readonly sender: Page;
  readonly installationId: string;
  /** Keys what the host keeps for the window. */
  readonly windowOwnerId: string;
  /** The real path of the window's folder. */
  readonly projectRoot: string | null;
  readonly signal: AbortSignal;
  /** Runs work as the window's, in the project that it showed at the capture. */
  run<Value>(work: () => Value): Value;
  /** Throws "agent_session_owner_retired" once the window, its project or its plugin is another one. */
  assertCurrent(): void;
}

/** What a plugin sends, before anything of it has been proved. */
export type SessionRequest = Readonly<Record<string, unknown>>;

/** An answer with the revision of what it was read from. */
export interface SessionReply {
  readonly value: unknown;
  readonly sourceRevision?: string;
}

export interface SessionWorkspace {
  readonly workspace: AgentSessionBinding['workspace'];
  /** Where the tool works. */
  readonly cwd: string;
}

/**
 * Turns under review and copies of the project. Their feature makes it from a `SessionCore`; without one, sessions work
 * in the project itself, and nothing of their changes is kept.
 */
export interface SessionOrchestration {
  readonly turns: SessionTurns;
  /** The place of a session that is not to work in the project itself. */
  workspace(
    identity: SessionIdentity,
    request: SessionRequest,
    caller: CapturedSessionCaller,
  ): Promise<SessionWorkspace>;
  /** Rejects the resume of a session whose copy is gone. */
  resumeGuard(request: SessionRequest, caller: CapturedSessionCaller): Promise<void>;
  /** The reads "reviewRead" and "workstreamReview" were admitted before, and are projected afterwards. */
  call(
    operation: AgentSessionReviewOperation,
    request: SessionRequest,
    caller: CapturedSessionCaller,
  ): Promise<SessionReply>;
  /** A file of an automation waits for the person in a workstream, whose id is the answer. */
  propose(identity: SessionIdentity, file: LeaseFile, caller: CapturedSessionCaller): Promise<string>;
  retireWindow(windowId: number): void;
}

/** What an orchestration is made from. */
export interface SessionCore {
  /** The caller that a running session was started by. */
  captureCaller(binding: SessionIdentity): StartedSessionCaller;
  /** The one plugin that works with the task in that window. */
  taskCaller(sender: Page, projectKey: string, taskId: string): CapturedSessionCaller;
  /** The latest caller of the window that the running work belongs to. */
  currentCaller(): CapturedSessionCaller | null;
  /** Before a copy is changed: ends the sessions that write into it, one after another. */
  joinSessions(stream: Pick<AgentWorkstream, 'id' | 'ownerId' | 'projectKey' | 'taskIds'>): Promise<void>;
  refreshAttention(): void;
}

export interface StartedSessionCaller extends CapturedSessionCaller, Pick<AgentSessionCaller, 'window' | 'cwd'> {
  readonly projectRoot: string;
  /** The person allowed the tool to change their own folder. */
  readonly launchConfirmed: boolean;
}

/** Asked before a session starts. False when no automation starts it; a throw refuses the start. */
export type SessionLaunchGuard = (
  request: SessionRequest,
  caller: CapturedSessionCaller,
  binding: AdmittedSession,
) => Promise<boolean>;

/** The session library: "search" and "historyList". */
export type SessionProductivity = (
  operation: 'search' | 'historyList',
  request: unknown,
  caller: CapturedSessionCaller,
) => Promise<unknown>;

export type SessionResumeGuard = (request: SessionRequest, caller: CapturedSessionCaller) => unknown;

export interface SessionLedgerReads {
  /** Null when the owner has no ledger in the project. */
  readOptional(owner: LedgerOwner): TaskLedgerDocument | null;
  read(owner: LedgerOwner): TaskLedgerDocument;
  entry(identity: SessionIdentity, allowPrevious?: boolean): TaskLedgerRecord;
}
