/*
 * Looks on macOS for the candidate file that a process or one of its descendants has open. `ps`
 * supplies the parent of each process, `lsof` the open files of the resulting tree, and `onlyHeld`
 * picks from the matches.
 */
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { onlyHeld, PROBE_TIMEOUT_MS } from './only-held.ts';
import { processTree } from '../../../../platform/process/descendants.ts';

export async function darwinHeld(
  execute: ExecuteProcess,
  rootPid: number,
  candidates: readonly string[],
): Promise<string | null> {
  const options = { timeoutMs: PROBE_TIMEOUT_MS };
  const list = await execute('/bin/ps', ['-A', '-o', 'pid=,ppid='], options);
  if (list.code !== 0) return null;
  const pairs = Array.from(
    list.stdout.matchAll(/^[ \t]*(\d+)[ \t]+(\d+)[ \t]*$/gm),
    ([, pid, parent]): [number, number] => [Number(pid), Number(parent)],
  );
  const tree = [...processTree(rootPid, new Map(pairs))].join(',');
  const open = await execute('/usr/sbin/lsof', ['-nP', '-Fn', '-p', tree], options);
  // `lsof -Fn` marks names with a leading `n`, so `n/tmp/a` becomes `/tmp/a`.
  const names = new Set(open.stdout.split('\n').flatMap((line) => (line.startsWith('n') ? [line.slice(1)] : [])));
  return onlyHeld(candidates, (path) => names.has(path));
}
