/** One request of an agent tool to its model, as the tool recorded it. */
import { createReadStream } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import type { UsageSum, UsageWindow } from './contract.ts';

export interface UsageRow {
  /** Milliseconds since the epoch. */
  readonly at: number;
  /** Several records of one request have the same, and count once. */
  readonly key: string | null;
  readonly input: number;
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
  readonly model: string | null;
}

/** The lines that contain the text, parsed. Those that are no JSON are passed over. */
export async function* markedRows(file: string, marker: string): AsyncGenerator<unknown> {
  for await (const line of lines(file)) {
    if (!line.includes(marker)) continue;
    let row: unknown;
    try {
      row = JSON.parse(line);
    } catch {
      continue;
    }
    yield row;
  }
}

/** Only a line feed ends a line: JSON may hold every other separator as it is. */
async function* lines(file: string): AsyncGenerator<string> {
  let rest: string[] = [];
  // Leaving the loop early closes the file.
  for await (const chunk of createReadStream(file, 'utf8') as AsyncIterable<string>) {
    const parts = chunk.split('\n');
    rest.push(parts[0]!);
    if (parts.length === 1) continue;
    yield rest.join('').replace(/\r$/, '');
    for (const line of parts.slice(1, -1)) yield line.replace(/\r$/, '');
    rest = [parts.at(-1)!];
  }
  const last = rest.join('');
  if (last !== '') yield last;
}

export function usageCount(value: unknown): number {
  return isWholeNumber(value) ? value : 0;
}

export function usageTime(value: unknown): number {
  if (typeof value === 'number') return value;
  return typeof value === 'string' ? Date.parse(value) : Number.NaN;
}

export function usageModel(value: unknown): string | null {
  return typeof value === 'string' && value !== '' && value.length <= 256 ? value : null;
}

export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}

/** Not behind a link. */
export async function isPlain(path: string, kind: 'file' | 'directory'): Promise<boolean> {
  const status = await lstat(path).catch(() => null);
  return (kind === 'file' ? status?.isFile() : status?.isDirectory()) ?? false;
}

export function sumUsage(rows: readonly UsageRow[], { since, until }: UsageWindow): UsageSum {
  const byKey = new Map<string | UsageRow, UsageRow>();
  for (const row of rows) {
    if (!(row.at >= since && row.at <= (until ?? Infinity))) continue;
    // The last one of a key counts, in its own place.
    const key = row.key ?? row;
    byKey.delete(key);
    byKey.set(key, row);
  }
  const counted = [...byKey.values()].toSorted((left, right) => left.at - right.at);
  const total = (name: 'input' | 'output' | 'cacheRead' | 'cacheWrite'): number =>
    counted.reduce((sum, row) => sum + row[name], 0);
  return Object.freeze({
    inputTokens: total('input'),
    outputTokens: total('output'),
    cacheReadTokens: total('cacheRead'),
    cacheWriteTokens: total('cacheWrite'),
    modelId: counted.findLast(({ model }) => model !== null)?.model ?? null,
    messages: counted.length,
  });
}
