/*
 * Lists the running processes with the system's own tool, PowerShell on Windows and `ps`
 * elsewhere. The parser for the platform yields rows of unknown values, and one shared filter
 * decides which of them are valid before they are sorted and cut. A failed or oversized listing
 * throws, with the advice to enter a process id or port by hand.
 */
import { posix } from 'node:path';
import type { DebugAttachProcess } from '#contracts/shared/debug/records.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { windowsSystemProgram } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import { PROCESS_LIST_LIMITS } from './limits.ts';
import { recordIn } from './protocol/untrusted.ts';

const WINDOWS_LISTING =
  '[Console]::OutputEncoding=[Text.UTF8Encoding]::new(); Get-CimInstance Win32_Process | Select-Object -First 500 ProcessId,Name | ConvertTo-Json -Compress';

type Row = { readonly id: unknown; readonly name: unknown };

/** The processes that a person may attach to, by name. Of too many it keeps the newest, which have the highest ids. */
export async function listAttachProcesses(
  execute: ExecuteProcess,
  signal: AbortSignal,
  platform: NodeJS.Platform = process.platform,
): Promise<DebugAttachProcess[]> {
  const { timeoutMs, outputBytes, entries } = PROCESS_LIST_LIMITS;
  const isWindows = platform === 'win32';
  const { code, stdout } = await execute(
    isWindows ? windowsSystemProgram(String.raw`WindowsPowerShell\v1.0\powershell.exe`) : '/bin/ps',
    isWindows ? ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LISTING] : ['-eo', 'pid=,comm='],
    { timeoutMs, signal },
  );
  if (code !== 0 || utf8Length(stdout) > outputBytes) {
    throw new Error('Process inventory is unavailable. Enter a processId or port in the attach configuration.');
  }
  // The first sort decides which rows survive the cut, the second only the order shown. Filtering
  // comes before the cut, so invalid rows take no places.
  return (isWindows ? windowsRows(stdout) : posixRows(stdout))
    .filter(isProcess)
    .toSorted((first, second) => second.id - first.id)
    .slice(0, entries)
    .toSorted((first, second) => first.name.localeCompare(second.name) || first.id - second.id);
}

function windowsRows(output: string): Row[] {
  // `ConvertTo-Json` writes a single process as a bare object. Wrapping and flattening makes a
  // list of either form.
  return [JSON.parse(output) as unknown]
    .flat()
    .map((entry) => ({ id: recordIn(entry).ProcessId, name: recordIn(entry).Name }));
}

function posixRows(output: string): Row[] {
  return output.split('\n').flatMap((line) => {
    // The line `9000 /usr/bin/node` gives id 9000 and name `node`. Lines that do not match, such
    // as one with a longer command, are dropped without an error.
    const [, id, command] = /^(\d+)\s+(.{1,256})$/.exec(line.trim()) ?? [];
    return command === undefined ? [] : [{ id: Number(id), name: posix.basename(command) }];
  });
}

function isProcess(row: Row): row is DebugAttachProcess {
  const { id, name } = row;
  const isNamed =
    typeof name === 'string' && name.length <= PROCESS_LIST_LIMITS.nameChars && /^[^\0-\x1f]+$/.test(name);
  return isNamed && Number.isSafeInteger(id) && (id as number) > 0;
}
