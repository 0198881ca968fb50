/** Reading what an agent tool sent. Nothing of it is trusted to have any form. */
import { inspectAiTaskGraph, inspectParsedJson } from '#contracts/shared/ai-tasks/graph.ts';
import { AI_GATEWAY_SESSION_LIMITS, AI_TASK_GRAPH_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { textLike } from '#contracts/shared/records/shapes.ts';
import type { ProviderRecord } from './contract.ts';

/** What a tool calls its sessions, messages and calls. Titles hold blanks and paths, and some ids begin with ":". */
export const isProviderIdentifier = textLike(/^\P{Cc}+$/u, 1024);

/** What `JSON.parse` made of a tool's line, when that is an object within the session's bounds. */
export function rawSessionRecord(value: unknown): ProviderRecord | null {
  return isRecord(value) && inspectParsedJson(value, AI_GATEWAY_SESSION_LIMITS.eventBytes).ok ? value : null;
}

/** The same for a record that code of this program put together. */
export function isSessionConfiguration(value: unknown): value is ProviderRecord {
  return isRecord(value) && inspectAiTaskGraph(value, AI_GATEWAY_SESSION_LIMITS.eventBytes).ok;
}

export function recordIn(record: unknown, name: string): ProviderRecord | null {
  const member = isRecord(record) ? record[name] : undefined;
  return isRecord(member) ? member : null;
}

export function identifierIn(record: unknown, name: string): string | null {
  const member = isRecord(record) ? record[name] : undefined;
  return isProviderIdentifier(member) ? member : null;
}

/** Null when the tool didn't say, undefined when what it says is no count. */
export function tokenCount(value: unknown): number | null | undefined {
  if (value === undefined || value === null) return null;
  return isWholeNumber(value) ? value : undefined;
}

export interface TokenCounts {
  readonly inputTokens: number | null;
  readonly outputTokens: number | null;
  readonly cacheReadTokens: number | null;
  readonly cacheWriteTokens: number | null;
}

/** Null as soon as one of them is unusable. */
export function tokenCounts(record: ProviderRecord, names: Readonly<Record<keyof TokenCounts, string>>) {
  const counts = {
    inputTokens: tokenCount(record[names.inputTokens]),
    outputTokens: tokenCount(record[names.outputTokens]),
    cacheReadTokens: tokenCount(record[names.cacheReadTokens]),
    cacheWriteTokens: tokenCount(record[names.cacheWriteTokens]),
  };
  return Object.values(counts).includes(undefined) ? null : (counts as TokenCounts);
}

const PATH_MEMBERS = ['file_path', 'filePath', 'path', 'notebook_path', 'paths', 'files'];
const MAX_PATH_CHARS = 4096;

/** The texts among those values that can be paths, each once. */
export function pathList(values: Iterable<unknown>): string[] {
  const paths = new Set<string>();
  for (const value of values) {
    if (paths.size >= AI_TASK_GRAPH_LIMITS.maxArrayItems) break;
    if (typeof value === 'string' && value !== '' && value.length <= MAX_PATH_CHARS) paths.add(value);
  }
  return [...paths];
}

/** The files that a tool's input names. */
export function toolPaths(input: ProviderRecord): string[] {
  return pathList(PATH_MEMBERS.flatMap((name) => input[name]));
}

/** The provider's part of a failure code. */
export function codePrefix(providerId: string): string {
  return (
    providerId
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '_')
      .replace(/^[^a-z]+/, '') || 'agent'
  );
}
