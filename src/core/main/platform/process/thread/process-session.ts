import { readdir, readFile } from 'node:fs/promises';
import { processStatusFields } from '../status-fields.ts';

/**
 * Kills what is left of the session that a detached child led. A debugger gives its program a process group of its own,
 * which no signal to the debugger's group reaches. Only Linux tells the members; elsewhere this does nothing. Call it
 * right after the child's end: the system may hand out the id of an empty session again.
 */
export async function killSessionMembers(leader: number): Promise<void> {
  if (process.platform !== 'linux') return;
  for (const id of (await readdir('/proc')).filter((name) => /^\d+$/.test(name))) {
    try {
      const status = await readFile(`/proc/${id}/stat`, 'latin1');
      const [, , , session] = processStatusFields(status);
      if (session === String(leader)) process.kill(Number(id), 'SIGKILL');
    } catch {
      // It ended while the list was read.
    }
  }
}
