import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';

/** The file with what the person's own Git ignores everywhere, or null. Ask once, when a snapshot Git is made. */
export async function queryGlobalExcludesFile(git: string, executeProcess: ExecuteProcess): Promise<string | null> {
  const { code, stdout } = await executeProcess(git, ['config', '--global', '--path', '--get', 'core.excludesFile'], {
    timeoutMs: 5000,
    env: { ...process.env, GIT_TERMINAL_PROMPT: '0' },
    nativeExecutable: path.isAbsolute(git),
  });
  const answer = stdout.trim();
  if (code === 0 && path.isAbsolute(answer)) return answer;
  const configuration = process.env['XDG_CONFIG_HOME'] || path.join(homedir(), '.config');
  const usual = path.join(configuration, 'git', 'ignore');
  return existsSync(usual) ? usual : null;
}
