/** The road between a session and the process of its agent tool, and what has to be given for it. */
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { AgentQuestionAnswer } from '#contracts/shared/ai-tasks/questions.ts';
import type {
  AgentImageCapabilities,
  AgentSessionSelection,
  StructuredSessionRoute,
} from '#contracts/shared/ai-tasks/session-models.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { PluginTextStreamRegistry } from '../../../plugin-host/resources/streams/registry.ts';
import type { NativeBindings } from '../../../plugin-host/runtime/native/contract.ts';
import type { SessionRouteRules } from '../../../plugin-host/runtime/native/launch/session-admission.ts';
import type { PluginNativeProcesses } from '../../../plugin-host/runtime/native/processes.ts';
import type { PluginNativeOperationRunner } from '../../../plugin-host/runtime/native/runner.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import type { NativeProfile } from '../../../plugin-host/runtime/sidecars/launch/admission.ts';
import type { AgentSessionBinding, AgentSessionCaller, AgentSessionIdentity } from '../contract.ts';
import type { AgentPermissionAnswer, ProviderRecord, SessionProtocolEvents, TurnImage } from '../providers/contract.ts';

/** One session's tool. Failures carry a code of lower-case words as their message. */
export interface AgentSessionTransport {
  /** Starts the tool. Afterwards it takes the first turn. A transport that fails here still has to be stopped. */
  start(): Promise<void>;
  /** Sends the next turn. Its end comes as an event. */
  input(text: string, selection: AgentSessionSelection, attachments?: readonly TaskContentRow[]): Promise<void>;
  question(requestId: string, answer: AgentQuestionAnswer): Promise<void>;
  /** What the tool was really granted; null when no such request is open. */
  permission(requestId: string, answer: AgentPermissionAnswer): Promise<AgentPermissionAnswer | null>;
  /** Ends the turn and not the session. False when none runs. */
  interrupt(): Promise<boolean>;
  /** Ends the process with its tree. Every call answers the same work. */
  stop(reason: string): Promise<void>;
}

export interface SessionTransportEvents extends SessionProtocolEvents {
  /** While the session can't take another event: when it can. */
  ready?(): Promise<void> | undefined;
  /** The tool's process has ended by itself, and all of its output was read. */
  exited(): void;
}

/**
 * What the session host asks a transport for. It puts the transport's `stop` into the session's scope, whose end
 * aborts everything here.
 */
export interface SessionTransportRequest {
  readonly binding: AgentSessionBinding;
  readonly caller: AgentSessionCaller;
  readonly scope: DefaultResourceScope;
  readonly signal: AbortSignal;
  /** The tool's own id of the session that goes on; null for a new one. */
  readonly resumeSessionId: string | null;
  readonly events: SessionTransportEvents;
}

export interface SessionAttachmentReader {
  /** Calls `assertCurrent` before and after each wait. */
  read(request: {
    readonly binding: AgentSessionBinding;
    readonly selection: AgentSessionSelection;
    readonly capabilities: AgentImageCapabilities;
    readonly attachments: readonly TaskContentRow[];
    readonly assertCurrent: () => void;
  }): Promise<readonly TurnImage[]>;
}

/** The declared operation that starts the tool, and what it is given beside the session's own parameters. */
export interface SessionLaunch {
  readonly toolId: string;
  readonly operationId: string;
  readonly params: Readonly<Record<string, unknown>>;
  readonly bindings: NativeBindings;
}

export interface NativeSessionPorts {
  /**
   * The attempts of the task as its ledger has them now. It is asked at every step of every session, so it answers
   * from the parsed ledger.
   */
  readonly attempts: (identity: AgentSessionIdentity) => readonly unknown[];
  /** Rejects unless that attempt is its owner's. */
  readonly assertOwned: (identity: AgentSessionIdentity) => Promise<unknown>;
  readonly manifestFor: (pluginId: string) => unknown;
  readonly nativeProfile: (pluginId: string, profileId: string) => NativeProfile;
  readonly runner: Pick<PluginNativeOperationRunner, 'prepareSession'>;
  readonly processes: Pick<PluginNativeProcesses, 'start' | 'write' | 'stop'>;
  readonly textStreams: Pick<PluginTextStreamRegistry, 'find' | 'read' | 'close'>;
  readonly execute: ExecuteProcess;
  /** The person's variables in that folder, with which the tool is found and asked for its version. */
  readonly environment: (cwd: string) => Promise<Environment>;
  readonly attachments?: SessionAttachmentReader;
  readonly routeRules?: SessionRouteRules;
  /** How a tool is started on a route; throws for a tool that takes none. */
  readonly routeLaunch?: (
    providerId: string,
    route: StructuredSessionRoute,
  ) => Pick<SessionLaunch, 'operationId' | 'params' | 'bindings'>;
  /** Throws once the person's routers no longer lead there. */
  readonly assertRouteCurrent?: (
    route: StructuredSessionRoute,
    binding: AgentSessionBinding,
    caller: AgentSessionCaller,
  ) => void;
  /** The attempt's gateway, for a launch that binds its token. */
  readonly captureGateway?: (caller: AgentSessionCaller, identity: AgentSessionIdentity) => Promise<SessionGateway>;
  /** Variables and configuration of the MCP servers that the person gave the attempt. */
  readonly registryEnvironment?: (binding: AgentSessionBinding) => Readonly<Record<string, unknown>>;
  readonly threadConfiguration?: (binding: AgentSessionBinding) => ProviderRecord | undefined;
  /** The same servers as a JSON text, for a tool that takes them on its command line. */
  readonly serverConfiguration?: (binding: AgentSessionBinding) => string | null;
  /** Where the tools keep their records; the person's own home unless given. */
  readonly homeDirectory?: string;
  readonly now?: () => number;
}
