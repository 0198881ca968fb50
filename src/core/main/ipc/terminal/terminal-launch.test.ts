/*
 * Tests the terminal channels within one process: `setUp` registers them with a real `PtyManager`
 * and real launch stores, while programs, clock, plugins and settings are played. The registered
 * handlers land in a map, and `openWindow` wraps them as functions of one page, so that a test
 * calls them as a window would. Each start is recorded in `started` with its launch and its fake
 * terminal, through which a test prints, exits and reads the calls made. The project folder is
 * shared by the tests; hosts are made anew by `setUp`.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, describe, expect, it, vi } from 'vitest';
import type { Member } from '#contracts/shared/channels/host-api.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { type CreatedPty, type PtyCreateOptions, terminalChannels } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { type TerminalLinkCandidate, terminalLinkCandidate } from '#contracts/shared/terminal/locations.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { DeclaredTerminalLocation } from '../../terminal/locations/contract.ts';
import { createTerminalRemoteTextReader, type RemoteTextPorts } from '../../terminal/locations/remote-text.ts';
import { TerminalLocations } from '../../terminal/locations/terminal-locations.ts';
import type { PtyLaunch } from '../../terminal/pty/contract.ts';
import { PtyManager } from '../../terminal/pty/pty-manager.ts';
import { createFakePty, createTerminalPage, type FakePty } from '../../terminal/pty/testing.ts';
import {
  NO_TERMINAL_PLUGINS,
  type SignedTerminalLaunch,
  type TerminalPluginCollaborators,
} from '../../terminal/launch-contract.ts';
import { TerminalLaunchStores } from './launch-stores.ts';
import { HOST_TERMINAL_LAUNCH_TTL_MS, MAX_HOST_TERMINAL_LAUNCHES } from './limits.ts';
import { registerTerminalChannels } from './register-terminal-channels.ts';
import { resolveRootCwd } from './root-folder.ts';
import { effectiveHistoryMode, type TerminalSettings } from './terminal-launch.ts';

/**
 * The folder for temporary files can be a symbolic link, as on macOS. The real path is needed
 * because `authorizeFolder` and `mayRead` compare by prefix.
 */
const project = realpathSync(mkdtempSync(path.join(tmpdir(), 'vorn-launch-')));
mkdirSync(path.join(project, 'src'));
// The one regular file. The link tests also use `src` as a folder and `src/b.c` as a name that
// doesn't exist.
writeFileSync(path.join(project, 'src/a.c'), '');
afterAll(() => rmSync(project, { recursive: true }));

const size = { cols: 80, rows: 24 };
/**
 * The declaration that the remote tests run by. `verify` has the machine tell its name before a
 * file is read, and the answer must equal the `host` part.
 */
const SSH: DeclaredTerminalLocation = {
  pluginId: 'ssh',
  contribution: {
    scheme: 'ssh',
    pathStyle: 'posix',
    homeAlias: true,
    session: [{ name: 'host', shape: 'name' }],
    remoteText: {
      command: 'ssh',
      probeArgs: [{ part: 'host' }, 'test', '-f', { path: true }],
      readArgs: [{ part: 'host' }, 'cat', { path: true }],
      verify: { args: [{ part: 'host' }, 'hostname'], equalsPart: 'host' },
    },
  },
};
/**
 * `providerSessionId` holds the declared session parts as a JSON array, so `host` is `box` here.
 * `cwd` is the base of relative paths on that machine.
 */
const REMOTE = { scheme: 'ssh', providerSessionId: '["box"]', displayAuthority: 'me@box', cwd: '/srv' };

type Api = { [Name in keyof typeof terminalChannels]: Member<(typeof terminalChannels)[Name]> };

/** The terminals of a host whose programs are played. A principal is its plugin's id. */
function setUp(settings: Partial<TerminalSettings> = {}, plugins: Partial<TerminalPluginCollaborators> = {}) {
  // Keyed by the channel object itself. `handle` and `on` both store here, so a test calls either
  // kind in the same way.
  const handlers = new Map<unknown, (...args: never[]) => unknown>();
  const register = (channel: unknown, handler: (...args: never[]) => unknown): void =>
    void handlers.set(channel, handler);
  const clock = createTestClock();
  const stores = new TerminalLaunchStores(clock);
  // The plugins that count as running. `authorize` reads the set at each call, so a test withdraws
  // rights midway by taking one out.
  const running = new Set(['ssh', 'git']);
  const started: { launch: PtyLaunch; pty: FakePty }[] = [];
  // Replaced by a test to make something happen while a process is starting.
  const hooks = { whileStarting() {} };
  const manager = new PtyManager({
    clock,
    locations: new TerminalLocations(() => [SSH]),
    reportFailure: ({ error }) => expect.unreachable(String(error)),
    async start(launch) {
      const pty = createFakePty();
      // Recorded before the hook runs, so that a test can look at a terminal whose start is
      // refused afterwards.
      started.push({ launch, pty });
      hooks.whileStarting();
      return { pty, fallback: false, shell: 'sh' };
    },
  });
  const authorize = (_page: unknown, principal: string): string => {
    if (!running.has(principal)) throw new Error('denied');
    return principal;
  };
  // Plays the remote command. The identity check has `hostname` as its second argument and gets
  // `box` with a line feed, which the comparison must tolerate. Other commands get the file's
  // text.
  const runProcess = vi.fn<RemoteTextPorts['runProcess']>(async (_command, args) => ({
    code: 0,
    stdout: args[1] === 'hostname' ? 'box\n' : 'text',
  }));
  const releaseExec = vi.fn<() => void>();
  registerTerminalChannels({ handle: register, on: register } as ChannelRegistrar, {
    manager,
    reportFailure: ({ error }) => expect.unreachable(String(error)),
    settings: () => ({
      terminalProfiles: [
        { id: 'work', name: 'Work', command: 'zsh', args: ['-f'], env: { A: '1' } },
        { id: 'plain', name: 'Plain', command: '', args: [] },
      ],
      defaultTerminalProfile: '',
      terminalHistoryMode: 'persist',
      terminalShellIntegration: 'on',
      terminalControlProtocol: true,
      ...settings,
    }),
    authorizeFolder(folder) {
      if (!folder.startsWith(project)) throw new Error(`${folder} is not allowed`);
      return folder;
    },
    mayRead: (file) => file.startsWith(project),
    defaultFolder: () => project,
    redeemLaunch: (request) => stores.redeemLaunch(request),
    // `A` is also set by the `work` profile and the signed launch, which shows who wins.
    // `VIRTUAL_ENV` is set nowhere else and must come through.
    developerEnvironment: () => ({ A: 'toolchain', VIRTUAL_ENV: 'venv' }),
    ownerOf: ({ id }) => `window-${id}`,
    plugins: {
      ...NO_TERMINAL_PLUGINS,
      authorizeTerminalLaunch: authorize,
      authorizeTerminalLocation: authorize,
      requireTerminalLaunch() {},
      terminalLocations: () => [SSH],
      // Only the key `token` has a value; the others resolve to an empty text, which has to count
      // as missing.
      resolveTerminalSecret: (_plugin, { key }) => (key === 'token' ? 's3cret' : ''),
      ...plugins,
    },
    remoteText: createTerminalRemoteTextReader({
      terminalLocations: () => [SSH],
      ownExec: () => ({ signal: new AbortController().signal, release: releaseExec }),
      runProcess,
      execPath: () => '/bin',
      environment: {},
    }),
  });
  const openWindow = () => {
    const page = createTerminalPage();
    const call = { page, assertCurrent() {} };
    // Puts this window's `call` in front of the arguments. Windows of one host share handlers and
    // manager and differ in their page.
    const members = Object.entries(terminalChannels).map(([name, channel]) => [
      name,
      (...args: never[]) => handlers.get(channel)?.(call as never, ...args),
    ]);
    const api = Object.fromEntries(members) as Api;
    return {
      ...api,
      page,
      create: (options: Partial<PtyCreateOptions> = {}) => api.ptyCreate({ ...size, ...options }),
    };
  };
  return { window: openWindow(), openWindow, started, stores, manager, clock, running, hooks, runProcess, releaseExec };
}

describe('a new terminal', () => {
  const toolchain = { A: 'toolchain', VIRTUAL_ENV: 'venv' };
  const work = { command: 'zsh', args: ['-f'], env: { ...toolchain, A: '1' } };
  // Each row has a title, the window's options, changed settings and what the launch must hold
  // besides size and folder.
  it.each([
    ['the shell without a profile', {}, {}, { env: toolchain }],
    ['a chosen profile', { profileId: 'work' }, {}, work],
    ['the default profile', {}, { defaultTerminalProfile: 'work' }, work],
    ['the default for a removed one', { profileId: 'gone' }, { defaultTerminalProfile: 'plain' }, { env: toolchain }],
    [
      'the program of a plugin, with its secret',
      { principal: 'git', launch: { command: 'tig', args: [] }, envSecrets: { A: { key: 'token' } } },
      {},
      { command: 'tig', args: [], env: { ...toolchain, A: 's3cret' } },
    ],
  ])('starts %s', async (_what, options, settings, program) => {
    const { window, started } = setUp(settings);
    await window.create(options);
    // `toEqual` skips undefined properties but not empty ones, so the row that falls back to
    // `plain` also proves that its empty command isn't passed on.
    expect(started.map(({ launch }) => launch)).toEqual([{ ...size, cwd: project, ...program }]);
  });

  const denied = t('ipcErrors.pluginPrincipalDenied');
  // A text given to `toThrow` need only occur in the message. A plugin's token is refused by
  // `redeemSignedTerminalLaunch` and a window's by the host's store, hence the two texts for an
  // unknown one.
  it.each([
    ['a folder that is closed to the window', { cwd: '/etc' }, '/etc is not allowed'],
    ['an unknown token', { launch: { runToken: 'old' } }, t('terminal.launchExpired')],
    ['an unknown token of a plugin', { principal: 'git', launch: { runToken: 'old' } }, 'unknown or expired'],
    ['a command without a plugin', { launch: { command: 'rm', args: [] } }, denied],
    ['another machine without a plugin', { remote: REMOTE }, denied],
    ['the scheme of another plugin', { principal: 'git', remote: REMOTE }, denied],
    ['a plugin that does not run', { principal: 'gone' }, 'denied'],
    ['secrets without a plugin', { envSecrets: { A: { key: 'token' } } }, 'secret_missing: only a plugin'],
    ['an empty secret', { principal: 'git', envSecrets: { B: { key: 'empty' } } }, 'secret_missing: B'],
    [
      'a machine whose name has a line feed',
      { principal: 'ssh', remote: { ...REMOTE, displayAuthority: 'a\nb' } },
      'display',
    ],
  ])('does not start for %s', async (_what, options, message) => {
    const { window, started } = setUp();
    await expect(window.create(options)).rejects.toThrow(message);
    expect(started).toEqual([]);
  });

  it('shows a launch’s observer all output and the end, whatever it throws', async () => {
    const { window, stores, started } = setUp();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const seen: unknown[] = [];
    // Notes the chunk and then fails, so the test sees that a broken observer neither misses the
    // exit nor stops the output to the window.
    const onData = (chunk: string): never => {
      seen.push(chunk);
      throw new Error('full');
    };
    // The function ignores its arguments and answers with a launch, so the token used below needs
    // no preparation.
    stores.register(async () => ({
      command: 'make',
      args: [],
      observer: { onData, onExit: (code) => seen.push(code) },
    }));
    const { id } = await window.create({ launch: { runToken: 'task' } });
    window.ptyAttach(id);
    started[0]?.pty.print('built');
    started[0]?.pty.exit(2);
    expect([await window.page.exitOf(id), window.page.shown(id), seen]).toEqual([2, 'built', ['built', 2]]);
    warn.mockRestore();
  });
});

describe('a token of the host', () => {
  function prepare(host: ReturnType<typeof setUp>): { launch: { runToken: string } } {
    host.stores.openHostTerminal(host.window.page, { command: 'ssh-add', args: ['key'], cwd: project }, 'Key');
    // The window learns of the token through this event. The exact comparison also proves that
    // command and folder aren't sent along.
    const notice = host.window.page.events.at(-1)?.payload as { runToken: string };
    expect(notice).toEqual({ runToken: expect.any(String), title: 'Key' });
    return { launch: { runToken: notice.runToken } };
  }

  it('serves once, and only the window that it was sent to', async () => {
    const host = setUp();
    const options = prepare(host);
    // Neither this refusal nor the next may spend the token: the rightful window still redeems it
    // afterwards, and then only once.
    await expect(host.openWindow().create(options)).rejects.toThrow(t('terminal.launchExpired'));
    await expect(host.window.create({ ...options, principal: 'git' })).rejects.toThrow('expired');
    await host.window.create(options);
    await expect(host.window.create(options)).rejects.toThrow(t('terminal.launchExpired'));
    expect(host.started).toMatchObject([{ launch: { command: 'ssh-add', args: ['key'] } }]);
  });

  it('gives way to newer ones, and expires', async () => {
    const host = setUp();
    // One more than the store holds. The oldest is pushed out, while the second still starts.
    const [oldest, second, third] = Array.from({ length: MAX_HOST_TERMINAL_LAUNCHES + 1 }, () => prepare(host));
    await expect(host.window.create(oldest)).rejects.toThrow(t('terminal.launchExpired'));
    await host.window.create(second);
    // The test clock hasn't moved before, so the third token is now exactly as old as its limit,
    // and that already counts as expired.
    await host.clock.advance(HOST_TERMINAL_LAUNCH_TTL_MS);
    await expect(host.window.create(third)).rejects.toThrow(t('terminal.launchExpired'));
  });
});

describe('a plugin’s terminal', () => {
  function withSigned(overrides: Partial<TerminalPluginCollaborators> = {}) {
    const release = vi.fn<() => Promise<void>>(async () => {});
    // The sources overlap step by step. `A` comes from the toolchain and the literals, `B` from
    // the literals and the signed secrets, `C` from those two and the request. The last source
    // wins each time, which gives `literal`, `signed` and `s3cret`.
    const signed: SignedTerminalLaunch = {
      command: 'psql',
      args: ['db'],
      literalEnv: { A: 'literal', B: 'literal', C: 'literal' },
      secretEnv: { B: 'signed', C: 'signed' },
      profile: 'database',
      release,
    };
    // Hands out the same launch for any token, so single use isn't tested here. The launch names
    // no folder, which leaves the one that the window asked for.
    const host = setUp({}, { consumeSignedTerminalLaunch: () => signed, ...overrides });
    const cwd = path.join(project, 'src');
    const create = () =>
      host.window.create({ principal: 'git', cwd, launch: { runToken: 't' }, envSecrets: { C: { key: 'token' } } });
    return { ...host, release, create, cwd };
  }

  it('runs a signed launch, whose private files go with its process', async () => {
    const { create, window, started, release, cwd } = withSigned();
    window.ptyAttach((await create()).id, 'git');
    expect(started[0]?.launch).toMatchObject({
      cwd,
      env: { VIRTUAL_ENV: 'venv', A: 'literal', B: 'signed', C: 's3cret' },
    });
    expect(release).not.toHaveBeenCalled();
    started[0]?.pty.exit(0);
    // The release follows the exit asynchronously, hence the poll.
    await expect.poll(() => release.mock.calls.length).toBe(1);
  });

  it('leaves no private files when its profile refuses', async () => {
    // Fails inside the `try` of `redeemSignedTerminalLaunch`, after the token is spent, so the one
    // release counted below is the one made there.
    const { create, started, release } = withSigned({ requireTerminalLaunch: () => expect.fail('profile refuses') });
    await expect(create()).rejects.toThrow('profile refuses');
    expect([started.length, release.mock.calls.length]).toEqual([0, 1]);
  });

  it('is ended when the plugin loses its rights while it starts', async () => {
    const { create, started, release, hooks, running } = withSigned();
    // The rights go when the fake process is already recorded. It exists by then, so it must be
    // killed and its private files released.
    hooks.whileStarting = () => running.clear();
    await expect(create()).rejects.toThrow('Terminal launch principal changed during preparation');
    expect([started[0]?.pty.calls, release.mock.calls.length]).toEqual([['kill'], 1]);
  });

  it('does not start when the plugin lost its rights while the person was asked for a secret', async () => {
    const host = withSigned({
      isHostLaunchSlot: () => true,
      // `delete` answers true because the plugin was still in the set, so the secret counts as
      // ready. Only the second check in `prepareHostSecretBindings` can then refuse.
      prepareTerminalSecret: async () => host.running.delete('git'),
    });
    await expect(host.create()).rejects.toThrow(t('ipcErrors.pluginPrincipalDenied'));
    expect(host.started).toEqual([]);
  });

  it('takes calls only under its own principal, and ends with the plugin', async () => {
    const { window, started, manager, running } = setUp();
    const effects: string[] = [];
    manager.onPluginEffect = (pluginId) => effects.push(pluginId);
    const [plugins, persons] = [await window.create({ principal: 'git' }), await window.create()];
    // This call and the next two must be dropped by `own`: no principal for a plugin's terminal, a
    // running plugin that isn't its owner, and a plugin on a person's terminal.
    window.ptyWrite(plugins.id, 'nobody');
    window.ptyKill(plugins.id, 'ssh');
    window.ptyWrite(persons.id, 'rm -rf', 'git');
    window.ptyWrite(plugins.id, 'own', 'git');
    // From here the session is stopping, so the attach below is let through although `git` has no
    // rights any more, and the window still hears of the exit.
    manager.killPlugin(window.page, 'git');
    running.clear();
    window.ptyAttach(plugins.id, 'git');
    started[0]?.pty.exit(129);
    expect(started.map(({ pty }) => pty.calls)).toEqual([['write own', 'kill'], []]);
    expect([await window.page.exitOf(plugins.id), effects]).toEqual([129, ['git', 'git']]);
  });

  it('names its folder within a root that is open', () => {
    const ports = {
      ownerOf: () => 'window',
      roots: { pathOf: (_owner: string, root: string) => (root === 'open' ? '/p' : null), resolve: () => '/p/src' },
      authorizeFolder: (folder: string) => `/real${folder}`,
    };
    const resolve = (root: string, within: string) =>
      resolveRootCwd(ports, createTerminalPage(), root, within, 'i', 'git');
    // An empty relative path asks `pathOf`, any other asks `resolve`. The prefix `/real` shows
    // that the authorized form of the folder is returned.
    expect([resolve('open', ''), resolve('open', 'src')]).toEqual(['/real/p', '/real/p/src']);
    expect(() => resolve('closed', '')).toThrow('root_unknown');
  });
});

describe('a printed path', () => {
  const printed = ({ controlLocation }: CreatedPty, text: string): TerminalLinkCandidate => ({
    blockId: 1,
    location: controlLocation!,
    path: text,
    line: 3,
    parserId: 'colon-v1',
    sourceRange: { startLine: 2, startCell: 5, endLine: 2, endCell: 9 },
  });

  it('is a link for a regular file that the window may read', async () => {
    const { window } = setUp();
    // A program started directly has a known folder, so a relative path can be resolved against
    // it, unlike in a fresh shell.
    const terminal = await window.create({ principal: 'git', launch: { command: 'make', args: [] } });
    const resolve = (text: string) => window.ptyResolveLink(terminal.id, printed(terminal, text), 'open', 'git');
    expect(await resolve('src/../src/a.c')).toEqual({
      kind: 'local-file',
      path: path.join(project, 'src/a.c'),
      line: 3,
    });
    // A folder, a missing file, a file outside the project, a NUL in the name and an empty name
    // give null, not an error.
    for (const text of ['src', 'src/b.c', process.execPath, 'src/a.c\0', '']) expect(await resolve(text)).toBeNull();
  });

  it('must be absolute in a shell that has not told its folder', async () => {
    const { window } = setUp();
    const shell = await window.create();
    expect(await window.ptyResolveLink(shell.id, printed(shell, 'src/a.c'), 'probe')).toBeNull();
    expect(await window.ptyResolveLink(shell.id, printed(shell, `${project}/src/a.c`), 'probe')).not.toBeNull();
  });

  it('leads nowhere with the ref of another window, another terminal or one that was stopped', async () => {
    const { window, openWindow, manager } = setUp();
    const other = openWindow();
    const [mine, second, foreign] = [await window.create(), await window.create(), await other.create()];
    const candidate = printed(mine, `${project}/src/a.c`);
    // The candidate carries the location of `mine`. It fails on a terminal of another window, on
    // `mine` when another window asks, and on a second terminal of the same window.
    expect(await other.ptyResolveLink(foreign.id, candidate, 'open')).toBeNull();
    expect(await other.ptyResolveLink(mine.id, candidate, 'open')).toBeNull();
    expect(await window.ptyResolveLink(second.id, candidate, 'open')).toBeNull();
    expect(manager.resolveExecLocation(other.page, candidate.location).ok).toBe(false);
    expect(manager.resolveExecLocation(window.page, candidate.location)).toEqual({ ok: true, cwd: project });
    window.ptyKill(mine.id);
    // The kill alone ends the location; the fake process hasn't exited yet.
    expect(manager.resolveExecLocation(window.page, candidate.location).ok).toBe(false);
  });

  it('is read on another machine with the declared command, unless a shell there could misread it', async () => {
    const { window, runProcess, releaseExec, manager } = setUp();
    const terminal = await window.create({ principal: 'ssh', remote: REMOTE });
    const open = (text: string) => window.ptyResolveLink(terminal.id, printed(terminal, text), 'open', 'ssh');
    // ssh hands its arguments to a shell on the other machine, which could split or expand these
    // names. They are refused before anything runs, even the identity check.
    for (const text of ['a;reboot', '$(id)', 'a b', 'a\nb', "a'", '*']) expect(await open(text)).toBeNull();
    expect(runProcess).not.toHaveBeenCalled();
    // From `/srv` the `..` leads to the root, which gives `/журнал.log`. Letters outside ASCII are
    // accepted.
    expect(await open('../журнал.log')).toMatchObject({
      kind: 'remote-text',
      path: '/журнал.log',
      content: 'text',
      line: 3,
    });
    expect(runProcess.mock.calls.map(([, args]) => args.join(' '))).toEqual(['box hostname', 'box cat /журнал.log']);
    // Replaces only the answer to `hostname`. A `cat` after it would still return text, so null
    // proves that the wrong name ended the attempt.
    runProcess.mockResolvedValueOnce({ code: 0, stdout: 'another machine' });
    expect(await open('a')).toBeNull();
    // The identity fits here, but content with a NUL isn't taken for text.
    runProcess.mockResolvedValueOnce({ code: 0, stdout: 'box' }).mockResolvedValueOnce({ code: 0, stdout: '\0' });
    expect(await open('a')).toBeNull();
    // A command that can't run at all is an error for the caller, unlike a refused file, which is
    // null.
    runProcess.mockRejectedValueOnce(new Error('no ssh'));
    await expect(open('a')).rejects.toThrow('no ssh');
    // One for each attempt that reached a command: the file that was read, the wrong machine, the
    // NUL and the rejection.
    expect(releaseExec).toHaveBeenCalledTimes(4);
    // The location is the window's own, yet it can't serve as the folder of a local process
    // because it lies on another machine.
    expect(manager.resolveExecLocation(window.page, terminal.controlLocation!)).toEqual({
      ok: false,
      code: 'location_forbidden',
    });
  });

  it('is refused in any other shape', async () => {
    const candidate = printed(await setUp().window.create(), 'a.c');
    const backwards = { ...candidate.sourceRange, endCell: 4 };
    // The check answers null for a candidate in good order and something else for a fault.
    expect(terminalLinkCandidate(candidate, 'candidate')).toBeNull();
    for (const change of [{ sourceRange: backwards }, { line: 0 }, { parserId: 'x' }, { more: 1 }, { location: {} }]) {
      expect(terminalLinkCandidate({ ...candidate, ...change }, 'candidate')).not.toBeNull();
    }
  });
});

// The stricter of the two wins, in the order `off`, `session`, `persist`. Without a wish the
// setting holds, and an unknown setting counts as `off`, so even a wish for `session` ends there.
it.each([
  [undefined, 'persist', 'persist'],
  ['off', 'persist', 'off'],
  ['persist', 'session', 'session'],
  ['session', 'unheard-of', 'off'],
] as const)('history wanted %s and set to %s is %s', (wanted, setting, effective) => {
  expect(effectiveHistoryMode(wanted, setting)).toBe(effective);
});

it('counts as busy while the system can’t tell, so that its tab and its window can still close', async () => {
  const { window, started } = setUp();
  const { id } = await window.create();
  Object.assign(started[0]!.pty, { isBusy: () => Promise.reject(new Error('EMFILE')) });
  expect(await window.ptyIsBusy(id)).toBe(true);
});
