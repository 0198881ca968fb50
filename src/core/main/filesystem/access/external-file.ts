import type { QuestionText } from '#contracts/shared/channels/workspace.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';

import type { WindowQuestions } from './window-questions.ts';

export type ExternalFileChoice = 'once' | 'always' | 'no';

export interface ExternalFilePorts {
  allowed(target: string): boolean;
  alwaysAllowed(): boolean;
  grant(target: string): void;
  ask(target: string): Promise<ExternalFileChoice>;
  rememberAlways(): void;
}

/** Asks the person before a window reads a file outside everything that it may read. */
export class ExternalFileAccess {
  readonly #ports: ExternalFilePorts;
  readonly #open = new Map<string, Promise<boolean>>();

  constructor(ports: ExternalFilePorts) {
    this.#ports = ports;
  }

  /** Answers whether the file may be read now. Everybody who asks about one file meanwhile shares one question. */
  async ensure(target: string): Promise<boolean> {
    const { allowed, alwaysAllowed, grant } = this.#ports;
    if (allowed(target)) return true;
    if (alwaysAllowed()) {
      grant(target);
      return true;
    }
    const open = this.#open.get(target) ?? this.#ask(target).finally(() => this.#open.delete(target));
    this.#open.set(target, open);
    return open;
  }

  async #ask(target: string): Promise<boolean> {
    const choice = await this.#ports.ask(target);
    if (choice === 'no') return false;
    this.#ports.grant(target);
    if (choice === 'always') this.#ports.rememberAlways();
    return true;
  }
}

/** Puts the question to the window that asked. A window that goes away answers "no". */
export async function askToOpenExternalFile(
  questions: Pick<WindowQuestions, 'ask'>,
  target: string,
  signal: AbortSignal,
): Promise<ExternalFileChoice> {
  const question = {
    title: textOf('dialogs.externalFileMessage'),
    hint: textOf('dialogs.externalFileTitle'),
    detail: target,
    options: [
      { id: 'once', label: textOf('dialogs.allowOnce'), primary: true },
      { id: 'always', label: textOf('dialogs.allowAlways') },
    ],
    dismissId: 'no',
  };
  const choice = await questions.ask(question, signal);
  return choice === 'once' || choice === 'always' ? choice : 'no';
}

function textOf(key: MessageKey): QuestionText {
  return findMessage(key) ?? key;
}
