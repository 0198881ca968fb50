import type { MessageBoxOptions, Size } from '#contracts/shared/shell/index.ts';

/** What the dialog's style sheet gives these parts, in pixels. */
const PADDING = 24;
const ICON = 40;
const GAP = 20;
const BUTTON_HEIGHT = 32;
const BUTTON_SPACE = 34;
const MIN_BUTTON = 96;
const MESSAGE = { letter: 9.4, line: 24 };
const DETAIL = { letter: 7.2, line: 20 };

const NARROW = 440;
const WIDE = 640;
const TALLEST = 640;

/** About the size that the texts need. The window can't be measured before it is there, and a spare line does no harm. */
export function messageBoxSize({ message, detail = '', buttons }: MessageBoxOptions): Size {
  const buttonWidths = buttons.map((label) => Math.max(MIN_BUTTON, label.length * DETAIL.letter + BUTTON_SPACE));
  const buttonRow = buttonWidths.reduce((sum, width) => sum + width, 2 * PADDING);
  const width = Math.round(Math.min(WIDE, Math.max(NARROW, buttonRow)));
  const textWidth = width - 2 * PADDING - ICON;
  const words = heightOf(message, MESSAGE, textWidth) + heightOf(detail, DETAIL, textWidth) + 4;
  const buttonRows = Math.ceil(buttonRow / WIDE);
  const height = 2 * PADDING + words + GAP + buttonRows * (BUTTON_HEIGHT + 8);
  return { width, height: Math.min(TALLEST, height) };
}

function heightOf(text: string, { letter, line }: typeof MESSAGE, width: number): number {
  if (text === '') return 0;
  return text.split('\n').reduce((sum, one) => sum + linesOf(one, width / letter), 0) * line;
}

/** Words that don't fit move to the next line as a whole, unless they are longer than one. */
function linesOf(text: string, room: number): number {
  let lines = 1;
  let used = 0;
  for (const { length } of text.split(' ')) {
    if (used > 0 && used + length > room) {
      lines += 1;
      used = 0;
    }
    lines += Math.floor(length / room);
    used += (length % room) + 1;
  }
  return lines;
}
