/** What leaves the host of a language server's answer: nothing outside the project, and no more than an agent can take. */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { checkIdeToolRoot, ideToolFile, type IdeToolRoot } from '../tool-root.ts';

const URI_KEYS: ReadonlySet<string> = new Set(['uri', 'targetUri', 'oldUri', 'newUri']);
const PATH_KEYS: ReadonlySet<string> = new Set(['filePath', 'oldPath', 'newPath', 'path', 'sourcePath']);

function refuse(message: string): never {
  throw new IdeToolError('ide_result_outside_project', message);
}

function pathOf(key: string, value: string, root: IdeToolRoot): string {
  try {
    return URI_KEYS.has(key) ? fileURLToPath(value) : path.resolve(root.path, value);
  } catch {
    return refuse('Tool result contains a non-project location');
  }
}

async function guardLocation(key: string, value: string, root: IdeToolRoot): Promise<void> {
  const location = pathOf(key, value, root);
  if (!isInsideFsPath(location, root.path)) refuse('Tool result leaves the project');
  const relative = path.relative(root.path, location);
  if (relative === '') return;
  try {
    await ideToolFile(root, relative.split(path.sep).join('/'));
  } catch (error) {
    if (!isNotFound(error)) throw error;
    const parent = await realpath(path.dirname(location)).catch(() => null);
    if (parent === null || !isInsideFsPath(parent, root.path)) refuse('Tool result parent leaves the project');
  }
}

/** Fails when an answer names a place outside the project, or behind a link. A file need not exist yet. */
export async function guardIdeToolResultRoots(value: unknown, root: IdeToolRoot): Promise<void> {
  const guarded = new Set<string>();
  const waiting = [value];
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (typeof next !== 'object' || next === null) continue;
    for (const [key, member] of Object.entries(next)) {
      waiting.push(member);
      if (typeof member !== 'string' || !(URI_KEYS.has(key) || PATH_KEYS.has(key))) continue;
      const known = `${key}\0${member}`;
      if (!guarded.has(known)) await guardLocation(key, member, root);
      guarded.add(known);
    }
  }
  await checkIdeToolRoot(root);
}

/** The entries of a list that lie in the project. A call of the standard library is no reason to refuse all others. */
export async function entriesInProject(
  entries: readonly unknown[],
  root: IdeToolRoot,
): Promise<{ readonly entries: unknown[]; readonly isWhole: boolean }> {
  const kept: unknown[] = [];
  for (const entry of entries) {
    const isInside = await guardIdeToolResultRoots(entry, root).then(
      () => true,
      () => false,
    );
    if (isInside) kept.push(entry);
  }
  await checkIdeToolRoot(root);
  return { entries: kept, isWhole: kept.length === entries.length };
}

const RELATIVE_NAMES: Readonly<Record<string, string>> = { uri: 'path', targetUri: 'targetPath' };

/** Names files as the tools take them, relative to the project, and drops what only the server itself understands. */
export function withProjectPaths(value: unknown, root: IdeToolRoot): unknown {
  if (Array.isArray(value)) return value.map((each) => withProjectPaths(each, root));
  if (!isRecord(value)) return value;
  const members = Object.entries(value).flatMap(([key, member]): [string, unknown][] => {
    if (key === 'data') return [];
    const name = RELATIVE_NAMES[key];
    if (name === undefined || typeof member !== 'string') return [[key, withProjectPaths(member, root)]];
    return [[name, path.relative(root.path, fileURLToPath(member)).split(path.sep).join('/')]];
  });
  return Object.fromEntries(members);
}

export interface BoundedData {
  readonly data: unknown;
  readonly truncated: boolean;
}

/** At most so many bytes of a text, and no broken character. */
function cutText(text: string, bytes: number): string {
  const encoded = Buffer.from(text);
  if (encoded.length <= bytes) return text;
  let end = bytes;
  while (end > 0 && (encoded[end]! & 0xc0) === 0x80) end -= 1;
  return encoded.toString('utf8', 0, end);
}

/** Copies an answer with at most `limit` list items in all, those of outer lists first. */
export function boundIdeToolData(value: unknown, limit: number): BoundedData {
  if (!validateAgentActionGraph(value, IDE_TOOL_LIMITS.responseBytes)) {
    throw new IdeToolError('ide_result_budget', 'Tool result exceeds the structured data budget');
  }
  let left = limit;
  let truncated = false;
  const copy = (part: unknown): unknown => {
    if (typeof part === 'string') {
      const text = cutText(part, IDE_TOOL_LIMITS.textBytes);
      truncated ||= text !== part;
      return text;
    }
    if (Array.isArray(part)) {
      const kept = part.slice(0, left);
      left -= kept.length;
      truncated ||= kept.length < part.length;
      return kept.map(copy);
    }
    if (!isRecord(part)) return part;
    return Object.fromEntries(Object.entries(part).map(([key, member]) => [key, copy(member)]));
  };
  const data = copy(value);
  return { data, truncated };
}
