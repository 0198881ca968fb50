/** Where each tool records what its sessions used. Null when there is no such session, or its id is not one. */
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isRecord } from '#contracts/shared/records/members.ts';
import { ZUZU_AGENT_LIMIT } from './limits.ts';
import { SESSION_UUID, ZUZU_SESSION } from './profiles.ts';
import { isPlain, markedRows, recordOf, usageCount, usageModel, usageTime, type UsageRow } from './rows.ts';

/**
 * The marker is a cheap test on the raw text that saves parsing most other lines. It may also turn
 * up elsewhere in a line, so rowOf has to check the parsed fields itself. Lines arrive in file
 * order and one at a time, which codexRows needs for its running state.
 */
async function rowsOf(
  file: string,
  marker: string,
  rowOf: (line: Readonly<Record<string, unknown>>) => UsageRow | null,
): Promise<UsageRow[]> {
  const rows: UsageRow[] = [];
  for await (const line of markedRows(file, marker)) {
    const row = isRecord(line) ? rowOf(line) : null;
    if (row) rows.push(row);
  }
  return rows;
}

/**
 * Null means that the folder could not be read, an empty list that it holds no folders. Links are
 * left out, since a directory entry tells of the link and not of its target.
 */
export async function foldersIn(path: string): Promise<Dirent[] | null> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => null);
  return entries?.filter((entry) => entry.isDirectory()) ?? null;
}

/** The tool's own name for the folder that it keeps of a project. */
export function claudeProjectDirectoryName(cwd: string): string {
  // '/work/my.app' becomes '-work-my-app'. Different paths can end in the same name, as
  // '/work/my-app' does here.
  return cwd.replace(/[^A-Za-z0-9]/g, '-');
}

export function claudeProjects(home: string): string {
  return join(home, '.claude', 'projects');
}

export async function claudeRows(home: string, cwd: string, sessionId: string): Promise<UsageRow[] | null> {
  // The id becomes part of a file name, so its shape is checked before any path is built: '../x'
  // ends here.
  if (!SESSION_UUID.test(sessionId) || !isAbsolute(cwd)) return null;
  return await claudeFileRows(join(claudeProjects(home), claudeProjectDirectoryName(cwd)), sessionId);
}

/** For when nobody knows where the session worked. */
export async function claudeRowsAnywhere(home: string, sessionId: string): Promise<UsageRow[] | null> {
  if (!SESSION_UUID.test(sessionId)) return null;
  // The first project folder that has a file for the session wins, even if no row in it counts.
  for (const { name } of (await foldersIn(claudeProjects(home))) ?? []) {
    const rows = await claudeFileRows(join(claudeProjects(home), name), sessionId);
    if (rows) return rows;
  }
  return null;
}

/**
 * Null when there is no such plain file, but an empty list when the file is there and holds no
 * usable row. claudeRowsAnywhere goes on searching only after null.
 */
async function claudeFileRows(folder: string, sessionId: string): Promise<UsageRow[] | null> {
  const file = join(folder, `${sessionId}.jsonl`);
  if (!(await isPlain(file, 'file'))) return null;
  return await rowsOf(file, '"usage"', (line) => {
    const { id, usage, model } = recordOf(line['message']);
    // The file's name is not enough: lines that carry another session's id are skipped.
    if (line['type'] !== 'assistant' || line['sessionId'] !== sessionId) return null;
    // The message id becomes the row's key, by which sumUsage counts repeated records of one
    // message once.
    if (typeof id !== 'string' || !isRecord(usage)) return null;
    return {
      at: usageTime(line['timestamp']),
      key: id,
      input: usageCount(usage['input_tokens']),
      output: usageCount(usage['output_tokens']),
      cacheRead: usageCount(usage['cache_read_input_tokens']),
      cacheWrite: usageCount(usage['cache_creation_input_tokens']),
      model: usageModel(model),
    };
  });
}

export async function copilotRows(home: string, sessionId: string): Promise<UsageRow[] | null> {
  if (!SESSION_UUID.test(sessionId)) return null;
  const folder = join(home, '.copilot', 'session-state', sessionId);
  const file = join(folder, 'events.jsonl');
  // The folder is checked as well, because lstat on the file would follow a link in an earlier
  // part of the path.
  if (!(await isPlain(folder, 'directory')) || !(await isPlain(file, 'file'))) return null;
  return await rowsOf(file, '"session.usage_record"', (line) => {
    const data = recordOf(line['data']);
    const { usage } = data;
    if (line['type'] !== 'session.usage_record' || !isRecord(usage)) return null;
    // In order of preference; the first that is a string becomes the key. Without any the key is
    // null and the row counts by itself.
    const ids = [recordOf(data['accounting'])['usageId'], data['apiCallId'], line['id']];
    // The recorded input is taken to include both caches, so they are subtracted to leave a row's
    // four counts apart. An input of 5 with caches of 4 and 2 would give -1 and is held at 0.
    const cacheRead = usageCount(usage['cacheReadTokens']);
    const cacheWrite = usageCount(usage['cacheWriteTokens']);
    return {
      at: usageTime(line['timestamp']),
      key: ids.find((id): id is string => typeof id === 'string') ?? null,
      input: Math.max(0, usageCount(usage['inputTokens']) - cacheRead - cacheWrite),
      output: usageCount(usage['outputTokens']),
      cacheRead,
      cacheWrite,
      model: usageModel(usage['model'] ?? data['model']),
    };
  });
}

export async function zuzuRows(home: string, sessionId: string): Promise<UsageRow[] | null> {
  // The pattern refuses a leading dot, so '..' can't lead out of the sessions folder.
  if (!ZUZU_SESSION.test(sessionId)) return null;
  const sessions = join(home, '.zuzu-code', 'sessions');
  const wanted = sessionId.toLowerCase();
  for (const { name } of (await foldersIn(sessions)) ?? []) {
    if (!name.startsWith('wd_')) continue;
    // A task's measurements name its session in lower case.
    const own = (await foldersIn(join(sessions, name)))?.find((each) => each.name.toLowerCase() === wanted);
    // The path uses the folder's name as it is on disk, since the wanted id may differ in case.
    // The search ends at the first workspace that has the session.
    if (own) return await zuzuAgentRows(join(sessions, name, own.name, 'agents'));
  }
  return null;
}

/**
 * An unreadable agents folder gives an empty list, not null: the session exists but recorded
 * nothing. Only the first 64 agent folders, in the order they are listed, are read.
 */
async function zuzuAgentRows(agents: string): Promise<UsageRow[]> {
  const rows: UsageRow[] = [];
  for (const { name } of ((await foldersIn(agents)) ?? []).slice(0, ZUZU_AGENT_LIMIT)) {
    const file = join(agents, name, 'wire.jsonl');
    if (!(await isPlain(file, 'file'))) continue;
    // These rows carry no key, so equal records of two agents both count.
    const found = await rowsOf(file, '"usage.record"', (line) => {
      const { usage } = line;
      if (line['type'] !== 'usage.record' || !isRecord(usage)) return null;
      return {
        at: usageTime(line['time']),
        key: null,
        input: usageCount(usage['inputOther']),
        output: usageCount(usage['output']),
        cacheRead: usageCount(usage['inputCacheRead']),
        cacheWrite: usageCount(usage['inputCacheCreation']),
        model: usageModel(line['model']),
      };
    });
    rows.push(...found);
  }
  return rows;
}

/** Of one rollout. It tells running totals, so a row is what they grew by. */
export async function codexRows(file: string): Promise<UsageRow[] | null> {
  if (!(await isPlain(file, 'file'))) return null;
  // Both variables live across the lines of one file and are changed by the callback, so the
  // result depends on the lines' order.
  let previous = { input: 0, output: 0, cached: 0, written: 0 };
  let model: string | null = null;
  return await rowsOf(file, '"payload"', (line) => {
    const payload = recordOf(line['payload']);
    // Must come before the check below, which returns for these lines. A context without a usable
    // name keeps the model known so far.
    if (line['type'] === 'turn_context') model = usageModel(payload['model']) ?? model;
    const totals = recordOf(payload['info'])['total_token_usage'];
    if (line['type'] !== 'event_msg' || payload['type'] !== 'token_count' || !isRecord(totals)) return null;
    const now = {
      input: usageCount(totals['input_tokens']),
      output: usageCount(totals['output_tokens']),
      cached: usageCount(totals['cached_input_tokens']),
      written: usageCount(totals['cache_write_input_tokens']),
    };
    // The tool was started anew and counts from zero.
    if (now.input < previous.input || now.output < previous.output)
      previous = { input: 0, output: 0, cached: 0, written: 0 };
    // From zero, totals of 100 input and 40 cached give a row with input 60 and cacheRead 40. A
    // cached total that shrinks while input grows counts as 0.
    const cacheRead = Math.max(0, now.cached - previous.cached);
    const cacheWrite = Math.max(0, now.written - previous.written);
    const [input, output] = [now.input - previous.input, now.output - previous.output];
    // Set before the return below. The same totals told twice therefore grow by nothing the second
    // time and give no row.
    previous = now;
    if (input === 0 && output === 0) return null;
    return {
      at: usageTime(line['timestamp']),
      key: null,
      input: Math.max(0, input - cacheRead - cacheWrite),
      output,
      cacheRead,
      cacheWrite,
      model,
    };
  });
}
