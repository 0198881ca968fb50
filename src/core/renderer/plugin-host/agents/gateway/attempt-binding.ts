import type { AgentTaskIngress } from '../tasks/ingress.ts';

/** Tells the host's gateway which attempts it may serve. */
export interface AgentGatewayAttemptPort {
  /** False when the host has not bound the attempt. */
  bind(admission: string, task: string, attempt: string, generation: number, deadlineAt: number): Promise<boolean>;
  revoke(admission: string): Promise<void>;
}

/** One plugin's attempts at the gateway: each is bound before the plugin hears of it, and let go when it ends. */
export class AgentGatewayAttemptBinding {
  readonly #port: AgentGatewayAttemptPort;
  readonly #ingress: Pick<AgentTaskIngress, 'attempt' | 'releaseAttempt'>;
  readonly #pluginId: string;
  readonly #bound = new Set<string>();

  constructor(
    port: AgentGatewayAttemptPort,
    ingress: Pick<AgentTaskIngress, 'attempt' | 'releaseAttempt'>,
    pluginId: string,
  ) {
    this.#port = port;
    this.#ingress = ingress;
    this.#pluginId = pluginId;
  }

  has(admission: string): boolean {
    return this.#bound.has(admission);
  }

  /** Answers `dto` itself, once the host has bound its attempt. */
  async bind<Answer extends { readonly admission: string }>(dto: Answer, disposed: () => boolean): Promise<Answer> {
    const { admission } = dto;
    const attempt = this.#ingress.attempt(this.#pluginId, admission);
    if (!attempt) throw new Error('agent_attempt_unknown');
    const { task, attempt: token, generation = 0 } = attempt.request;
    const isBound = await Promise.try(() =>
      this.#port.bind(admission, task, token, generation, attempt.deadlineAt),
    ).catch(() => false);
    if (isBound && this.#ingress.attempt(this.#pluginId, admission) === attempt && !disposed()) {
      this.#bound.add(admission);
      return dto;
    }
    this.#revoke(admission);
    this.#ingress.releaseAttempt(this.#pluginId, admission);
    throw new Error('gateway_attempt_refused');
  }

  release(admission: string): Promise<void> {
    this.#bound.delete(admission);
    return this.#port.revoke(admission);
  }

  /** The workbench has taken the attempt back. */
  revoked(admission: string): void {
    if (this.#bound.delete(admission)) this.#revoke(admission);
  }

  dispose(): void {
    for (const admission of this.#bound) this.#revoke(admission);
    this.#bound.clear();
  }

  /** What can't be revoked now ends with the plugin's principal. */
  #revoke(admission: string): void {
    void Promise.try(() => this.#port.revoke(admission)).catch(() => undefined);
  }
}
