/*
 * Checks the control channel from two sides: the directory and socket that a real server makes on
 * disk, and the order of events, output and failures that a window gets from a terminal. For the
 * second, `playShell` joins a real `PtyManager` and `ShellControl` to a fake pty, page, clock and
 * transport, so that a test writes frames as the shell and moves time by hand. Each test then
 * compares the short names from `heard` with the expected sequence.
 */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  constants,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { PTY_HIGH_WATER_CHARS, PTY_LOW_WATER_CHARS } from '#contracts/shared/channels/terminal.ts';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { MAX_TERMINAL_CONTROL_BUFFERED_EVENTS } from '../pty/limits.ts';
import { PtyManager } from '../pty/pty-manager.ts';
import { createFakePty, createTerminalPage } from '../pty/testing.ts';
import { TerminalControlServer } from './control-server.ts';
import { encodeTerminalControlFrame, TerminalControlFrameDecoder } from './frames.ts';
import { BARRIER_KINDS, barrierMarker, type ControlKind } from './protocol.ts';
import { ShellControl } from './shell-control.ts';
import type { TransportHandlers } from './transport.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vorn-c-'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

describe('the directory of a channel', () => {
  const create = (runtimeDirectory = folder) => TerminalControlServer.create({ runtimeDirectory, generation: 'g' });

  it('is private, and goes with its server', async () => {
    const server = await create();
    const socket = server.environment()['VORN_CONTROL_ENDPOINT']!;
    // The mask leaves only the permission bits, without those for the file type.
    expect([path.dirname(socket), socket].map((each) => statSync(each).mode & 0o777)).toEqual([0o700, 0o600]);
    await server.dispose();
    expect(readdirSync(folder)).toEqual([]);
    expect(() => server.environment()).toThrow('is disposed');
  });

  it('is not made behind a link, or where its socket would have too long a path', async () => {
    symlinkSync(folder, path.join(folder, 'link'));
    await expect(create(path.join(folder, 'link'))).rejects.toThrow('Not a regular directory');
    // The address of a Unix socket holds little more than 100 bytes, so this one folder name uses
    // up nearly all of it. The folder itself gets made, but nothing may stay inside.
    const deep = path.join(folder, 'd'.repeat(100));
    await expect(create(deep)).rejects.toThrow('socket path is too long');
    expect(readdirSync(deep)).toEqual([]);
  });

  it('is collected when nobody reads its FIFO, or it is old and never had one', async () => {
    // Two of these have to go: `c-dead`, whose FIFO has no reader, and `c-old`, which has no FIFO
    // and is old. `zsh` is just as old but lacks the `c-` prefix, so it stays.
    for (const name of ['c-live', 'c-dead', 'c-young', 'c-old', 'zsh']) mkdirSync(path.join(folder, name));
    execFileSync('mkfifo', ['c-live/req', 'c-dead/req'], { cwd: folder });
    // This has to follow `mkfifo`, since a new entry renews its directory's modification time.
    // `c-live` is aged too, to show that a reader counts for more than age.
    for (const name of ['c-live', 'c-old', 'zsh']) utimesSync(path.join(folder, name), 0, 0);
    // Without `O_NONBLOCK` the open would wait for a writer that never comes.
    const reader = openSync(path.join(folder, 'c-live/req'), constants.O_RDONLY | constants.O_NONBLOCK);
    await (await create()).dispose();
    closeSync(reader);
    expect(readdirSync(folder)).toEqual(['c-live', 'c-young', 'zsh']);
  });
});

/** A terminal whose shell the test plays, frame by frame. */
async function playShell({ greets = true, attaches = true } = {}) {
  const clock = createTestClock();
  const pty = createFakePty();
  const page = createTerminalPage();
  const answers: Record<string, string>[] = [];
  const decoder = new TerminalControlFrameDecoder();
  let handlers!: TransportHandlers;
  let capability: unknown;
  const manager = new PtyManager({
    clock,
    reportFailure: ({ error }) => expect.unreachable(String(error)),
    async start({ shellIntegration }) {
      const start = await shellIntegration?.({ command: 'pwsh', args: [], env: {} }, []);
      // The hello has to present the capability that the integration put into the shell's
      // environment, so it is caught on the way.
      capability = start?.env['VORN_CONTROL_CAPABILITY'];
      return { pty, fallback: false, shell: 'pwsh', shellIntegration: true };
    },
    createControl: (terminal) =>
      new ShellControl(terminal, {
        clock,
        platform: 'win32',
        runtimeDirectory: '',
        bridge: '',
        environment: {},
        verifiedRoot: async () => '/scripts',
        windowsTransport: () => async (given) => {
          // Keeping the handlers lets the test feed in bytes and connection errors as if they came
          // from the shell. What the host writes is decoded into `answers` at once, so a test can
          // read a reply right after its request.
          handlers = given;
          const write = (bytes: Uint8Array): void => void answers.push(...(decoder.push(bytes) as typeof answers));
          return { endpoint: 'pipe', write, destroy() {}, dispose: async () => given.onClose() };
        },
      }),
  });
  const session = await manager.create(
    page,
    { cwd: '/p', cols: 80, rows: 24 },
    { control: { historyMode: 'session' } },
  );
  onTestFinished(() => pty.exit(0));
  const attach = (): void => manager.attach(page, session.id);
  const write = (message: object): void => handlers.onData(encodeTerminalControlFrame(message));
  if (attaches) attach();
  if (greets) write({ protocols: [1], shell: 'pwsh', features: ['location', 'history-decision'], capability });
  // The first answer is the welcome, which names the session. Without a hello there is none, and
  // the id stays undefined.
  const address = { protocol: 1, sessionId: answers[0]?.['sessionId'] };
  let sequence = 0;
  /** Answers the marker of the event. */
  const send = (kind: ControlKind, payload = {}): string => {
    // Pads the number to the 22 characters of a token: the first event gets 21 times "t" and then
    // "1". The sequence also counts events that carry no barrier.
    const barrier = String(++sequence).padStart(22, 't');
    write({ ...address, sequence, kind, payload, ...(BARRIER_KINDS.has(kind) && { barrier }) });
    return barrierMarker(barrier);
  };
  // Each marker is printed right after its event was sent, so the second event is sent only when
  // the first has been released.
  const prompt = (): void => (['prompt.started', 'prompt.ready'] as const).forEach((kind) => pty.print(send(kind)));
  const open = (): string | undefined => {
    write({ ...address, request: 'command.open' });
    return answers.at(-1)?.['commandId'];
  };
  const heard = (): string[] =>
    page.events.map(({ channel, payload }) => {
      // Ten characters are enough to recognise a chunk and keep the large output of the flow test
      // out of the comparison.
      if (channel === 'pty:data') return (payload as { data: string }).data.slice(0, 10);
      const message = payload as TerminalControlMessage;
      if (channel === 'pty:exit') return 'exit';
      // A failure shows as its reason, such as `handshake_timeout`, any other state as its own
      // name.
      return message.type === 'event' ? message.kind : message.state === 'failed' ? message.reason : message.state;
    });
  return { clock, pty, page, session, handlers, answers, attach, send, prompt, open, heard };
}

describe('a shell’s channel', () => {
  it('reaches a window that attaches late in one order with the output and the end', async () => {
    const { pty, page, session, send, open, attach, heard, answers } = await playShell({ attaches: false });
    // The event is sent while the string is being built, so it already waits when its marker
    // arrives. The marker splits the output: "welcome" comes before the event and "$" after it.
    pty.print(`welcome${send('prompt.started')}$`);
    // After the welcome, a barrier event gets two answers: one when it is registered, one when its
    // marker was met.
    expect(answers.slice(1).map(({ status }) => status)).toEqual(['ready', 'consumed']);
    pty.print(send('prompt.ready'));
    const commandId = open();
    send('command.accepted', { commandId, command: 'ls' });
    send('history.decision', { commandId, decision: 'persist', reason: 'default' });
    // The output ends in the middle of an escape sequence. The window still gets that last
    // character, while the journal's text is just "a.txt".
    pty.print(`ls${send('command.started', { commandId })}a.txt\u001B`);
    pty.exit(1);
    expect(heard()).toEqual([]);
    attach();
    await page.exitOf(session.id);
    expect(heard()).toEqual([
      'handshaking',
      'active',
      'welcome',
      'prompt.started',
      '$',
      'prompt.ready',
      'command.accepted',
      'history.decision',
      'ls',
      'command.started',
      'a.txt\u001B',
      'closed',
      'exit',
    ]);
    // Index 7 is the `history.decision`. The shell said "persist", but the session was created
    // with the history mode "session", which narrows it.
    expect(page.events[7]?.payload).toMatchObject({ history: { consumerPolicy: 'session-only' } });
    expect(page.events.at(-1)?.payload).toMatchObject({ journal: { command: 'ls', output: { text: 'a.txt' } } });
  });

  type Shell = Awaited<ReturnType<typeof playShell>>;
  // The default id has the length of a token but was never granted.
  const accept = ({ send }: Shell, commandId = 'c'.repeat(22)) => send('command.accepted', { commandId, command: '' });
  it.each<[string, string, (shell: Shell) => unknown]>([
    ['invalid_transition', 'a command opened before a prompt', ({ open }) => open()],
    ['invalid_transition', 'a command opened twice', ({ prompt, open }) => [prompt(), open(), open()]],
    ['invalid_transition', 'a command without a grant', (shell) => [shell.prompt(), accept(shell)]],
    ['invalid_transition', 'a command under another id', (shell) => [shell.prompt(), shell.open(), accept(shell)]],
    [
      'invalid_transition',
      'a grant left unused',
      ({ prompt, open, send }) => [prompt(), open(), send('prompt.started')],
    ],
    ['invalid_frame', 'bytes that are no frame', ({ handlers }) => handlers.onData(Buffer.alloc(4))],
    [
      'projection_invalid',
      'a folder that is none',
      ({ send }) => send('location.changed', { scheme: 'file', authority: '', path: 'a' }),
    ],
    [
      'barrier_timeout',
      'a marker that never comes',
      ({ send, clock }) => send('prompt.started') && clock.advance(3000),
    ],
    ['channel_closed', 'a lost connection', ({ handlers }) => handlers.onError()],
  ])('fails once with %s after %s, and the terminal goes on', async (reason, _what, act) => {
    // In each row `act` causes one failure. The long advance afterwards gives any timer still
    // running the chance to report a second one, which would show up in the list, as would a
    // "closed" after the failure.
    const shell = await playShell();
    await act(shell);
    shell.pty.print('plain');
    await shell.clock.advance(60_000);
    shell.pty.exit(0);
    await shell.page.exitOf(shell.session.id);
    // Some rows need a prompt first and others don't, so prompt events are left out of the
    // comparison.
    expect(shell.heard().filter((each) => !each.startsWith('prompt.'))).toEqual([
      'handshaking',
      'active',
      reason,
      'plain',
      'exit',
    ]);
  });

  it('fails when no hello comes, and when a window leaves too many events unheard', async () => {
    const silent = await playShell({ greets: false });
    await silent.clock.advance(10_000);
    expect(silent.heard()).toEqual(['handshaking', 'handshake_timeout']);
    const { prompt, attach, heard } = await playShell({ attaches: false });
    // Each prompt makes two events, and the `<=` adds one prompt beyond the bound: with a bound of
    // 4 the loop would run for 0, 2 and 4 and make 6 events.
    for (let events = 0; events <= MAX_TERMINAL_CONTROL_BUFFERED_EVENTS; events += 2) prompt();
    attach();
    // The two states come first, then as many events as the bound allows, and only then the
    // failure.
    expect(heard().indexOf('attach_buffer_overflow')).toBe(2 + MAX_TERMINAL_CONTROL_BUFFERED_EVENTS);
  });

  it('waits for a marker as long as a slow window holds the output back', async () => {
    const { pty, session, clock, send, heard } = await playShell();
    // The page acknowledges nothing by itself, so this much output pauses the pty.
    pty.print('x'.repeat(PTY_HIGH_WATER_CHARS + PTY_LOW_WATER_CHARS));
    const marker = send('prompt.started');
    // Three times the 3000 ms that a marker normally gets, yet no timeout, because the output is
    // held back.
    await clock.advance(9000);
    expect(pty.calls).toEqual(['pause']);
    // Leaves just the low-water amount unacknowledged, which lets the output flow and the marker's
    // time run.
    session.output.acknowledge(PTY_HIGH_WATER_CHARS);
    // One millisecond short of the limit, so the marker is still in time. The marker of the
    // `prompt.ready` below is never printed, and that event fails after its own full 3000 ms.
    await clock.advance(2999);
    pty.print(marker);
    send('prompt.ready');
    await clock.advance(3000);
    expect(heard().slice(-2)).toEqual(['prompt.started', 'barrier_timeout']);
  });
});
