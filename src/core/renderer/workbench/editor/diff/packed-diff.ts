import type { DiffRowKind, DiffStats } from '#contracts/shared/diff/line-diff.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';

/** The two texts of a comparison. */
export interface DiffInput {
  readonly leftText: string;
  readonly rightText: string;
  readonly ignoreTrimWhitespace: boolean;
}

/**
 * A comparison as flat columns, which cross from the worker without copying. Line texts stay behind:
 * a row carries their offsets in the input texts.
 */
export interface PackedDiff {
  /** Per row: kind code, left and right line number (0 for none), left start and end, right start and end. */
  readonly rows: Int32Array<ArrayBuffer>;
  /** The rows of the one-column view: 2r for row r, and 2r + 1 for the added half of a changed row. */
  readonly inline: Int32Array<ArrayBuffer>;
  /** The first row of every block of differences. */
  readonly blocks: Int32Array<ArrayBuffer>;
  /** The first index in `inline` of every block of differences. */
  readonly inlineBlocks: Int32Array<ArrayBuffer>;
  readonly stats: DiffStats;
}

/** Cells of one packed row. */
export const DIFF_ROW_STRIDE = 7;

/** Row kinds by their code. */
export const DIFF_KINDS: readonly DiffRowKind[] = ['equal', 'added', 'removed', 'changed'];

export type DiffFailure = 'input-limit' | 'row-limit' | 'capacity' | 'timeout' | 'failed';

/** Why a comparison has no result. */
export class DiffComputeError extends Error {
  readonly code: DiffFailure;

  constructor(code: DiffFailure, options?: ErrorOptions) {
    super(`diff_compute_${code}`, options);
    this.name = 'DiffComputeError';
    this.code = code;
  }
}

/** Cells per row at most: the row itself, two inline tokens, one entry in each list of blocks. */
const MAX_CELLS_PER_ROW = DIFF_ROW_STRIDE + 4;
const RESERVATION_BASE_BYTES = 256;

/** The memory that a comparison can take, in bytes. Refuses texts that are too long together. */
export function diffReservation(input: DiffInput): {
  input: number;
  output: number;
  total: number;
} {
  const units = input.leftText.length + input.rightText.length;
  if (units > DIFF_COMPUTE_LIMITS.inputCodeUnits) throw new DiffComputeError('input-limit');
  const rows = Math.min(DIFF_COMPUTE_LIMITS.rows, units + 2);
  const output = rows * MAX_CELLS_PER_ROW * Int32Array.BYTES_PER_ELEMENT;
  const text = units * 2;
  return { input: text, output, total: text + output + RESERVATION_BASE_BYTES };
}

/** Whether a worker's answer is a well-formed packed diff of at most `budget` bytes. */
export function isPackedDiff(value: unknown, budget: number): value is PackedDiff {
  if (typeof value !== 'object' || value === null) return false;
  const { rows, inline, blocks, inlineBlocks, stats } = value as Partial<PackedDiff>;
  const columns = [rows, inline, blocks, inlineBlocks];
  if (!columns.every(ownsItsBuffer)) return false;
  if (new Set(columns.map((column) => column.buffer)).size !== columns.length) return false;
  if (columns.reduce((bytes, column) => bytes + column.byteLength, 0) > budget) return false;
  const [rowCells, tokens, blockStarts, inlineStarts] = columns.map((column) => column.length);
  const count = rowCells! / DIFF_ROW_STRIDE;
  if (!Number.isInteger(count) || count < 1 || count > DIFF_COMPUTE_LIMITS.rows) return false;
  if (tokens! < count || tokens! > 2 * count) return false;
  if (blockStarts! > count || inlineStarts! > count) return false;
  if (typeof stats !== 'object' || stats === null) return false;
  const counts = [stats.added, stats.removed, stats.changed];
  if (!counts.every((number) => Number.isSafeInteger(number) && number >= 0)) return false;
  return counts[0]! + counts[1]! + counts[2]! <= count;
}

function ownsItsBuffer(column: unknown): column is Int32Array<ArrayBuffer> {
  return (
    column instanceof Int32Array &&
    column.buffer instanceof ArrayBuffer &&
    column.byteLength === column.buffer.byteLength
  );
}
