/**
 * The bridge between one shell and its control channel: bash and fish can't open a socket.
 *
 * The shell's script runs `terminal-bridge SHELL` on its terminal. That starts the bridge proper in a session of its
 * own, where no key, job control or count of the terminal's programs reaches it, and ends with 0 once the host has
 * answered the hello. The bridge proper ends when the host closes the channel or dies.
 */
import { execFileSync, spawn } from 'node:child_process';
import { readFileSync, readlinkSync } from 'node:fs';
import {
  TERMINAL_CONTROL_CAPABILITY_ENV,
  TERMINAL_CONTROL_ENDPOINT_ENV,
  TERMINAL_CONTROL_POSIX_ENV,
} from '../bootstrap-variables.ts';
import { removeSessionDirectory } from '../session-directory.ts';
import { ControlClient } from './control-client.ts';
import { ShellFifos } from './shell-fifos.ts';
import { ShellReporter } from './shell-reporter.ts';
import { TerminalDevice } from './terminal-device.ts';

/** Nothing tells of it when a start-up file or a command runs `exec tmux`. */
const REPLACEMENT_CHECK_MS = 1000;

/** The person's own search path may lack the system's programs. */
const PATH = `/usr/bin:/bin:${process.env['PATH'] ?? ''}`;
const endpoint = process.env[TERMINAL_CONTROL_ENDPOINT_ENV] ?? '';
const capability = process.env[TERMINAL_CONTROL_CAPABILITY_ENV] ?? '';
const directory = process.env[TERMINAL_CONTROL_POSIX_ENV] ?? '';

function ownTerminal(): string {
  if (process.platform === 'linux') return readlinkSync('/proc/self/fd/0');
  return execFileSync('tty', { stdio: ['inherit', 'pipe', 'ignore'], env: { PATH }, encoding: 'utf8' }).trim();
}

async function launch(shell: string): Promise<number> {
  const bridge = spawn(process.execPath, [import.meta.filename, shell, ownTerminal(), String(process.ppid)], {
    detached: true,
    cwd: '/',
    stdio: ['ignore', 'pipe', 'ignore'],
    env: {
      PATH,
      [TERMINAL_CONTROL_ENDPOINT_ENV]: endpoint,
      [TERMINAL_CONTROL_CAPABILITY_ENV]: capability,
      [TERMINAL_CONTROL_POSIX_ENV]: directory,
    },
  });
  return await new Promise((resolve) => bridge.stdout.once('data', () => resolve(0)).once('close', () => resolve(1)));
}

/** What a process was started as, which `exec` changes; empty once it has ended. */
function commandLineOf(pid: string): string {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return execFileSync('ps', ['-o', 'args=', '-p', pid], { env: { PATH }, encoding: 'utf8', stdio: 'pipe' });
  } catch {
    return '';
  }
}

async function serve(shell: string, terminal: string, pid: string): Promise<number> {
  const startedAs = commandLineOf(pid);
  const client = await ControlClient.connect({ endpoint, capability, shell, device: new TerminalDevice(terminal) });
  try {
    const fifos = new ShellFifos(directory);
    const reporter = new ShellReporter(client);
    // Ctrl+C may have ended the one who waits for this.
    process.stdout.on('error', () => {}).write('ready');
    setInterval(() => {
      if (!reporter.isAtPrompt && !['', startedAs].includes(commandLineOf(pid))) void client.leave('shell_replaced');
    }, REPLACEMENT_CHECK_MS);
    await Promise.race([client.closed, fifos.serve((request) => reporter.report(request))]);
  } finally {
    // A host that was killed can't.
    await removeSessionDirectory(directory);
  }
  return 0;
}

const [shell = '', terminal, pid = ''] = process.argv.slice(2);
process.exit(terminal === undefined ? await launch(shell) : await serve(shell, terminal, pid));
