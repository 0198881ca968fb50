import type { Terminal } from '@xterm/xterm';
import { redact } from '#core/shared/terminal/redaction.ts';
import type { TerminalLifecycle } from '../contract.ts';
import { MAX_INPUT_CHARS } from '../limits.ts';

export interface TitleTrackerPorts {
  readonly sessionTitle: NonNullable<TerminalLifecycle['sessionTitle']>;
  /** Whether the text can be read on the screen. What a program does not show, such as a password, is no title. */
  readonly isShown: (text: string) => boolean;
}

/** Finds a title for a session in what the person types: a "/rename", or the first line of several words. */
export class TerminalSessionTitleTracker {
  readonly #ports: TitleTrackerPorts;
  #line: string[] = [];
  #escape: 'none' | 'escape' | 'sequence' = 'none';
  #hasPromptTitle = false;

  constructor(ports: TitleTrackerPorts) {
    this.#ports = ports;
  }

  accept(data: string): void {
    for (const character of data) this.#take(character);
  }

  #take(character: string): void {
    if (this.#escape === 'escape') {
      this.#escape = character === '[' || character === 'O' ? 'sequence' : 'none';
    } else if (this.#escape === 'sequence') {
      if (character >= '@' && character <= '~') this.#escape = 'none';
    } else if (character === '\u001B') {
      this.#escape = 'escape';
    } else if (character === '\r' || character === '\n') {
      this.#submit();
    } else if (character === '\b' || character === '\u007F') {
      this.#line.pop();
    } else if (character >= ' ' && this.#line.length < MAX_INPUT_CHARS) {
      this.#line.push(character);
    }
  }

  #submit(): void {
    const typed = this.#line.join('');
    this.#line = [];
    const text = redact(typed)
      .text.replace(/[\p{Cc}\s]+/gu, ' ')
      .trim();
    if (text === '' || !this.#ports.isShown(typed)) return;
    const name = /^\/rename (.+)$/i.exec(text)?.[1];
    if (name !== undefined) {
      this.#ports.sessionTitle(name, 'user-rename');
    } else if (!this.#hasPromptTitle && !text.startsWith('/') && text.includes(' ')) {
      this.#hasPromptTitle = true;
      this.#ports.sessionTitle(text, 'submitted-prompt');
    }
  }
}

/**
 * Tells the owner of a session which titles its program and the person give it. Answers the function that takes every
 * piece of the person's input.
 */
export function attachTerminalSessionTitleMetadata(
  term: Pick<Terminal, 'onTitleChange' | 'buffer' | 'rows'>,
  lifecycle: TerminalLifecycle | undefined,
): (input: string) => void {
  const sessionTitle = lifecycle?.sessionTitle?.bind(lifecycle);
  if (!sessionTitle) return () => {};
  term.onTitleChange((title) => sessionTitle(title, 'terminal-title'));
  const tracker = new TerminalSessionTitleTracker({ sessionTitle, isShown: (text) => isOnScreen(term, text) });
  return (input) => tracker.accept(input);
}

/** Programs break and frame what is typed, so that only its letters, digits and their order count. */
function isOnScreen({ buffer: { active }, rows }: Pick<Terminal, 'buffer' | 'rows'>, text: string): boolean {
  const signsOf = (value: string): string => value.replace(/[^\p{L}\p{N}]/gu, '');
  const screen = Array.from({ length: rows }, (_, row) => active.getLine(active.baseY + row)?.translateToString(true));
  return signsOf(screen.join('')).includes(signsOf(text));
}
