import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { requireProgram } from '#test/programs.mjs';

const SCREEN = '1600x1000x24';

export interface TestDisplay {
  /** The value of DISPLAY that programs need to appear there. */
  readonly name: string;
  end(): Promise<void>;
}

/** Displays that nobody uses now, where they are kept. */
let kept: TestDisplay[] | null = null;

/** From now on a display that ends waits for the next one who needs it. Answers what ends them all. */
export function keepDisplays(): () => Promise<void> {
  kept = [];
  return async () => {
    const displays = kept ?? [];
    kept = null;
    await Promise.all(displays.map((display) => display.end()));
  };
}

/** A screen of a test's own with a window manager, without which windows neither close nor hide as real ones do. */
export async function startDisplay(): Promise<TestDisplay> {
  const display = kept?.pop() ?? (await startServer());
  let isOver = false;
  return {
    name: display.name,
    async end() {
      if (isOver) return;
      isOver = true;
      if (kept) kept.push(display);
      else await display.end();
    },
  };
}

async function startServer(): Promise<TestDisplay> {
  const server = spawn(requireProgram('Xvfb'), ['-displayfd', '3', '-screen', '0', SCREEN, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const failed = once(server, 'error').then(([error]: Error[]) => Promise.reject(error as Error));
  const [number] = (await Promise.race([once(server.stdio[3] as Readable, 'data'), failed])) as [Buffer];
  const name = `:${number.toString().trim()}`;
  const manager = spawn(requireProgram('openbox'), ['--startup', 'echo ready'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, DISPLAY: name },
  });
  // A window that appears before the manager is ready never gets the keyboard.
  const ended = once(manager, 'exit').then(() => Promise.reject(new Error('The window manager ended at its start.')));
  await Promise.race([once(manager.stdout, 'data'), ended]);
  return {
    name,
    async end() {
      for (const program of [manager, server]) {
        const gone = once(program, 'exit');
        if (program.exitCode === null && program.kill()) await gone;
      }
    },
  };
}
