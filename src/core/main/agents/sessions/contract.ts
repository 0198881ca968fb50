/** Who a session of an agent tool belongs to, and what it was admitted with. */
import type { StructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentSessionIdentity } from '../../plugin-host/runtime/native/launch/session-admission.ts';

export type { AgentSessionIdentity };

/** Fixed when the session starts. Its `ownerId` is the plugin's id. */
export interface AgentSessionBinding extends AgentSessionIdentity {
  readonly providerId: string;
  /** The version that the tool had when the attempt was bound to it. */
  readonly transportVersion: string;
  /** "project" is the person's own folder; any other kind is a copy. */
  readonly workspace: { readonly kind: string; readonly id?: string };
  readonly route?: StructuredSessionRoute;
  /** What the tool's profile declares. They bound the choice until the tool has told its own models. */
  readonly models: readonly string[];
  readonly efforts: readonly string[];
}

/** The plugin in the window that a session works for. */
export interface AgentSessionCaller {
  readonly window: Pick<Page, 'id' | 'destroyed'>;
  /** The plugin. */
  readonly ownerId: string;
  readonly installationId: string;
  /** Of the processes and streams that are kept for the window. */
  readonly windowOwnerId: string;
  /** Where the tool works. */
  readonly cwd: string;
  readonly projectRoot: string;
  readonly signal: AbortSignal;
  assertCurrent(): void;
}
