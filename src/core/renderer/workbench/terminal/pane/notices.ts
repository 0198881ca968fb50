import type { Terminal } from '@xterm/xterm';

const COLORS = { muted: 90, warning: 33, error: 31 } as const;

/** A line of the workbench's own among the output. */
export function notice(kind: keyof typeof COLORS, text: string): string {
  return `\u001B[${COLORS[kind]}m${text.replace(/\p{Cc}+/gu, ' ')}\u001B[0m\r\n`;
}

/** A soft reset, which leaves out mouse reports and bracketed paste. */
const RESET_MODES = '\u001B[!p\u001B[?1000;1002;1003;1006;2004l';

/** Brings back what a program changed that ended without tidying up: its own screen, a hidden cursor, mouse reports. */
export function leaveProgramModes({ buffer }: Pick<Terminal, 'buffer'>): string {
  return (buffer.active.type === 'alternate' ? '\u001B[?1049l' : '') + RESET_MODES;
}
