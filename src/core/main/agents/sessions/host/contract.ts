/** What the session host keeps of a running session, and what it is given to keep it with. */
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { AgentQueuedPrompt, AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import type { AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { AgentImageCapabilities, AgentSessionSelection } from '#contracts/shared/ai-tasks/session-models.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';
import type { AgentSessionBinding } from '../contract.ts';
import type { AgentPermissionAnswer } from '../providers/contract.ts';
import type { AgentSessionTransport, SessionTransportEvents } from '../transport/contract.ts';
import type { SessionTranscript } from '../transcripts/transcript.ts';

/** Names one attempt's session. The owner and the project are the calling plugin's, never taken from its input. */
export type SessionIdentity = AttemptIdentity;

/** What a session starts with, once its tool, its place and its caller were found right. */
export interface AdmittedSession extends AgentSessionBinding {
  /** Of the first turn. */
  readonly selection: AgentSessionSelection;
  /** Whether the tool goes on with the task's last session. */
  readonly resume: boolean;
}

/** A binding with what one choice of model can take. */
export interface SessionImageBinding extends AgentSessionBinding {
  readonly selection: AgentSessionSelection;
  readonly imageCapabilities: AgentImageCapabilities;
}

/** Names an image that the owner plugin wants to send: a resource that it holds, or a file of the project. */
export type SessionImageReference =
  | { readonly kind: 'resource'; readonly resource: unknown }
  | { readonly kind: 'project'; readonly root: unknown; readonly path: string };

export interface SessionImages {
  /** `current` throws once the session may no longer act, or its model takes other images. */
  stager(
    binding: SessionImageBinding,
    current: () => void,
  ): { stage(reference: SessionImageReference): Promise<TaskContentRow> };
  /** Rejects unless all of them are readable images of the types that they claim to be. */
  verify(binding: SessionImageBinding, attachments: readonly TaskContentRow[], current: () => void): Promise<void>;
}

/** Keeps what each turn changes, for review. The calls of one session come one at a time. */
export interface SessionTurns {
  /** Before the tool gets its input. A turn that is prepared is later finished or cancelled. */
  prepare(binding: AgentSessionBinding): Promise<void>;
  /** The tool has named the turn. */
  start(binding: AgentSessionBinding, turnId: string): Promise<void>;
  finish(binding: AgentSessionBinding, turnId: string): Promise<void>;
  /** Does nothing without an open turn. */
  cancel(binding: AgentSessionBinding): Promise<void>;
}

/** The words of a session, for the person's search, without which the session goes on all the same: nothing here throws. */
export interface SessionTexts {
  /** The whole messages of a turn that has ended. */
  index(record: AgentSessionRecord, messages: readonly SessionMessage[]): void;
  /** Something of the session can't be found. */
  degraded(record: AgentSessionRecord): void;
}

export interface SessionMessage {
  readonly turnId: string | null;
  /** Of its last piece. */
  readonly seq: number;
  readonly text: string;
}

export interface SessionLedger {
  compareAndSwap(
    identity: SessionIdentity,
    expectedRevision: number | null,
    next: AgentSessionRecord,
    assertCurrent?: () => void,
  ): Promise<boolean>;
  read(identity: SessionIdentity): AgentSessionRecord | null;
}

/**
 * Whether an automation's session may use a tool: the person has allowed those that its document names, and nobody is
 * there to be asked. Null for a session of the person's own, who decides each time.
 */
export type SessionPermissionPolicy = (binding: AgentSessionBinding, toolName: string) => 'allow' | 'deny' | null;

export interface SessionHostPorts {
  readonly ledger: SessionLedger;
  /** What a session was seen to take. */
  readonly record?: (identity: SessionIdentity, values: readonly ExecutionMeasurement[]) => Promise<void>;
  /** Told of each publication that readers may see. */
  readonly changed?: (record: AgentSessionRecord) => void;
  readonly onTurn?: SessionTurns;
  readonly images?: SessionImages;
  readonly texts?: SessionTexts;
  /** Makes the tool's transport. It throws the code of what does not fit; nothing runs yet. */
  readonly createTransport: (request: {
    readonly binding: AgentSessionBinding;
    readonly scope: DefaultResourceScope;
    readonly signal: AbortSignal;
    readonly resumeSessionId: string | null;
    readonly events: SessionTransportEvents;
  }) => AgentSessionTransport;
  readonly transcript: SessionTranscript;
  /** The running program, by which another one knows whose session it is. */
  readonly instanceId: string;
  /** Throws once the window, its project or its plugin is not the one that started the session. */
  readonly assertCaller?: (binding: AgentSessionBinding) => void;
  /** For what goes wrong where nobody waits for an answer. */
  readonly report: (code: string, error: unknown) => void;
  readonly now?: () => number;
}

/** A prompt as the plugin gives it. Its row in the queue has more. */
export type SessionPrompt = Pick<AgentQueuedPrompt, 'text' | 'selection' | 'attachments'>;

export interface PromptQueue {
  add(prompt: SessionPrompt): Promise<void>;
  /** Null takes it out of the queue. */
  edit(id: string, prompt: SessionPrompt | null): Promise<void>;
  /** Sends the first prompt when the session can take it. */
  advance(): Promise<void>;
}

export interface PermissionRequests {
  /** With `mustBeOpen` false a request that is settled by now is no failure. */
  answer(requestId: string, answer: AgentPermissionAnswer, mustBeOpen?: boolean): Promise<void>;
}

export interface PromptSending {
  interrupted: boolean;
}

/** A running session. Only the host changes it. */
export interface LiveSession {
  readonly binding: AgentSessionBinding;
  /** The last one that this host published. */
  record?: AgentSessionRecord;
  readonly scope: DefaultResourceScope;
  transport: AgentSessionTransport;
  queue: PromptQueue;
  permissions: PermissionRequests;
  /** The host's own open questions, by the ids of their requests. */
  readonly asks: Map<string, PromiseWithResolvers<AgentQuestionAnswer>>;
  awaitingInput: boolean;
  /** Prompts on their way, from the moment they were given. The tool may not know of them yet. */
  readonly sending: Set<PromptSending>;
  /** Why it ends, from the first moment of its end. */
  stopping?: string;
  stop?: Promise<void>;
  /** Why it has failed. */
  failureCode?: string;
  /** Settles, and never fails, with the last piece of queued work. */
  tail: Promise<void>;
  readonly unlock: (() => void)[];
  /** The turn whose changes are being kept. Its id is null until the tool has named it. */
  turn: { id: string | null } | null;
  /** Of the running turn, by their ids. */
  readonly messages: Map<string, SessionMessage>;
  /** Events that wait for their turn in the queue. */
  backlog: number;
}

export type SessionPatch = Partial<Omit<AgentSessionRecord, 'revision'>>;

export interface SessionEventPorts {
  readonly host: SessionHostPorts;
  readonly transcript: SessionTranscript;
  publish(live: LiveSession, patch: SessionPatch): Promise<void>;
  current(live: LiveSession): void;
  /** Never wait for it within the session's queue: the end of a session waits for that queue. */
  stop(live: LiveSession, reason: string): Promise<void>;
  readonly state: (record: Pick<AgentSessionRecord, 'permissions' | 'questions'>) => AgentSessionRecord['state'] | null;
  readonly now: () => number;
  readonly policy: SessionPermissionPolicy | null;
}

export type ProcessSessionEvent = (
  live: LiveSession,
  event: AgentSessionEvent,
  hostQuestion: boolean,
  ports: SessionEventPorts,
) => Promise<void>;
