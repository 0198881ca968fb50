/*
 * Starts real shells and programs and checks what a window gets to see of them. Before each test a
 * new home folder, back-end lifetime, manager and page are made, and afterwards the programs are
 * ended before the folder goes. Most tests open a terminal, write to its session's input and wait
 * for text or an exit code on the page, which acknowledges output as it arrives. Shells that the
 * machine lacks are left out.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { failOnHostLeaks } from '#core/shared/lifecycle/testing/host.ts';
import { posixProcessGroupExists } from '../../platform/process/process-group.ts';
import { PtyBackendLifetime } from './backend-lifetime.ts';
import type { PtyLaunch } from './contract.ts';
import { createPty } from './create-pty.ts';
import { PtyManager } from './pty-manager.ts';
import { ptyService } from './pty-service.ts';
import { createTerminalPage, type TerminalPage } from './testing.ts';

const SHELLS = ['/bin/bash', '/usr/bin/zsh', '/usr/bin/fish', '/bin/sh'].filter((shell) => existsSync(shell));
/**
 * Without the machine's own startup files, prompts and settings cannot change what the tests see.
 */
const CLEAN = { bash: ['--norc', '--noprofile'], zsh: ['-f'], fish: ['--no-config'] } as const;

failOnHostLeaks();

let home: string;
/**
 * Read again at each launch through the closure below, so that a test can replace it after the
 * manager is made; `beforeEach` puts it back.
 */
let service = ptyService;
let manager: PtyManager;
let lifetime: PtyBackendLifetime;
let page: TerminalPage;

beforeEach(async () => {
  service = ptyService;
  // The shell's `$PWD` is compared with this path, and the temporary folder can lie behind a
  // symbolic link, as on macOS.
  home = await realpath(await mkdtemp(path.join(tmpdir(), 'vorn-pty-')));
  const environment = { HOME: home, PATH: process.env['PATH'], SHELL: '/bin/sh', VORN_SECRET: 'x', PS1: '$ ' };
  lifetime = new PtyBackendLifetime((launch, control) =>
    createPty(
      launch,
      {
        environment,
        applicationVersion: '1.2.3',
        loginShellEnvironmentAdditions: () => ({ FROM_LOGIN: 'yes' }),
        pathWithUserToolDirectories: (search) => `${search}:/users/tools`,
        service: () => service(),
        startIsolated() {
          throw new Error('not on this system');
        },
      },
      control,
    ),
  );
  manager = new PtyManager({ start: lifetime.start, reportFailure: ({ error }) => expect.unreachable(String(error)) });
  page = createTerminalPage(({ id, data }) => manager.session(page, id)?.output.acknowledge(data.length));
});

afterEach(async () => {
  // The sessions go first, then the back ends, then the folder that their programs worked in.
  await manager.disposeAll();
  await lifetime.dispose();
  await rm(home, { recursive: true });
});

async function open(launch: Partial<PtyLaunch> = {}, on = page): Promise<string> {
  const { id } = await manager.create(on, { cwd: home, cols: 80, rows: 24, ...launch });
  manager.attach(on, id);
  return id;
}

const script = (text: string): Partial<PtyLaunch> => ({ command: '/bin/sh', args: ['-c', text] });

/** A program writes its process id there, so that a test can see it go. */
async function idIn(name: string): Promise<number> {
  // A missing file reads as empty, and the closing newline shows that the whole number has been
  // written. The loop has no limit of its own, so the test's timeout ends it.
  for (;;) {
    const text = await readFile(path.join(home, name), 'utf8').catch(() => '');
    if (text.endsWith('\n')) return Number(text);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

describe.each(SHELLS)('%s', (shell) => {
  const name = path.basename(shell);
  const args = CLEAN[name as keyof typeof CLEAN] ?? [];

  it("starts where and as large as asked, with the person's environment, and answers", async () => {
    const id = await open({ command: shell, args, cols: 91, rows: 17, env: { MINE: 'own' } });
    // The terminal echoes this line with the names of the variables, so their values can only come
    // from the shell. The empty place between two bars shows that VORN_SECRET was held back, and
    // `stty size` gives rows before columns, hence "17 91".
    const say = 'echo "[$PWD|$MINE|$FROM_LOGIN|$VORN_SECRET|$TERM_PROGRAM|$TERM]"; stty size; exit 7\r';
    manager.session(page, id)?.input.write(say);
    expect(await page.exitOf(id)).toBe(7);
    expect(page.shown(id)).toContain(`[${home}|own|yes||Vorn|xterm-256color]`);
    expect(page.shown(id)).toContain('17 91');
  });

  it('stops a flood of output at once when told to', async () => {
    const id = await open({ command: shell, args });
    const { input } = manager.session(page, id)!;
    input.write('yes flooding-the-window\r');
    await page.waitFor(id, 'flooding-the-window\r\n'.repeat(20_000));
    input.write('\u0003');
    // The echo of this line holds "stop%s ped"; the word "stopped" appears only once the shell has
    // run it, which it can do only after the interrupt ended `yes`.
    input.write('printf stop%s ped\r');
    await page.waitFor(id, 'stopped');
  });
});

it('shows all output of an ended program to a slow window, and its end after that', async () => {
  // Created without `open`, because the window must attach late. The 600 ms are well past the 200
  // ms after which the package's own `spawn` would close the terminal, and all 688,899 characters
  // must still arrive, with the exit event last.
  const id = await manager
    .create(page, { cwd: home, cols: 80, rows: 24, ...script('seq 100000; printf last; exit 3') })
    .then((session) => session.id);
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(page.events).toEqual([]);
  manager.attach(page, id);
  expect(await page.exitOf(id)).toBe(3);
  expect(page.shown(id)).toBe(`${Array.from({ length: 100_000 }, (_, at) => `${at + 1}\r\n`).join('')}last`);
  expect(page.events.at(-1)).toMatchObject({ channel: 'pty:exit' });
});

it('takes long input whole, whatever characters it has', async () => {
  // Ten UTF-16 units but 18 bytes in UTF-8, so a line has 1440 bytes and the whole input is far
  // larger than one piece. The terminal turns each `\r` into the `\n` found in the copy.
  const line = 'привет 😀 '.repeat(80);
  const id = await open(script('stty -echo; echo ready; head -n 40 > copy; exit'));
  await page.waitFor(id, 'ready');
  manager.session(page, id)?.input.write(`${line}\r`.repeat(40));
  expect(await page.exitOf(id)).toBe(0);
  expect(await readFile(path.join(home, 'copy'), 'utf8')).toBe(`${line}\n`.repeat(40));
});

it('waits with input until its program reads, and holds up nothing else', async () => {
  const read = 'until [ -e go ]; do sleep 0.05; done; head -c 200000 | tr -d x';
  // Raw mode lifts the limit on line length and leaves newlines alone, which is why "ready" is
  // followed by a bare `\n` below.
  const id = await open(script(`stty raw -echo; echo ready; ${read}`));
  await page.waitFor(id, 'ready');
  const { pty } = manager.session(page, id)!.backend;
  // Written straight to the pty, past the session's input queue. 1000 writes of 200 characters
  // make the 200,000 bytes that `head` waits for, and `tr` leaves one dot of each write, so a lost
  // or doubled piece would show.
  for (let count = 0; count < 1000; count += 1) pty.write(`${'x'.repeat(199)}.`);
  await writeFile(path.join(home, 'go'), '');
  expect(await page.exitOf(id)).toBe(0);
  expect(page.shown(id)).toBe(`ready\n${'.'.repeat(1000)}`);
});

it.runIf(process.platform === 'linux')('gives its programs no other terminal', async () => {
  // This terminal stays open while the second program starts; had its descriptor been inherited,
  // `ptmx` would be in the listing.
  await open(script('sleep 100'));
  const id = await open(script('ls -l /proc/$$/fd'));
  await page.exitOf(id);
  expect(page.shown(id)).toContain('/dev/pts/');
  expect(page.shown(id)).not.toContain('ptmx');
});

it('ends with its programs, also those that do not want to', async () => {
  // With HUP and TERM ignored, only a signal that cannot be trapped ends this loop.
  const stubborn = await open(script('trap "" HUP TERM; echo $$ > stubborn; while :; do sleep 0.1; done'));
  const shell = await open({ command: '/bin/bash', args: ['--norc', '-i'] });
  // An interactive shell gives its job a process group of its own, so ending the shell's group
  // alone would leave this one running.
  manager.session(page, shell)?.input.write("sh -c 'echo $$ > job; sleep 1000'\r");
  const ids = [await idIn('stubborn'), await idIn('job')];
  expect(ids.map(posixProcessGroupExists)).toEqual([true, true]);
  manager.kill(page, stubborn);
  await page.exitOf(stubborn);
  await manager.disposeWindow(page);
  await expect.poll(() => ids.map(posixProcessGroupExists)).toEqual([false, false]);
  // Only the killed terminal reports its end; the one disposed of with its window sends nothing.
  expect(page.events.filter(({ channel }) => channel === 'pty:exit')).toHaveLength(1);
});

it('names a program that is missing, and then starts nothing', async () => {
  await expect(open({ command: 'no-such-program' })).rejects.toThrow('no-such-program');
  expect(page.events).toEqual([]);
});

it('does not wait for programs that an ended shell left behind', async () => {
  // The subshell inherits the ignored HUP and keeps the terminal open for 30 seconds, so waiting
  // for the terminal to close would hold up the exit.
  const id = await open(script('trap "" HUP; (sleep 30; echo late) & echo $! > left; exit 0'));
  expect(await page.exitOf(id)).toBe(0);
  process.kill(await idIn('left'), 'SIGKILL');
});

it('runs a shell without a terminal where the system gives none', async () => {
  service = () => null;
  const { id, backend } = await manager.create(page, { cwd: home, cols: 80, rows: 24 });
  expect(backend).toMatchObject({ fallback: true, shell: 'sh' });
  manager.attach(page, id);
  // DEL takes back the `x`, so the shell computes 20 + 22. With no terminal there to echo, the
  // expected text shows the fallback doing it, with `\b \b` wiping out the character.
  manager.session(page, id)?.input.write('echo $((20 + 2x\u007F2)); exit 6\r');
  expect(await page.exitOf(id)).toBe(6);
  expect(page.shown(id)).toBe('echo $((20 + 2x\b \b2)); exit 6\r\n42\r\n');
});
