import type { Terminal } from '@xterm/xterm';

/** In pixels. */
export interface CursorGeometry {
  readonly left: number;
  readonly top: number;
  readonly cellWidth: number;
  readonly cellHeight: number;
  /** Cells from the cursor to the right edge. */
  readonly columns: number;
  readonly fontFamily: string;
  readonly fontSize: number;
}

/** Where the cursor's cell lies in an element around the emulator; nothing while it can't be seen. */
export function terminalCursorGeometry(term: Terminal, host: HTMLElement): CursorGeometry | undefined {
  const screen = term.element?.querySelector('.xterm-screen')?.getBoundingClientRect();
  const { viewportY, baseY, cursorX, cursorY } = term.buffer.active;
  if (!screen?.width || !screen.height || viewportY !== baseY) return undefined;
  const origin = host.getBoundingClientRect();
  // The renderer makes its screen exactly as large as its cells.
  const cellWidth = screen.width / term.cols;
  const cellHeight = screen.height / term.rows;
  return {
    left: screen.left - origin.left + cursorX * cellWidth,
    top: screen.top - origin.top + cursorY * cellHeight,
    cellWidth,
    cellHeight,
    columns: Math.max(1, term.cols - cursorX),
    fontFamily: term.options.fontFamily ?? 'monospace',
    fontSize: term.options.fontSize ?? 13,
  };
}
