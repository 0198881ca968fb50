import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import type { ProcessMetrics } from '#contracts/shared/shell/index.ts';

/** The unit of the times in /proc, on every Linux that a browser runs on. */
const TICKS_A_SECOND = 100;
/** The mirror is made anew at most so often, since it takes a program's start where there is no /proc. */
const MIRROR_MS = 900;
/** Where there is, only the list of processes grows old. Whoever starts a page has it made anew at once. */
const LIST_MS = 30_000;
const PROGRAM_MS = 10_000;

/** A process as the browser lists it. */
export interface ListedProcess {
  readonly id: number;
  readonly cpuTime: number;
}

export interface MetricsPorts {
  readonly platform: NodeJS.Platform;
  listProcesses(): Promise<readonly ListedProcess[]>;
  /** Answers a program's output. */
  run?(program: string, parameters: readonly string[]): Promise<string>;
}

/**
 * Memory and processor time of the browser's processes, answered at once. Linux tells them at once; elsewhere each
 * reading answers the last figures and asks for new ones. Nothing is measured while nobody reads.
 */
export class Metrics {
  readonly #ports: MetricsPorts;
  #processIds: readonly number[] = [];
  #mirror: readonly ProcessMetrics[] = [];
  #refreshing: Promise<void> = Promise.resolve();
  #refreshedAt = Number.NEGATIVE_INFINITY;

  constructor(ports: MetricsPorts) {
    this.#ports = ports;
  }

  /** Of all processes, or only of the wanted ones. */
  read(wanted?: readonly number[]): readonly ProcessMetrics[] {
    const isLinux = this.#ports.platform === 'linux';
    if (performance.now() - this.#refreshedAt > (isLinux ? LIST_MS : MIRROR_MS)) void this.refresh();
    const isWanted = (pid: number): boolean => wanted?.includes(pid) ?? true;
    if (!isLinux) return this.#mirror.filter(({ pid }) => isWanted(pid));
    return this.#processIds.filter(isWanted).flatMap((pid) => readLinux(pid) ?? []);
  }

  /** Answers when `read` knows every process that runs now. */
  refresh(): Promise<void> {
    this.#refreshedAt = Number.POSITIVE_INFINITY;
    this.#refreshing = this.#refreshing.then(async () => {
      // Without figures a process has no row, which its readers take for "unknown".
      this.#mirror = await this.#measure().catch(() => []);
      this.#refreshedAt = performance.now();
    });
    return this.#refreshing;
  }

  async #measure(): Promise<ProcessMetrics[]> {
    const { platform, listProcesses, run = runProgram } = this.#ports;
    const listed = await listProcesses();
    this.#processIds = listed.map(({ id }) => id);
    if (platform === 'linux' || listed.length === 0) return [];
    const ids = this.#processIds.join(',');
    const output = await (platform === 'win32'
      ? run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', windowsQuery(ids)])
      : run('/bin/ps', ['-o', 'pid=,rss=,lstart=', '-p', ids]));
    return Array.from(output.matchAll(/^\s*(\d+)\s+(\d+)\s+(\S.*?)\s*$/gm), ([, pid, memory, started]) => ({
      pid: Number(pid),
      workingSetKiB: Number(memory),
      cpuSeconds: listed.find(({ id }) => id === Number(pid))?.cpuTime ?? 0,
      createdAt: Date.parse(started as string) || 0,
    }));
  }
}

function windowsQuery(ids: string): string {
  const row = `'{0} {1} {2:o}' -f $_.Id, [long]($_.PrivateMemorySize64 / 1024), $_.StartTime`;
  return `Get-Process -Id ${ids} -ErrorAction Ignore | ForEach-Object { ${row} }; exit 0`;
}

async function runProgram(program: string, parameters: readonly string[]): Promise<string> {
  const options = { timeout: PROGRAM_MS, windowsHide: true, env: { ...process.env, LC_ALL: 'C' } };
  return (await promisify(execFile)(program, parameters, options)).stdout;
}

function readLinux(pid: number): ProcessMetrics | null {
  const fields = statusFields(pid);
  const status = readOrNull(`/proc/${pid}/status`);
  if (!fields || !status?.includes('RssAnon')) return null;
  const memory = (name: string): number => Number(new RegExp(`^${name}:\\s*(\\d+)`, 'm').exec(status)?.[1] ?? 0);
  return {
    pid,
    workingSetKiB: memory('RssAnon') + memory('RssShmem'),
    cpuSeconds: (Number(fields[11]) + Number(fields[12])) / TICKS_A_SECOND,
    createdAt: Number(fields[19]),
  };
}

/** Those behind the program's name, which may hold anything; the state is the first. */
function statusFields(pid: number): string[] | null {
  const line = readOrNull(`/proc/${pid}/stat`);
  return line?.slice(line.lastIndexOf(')') + 2).split(' ') ?? null;
}

function readOrNull(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}

/** A process that has ended counts as gone although its parent has not collected it yet. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
  return process.platform !== 'linux' || statusFields(pid)?.[0] !== 'Z';
}
