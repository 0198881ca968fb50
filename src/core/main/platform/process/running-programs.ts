import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { ABANDONED_PROGRAM_GRACE_MS, RECORDED_AFTER_MS } from './limits.ts';
import { identifyProcess, signalStrays, type Stray } from './strays.ts';
import type { EndingChild } from './process-group.ts';
import type { SpawnProcess } from './supervised-child.ts';

interface RecordableChild extends EndingChild {
  once(event: 'exit', listener: () => void): unknown;
}

interface Instances {
  readonly id: string;
  isAlive(id: string): boolean;
}

/**
 * Writes down which programs of this application process go on running. Nobody ends them when it is killed, and some
 * never notice: the next start does it, with all that they started in their own groups.
 */
export class RunningPrograms {
  readonly #directory: string;
  readonly #instances: Instances;
  readonly #running = new Map<RecordableChild, Stray>();

  constructor(userDataDirectory: string, instances: Instances) {
    this.#directory = path.join(userDataDirectory, 'programs');
    this.#instances = instances;
  }

  recording(spawn: SpawnProcess): SpawnProcess {
    return (program, argv, options) => {
      const child = spawn(program, argv, options);
      if (options.detached) this.watch(child);
      return child;
    };
  }

  /** Short runs, which are most, are not worth a file. */
  watch(child: RecordableChild): void {
    const timer = setTimeout(() => void this.#record(child), RECORDED_AFTER_MS).unref();
    child.once('exit', () => {
      clearTimeout(timer);
      if (this.#running.delete(child)) this.#write();
    });
  }

  /** Ends what dead application processes left running. */
  async endAbandoned(): Promise<void> {
    const abandoned = this.#files().filter((name) => !this.#instances.isAlive(name));
    const programs = abandoned.flatMap((name) => this.#read(name));
    await signalStrays(programs, 'SIGTERM');
    if (programs.length > 0) await wait(ABANDONED_PROGRAM_GRACE_MS);
    await signalStrays(programs, 'SIGKILL');
    for (const name of abandoned) rmSync(this.#fileOf(name), { force: true });
  }

  async #record(child: RecordableChild): Promise<void> {
    const known = await identifyProcess(child.pid);
    if (!known || child.exitCode != null || child.signalCode != null) return;
    this.#running.set(child, known);
    this.#write();
  }

  #write(): void {
    const file = this.#fileOf(this.#instances.id);
    try {
      if (this.#running.size === 0) return rmSync(file, { force: true });
      mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
      writeFileSync(file, JSON.stringify([...this.#running.values()]), { mode: 0o600 });
    } catch (error) {
      // A full disk must not keep a program from running.
      console.error('[processes] the running programs are not written down:', error);
    }
  }

  #fileOf(instance: string): string {
    return path.join(this.#directory, instance);
  }

  #files(): string[] {
    try {
      return readdirSync(this.#directory);
    } catch {
      return [];
    }
  }

  #read(instance: string): Stray[] {
    try {
      const rows = JSON.parse(readFileSync(this.#fileOf(instance), 'utf8')) as Stray[];
      return rows.filter(({ pid, startedAt }) => Number.isSafeInteger(pid) && pid > 1 && typeof startedAt === 'string');
    } catch {
      // It was killed while it wrote.
      return [];
    }
  }
}
