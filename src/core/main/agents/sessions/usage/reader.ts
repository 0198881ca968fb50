import { homedir } from 'node:os';
import { codexThreadRollouts } from './codex-rollouts.ts';
import type { ProviderSessionIdentity, UsageSum, UsageWindow } from './contract.ts';
import { claudeRows, claudeRowsAnywhere, codexRows, copilotRows, zuzuRows } from './providers.ts';
import { sumUsage, type UsageRow } from './rows.ts';

export interface UsagePlace {
  readonly home?: string | undefined;
  /** Where the session worked, when that is known. */
  readonly cwd?: string | undefined;
}

/** When a thread began: its id tells, and its rollout lies in that day's folder, however long it went on. */
function threadStart(threadId: string): number {
  const digits = threadId.replaceAll('-', '');
  return digits[12] === '7' ? Number.parseInt(digits.slice(0, 12), 16) : Infinity;
}

async function rowsOf(
  { providerId, sessionId }: ProviderSessionIdentity,
  since: number,
  home: string,
  cwd: string | undefined,
): Promise<UsageRow[] | null> {
  switch (providerId) {
    case 'claude':
      return cwd === undefined ? await claudeRowsAnywhere(home, sessionId) : await claudeRows(home, cwd, sessionId);
    case 'copilot':
      return await copilotRows(home, sessionId);
    case 'zuzu':
      return await zuzuRows(home, sessionId);
    case 'codex': {
      const files = await codexThreadRollouts(sessionId, Math.min(since, threadStart(sessionId)), Date.now(), home);
      const rows = (await Promise.all(files.map(codexRows))).filter((found) => found !== null);
      return rows.length === 0 ? null : rows.flat();
    }
    default:
      return null;
  }
}

/** What a session used within that time, by the tool's own records. Null when they can't be read. */
export async function readNativeSessionUsage(
  identity: ProviderSessionIdentity,
  window: UsageWindow,
  { home = homedir(), cwd }: UsagePlace = {},
): Promise<UsageSum | null> {
  const rows = await rowsOf(identity, window.since, home, cwd).catch(() => null);
  return rows && sumUsage(rows, window);
}
