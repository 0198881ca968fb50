import type { Terminal } from '@xterm/xterm';
import type { TerminalProcessController } from '../process/process-controller.ts';

const ESCAPE = '\u001B';
const INTERRUPT = '\u0003';

/** What the emulator answers by itself, behind an escape: its kind, its cursor's place, its colours, the focus. */
const REPORT = /^(?:\[[?>]?[\d;]*(?:[cnRt]|\$y)|\[[IO]|[\]P].+)$/s;

/**
 * The only way by which the workbench puts a command on the shell's line. The shell alone edits that line, so all
 * that is known of it is whether anything was typed there.
 */
export class ShellInput {
  readonly #term: Pick<Terminal, 'modes' | 'scrollToBottom'>;
  readonly #process: () => TerminalProcessController;
  /** Keys came after the last Enter. Typed ahead under a command, they will stand behind the next prompt. */
  #hasOpenLine = false;

  constructor(term: Pick<Terminal, 'modes' | 'scrollToBottom'>, process: () => TerminalProcessController) {
    this.#term = term;
    this.#process = process;
  }

  get isEmpty(): boolean {
    return this.#process().machine.snapshot().shellLine === 'empty';
  }

  /** Sees all that goes to the process. */
  note(input: string): void {
    if (input === '' || (input.startsWith(ESCAPE) && REPORT.test(input.slice(1)))) return;
    const isDropped = input.endsWith(INTERRUPT);
    this.#hasOpenLine = !isDropped && !/[\r\n]$/.test(input);
    // fish drops its line without telling of a new prompt.
    this.#process().machine.dispatch({ type: 'line.changed', isEmpty: isDropped });
  }

  promptReady(): void {
    this.#process().machine.dispatch({ type: 'line.changed', isEmpty: !this.#hasOpenLine });
  }

  /** The keys so far went to a program that has read them. */
  forgetKeys(): void {
    this.#hasOpenLine = false;
  }

  /** Needs a ready prompt, and a way to type the command of which the shell takes no part for a key. */
  canApplyProposal(command: string): boolean {
    if (command.trim() === '' || this.#process().machine.snapshot().inputOwner !== 'shell') return false;
    return !(this.#term.modes.bracketedPasteMode ? /(?![\t\n])\p{Cc}/u : /\p{Cc}/u).test(command);
  }

  insert(command: string): void {
    this.#type(command, '');
  }

  /** Behind something typed it only inserts: its words would be that command's arguments. */
  run(command: string): void {
    this.#type(command, this.isEmpty ? '\r' : '');
  }

  #type(command: string, end: string): void {
    if (!this.canApplyProposal(command)) return;
    const input = (/[\t\n]/.test(command) ? `${ESCAPE}[200~${command}${ESCAPE}[201~` : command) + end;
    this.note(input);
    this.#process().send(input);
    this.#term.scrollToBottom();
  }
}
