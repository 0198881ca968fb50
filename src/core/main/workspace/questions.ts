import { randomUUID } from 'node:crypto';

/** A text in the languages of the interface, or one text for both. */
export type QuestionText = string | { readonly en: string; readonly ru: string };

export interface WindowQuestion {
  readonly title: QuestionText;
  readonly hint?: QuestionText;
  /** A path, a difference, a document: shown as it is. */
  readonly detail?: string;
  readonly options: readonly { readonly id: string; readonly label: QuestionText; readonly primary?: boolean }[];
  /** The answer when the person dismisses the question or its window goes away. */
  readonly dismissId: string;
  readonly dismissLabel?: QuestionText;
}

export interface SentQuestion extends WindowQuestion {
  readonly id: string;
}

interface PendingQuestion {
  readonly settle: (choice: string) => void;
  readonly dismissId: string;
  readonly owner: object | null;
}

export interface WindowQuestionPorts {
  /** The window that a question belongs to now. */
  readonly owner: () => object | null;
  /** Answers whether the question went out. */
  readonly send: (question: SentQuestion) => boolean;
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
