import type { Terminal } from '@xterm/xterm';
import type { TerminalBlock } from '../blocks/terminal-blocks.ts';
import { type AssistantControllerPorts, TerminalAssistantController } from '../hints/assistant-controller.ts';
import { type HintPlacement, TerminalHintCard } from '../hints/hint-card.ts';
import { terminalCursorGeometry } from './cursor-geometry.ts';
import type { ShellInput } from './shell-input.ts';

export interface PaneHintPorts extends Omit<AssistantControllerPorts, 'showHint'> {
  readonly term: Terminal;
  readonly pane: HTMLElement;
  /** Holds the emulator's box and the card. */
  readonly stage: HTMLElement;
  readonly input: ShellInput;
}

/** A pane's card and its assistant: what happens at the prompt after a command. */
export class PaneHints {
  readonly card: TerminalHintCard;
  readonly #ports: PaneHintPorts;
  readonly #assistant: TerminalAssistantController;
  /** It has finished, and waits for the next prompt. */
  #pendingAssistantBlock: TerminalBlock | undefined;
  /** What the card's actions are about. */
  #explained: TerminalBlock | undefined;
  #reserved = 0;

  constructor(ports: PaneHintPorts) {
    this.#ports = ports;
    const { term, pane, stage, input } = ports;
    const assistant = new TerminalAssistantController({ ...ports, showHint: (view) => this.card.show(view) });
    this.#assistant = assistant;
    this.card = new TerminalHintCard({
      placement: () => this.#hintPlacement(),
      reserveSpace: (pixels) => this.#reserve(pixels),
      dismiss: () => assistant.cancel(),
      focusLost: () => term.focus(),
      followUp: (question) => void assistant.followUp(question),
      ask: () => void (this.#explained && assistant.ask(this.#explained)),
      handOff: () => void (this.#explained && assistant.handOff(this.#explained)),
      insert: (command) => input.insert(command),
      run: (command) => input.run(command),
      inputIsEmpty: () => input.isEmpty,
    });
    this.card.attach(pane);
    stage.append(this.card.el);
    // The prompt's text is drawn after its marks, and the cursor moves with what is typed.
    term.onRender(() => this.card.place());
  }

  finished(block: TerminalBlock): void {
    this.#pendingAssistantBlock = block;
  }

  promptReady(): void {
    const block = this.#pendingAssistantBlock;
    this.#pendingAssistantBlock = undefined;
    if (block) this.#respondTo(block);
    this.card.place();
  }

  /** Another command starts, or none will any more. */
  withdraw(): void {
    this.#pendingAssistantBlock = undefined;
    this.#assistant.cancel();
    this.card.hide();
  }

  dispose(): void {
    this.#assistant.dispose();
    this.card.dispose();
  }

  #respondTo(block: TerminalBlock): void {
    this.#explained = block;
    const request = /^#\s*(\S.*)$/s.exec(block.command.trim())?.[1];
    if (request === undefined) return this.#assistant.explain(block);
    // A line that may not be stored is not sent either. Where none may, the person only hears why.
    const isRefused = this.#ports.settings().terminalHistoryMode !== 'persist';
    if (block.commandConsumerPolicy === 'persist' || isRefused) void this.#assistant.askIntent(request);
  }

  #hintPlacement(): HintPlacement | undefined {
    const { term, stage } = this.#ports;
    const cursor = terminalCursorGeometry(term, stage);
    if (!cursor) return undefined;
    const { clientWidth: width, clientHeight: hostHeight } = stage;
    return { left: 0, rowTop: cursor.top, rowHeight: cursor.cellHeight, width, hostHeight };
  }

  /** Takes rows from the program only once the card does not fit below the prompt. */
  #reserve(pixels: number): void {
    const { stage } = this.#ports;
    const fits = (): boolean => this.card.el.offsetTop + pixels <= stage.clientHeight;
    if (pixels === this.#reserved || (this.#reserved === 0 && fits())) return;
    this.#reserved = pixels;
    stage.style.paddingBottom = `${pixels}px`;
  }
}
