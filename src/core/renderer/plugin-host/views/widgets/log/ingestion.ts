/** Turns the text of a stream into the rows of a log, within a line cap and a ring of bytes. */
import { PLUGIN_TEXT_STREAM_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import {
  DEFAULT_SGR_STATE,
  parseTerminalLineSlices,
  presentTerminalLineSlices,
  type LinePresentations,
  type SgrState,
} from './line-slices.ts';

export interface TextLogRow extends LinePresentations {
  /** What it holds of the ring, with its line break. */
  readonly bytes: number;
  /** Consecutive rows have consecutive numbers. */
  readonly sequence: number;
}

export interface TextLogModel {
  /** The complete rows that are kept, oldest first. */
  readonly lines: readonly TextLogRow[];
  /** The raw text after the last line break. */
  readonly pending: string;
  readonly pendingBytes: number;
  readonly pendingRow: TextLogRow | null;
  readonly heldBytes: number;
  /** After the last complete row. */
  readonly state: Readonly<SgrState>;
  /** Something was dropped, at any time. */
  readonly cut: boolean;
  readonly nextSequence: number;
}

export interface TextLogChange {
  readonly model: TextLogModel;
  readonly appended: readonly TextLogRow[];
  readonly removed: readonly TextLogRow[];
}

export const EMPTY_TEXT_LOG: TextLogModel = Object.freeze({
  lines: [],
  pending: '',
  pendingBytes: 0,
  pendingRow: null,
  heldBytes: 0,
  state: DEFAULT_SGR_STATE,
  cut: false,
  nextSequence: 0,
});

const { logRingBytes } = PLUGIN_TEXT_STREAM_LIMITS;
const ROWS_PER_STEP = 128;
const COUNTED_UNITS_PER_STEP = 4096;

/** Never changes `model`. `cap` is asked again meanwhile, since the plugin may change it. */
export function* ingest(model: TextLogModel, delivery: string, cap: () => number): Steps<TextLogChange> {
  const deliveredBytes = yield* byteLength(delivery);
  const overflows = model.pendingBytes + deliveredBytes > logRingBytes;
  const text = (overflows ? '' : model.pending) + (deliveredBytes > logRingBytes ? '' : delivery);
  const state = { ...model.state };
  const added: TextLogRow[] = [];
  let { heldBytes, nextSequence } = model;
  let start = 0;
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
    const raw = lastWriting(text.slice(start, end));
    const bytes = (yield* byteLength(raw)) + 1;
    added.push(yield* row(raw, state, bytes, nextSequence++));
    heldBytes += bytes;
    start = end + 1;
    if (added.length % ROWS_PER_STEP === 0) yield;
  }

  // A final carriage return stays: its line feed may come with the next delivery.
  const pending = lastWriting(text.slice(start)) + (text.endsWith('\r') ? '\r' : '');
  const pendingBytes = yield* byteLength(pending);
  const pendingRow = pending === '' ? null : yield* row(pending, { ...state }, pendingBytes, nextSequence);

  const rows = model.lines.concat(added);
  const { count, bytes } = yield* excess(rows, heldBytes + pendingBytes - logRingBytes, cap);
  const cut = model.cut || overflows || count > 0;
  const lines = count > 0 ? rows.slice(count) : rows;
  return {
    model: { lines, pending, pendingBytes, pendingRow, heldBytes: heldBytes - bytes, state, cut, nextSequence },
    appended: added.slice(Math.max(0, count - model.lines.length)),
    removed: model.lines.slice(0, count),
  };
}

export function* byteLength(text: string): Steps<number> {
  let bytes = 0;
  for (let from = 0; from < text.length;) {
    if (from > 0) yield;
    let to = from + COUNTED_UNITS_PER_STEP;
    if ((text.codePointAt(to - 1) ?? 0) > 0xffff) to++;
    bytes += utf8Length(text.slice(from, to));
    from = to;
  }
  return bytes;
}

function* row(raw: string, state: SgrState, bytes: number, sequence: number): Steps<TextLogRow> {
  const kept = raw.slice(raw.lastIndexOf('\r') + 1);
  const { shown, hidden } = yield* presentTerminalLineSlices(kept, yield* parseTerminalLineSlices(kept, state));
  return { shown, hidden, bytes, sequence };
}

/** A carriage return discards what came before it, but those at the end only end the line, however many they are. */
function lastWriting(line: string): string {
  let end = line.length;
  while (line[end - 1] === '\r') end--;
  return end === 0 ? '' : line.slice(line.lastIndexOf('\r', end - 1) + 1, end);
}

/** The oldest rows that have to go. */
function* excess(rows: readonly TextLogRow[], excessBytes: number, cap: () => number) {
  let most = cap();
  let count = 0;
  let bytes = 0;
  while (count < rows.length && (rows.length - count > most || bytes < excessBytes)) {
    bytes += rows[count++]!.bytes;
    if (count % ROWS_PER_STEP > 0) continue;
    yield;
    if (cap() !== most) [most, count, bytes] = [cap(), 0, 0];
  }
  return { count, bytes };
}
