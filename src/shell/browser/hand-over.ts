import { spawn } from 'node:child_process';
import { createConnection } from 'node:net';
import { join } from 'node:path';
import { type BrowserOptions, commonSwitches } from './browser-process.ts';

/** What a second start says to the browser that already runs on its profile, and the answer to it. */
const SOCKET = 'SingletonSocket';
const START = 'START';
const TAKEN = 'ACK';

/**
 * Has the running browser open one more window. A second start of the program does so everywhere, but it
 * takes longer than all the rest: where the browser listens at a socket, it is asked directly.
 */
export async function handOver(options: BrowserOptions, windowSwitches: readonly string[]): Promise<void> {
  const switches = [...commonSwitches(options), ...windowSwitches];
  if (process.platform !== 'win32' && (await askDirectly(options, switches))) return;
  const messenger = spawn(options.executable, switches, { stdio: 'ignore' });
  messenger.on('error', (error) => console.error('[shell] a window could not be opened:', error));
}

function askDirectly({ executable, profile }: BrowserOptions, switches: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket = createConnection(join(profile, SOCKET));
    socket.setEncoding('utf8').on('data', (text: string) => {
      answer += text;
    });
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(answer.startsWith(TAKEN)));
    socket.end([START, process.cwd(), executable, ...switches].join('\0'));
  });
}
