/*
 * Starts whole programs and times them from just before the process is spawned until something is
 * painted. Each start gets a new folder as its home or profile, and the folder's path also serves
 * to find the processes to end afterwards. The application tells of its frame on standard output;
 * the bare browser is asked through the debugging protocol.
 */
import { spawn } from 'node:child_process';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '#shell/browser/find-browser.ts';
import { Protocol } from '#shell/browser/protocol.ts';
import { startDisplay } from '#shell/testing/display.ts';
import { endProcesses, processesWith } from '../test/driver/processes.ts';
import { readSamplePackage, SAMPLE_PACKAGE_FOLDER } from '../test/plugins/sample-package.ts';
import type { Bench } from './support/harness.ts';

const host = fileURLToPath(new URL('../dist/host/main.js', import.meta.url));

/** How long a person waits for the first themed frame, beside a browser window that shows one coloured document. */
const bench: Bench = async (compare) => {
  // Both kinds of start take the display from this process's environment, so it has to be set
  // before the first of them.
  const display = await startDisplay();
  process.env['DISPLAY'] = display.name;
  try {
    await compare({
      name: 'start to the first themed frame',
      run: () => inFolder(startVorn),
      peer: { name: 'a bare Chromium application window', run: () => inFolder(startBareBrowser) },
      atMost: { ratio: 1.7 },
    });
    await compare({
      name: 'that start with 20 small plugins installed',
      run: () => inFolder((home) => startVorn(withPlugins(home))),
      peer: {
        name: 'with --disable-plugins',
        run: () => inFolder((home) => startVorn(withPlugins(home), '--disable-plugins')),
      },
      atMost: { ratio: 1.1 },
    });
  } finally {
    await display.end();
  }
};
export default bench;

async function inFolder(start: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-bench-'));
  try {
    return await start(folder);
  } finally {
    // The start functions leave their programs running. These are ended before the folder goes,
    // and the retries give them time to let go of their files.
    endProcesses(processesWith(folder));
    rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
}

function withPlugins(home: string): string {
  const { manifest } = readSamplePackage();
  // Gives each copy its own id, from sample.0 to sample.19, in its folder's name and in its
  // manifest. The copied plugin.json would otherwise carry the same id twenty times. The path fits
  // the XDG_CONFIG_HOME that startVorn sets to this home.
  for (let number = 0; number < 20; number += 1) {
    const id = `sample.${number}`;
    const folder = join(home, 'Vorn/plugins', id);
    cpSync(SAMPLE_PACKAGE_FOLDER, folder, { recursive: true });
    writeFileSync(join(folder, 'plugin.json'), JSON.stringify({ ...manifest, id }));
  }
  return home;
}

/** The host itself reports when its page has painted. */
async function startVorn(home: string, ...parameters: string[]): Promise<number> {
  const start = performance.now();
  // The folder on the command line is what the host is found by afterwards.
  const child = spawn(process.execPath, [host, `--vorn-home=${home}`, ...parameters], {
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: home },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  for await (const text of child.stdout.setEncoding('utf8')) {
    // Pieces of output can break anywhere, so the search covers the whole text so far and finds a
    // marker that came in two parts.
    output += text;
    if (output.includes('"renderer-ready-to-show"')) return performance.now() - start;
  }
  throw new Error(`Vorn ended before its first frame.\n${output}`);
}

async function startBareBrowser(folder: string): Promise<number> {
  const executable = findBrowser({ environment: process.env, platform: process.platform });
  if (!executable) throw new Error('There is no browser.');
  const start = performance.now();
  const page = 'data:text/html,<title>Vorn</title><body style="background:%23123">';
  const root = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
  const switches = ['--remote-debugging-pipe', '--no-first-run', ...root, `--user-data-dir=${folder}`, `--app=${page}`];
  // With --remote-debugging-pipe Chromium reads commands from descriptor 3 and writes answers to
  // descriptor 4, hence the two extra pipes.
  const child = spawn(executable, switches, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const protocol = new Protocol(child.stdio[4] as Readable, child.stdio[3] as Writable);
  const { browser } = protocol;
  return await new Promise((resolve) => {
    browser.on('Target.attachedToTarget', ({ sessionId }) => {
      const session = protocol.session(sessionId);
      session.on('Page.lifecycleEvent', ({ name }) => {
        if (name === 'firstPaint') resolve(performance.now() - start);
      });
      session.tell('Page.enable');
      session.tell('Page.setLifecycleEventsEnabled', { enabled: true });
      // The page was held at its start, and goes on after its events have been asked for. Sent
      // earlier, this could let the first paint pass unseen.
      session.tell('Runtime.runIfWaitingForDebugger');
    });
    const filter = [{ type: 'page' }];
    browser.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter });
  });
}
