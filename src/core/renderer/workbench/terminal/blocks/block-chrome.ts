import type { IMarker, Terminal } from '@xterm/xterm';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import type { TerminalMenuItem } from '../contract.ts';
import { MAX_TERMINAL_BLOCKS, type TerminalBlock } from './terminal-blocks.ts';

export interface BlockChromePorts {
  readonly copy: (text: string) => void;
  readonly copyOutput: (block: TerminalBlock) => void;
  readonly canRerun: (block: TerminalBlock) => boolean;
  readonly rerun: (command: string) => void;
  readonly menu: (items: readonly TerminalMenuItem[], x: number, y: number) => void;
}

interface DrawnBlock {
  block: TerminalBlock;
  readonly mark: HTMLElement;
  /** The emulator ends a marker when its line is erased or leaves the scrollback. */
  readonly start: IMarker;
  end?: IMarker;
  /** The output has no line break at its end, and so shares the line of `end`. */
  endsInLine?: boolean;
}

/** A mark in the margin for each command, and the knowledge of which lines are whose. */
export class BlockChrome {
  readonly #term: Terminal;
  readonly #ports: BlockChromePorts;
  readonly #drawn: DrawnBlock[] = [];

  constructor(term: Terminal, ports: BlockChromePorts) {
    this.#term = term;
    this.#ports = ports;
  }

  /** The cursor stands where the block's output begins. */
  start(block: TerminalBlock): void {
    // Lines of the other screen go with it.
    if (this.#term.buffer.active.type === 'alternate') return;
    const mark = element('button', {
      type: 'button',
      tabindex: -1,
      'aria-haspopup': 'menu',
      onmousedown(event) {
        // No selection begins here, and the keys stay the program's.
        event.preventDefault();
        event.stopPropagation();
      },
      onclick: (event) => this.#ports.menu(this.#menuOf(drawn.block), event.clientX, event.clientY),
    });
    const drawn: DrawnBlock = { block, mark, start: this.#term.registerMarker() };
    this.#term.registerDecoration({ marker: drawn.start })?.onRender((cell) => {
      if (mark.parentElement !== cell) cell.append(mark);
    });
    paint(drawn);
    if (this.#drawn.push(drawn) > MAX_TERMINAL_BLOCKS + 1) erase(this.#drawn.shift()!);
  }

  /** The cursor stands behind the block's output. */
  finish(block: TerminalBlock): void {
    const drawn = this.#drawn.findLast((each) => each.block.id === block.id);
    if (!drawn) return;
    const { type, cursorX } = this.#term.buffer.active;
    drawn.block = block;
    if (type === 'normal') Object.assign(drawn, { end: this.#term.registerMarker(), endsInLine: cursorX > 0 });
    paint(drawn);
  }

  /** The block whose output holds these lines of the buffer, counted from 0, and whether it begins above them. */
  blockAt(first: number, last = first): { readonly block: TerminalBlock; readonly beginsAbove: boolean } | undefined {
    if (this.#term.buffer.active.type === 'alternate') return undefined;
    let found: DrawnBlock | undefined;
    for (const drawn of this.#drawn) {
      const { block, start, end, endsInLine } = drawn;
      const hasEnd = end !== undefined && !end.isDisposed;
      if (start.isDisposed && !hasEnd && block.finishedAt !== null) continue;
      if (start.line > first) break;
      found = !hasEnd || last < end.line + (endsInLine ? 1 : 0) ? drawn : undefined;
      // A block that has lost its start must not claim the lines of this one.
      if (found && hasEnd) break;
    }
    return found && { block: found.block, beginsAbove: found.start.line < first };
  }

  refreshLabels(): void {
    this.#drawn.forEach(paint);
  }

  dispose(): void {
    this.#drawn.splice(0).forEach(erase);
  }

  #menuOf(block: TerminalBlock): TerminalMenuItem[] {
    const { copy, copyOutput, canRerun, rerun } = this.#ports;
    const { command } = block;
    return [
      { label: t('terminal.copyCommand'), action: () => copy(command), disabled: command === '' },
      { label: t('terminal.copyOutput'), action: () => copyOutput(block) },
      { label: t('terminal.rerun'), action: () => rerun(command), disabled: !canRerun(block) },
    ];
  }
}

function lookOf({ finishedAt, exitCode }: TerminalBlock): readonly [state: string, text: string, words: string] {
  if (finishedAt === null) return ['running', '•', t('terminal.blockRunning')];
  if (exitCode === null) return ['unknown', '–', t('terminal.blockUnknown')];
  const words = t('terminal.blockEnded', { code: String(exitCode) });
  return exitCode === 0 ? ['ok', '✓', words] : ['failed', String(exitCode), words];
}

function paint({ block, mark }: DrawnBlock): void {
  const [state, text, words] = lookOf(block);
  mark.className = `terminal-block-mark ${state}`;
  mark.textContent = text;
  mark.title = `${block.command}\n${words}`.trim();
  mark.setAttribute('aria-label', mark.title);
}

function erase({ start, end }: DrawnBlock): void {
  start.dispose();
  end?.dispose();
}
