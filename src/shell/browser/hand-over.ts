import { spawn } from 'node:child_process';
import { createConnection } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type BrowserOptions, commonSwitches } from './browser-process.ts';
import { BROWSER_SOCKET } from './profile.ts';

/** What a second start says to the browser that already runs on its profile, and the answer to it. */
const START = 'START';
const TAKEN = 'ACK';

/** A browser that refuses for so long has no socket that can be reached from here. */
const REFUSALS = 20;
const REFUSED_PAUSE_MS = 100;

/**
 * Has the running browser open one more window. A second start of the program does so everywhere, but it
 * takes longer than all the rest: where the browser listens at a socket, it is asked directly. One that is
 * about to end refuses. The program must not be started then, since it would become a browser of its own.
 */
export async function handOver(
  options: BrowserOptions,
  windowSwitches: readonly string[],
  isRunning: () => boolean,
): Promise<void> {
  const switches = [...commonSwitches(options), ...windowSwitches];
  if (process.platform !== 'win32') {
    for (let refusals = 0; refusals < REFUSALS; refusals++) {
      if (await askDirectly(options, switches)) return;
      await pause(REFUSED_PAUSE_MS);
      if (!isRunning()) return;
    }
  }
  const messenger = spawn(options.executable, switches, { stdio: 'ignore' });
  messenger.on('error', (error) => console.error('[shell] a window could not be opened:', error));
}

function askDirectly({ executable, profile }: BrowserOptions, switches: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = createConnection(join(profile, BROWSER_SOCKET));
    socket.setEncoding('utf8').on('data', (text: string) => {
      answer += text;
    });
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(answer.startsWith(TAKEN)));
    socket.end([START, process.cwd(), executable, ...switches].join('\0'));
  });
}
