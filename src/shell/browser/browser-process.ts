import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { Protocol } from './protocol.ts';

/** What a browser says on its way down, kept for the log. */
const LAST_WORDS_LENGTH = 4_000;

const SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-extensions',
  '--disable-default-apps',
  // Nothing in the profile is worth a question for the keyring's password.
  '--password-store=basic',
  '--use-mock-keychain',
  // The host itself notices a page that hangs, and asks.
  '--disable-hang-monitor',
  // A window out of sight goes on working: its terminals would hold a build back to a crawl.
  '--disable-background-timer-throttling',
  // A watchdog in every process that reports hangs to nobody.
  '--disable-features=EnableHangWatcher',
];

export interface BrowserOptions {
  readonly executable: string;
  readonly profile: string;
  /** Names the application to the window manager. */
  readonly applicationName: string;
  /** Opens a port for an outside driver. */
  readonly automation: boolean;
  readonly isRoot: boolean;
}

export interface BrowserEnd {
  readonly status: number | null;
  readonly lastWords: string;
}

/** The running browser that draws all windows of this application process. */
export interface BrowserProcess {
  readonly protocol: Protocol;
  readonly ended: Promise<BrowserEnd>;
  kill(): void;
}

/** What every start on the profile needs, also one that only hands a window over. */
export function commonSwitches(options: BrowserOptions): string[] {
  return [
    ...SWITCHES,
    `--user-data-dir=${options.profile}`,
    `--class=${options.applicationName}`,
    // Chromium refuses to run as root with its sandbox; the second switch hides the warning bar about that.
    ...(options.isRoot ? ['--no-sandbox', '--test-type'] : []),
  ];
}

/** How the browser itself starts, without its first window. */
export function browserSwitches(options: BrowserOptions): string[] {
  const port = options.automation ? ['--remote-debugging-port=0'] : [];
  return ['--remote-debugging-pipe', ...port, ...commonSwitches(options)];
}

export function startBrowser(options: BrowserOptions, windowSwitches: readonly string[]): BrowserProcess {
  const child = spawn(options.executable, [...browserSwitches(options), ...windowSwitches], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    // Without it the browser keeps the reports of its crashes among the person's own settings.
    env: { ...process.env, BREAKPAD_DUMP_LOCATION: options.profile },
  });
  const [, , , toBrowser, fromBrowser] = child.stdio;
  return {
    protocol: new Protocol(fromBrowser as Readable, toBrowser as Writable),
    ended: endOf(child),
    kill: () => killTree(child),
  };
}

function endOf(child: ChildProcess): Promise<BrowserEnd> {
  let lastWords = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-LAST_WORDS_LENGTH);
  });
  return new Promise((resolve) => {
    child.once('error', (error) => resolve({ status: null, lastWords: error.message }));
    child.once('exit', (status) => resolve({ status, lastWords }));
  });
}

/** The browser leads a process group of its own, so that none of its helpers stays behind. */
function killTree(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    process.kill(process.platform === 'win32' ? child.pid : -child.pid, 'SIGKILL');
  } catch {
    child.kill('SIGKILL');
  }
}
