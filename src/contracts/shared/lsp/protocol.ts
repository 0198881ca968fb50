/** The small records of the Language Server Protocol, and the checks that admit them. None of these throws. */
import { isPlainRecord } from '../channels/checks.ts';
import { isWholeNumber } from '../records/members.ts';
import { LSP_DOCUMENT_MAX_CHARS, MAX_HIERARCHY_DATA_CHARS, MAX_TEXT_EDITS } from './limits.ts';

/** Lines and characters count from 0, characters in UTF-16 units. */
export interface LspPosition {
  readonly line: number;
  readonly character: number;
}

export interface LspRange {
  readonly start: LspPosition;
  readonly end: LspPosition;
}

export interface LspTextEdit {
  readonly range: LspRange;
  readonly newText: string;
}

/** Each component lies between 0 and 1. */
export interface LspColor {
  readonly red: number;
  readonly green: number;
  readonly blue: number;
  readonly alpha: number;
}

export interface LspFormattingOptions {
  readonly tabSize: number;
  readonly insertSpaces: boolean;
}

export function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}

export function isFilledText(value: unknown, maxLength: number): value is string {
  return isBoundedText(value, maxLength) && value !== '';
}

export function isLspPosition(value: unknown): value is LspPosition {
  return isPlainRecord(value) && isWholeNumber(value['line']) && isWholeNumber(value['character']);
}

/** Below 0 when the first lies before the second. */
export function comparePositions(first: LspPosition, second: LspPosition): number {
  return first.line - second.line || first.character - second.character;
}

/** A fresh copy of a range whose end is not before its start; else null. */
export function lspRange(value: unknown): LspRange | null {
  if (!isPlainRecord(value)) return null;
  const { start, end } = value;
  if (!isLspPosition(start) || !isLspPosition(end) || comparePositions(end, start) < 0) return null;
  return { start: { line: start.line, character: start.character }, end: { line: end.line, character: end.character } };
}

export function isLspColor(value: unknown): value is LspColor {
  const isShare = (share: unknown): boolean => typeof share === 'number' && share >= 0 && share <= 1;
  return isPlainRecord(value) && ['red', 'green', 'blue', 'alpha'].every((name) => isShare(value[name]));
}

export function textEdit(value: unknown): LspTextEdit | null {
  if (!isPlainRecord(value)) return null;
  const { newText } = value;
  const range = lspRange(value['range']);
  return range !== null && isBoundedText(newText, LSP_DOCUMENT_MAX_CHARS) ? { range, newText } : null;
}

/** What `admit` makes of the first entries of a list, without those that it refuses. Anything but a list is empty. */
export function admittedEntries<T>(value: unknown, maxEntries: number, admit: (entry: unknown) => T | null): T[] {
  if (!Array.isArray(value)) return [];
  return value
    .slice(0, maxEntries)
    .map((entry) => admit(entry))
    .filter((entry) => entry !== null);
}

export function normalizeTextEdits(value: unknown, maxEdits = MAX_TEXT_EDITS): LspTextEdit[] {
  return admittedEntries(value, maxEdits, textEdit);
}

export function formattingOptions(value: unknown): value is LspFormattingOptions {
  return isPlainRecord(value) && isWholeNumber(value['tabSize']) && typeof value['insertSpaces'] === 'boolean';
}

/** The length of a value's JSON text. Nothing counts zero, and what has no such text is too large for any limit. */
export function payloadChars(value: unknown): number {
  try {
    return JSON.stringify(value)?.length ?? 0;
  } catch {
    return Infinity;
  }
}

export function boundedData(value: unknown): boolean {
  return payloadChars(value) <= MAX_HIERARCHY_DATA_CHARS;
}
