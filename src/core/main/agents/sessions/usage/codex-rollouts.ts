/** The files in which Codex records its threads, by the day on which each began. */
import { lstat, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CODEX_ROLLOUT_CANDIDATE_LIMIT, CODEX_ROLLOUT_DAY_LIMIT } from './limits.ts';

const THREAD_ID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;
const ROLLOUT_NAME = /^rollout-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\.jsonl$/i;
const DAY_MS = 24 * 60 * 60 * 1000;

export interface CodexRollout {
  readonly file: string;
  /** When it was last written, in milliseconds since the epoch. */
  readonly changed: number;
}

/** Newest first, back to the day before `since`. */
export function dayFolders(home: string, since: number, now: number): string[] {
  const folders: string[] = [];
  const day = new Date(now);
  while (day.getTime() >= since - DAY_MS && folders.length < CODEX_ROLLOUT_DAY_LIMIT) {
    const parts = [
      String(day.getFullYear()).padStart(4, '0'),
      String(day.getMonth() + 1).padStart(2, '0'),
      String(day.getDate()).padStart(2, '0'),
    ];
    folders.push(join(home, '.codex', 'sessions', ...parts));
    // By the calendar: a day with a change of the clock is not 24 hours long.
    day.setDate(day.getDate() - 1);
  }
  return folders;
}

export async function rollouts(folder: string): Promise<CodexRollout[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found: CodexRollout[] = [];
  for (const entry of entries) {
    if (!entry.isFile() || !ROLLOUT_NAME.test(entry.name)) continue;
    const file = join(folder, entry.name);
    const status = await lstat(file).catch(() => null);
    if (status?.isFile()) found.push({ file, changed: status.mtimeMs });
  }
  return found;
}

async function allRollouts(home: string, since: number, now: number): Promise<CodexRollout[]> {
  return (await Promise.all(dayFolders(home, since, now).map(rollouts))).flat();
}

/** Those written since then, the latest first. */
export async function codexRolloutCandidates(since: number, now = Date.now(), home = homedir()): Promise<string[]> {
  const recent = (await allRollouts(home, since, now)).filter(({ changed }) => changed >= since);
  return recent
    .toSorted((left, right) => right.changed - left.changed)
    .slice(0, CODEX_ROLLOUT_CANDIDATE_LIMIT)
    .map(({ file }) => file);
}

/** The thread that a rollout's file name tells, in lower case. */
export function codexRolloutThread(file: string): string | null {
  return ROLLOUT_NAME.exec(file.split(/[\\/]/).at(-1) ?? '')?.[1]?.toLowerCase() ?? null;
}

export async function codexThreadRollouts(
  threadId: string,
  since: number,
  now = Date.now(),
  home = homedir(),
): Promise<string[]> {
  if (!THREAD_ID.test(threadId)) return [];
  const files = (await allRollouts(home, since, now)).map(({ file }) => file);
  return files.filter((file) => codexRolloutThread(file) === threadId.toLowerCase()).toSorted();
}
