/**
 * The session that a tool in a terminal works on. Some tools choose its id themselves and tell nobody, but write its
 * record all the while: so it is known by the record that the terminal's programs hold open.
 */
import { lstat, readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { codexRolloutCandidates, codexRolloutThread } from './codex-rollouts.ts';
import { FILE_HOLDER_CANDIDATE_LIMIT, type FileHolderProbe } from './holders/probe.ts';
import { ZUZU_SESSION } from './profiles.ts';
import { foldersIn } from './providers.ts';

/** A session that is taken up again goes on in the record of the day on which it began. */
const TAKEN_UP_WITHIN_MS = 30 * 24 * 60 * 60 * 1000;

interface OpenRecord {
  readonly file: string;
  /** In lower case, as a task's measurements name it. */
  readonly sessionId: string;
}

/** Of each session the first agent's record: the others come and go with their parts of the work. */
async function zuzuRecords(home: string): Promise<OpenRecord[]> {
  const sessions = join(home, '.zuzu-code', 'sessions');
  const found: (OpenRecord & { readonly changed: number })[] = [];
  for (const { name: workspace } of (await foldersIn(sessions)) ?? []) {
    if (!workspace.startsWith('wd_')) continue;
    for (const { name: sessionId } of (await foldersIn(join(sessions, workspace))) ?? []) {
      if (!ZUZU_SESSION.test(sessionId)) continue;
      const agents = join(sessions, workspace, sessionId, 'agents');
      const files = (await readdir(agents).catch(() => [])).map((agent) => join(agents, agent, 'wire.jsonl'));
      const records = await Promise.all(
        files.map(async (file) => ({ file, status: await lstat(file).catch(() => null) })),
      );
      const [first] = records
        .filter(({ status }) => status?.isFile())
        .toSorted((left, right) => left.status!.birthtimeMs - right.status!.birthtimeMs);
      if (first) found.push({ file: first.file, sessionId: sessionId.toLowerCase(), changed: first.status!.mtimeMs });
    }
  }
  return found.toSorted((left, right) => right.changed - left.changed);
}

async function recordsOf(providerId: string, home: string, now: number): Promise<OpenRecord[]> {
  if (providerId === 'zuzu') return await zuzuRecords(home);
  if (providerId !== 'codex') return [];
  const files = await codexRolloutCandidates(now - TAKEN_UP_WITHIN_MS, now, home);
  return files.map((file) => ({ file, sessionId: codexRolloutThread(file)! }));
}

/** Answers the session for each of the processes, or null for one that has none, or more than one. */
export async function openSessions(
  providerId: string,
  processIds: readonly number[],
  { probe, home, now = Date.now() }: { readonly probe: FileHolderProbe; readonly home: string; readonly now?: number },
): Promise<(string | null)[]> {
  const records = (await recordsOf(providerId, home, now)).slice(0, FILE_HOLDER_CANDIDATE_LIMIT);
  // The system tells open files by their real paths.
  const real = await Promise.all(records.map(({ file }) => realpath(file).catch(() => file)));
  const sessions = new Map(real.map((file, index) => [file, records[index]!.sessionId]));
  if (sessions.size === 0) return processIds.map(() => null);
  const held: (string | null)[] = [];
  for (const pid of processIds) held.push(await probe(pid, real));
  return held.map((file) => (file === null ? null : (sessions.get(file) ?? null)));
}
