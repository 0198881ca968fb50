/** Tells who of a contained run is still alive. */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { processStatusFields } from '../../../platform/process/status-fields.ts';
import { createLinuxDescriptorAudit, type DescriptorAudit } from './descriptor-audit.ts';
import { scopeMembers } from './scope-members.ts';

export interface ProcessTreeProbe {
  /** The processes of the run that still live; -1 stands for those that can't be told. */
  survivors(rootPid: number, label?: string): Promise<readonly number[]>;
}

export interface ContainedProbes {
  readonly tree: ProcessTreeProbe | null;
  readonly descriptors: DescriptorAudit | null;
}

const PS_TIMEOUT_MS = 5000;
const UNKNOWN: readonly number[] = [-1];

/** A contained program leads its own process group. */
export function createProcessGroupProbe(ps = '/bin/ps'): ProcessTreeProbe {
  return {
    async survivors(rootPid) {
      try {
        const { stdout } = await promisify(execFile)(ps, ['-A', '-o', 'pid=,pgid=,stat='], {
          timeout: PS_TIMEOUT_MS,
          killSignal: 'SIGKILL',
          maxBuffer: 16 * 1024 ** 2,
        });
        return stdout
          .split('\n')
          .map((line) => line.trim().split(/\s+/))
          .filter(([, group, state]) => group === String(rootPid) && state?.startsWith('Z') === false)
          .map(([pid]) => Number(pid));
      } catch {
        return UNKNOWN;
      }
    },
  };
}

/** A run without a label has no scope to look into: only its first process is known. */
export function createLinuxScopeProbe(): ProcessTreeProbe {
  return {
    async survivors(rootPid, label) {
      try {
        const members = label === undefined ? [rootPid] : await scopeMembers(label, '/proc');
        const living = await Promise.all(members.map(isRunning));
        return members.filter((_, index) => living[index]);
      } catch {
        return UNKNOWN;
      }
    },
  };
}

async function isRunning(pid: number): Promise<boolean> {
  const status = await readFile(path.join('/proc', String(pid), 'stat'), 'latin1').catch(() => '');
  const [state = ''] = processStatusFields(status);
  return state !== '' && state !== 'Z' && state !== 'X';
}

export function defaultContainedProbes(platform: NodeJS.Platform): ContainedProbes {
  if (platform === 'linux' && existsSync('/proc/self/cgroup')) {
    return { tree: createLinuxScopeProbe(), descriptors: createLinuxDescriptorAudit() };
  }
  return { tree: platform === 'darwin' ? createProcessGroupProbe() : null, descriptors: null };
}
