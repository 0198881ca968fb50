import { readFileSync } from 'node:fs';
import { processStatusFields } from './status-fields.ts';

/**
 * Whether a process with this id runs, also one of another person. An ended one keeps its id until its parent asks for
 * it, which nobody does in a container whose first process is an ordinary program.
 */
export function isProcessAlive(processId: number): boolean {
  try {
    process.kill(processId, 0);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false;
  }
  return process.platform !== 'linux' || !waitsForItsParent(processId);
}

function waitsForItsParent(processId: number): boolean {
  try {
    const status = readFileSync(`/proc/${processId}/stat`, 'latin1');
    const [state] = processStatusFields(status);
    return state === 'Z' || state === 'X';
  } catch {
    return false;
  }
}
