import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { Protocol } from './protocol.ts';

/** What a browser says on its way down, kept for the log. */
const LAST_WORDS_LENGTH = 4_000;

const OUT_OF_MEMORY = /^\[(\d+):[^\]\n]*\] V8 \w+ OOM/gm;
const OUT_OF_MEMORY_KEPT = 32;

/** Where the browser looks for its maker's services: a host that it asks nobody for. */
const NO_SERVICE = 'no-service.invalid';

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
  // A view shows plain http beyond this machine too, inside a window whose own origin is a secure one.
  '--allow-running-insecure-content',
  // A page in a view could otherwise take the keyboard while the person types beside it. Whoever asks for a page's
  // process starts the tracing, whose own process would stay.
  '--enable-features=BlockingFocusWithoutUserActivation,TracingServiceInProcess',
  // It would take over the whole screen, with the keyboard, and read what stands there.
  '--disable-blink-features=EyeDropperAPI',
  // A watchdog in every process that reports hangs to nobody, and questions to the maker about the time.
  '--disable-features=EnableHangWatcher,EnableHangWatcherOnGpuProcess,NetworkTimeServiceQuerying',
  // The browser itself asks for accounts, models and messages at each start. Pages still reach every host.
  ...[
    'gaia-url',
    'google-base-url',
    'google-apis-url',
    'gcm-checkin-url',
    'gcm-mcs-endpoint',
    'gcm-registration-url',
    'optimization-guide-service-get-models-url',
    'optimization-guide-service-get-hints-url',
  ].map((service) => `--${service}=https://${NO_SERVICE}`),
  `--host-resolver-rules=MAP ${NO_SERVICE} ^NOTFOUND`,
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
  /** Whether a page's process has said that its heap overflowed. To the protocol that is a crash like any other. */
  ranOutOfMemory(processId: number): boolean;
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
  const said = keepLastWords(child);
  return {
    protocol: new Protocol(fromBrowser as Readable, toBrowser as Writable),
    ended: endOf(child, said),
    ranOutOfMemory: (processId) => said.outOfMemory.includes(processId),
    kill: () => killTree(child),
  };
}

interface LastWords {
  text: string;
  /** The last processes whose heap overflowed. */
  outOfMemory: readonly number[];
}

function keepLastWords(child: ChildProcess): LastWords {
  const said: LastWords = { text: '', outOfMemory: [] };
  child.stderr?.setEncoding('utf8').on('data', (more: string) => {
    const text = said.text + more;
    const named = Array.from(text.matchAll(OUT_OF_MEMORY), ([, processId]) => Number(processId));
    said.outOfMemory = [...new Set([...said.outOfMemory, ...named])].slice(-OUT_OF_MEMORY_KEPT);
    said.text = text.slice(-LAST_WORDS_LENGTH);
  });
  return said;
}

function endOf(child: ChildProcess, said: LastWords): Promise<BrowserEnd> {
  return new Promise((resolve) => {
    child.once('error', (error) => resolve({ status: null, lastWords: error.message }));
    child.once('exit', (status) => resolve({ status, lastWords: said.text }));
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
