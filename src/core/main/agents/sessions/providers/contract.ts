/** One agent tool's own protocol, seen from the transport that carries its frames. */
import type { AgentPermissionCatalogue } from '#contracts/shared/ai-tasks/permissions.ts';
import type { AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type {
  AGENT_IMAGE_MEDIA_TYPES,
  AgentImageCapabilities,
  AgentModelCatalogue,
} from '#contracts/shared/ai-tasks/session-models.ts';
import type { NativeUsageReader } from '../usage/contract.ts';

/** A JSON object on its way to or from a tool. */
export type ProviderRecord = Readonly<Record<string, unknown>>;

export const AGENT_PERMISSION_ANSWERS = Object.freeze(['once', 'session', 'deny'] as const);
export type AgentPermissionAnswer = (typeof AGENT_PERMISSION_ANSWERS)[number];

export interface TurnImage {
  readonly mediaType: (typeof AGENT_IMAGE_MEDIA_TYPES)[number];
  readonly base64: string;
}

/** What a turn asks for. A model that is left out, or "default", is the tool's own choice. */
export interface TurnSelection {
  readonly model?: string;
  readonly effort?: string | null;
  readonly permissionMode?: string;
}

/** What a session hears of its tool, in the order in which it happened. */
export interface SessionProtocolEvents {
  emit(event: AgentSessionEvent): void;
  /** Something could not be published, for this reason. */
  degraded(reason: string): void;
  modelCatalogue(catalogue: AgentModelCatalogue): void;
  permissionCatalogue(catalogue: AgentPermissionCatalogue | null): void;
  /** By model id. */
  imageCapabilities(models: Readonly<Record<string, AgentImageCapabilities>>): void;
  /** The tool no longer waits for the answer to this permission request or question. */
  withdrawn(requestId: string): void;
  /** The tool reported that it can't go on, or spoke what can't be understood. */
  failed(code: string): void;
}

export interface SessionProtocolOptions extends SessionProtocolEvents {
  readonly providerId: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
  readonly cwd: string;
  readonly models: readonly string[];
  readonly efforts: readonly string[];
  /** The tool's own id of the session that goes on; null for a new one. */
  readonly resumeSessionId: string | null;
  readonly now: () => number;
  readonly readProviderUsage?: NativeUsageReader;
}

export interface PermissionReply {
  readonly response: ProviderRecord;
  /** What the tool was really granted. */
  readonly received: AgentPermissionAnswer;
}

/** Every call is synchronous, and what it answers is written by the transport in that order. */
export interface SessionProtocol {
  /** Takes one frame of the tool. False when it could not be used. */
  accept(frame: ProviderRecord): boolean;
  /** What the last frame made necessary to say. */
  takeCommands(): readonly ProviderRecord[];
  /** The message that begins a turn. */
  nextTurn(text: string, selection: TurnSelection, images: readonly TurnImage[]): ProviderRecord;
  /** Null when no such question is open. */
  questionResponse(requestId: string, answer: AgentQuestionAnswer): ProviderRecord | null;
  /** Null when no such request is open. */
  permissionAnswer(requestId: string, answer: unknown): PermissionReply | null;
  /** Null when no turn runs. The list is empty when nothing has to be written. */
  interrupt(): readonly ProviderRecord[] | null;
  /** Names the change of model or mode that the tool has not confirmed yet. */
  switchPending(): string | null;
  /** The tool never confirmed it. */
  switchExpired(): void;
  /** Names the turn that was interrupted and has not ended yet. */
  interruptPending(): string | null;
  /** Publishes the text that still waits for more of its message. */
  flush(): void;
  /** Ends what it has under way. Nothing is published afterwards. */
  dispose(): void;
}
