import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { temporaryFolderVariables, temporaryPrefix } from '../../filesystem/temporary-folders.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { findExecutableSync } from '../../platform/process/tools/executable.ts';
import { serializeProcessLaunch } from '../../platform/process/launch.ts';
import type { LanguageServerLaunch } from '../contract.ts';
import { lspError } from '../errors.ts';
import type { ServerProcess } from '../protocol/server-process.ts';
import { overlaid } from './runtime.ts';

/** The file that a server's command names. A relative one never begins in the project, which could plant it. */
export function commandOnPath(id: string, command: string, env: Environment): string {
  const found = findExecutableSync(command, { cwd: process.cwd(), env });
  if (found === null) throw lspError('ENOENT', 'lspErrors.customNotFound', { id, command });
  return found;
}

/** The server leads a process group of its own, so that its children end with it. */
export function spawnLanguageServer({ kind, command, args, env }: LanguageServerLaunch, cwd: string): ServerProcess {
  const launch =
    kind === 'script'
      ? serializeProcessLaunch(process.execPath, [command, ...args], process.platform, env)
      : serializeProcessLaunch(command, args, process.platform, env);
  return spawn(launch.file, launch.argv, {
    cwd,
    env,
    stdio: 'pipe',
    detached: process.platform !== 'win32',
    windowsHide: true,
    windowsVerbatimArguments: launch.windowsVerbatimArguments ?? false,
  });
}

/** This server leaves a folder behind at every start, so it gets one for temporary files that goes with it. */
export function spawnTypeScriptServer(launch: LanguageServerLaunch, cwd: string): ServerProcess {
  const folder = mkdtempSync(join(tmpdir(), temporaryPrefix('typescript')));
  const child = spawnLanguageServer({ ...launch, env: overlaid(launch.env, temporaryFolderVariables(folder)) }, cwd);
  child.once('close', () => {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // The next start of the application removes it.
    }
  });
  return child;
}
