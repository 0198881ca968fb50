/** One line of terminal output as coloured text. Everything but colour is dropped. */
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { SLICE_CHARS } from '../limits.ts';

/** Colours are indexes of the terminal's sixteen, or −1 for the default. */
export interface SgrState {
  bold: boolean;
  fg: number;
  bg: number;
}

export interface TerminalLineSlice {
  readonly text: string;
  readonly cls: string;
}

export interface LinePresentation {
  readonly text: string;
  /** They cover the text, in order. */
  readonly spans: readonly { readonly from: number; readonly to: number; readonly classes: string }[];
}

export interface LinePresentations {
  readonly shown: LinePresentation;
  /** Without the leading timestamp. */
  readonly hidden: LinePresentation;
}

export const DEFAULT_SGR_STATE: Readonly<SgrState> = Object.freeze({ bold: false, fg: -1, bg: -1 });

/** As container and build logs begin their lines. It holds no control character. */
const TIMESTAMP_RE = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d:\d\d(?:[.,]\d{1,9})?(?:Z|[+-]\d\d:?\d\d)?[ \t]/;
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\0-\x08\x0a-\x1f]/g;
const ESCAPE = '\x1b';
const SLICES_PER_STEP = 128;

/** One text for each state, shared by all the spans of a long log. */
const classLists: Record<number, string> = {};

/** "bold", "fg-0" to "fg-15" and "bg-0" to "bg-15"; empty for the default state. */
export function clsOf({ bold, fg, bg }: SgrState): string {
  const key = (Number(bold) * 17 + fg + 1) * 17 + bg + 1;
  return (classLists[key] ??= `${bold ? ' bold' : ''}${fg < 0 ? '' : ` fg-${fg}`}${bg < 0 ? '' : ` bg-${bg}`}`.slice(
    1,
  ));
}

/** Leaves `state` as the line's end has it. */
export function* parseTerminalLineSlices(raw: string, state: SgrState): Steps<TerminalLineSlice[]> {
  const slices: TerminalLineSlice[] = [];
  let pauseAt = SLICE_CHARS;
  for (let at = 0; at < raw.length;) {
    if (at >= pauseAt) {
      pauseAt = at + SLICE_CHARS;
      yield;
    }
    if (raw[at] !== ESCAPE) {
      const chunk = raw.slice(at, pauseAt);
      const escape = chunk.indexOf(ESCAPE);
      const run = escape < 0 ? chunk : chunk.slice(0, escape);
      addSlice(slices, run.replace(CONTROL_CHARACTERS, ''), clsOf(state));
      at += run.length;
    } else if (raw[at + 1] === '[') {
      let end = at + 2;
      while (end < raw.length && !isLetter(raw.charCodeAt(end))) if (++end % SLICE_CHARS === 0) yield;
      if (raw[end] === 'm') yield* applySgr(raw, at + 2, end, state);
      at = end + 1;
    } else {
      at++;
    }
  }
  return slices;
}

/** `to` is the offset of the final "m". Colours beyond the sixteen are skipped with their parameters. */
export function* applySgr(raw: string, from: number, to: number, state: SgrState): Steps {
  let isExtended = false;
  let skipped = 0;
  for (let start = from, at = from; at <= to; at++) {
    if (at > from && (at - from) % SLICE_CHARS === 0) yield;
    if (at < to && raw[at] !== ';') continue;
    const code = Number(raw.slice(start, at));
    start = at + 1;
    if (isExtended) [isExtended, skipped] = [false, code === 2 ? 3 : 1];
    else if (skipped > 0) skipped--;
    else if (code === 38 || code === 48) isExtended = true;
    else if (Number.isInteger(code)) applyCode(code, state);
  }
}

export function* presentTerminalLineSlices(
  raw: string,
  slices: readonly TerminalLineSlice[],
): Steps<LinePresentations> {
  const shown = yield* presentFrom(0, slices);
  const timestampLength = TIMESTAMP_RE.exec(raw)?.[0].length ?? 0;
  return { shown, hidden: timestampLength > 0 ? yield* presentFrom(timestampLength, slices) : shown };
}

function* presentFrom(offset: number, slices: readonly TerminalLineSlice[]): Steps<LinePresentation> {
  const spans: LinePresentation['spans'][number][] = [];
  let text = '';
  let skipped = offset;
  for (const slice of slices) {
    const kept = slice.text.slice(skipped);
    skipped = Math.max(0, skipped - slice.text.length);
    if (kept === '') continue;
    spans.push({ from: text.length, to: text.length + kept.length, classes: slice.cls });
    text += kept;
    if (spans.length % SLICES_PER_STEP === 0) yield;
  }
  // A list that has grown keeps spare room, which every row of the log would hold.
  return { text, spans: spans.slice() };
}

function addSlice(slices: TerminalLineSlice[], text: string, cls: string): void {
  if (text === '') return;
  slices.push({ text: slices.at(-1)?.cls === cls ? slices.pop()!.text + text : text, cls });
}

function isLetter(code: number): boolean {
  return (code >= 65 && code <= 90) || (code >= 97 && code <= 122);
}

function applyCode(code: number, state: SgrState): void {
  if (code === 0) Object.assign(state, DEFAULT_SGR_STATE);
  else if (code === 1 || code === 22) state.bold = code === 1;
  else if (code >= 30 && code <= 37) state.fg = code - 30;
  else if (code >= 90 && code <= 97) state.fg = code - 90 + 8;
  else if (code >= 40 && code <= 47) state.bg = code - 40;
  else if (code >= 100 && code <= 107) state.bg = code - 100 + 8;
  else if (code === 39) state.fg = -1;
  else if (code === 49) state.bg = -1;
}
