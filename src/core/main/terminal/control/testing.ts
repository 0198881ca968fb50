import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished } from 'vitest';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import { bundled } from '#test/bundled.ts';
import { publishShellIntegration } from '../integration/manifest.ts';
import { verifiedShellIntegrationRoot } from '../integration/verification.ts';
import { PtyBackendLifetime } from '../pty/backend-lifetime.ts';
import type { PtyLaunch } from '../pty/contract.ts';
import { createPty } from '../pty/create-pty.ts';
import { PtyManager } from '../pty/pty-manager.ts';
import { createTerminalPage } from '../pty/testing.ts';
import { ShellControl, type ShellControlPorts } from './shell-control.ts';

export const SCRIPTS = path.join(import.meta.dirname, '../../../../../resources/shell-integration');

/** A command as the window has heard of it. */
export interface HeardCommand {
  readonly text: string;
  readonly policy: string;
  readonly code: unknown;
  readonly output: string;
  readonly folder: string;
}

export interface ShellHostOptions {
  /** The person's start-up files, by their paths in the home folder. */
  readonly files?: Readonly<Record<string, string>>;
  readonly control?: Partial<ShellControlPorts>;
  readonly platform?: NodeJS.Platform;
  /** Changes what a shell is given, as an attacker or a fault would. */
  readonly variables?: Readonly<Record<string, string>>;
}

/** A host with real shells, scripts and bridges, in a home folder of its own. It ends with the test. */
export function createShellHost({ files = {}, control, platform = 'linux', variables }: ShellHostOptions = {}) {
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'vorn-sh-')));
  const runtimeDirectory = path.join(home, 'run');
  const resources = path.join(home, "it's \\ resources");
  const identity = publishShellIntegration(SCRIPTS, resources, '1.2.3');
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), text);
  }
  // Else fish would start reading all manual pages.
  mkdirSync(path.join(home, '.local/share/fish/generated_completions'), { recursive: true });
  const environment = { HOME: home, PATH: process.env['PATH'] };
  const lifetime = new PtyBackendLifetime((launch, start) => {
    const shellIntegration: PtyLaunch['shellIntegration'] = async (...args) => {
      const rewritten = await launch.shellIntegration?.(...args);
      return rewritten ? { ...rewritten, env: { ...rewritten.env, ...variables } } : null;
    };
    const ports = {
      environment,
      platform,
      applicationVersion: '1.2.3',
      loginShellEnvironmentAdditions: () => ({}),
      pathWithUserToolDirectories: (search = '') => search,
      startIsolated: () => expect.unreachable('not on this system'),
    };
    return createPty({ ...launch, shellIntegration }, ports, start);
  });
  const manager = new PtyManager({
    start: lifetime.start,
    reportFailure: ({ error }) => expect.unreachable(String(error)),
    createControl: (terminal) =>
      new ShellControl(terminal, {
        runtimeDirectory,
        environment,
        verifiedRoot: () => verifiedShellIntegrationRoot(resources, identity),
        bridge: fileURLToPath(bundled(new URL('bridge/terminal-bridge.worker.ts', import.meta.url))),
        // The machine may be busy.
        handshakeTimeoutMs: 60_000,
        barrierTimeoutMs: 60_000,
        ...control,
      }),
  });
  onTestFinished(async () => {
    await manager.disposeAll();
    await lifetime.dispose();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });

  async function open(command: string, launch: Partial<PtyLaunch> = {}) {
    const page = createTerminalPage(({ data }) => queueMicrotask(() => session.output.acknowledge(data.length)));
    const session = await manager.create(
      page,
      { command, cwd: home, cols: 100, rows: 30, ...launch },
      { control: { historyMode: 'persist' } },
    );
    manager.attach(page, session.id);
    const messages = (): TerminalControlMessage[] =>
      page.events.flatMap(({ channel, payload }) =>
        channel === 'pty:control' ? [payload as TerminalControlMessage] : [],
      );
    const prompts = (): number =>
      messages().filter((message) => 'kind' in message && message.kind === 'prompt.ready').length;
    const shown = (): string => page.shown(session.id);
    return {
      page,
      session,
      messages,
      prompts,
      shown,
      status: () => messages().findLast(({ type }) => type === 'status'),
      commands: () => commandsOf(messages()),
      type: (text: string) => session.input.write(text),
      shows: (text: string) => expect.poll(shown, { interval: 10 }).toContain(text),
    };
  }

  return {
    home,
    resources,
    manager,
    open,
    sessionDirectories: () => readdirSync(runtimeDirectory).filter((name) => name.startsWith('c-')),
    bridges: () => bridgesOf(runtimeDirectory),
  };
}

function commandsOf(messages: readonly TerminalControlMessage[]): HeardCommand[] {
  let policy = '';
  let text = '';
  return messages.flatMap((message) => {
    if (message.type !== 'event') return [];
    if (message.kind === 'command.accepted') ({ text } = message.command);
    if (message.kind === 'history.decision') policy = message.history.consumerPolicy;
    if (message.kind !== 'command.finished') return [];
    const { exit, journal } = message;
    const code = exit.kind === 'signal' ? exit.signal : exit.code;
    return [{ text, policy, code, output: journal.output.text, folder: journal.location.displayPath }];
  });
}

/** The process ids of the bridges that serve a runtime directory. */
export function bridgesOf(runtimeDirectory: string): number[] {
  return readdirSync('/proc').flatMap((entry) => {
    try {
      const has = (file: string, text: string): boolean =>
        readFileSync(`/proc/${entry}/${file}`, 'utf8').includes(text);
      return has('cmdline', 'terminal-bridge') && has('environ', `VORN_CONTROL_POSIX=${runtimeDirectory}/`)
        ? [Number(entry)]
        : [];
    } catch {
      return [];
    }
  });
}
