/** Requests of a tool that wait for the person. One that can't be shown to them is declined at once. */
import type { AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { AGENT_PERMISSION_ANSWERS, type AgentPermissionAnswer, type ProviderRecord } from './contract.ts';
import { redactedJson } from './publishing/secrets.ts';
import type { SessionPublishing } from './publishing/session-publishing.ts';

export function permissionAnswerOf(answer: unknown): AgentPermissionAnswer {
  const known = AGENT_PERMISSION_ANSWERS.find((one) => one === answer);
  if (known === undefined) throw new Error('agent_permission_answer_invalid');
  return known;
}

export interface PermissionFacts {
  readonly requestId: string;
  readonly toolName: string;
  readonly input: unknown;
  readonly cwd: string;
}

/** The person sees what is allowed without its secrets, and is told when there were any. */
export function permissionPayload({ requestId, toolName, input, cwd }: PermissionFacts) {
  const { text, redacted } = redactedJson(input);
  const payload: AgentSessionPayload<'permission-request'> = { requestId, toolName, argumentsText: text, cwd };
  return redacted ? { ...payload, redacted: true as const } : payload;
}

export class OpenRequests<Entry> {
  readonly #entries = new Map<string, Entry>();

  get isFull(): boolean {
    return this.#entries.size >= AI_GATEWAY_SESSION_LIMITS.maxInFlight;
  }

  has(requestId: string): boolean {
    return this.#entries.has(requestId);
  }

  get(requestId: string): Entry | undefined {
    return this.#entries.get(requestId);
  }

  add(requestId: string, entry: Entry): void {
    this.#entries.set(requestId, entry);
  }

  take(requestId: string): Entry | undefined {
    const entry = this.#entries.get(requestId);
    this.#entries.delete(requestId);
    return entry;
  }

  /** Forgets all, newest last. */
  takeAll(): Entry[] {
    const entries = [...this.#entries.values()];
    this.#entries.clear();
    return entries;
  }
}

/**
 * Publishes a permission request that is already open. One that is too large to be stored would wait for an answer
 * that nobody is asked for, so it is declined, and a note says so.
 */
export function publishPermission(
  publishing: SessionPublishing,
  facts: PermissionFacts,
  decline: () => ProviderRecord | undefined,
  commands: ProviderRecord[],
): boolean {
  if (publishing.publish('permission-request', permissionPayload(facts))) return true;
  const response = decline();
  if (response) commands.push(response);
  return publishing.opaque('permission-request', `Declined: ${facts.toolName} asked for more than can be shown.`);
}
