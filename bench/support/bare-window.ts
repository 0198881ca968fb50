/*
 * Starts the browser as a process of its own on a given display, showing one address as an
 * application window. The fresh profile folder also serves as the mark by which the window's
 * processes are found, both for counting and for ending them.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { commonSwitches } from '#shell/browser/browser-process.ts';
import { findBrowser } from '#shell/browser/find-browser.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { endProcesses, processesWith } from '#test/driver/processes.ts';

/** An application window of the browser with one page and nobody who steers it: the least that any window costs. */
export interface BareWindow extends AsyncDisposable {
  processes(): readonly number[];
}

export async function openBareWindow(display: string, address: string): Promise<BareWindow> {
  const executable = findBrowser({ environment: process.env, platform: process.platform });
  if (!executable) throw new Error('There is no browser.');
  const profile = makeFolder();
  const isRoot = process.getuid?.() === 0;
  const switches = commonSwitches({ executable, profile, applicationName: 'bare', automation: false, isRoot });
  const browser = spawn(executable, [...switches, `--app=${address}`], {
    stdio: 'ignore',
    env: { ...process.env, DISPLAY: display },
  });
  // Rejects if the program can't be started, as `once` does on an "error" event.
  await once(browser, 'spawn');
  const processes = (): readonly number[] => processesWith(profile);
  return {
    processes,
    async [Symbol.asyncDispose]() {
      // Asks anew each time, since processes may take a while to end. The profile goes only once
      // none is left.
      while (processes().length > 0) {
        endProcesses(processes());
        await pause(50);
      }
      rmSync(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}
