import { randomUUID } from 'node:crypto';
import type { HostQuestion } from '#contracts/shared/channels/workspace.ts';

/** What the asking side says; the id is given when the question goes out. */
export type WindowQuestion = Omit<HostQuestion, 'id'>;

interface PendingQuestion {
  readonly settle: (choice: string) => void;
  readonly dismissId: string;
  readonly owner: object | null;
}

export interface WindowQuestionPorts {
  /** The window that a question belongs to now. */
  readonly owner: () => object | null;
  /** Answers whether the question went out. */
  readonly send: (question: HostQuestion) => boolean;
}

/**
 * Questions of the host that a window shows. Only the window that was asked can answer, and nobody ever
 * answers in the person's place: a question waits for as long as it takes.
 */
export class WindowQuestions {
  readonly #ports: WindowQuestionPorts;
  readonly #pending = new Map<string, PendingQuestion>();

  constructor(ports: WindowQuestionPorts) {
    this.#ports = ports;
  }

  get openCount(): number {
    return this.#pending.size;
  }

  async ask(question: WindowQuestion, signal?: AbortSignal): Promise<string> {
    if (signal?.aborted) return question.dismissId;
    const id = randomUUID();
    const { promise, resolve } = Promise.withResolvers<string>();
    const dismiss = (): void => this.#settle(id, question.dismissId);
    this.#pending.set(id, { settle: resolve, dismissId: question.dismissId, owner: this.#ports.owner() });
    signal?.addEventListener('abort', dismiss, { once: true });
    try {
      if (!this.#ports.send({ ...question, id })) dismiss();
      return await promise;
    } finally {
      this.#pending.delete(id);
      signal?.removeEventListener('abort', dismiss);
    }
  }

  answer(id: string, choice: string): void {
    if (this.#pending.get(id)?.owner === this.#ports.owner()) this.#settle(id, choice);
  }

  cancelAll(): void {
    for (const [id, { dismissId }] of this.#pending) this.#settle(id, dismissId);
  }

  cancelOwner(owner: object): void {
    for (const [id, question] of this.#pending) if (question.owner === owner) this.#settle(id, question.dismissId);
  }

  #settle(id: string, choice: string): void {
    const question = this.#pending.get(id);
    this.#pending.delete(id);
    question?.settle(choice);
  }
}
