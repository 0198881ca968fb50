import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { AgentTaskState } from '#contracts/plugin-api/agents/tasks/journal.ts';
import type { AgentTaskConsent, PluginAgentTaskAccess } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { DurableAgentTaskEntry, AgentTaskReplayKeys } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import type { AgentTaskAuthority } from '#contracts/plugin-api/agents/tasks/authority.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';

/** All that a plugin learns of a refusal is its code. */
export class AgentTaskRefusedError extends Error {
  override readonly name = 'AgentTaskRefusedError';
  readonly code: string;

  constructor(code: string, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

export function refuseTaskIngress(code: string, cause?: unknown): never {
  throw new AgentTaskRefusedError(code, cause === undefined ? undefined : { cause });
}

/** What an `AgentTaskRef` stands for. It ends with the access list that it was minted under. */
export interface AgentTaskRefPayload {
  readonly taskId: string;
  readonly aclGeneration: number;
}

export type AgentTaskContextKey = AgentTaskReplayKeys['contexts'][number];

/** A task of a plugin, as this window holds it. Only the record registry changes one. */
export interface AgentTaskRecord {
  readonly id: string;
  /** The plugin that created it or was given it. */
  readonly consumer: string;
  /** The creator's own ref. Null until the plugin runs in this window. */
  ref: AgentTaskRef | null;
  /** The one before the last change of the access list: whoever still holds it is told of that change. */
  retiredRef: AgentTaskRef | null;
  readonly kind: string;
  title: string;
  readonly createdKey: string | null;
  readonly createdDigest: string | null;
  contextEntries: number;
  authority: AgentTaskAuthority;
  contextKeys: AgentTaskContextKey[];
}

export interface AgentTaskSummary {
  /** The receiver's own ref. */
  readonly task: AgentTaskRef;
  readonly revision: number;
  readonly state: AgentTaskState;
  readonly kind: string;
  readonly title: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly contextEntries: number;
}

export type AgentTaskTrust = 'generated-evidence' | 'untrusted';

export type AgentTaskEvent =
  | {
      readonly type: 'ingress';
      readonly event: {
        readonly ingress: string;
        readonly task: AgentTaskRef;
        readonly revision: number;
        readonly kind: string;
        readonly trust: AgentTaskTrust;
        readonly content: unknown;
      };
    }
  | { readonly type: 'changed'; readonly summary: AgentTaskSummary }
  | { readonly type: 'attempt-revoked'; readonly admission: string; readonly reason: string };

/** A running plugin that works with agent tasks. */
export interface AgentTaskConsumer {
  readonly pluginId: string;
  /** Owns the tasks that the plugin creates, across its versions. */
  readonly installationId: string;
  readonly access: PluginAgentTaskAccess;
  readonly refs: PluginRefRegistry;
  readonly consent: AgentTaskConsent | null;
  /** May throw. */
  post(event: AgentTaskEvent): void;
}

/** Keeps the tasks beyond this window. */
export interface AgentTaskDurableStore {
  load(): readonly DurableAgentTaskEntry[];
  /** Takes over the whole list, or throws and keeps what it has. `removed` were deleted since the last one. */
  save(entries: readonly DurableAgentTaskEntry[], removed?: readonly string[]): void;
  /** The first answer of a store that can't answer at once. */
  readonly ready?: Promise<readonly DurableAgentTaskEntry[]>;
  /** Another writer's changes, joined with this window's own. A task that is missing was deleted there. */
  onChanged?(listener: (entries: readonly DurableAgentTaskEntry[]) => void): unknown;
}
