import { chmodSync, globSync, readFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { program } from '#test/program.ts';
import { barrierMarker } from './protocol.ts';
import { createShellHost, type ShellHostOptions } from './testing.ts';

type Shell = 'bash' | 'zsh' | 'fish';

/** A prompt of two lines, an alias, and a hook that prints the status it sees. */
const FILES = {
  '.bashrc': `PS1='above\\nready> '; alias hi='echo hello'; HISTCONTROL=ignoreboth
    PROMPT_COMMAND='echo "hook saw $?"'; env >| ~/early.env`,
  '.zshrc': `PS1=$'above\\nready> '; alias hi='echo hello'; setopt interactive_comments
    precmd() { echo "hook saw $?" }; precmd_functions=(); env >| ~/early.env`,
  '.config/fish/config.fish': `function fish_prompt; printf 'above\\nready> '; end; alias hi='echo hello'
    set fish_greeting; set fish_autosuggestion_enabled 0
    function hook --on-event fish_prompt; echo "hook saw $status"; end`,
};

afterEach(() => vi.restoreAllMocks());
const warnings = () => vi.spyOn(console, 'warn').mockImplementation(() => {}).mock.calls;

async function openShell(shell: Shell, options: ShellHostOptions = {}) {
  const host = createShellHost({ files: FILES, ...options });
  const terminal = await host.open(program(shell));
  const soon = { interval: 10 };
  /** A person waits for the prompt's text: what is typed before that may meet another mode of the terminal. */
  const untilPrompt = async (after: number): Promise<void> => {
    await expect.poll(terminal.prompts, soon).toBeGreaterThan(after);
    const sincePrompt = (): string => {
      const { events } = terminal.page;
      return JSON.stringify(events.slice(events.findLastIndex(({ channel }) => channel === 'pty:control')));
    };
    await expect.poll(sincePrompt, soon).toContain('ready>');
  };
  /** Types, does what else is to be done, and answers the last command heard of by the next prompt. */
  const enter = async (keys: string, meanwhile?: () => Promise<void>) => {
    const before = terminal.prompts();
    terminal.type(keys);
    await meanwhile?.();
    await untilPrompt(before);
    return terminal.commands().at(-1);
  };
  return { ...host, ...terminal, untilPrompt, enter, run: (line: string) => enter(`${line}\r`) };
}

async function atPrompt(shell: Shell, options?: ShellHostOptions) {
  const terminal = await openShell(shell, options);
  await terminal.untilPrompt(0);
  return terminal;
}

describe.each(['bash', 'zsh', 'fish'] as const)('%s', { timeout: 120_000 }, (shell) => {
  const lastStatus = shell === 'fish' ? '$status' : '$?';

  it('tells each command with its text, its end, its output alone and its folder', async () => {
    const { run, enter, type, shows, shown, home, messages } = await atPrompt(shell);
    expect(await run('hi')).toEqual({ text: 'hi', policy: 'persist', code: 0, output: 'hello', folder: home });
    expect(messages().map((message) => ('kind' in message ? message.kind : message.state))).toEqual([
      'handshaking',
      'active',
      'location.changed',
      'prompt.started',
      'prompt.ready',
      'command.accepted',
      'history.decision',
      'command.started',
      'command.finished',
      'prompt.started',
      'prompt.ready',
    ]);
    expect(await run('sh -c "exit 7"')).toMatchObject({ code: 7, output: '' });
    expect(shown()).toContain('hook saw 7');
    expect(await run(`printf "ё ${lastStatus}"`)).toMatchObject({ text: `printf "ё ${lastStatus}"`, output: 'ё 7' });
    await run('false | true');
    expect(await run(shell === 'bash' ? 'echo ${PIPESTATUS[@]}' : 'echo $pipestatus')).toMatchObject({ output: '1 0' });
    const interrupted = await enter(`sh -c 'echo fal""ling; exec sleep 99'\r`, async () => {
      await shows('falling');
      type('\u0003');
    });
    expect(interrupted).toMatchObject({ code: 130 });
    await run(`mkdir 'a b'; cd 'a b'`);
    expect(await run('false')).toMatchObject({ code: 1, folder: path.join(home, 'a b') });
    expect(await run('# list big files')).toMatchObject({ text: '# list big files', code: 0 });
  });

  it('gives the next command its own mark after whatever came before', async () => {
    const { run, enter, type, shows, shown, commands, prompts, status, home } = await atPrompt(shell);
    let count = 0;
    const expectOwnMark = async (): Promise<void> => {
      count += 1;
      expect(await run(`echo next ${count}`)).toMatchObject({
        text: `echo next ${count}`,
        output: `next ${count}`,
        code: 0,
      });
    };
    /** The shell may still be on its way back to the line when the first key comes. */
    const leaveLine = async (): Promise<void> => {
      const before = prompts();
      const hasLeft = (): boolean => prompts() > before || (type('\u0003'), false);
      await expect.poll(hasLeft, { interval: 2000 }).toBe(true);
    };
    await run('');
    await enter('never', async () => {
      await shows('never');
      type('\u0003');
    });
    expect(commands()).toEqual([]);
    await expectOwnMark();

    // fish keeps a line that it can't read, to be corrected.
    if (shell === 'fish') await enter('echo )\r', () => shows('Unexpected').then(leaveLine));
    else expect((await run('echo )'))?.code).not.toBe(0);
    await expectOwnMark();

    const loop = await run(shell === 'fish' ? 'for n in 1 2\recho $n\rend' : 'for n in 1 2; do\recho $n\rdone');
    expect(loop).toMatchObject({
      text: expect.stringMatching(/^for n in 1 2[^]*echo \$n[^]*(done|end)$/),
      output: '1\n2',
    });
    await expectOwnMark();

    await enter(`${program('vi')} -u NONE note\r`, () => shows('[New').then(() => type('itext\u001BZZ')));
    expect(readFileSync(path.join(home, 'note'), 'utf8')).toBe('text\n');
    await expectOwnMark();

    const before = commands().length;
    const nested = await enter(`echo ne""sted; ${program(shell)}\r`, async () => {
      await expect.poll(shown).toMatch(/nested[^]*ready>/);
      type('true; exit 4\r');
    });
    expect([nested?.code, commands().length]).toEqual([4, before + 1]);
    await expectOwnMark();

    expect((await run('seq 300000'))?.output).toMatch(/\n300000$/);
    await expectOwnMark();
    expect(await run(`echo ${'x'.repeat(8200)} | wc -c`)).toMatchObject({
      text: '',
      policy: 'display-only',
      output: '8201',
    });
    await expectOwnMark();
    expect(status()).toMatchObject({ state: 'active' });
  });

  it('outlasts a storm of Ctrl+C, and output that the person has stopped', async () => {
    const { type, shows, status, commands, session } = await atPrompt(shell);
    for (let round = 0; round < 60; round++) {
      type(round % 3 === 0 ? 'seq 100000\r' : '\u0003');
      await expect.poll(() => session.input.idle, { interval: 1 + (round % 7) }).toBe(true);
    }
    const sayAfter = (): unknown => {
      type('\u0015echo after\r');
      return commands().at(-1);
    };
    await expect.poll(sayAfter, { interval: 300 }).toMatchObject({ output: 'after' });
    type(`sh -c 'stty ixon; echo sto""pping; read line'\r`);
    await shows('stopping');
    type('\u0013\r');
    type('\u0011');
    await expect.poll(() => commands().at(-1)?.text).toContain('stty');
    expect(status()).toMatchObject({ state: 'active' });
  });

  it('keeps secrets from every history, and the capability from every program', async () => {
    const { run, home } = await atPrompt(shell);
    await run('echo first');
    const hidden = await run(' echo blank');
    expect(hidden).toMatchObject({
      text: ' echo blank',
      policy: 'display-only',
      output: 'blank',
    });
    const secret = await run('env API_TOKEN=ghp_0123456789abcdefghijklmnopqrstuvwxyz true');
    expect([secret?.policy, secret?.text.includes('0123456789')]).toEqual(['display-only', false]);
    expect((await run('env'))?.output).not.toMatch(/vorn_|ZDOTDIR/i);
    if (shell !== 'fish') expect(readFileSync(path.join(home, 'early.env'), 'utf8')).not.toMatch(/vorn_/i);
  });

  it('makes no mark for a forged marker or a second connection', async () => {
    const { run, commands, home, sessionDirectories, status } = await atPrompt(shell);
    const intruder = connect(path.join(home, 'run', sessionDirectories()[0]!, 's')).on('error', () => {});
    await new Promise((resolve) => intruder.end('\0\0\0\u0002{}').resume().once('close', resolve));
    const marker = barrierMarker('A'.repeat(22)).replace('\u001B', '\\033').replace('\u0007', '\\007');
    expect(await run(`printf 'a${marker}\\033]133;D;9\\007b'`)).toMatchObject({ output: 'ab', code: 0 });
    expect([commands().length, status()]).toMatchObject([1, { state: 'active' }]);
  });

  it('goes on plain with a wrong capability', async () => {
    warnings();
    const terminal = await openShell(shell, { variables: { VORN_CONTROL_CAPABILITY: 'x'.repeat(43) } });
    await terminal.shows('ready>');
    terminal.type('hi\r');
    await terminal.shows('hello');
    expect(terminal.messages().slice(1)).toMatchObject([{ state: 'failed', reason: 'authentication_failed' }]);
    await expect.poll(() => [terminal.bridges(), terminal.sessionDirectories()]).toEqual([[], []]);
  });

  it.each(['at the prompt', 'while the shell waits for it', 'a moment before the shell asks'])(
    'goes on plain when its bridge is killed %s',
    async (moment) => {
      warnings();
      const { type, shows, shown, status, bridges, sessionDirectories } = await atPrompt(shell);
      const [bridge] = bridges();
      if (moment === 'while the shell waits for it') {
        process.kill(bridge!, 'SIGSTOP');
        type('echo asked\r');
        await shows('asked');
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
      if (moment === 'a moment before the shell asks') type(`kill -9 ${bridge}\r`);
      else process.kill(bridge!, 'SIGKILL');
      type('hi\r');
      await shows('hello');
      type('echo ag""ain\r');
      await shows('again');
      await expect.poll(status).toMatchObject({ state: 'failed', reason: 'channel_closed' });
      await expect.poll(sessionDirectories).toEqual([]);
      expect(shown()).not.toContain('vorn_');
    },
  );

  it('leaves no bridge and no directory, and tells the command that its end cut short', async () => {
    const { type, page, session, bridges, sessionDirectories, status } = await atPrompt(shell);
    expect([bridges().length, sessionDirectories().length, await session.backend.pty.isBusy?.()]).toEqual([
      1,
      1,
      false,
    ]);
    type('exec sh -c "exit 3"\r');
    expect(await page.exitOf(session.id)).toBe(3);
    const journal = { state: 'interrupted', exit: { kind: 'pty_exit', code: 3 } };
    expect([status(), page.events.at(-1)?.payload]).toMatchObject([{ state: 'closed' }, { journal }]);
    await expect.poll(() => [bridges(), sessionDirectories()]).toEqual([[], []]);
  });

  it('is a login shell where terminals start those', async () => {
    const profiles = { '.bash_profile': '. ~/.bashrc; export WHO=login', '.zprofile': 'export WHO=login' };
    const fish = `${FILES['.config/fish/config.fish']}\nstatus is-login; and set -gx WHO login`;
    const files = { ...FILES, ...profiles, '.config/fish/config.fish': fish };
    const { run } = await atPrompt(shell, { files, platform: 'darwin' });
    expect(await run('echo $WHO')).toMatchObject({ output: 'login' });
  });
});

it.each([
  ['bash', '.bashrc', 'set -eu -o noclobber'],
  ['zsh', '.zshrc', 'set -eu; setopt ksh_arrays sh_word_split no_clobber warn_create_global'],
] as const)('%s reports under strict options, and after its file was read again', async (shell, file, strict) => {
  const { run, shown } = await atPrompt(shell, { files: { [file]: `${FILES[file]}\n${strict}` } });
  expect(await run('false && true')).toMatchObject({ code: 1 });
  await run(`. ~/${file}`);
  expect(await run('echo again')).toMatchObject({ text: 'echo again', output: 'again' });
  const before = shown().length;
  expect(await run('sh -c "exit 5" && true')).toMatchObject({ code: 5, output: '' });
  expect(
    shown()
      .slice(before)
      .match(/hook saw \d+/g),
  ).toEqual(['hook saw 5']);
  expect(shown()).not.toContain('vorn_');
});

it('bash tells each line of a pasted text, and never tells an older line for one that its history dropped', async () => {
  const { run, commands } = await atPrompt('bash');
  await run('\u001B[200~echo a\recho b; false\u001B[201~');
  await run('HISTIGNORE=pwd');
  await run('pwd');
  expect(commands()).toMatchObject([
    { text: 'echo a', output: 'a', code: 0 },
    { text: 'echo b; false', output: 'b', code: 1 },
    {},
    { text: 'pwd', policy: 'display-only' },
  ]);
});

it('zsh runs a "#" line unless it takes comments, and marks a missing line feed as ever', async () => {
  const { run, shown } = await atPrompt('zsh', { files: { '.zshrc': `PS1='ready> '; PROMPT_EOL_MARK=EOL` } });
  expect(await run('# list files')).toMatchObject({ text: '# list files', code: 127 });
  expect(await run('printf abc')).toMatchObject({ output: 'abc' });
  expect(shown()).toContain(`EOL${' '.repeat(97)}\r \r`);
});

it('fish keeps its own history', async () => {
  const { run, home } = await atPrompt('fish');
  await run('echo remembered; history save');
  await run('true');
  expect(readFileSync(path.join(home, '.local/share/fish/fish_history'), 'utf8')).toContain('remembered');
});

it('starts a plain shell, with one warning, when a script is writable', async () => {
  const warned = warnings();
  const host = createShellHost({ files: FILES });
  chmodSync(path.join(host.resources, globSync('*/vorn.fish', { cwd: host.resources })[0]!), 0o464);
  const { session, shows, type, messages } = await host.open(program('bash'));
  type('hi\r');
  await shows('hello');
  expect([session.control, messages(), warned.length]).toEqual([undefined, [], 1]);
});

it('tells why a shell has no channel, and gives none to a shell with arguments', async () => {
  warnings();
  const host = createShellHost({ files: FILES, control: { runtimeDirectory: '/dev/null/run' } });
  const { session, shows, messages } = await host.open(program('bash'));
  await shows('ready>');
  expect([session.control?.hasChannel, messages()]).toMatchObject([false, [{ reason: 'transport_unavailable' }]]);
  const command = await host.open(program('bash'), {
    args: ['-c', 'env'],
    env: { VORN_CONTROL_CAPABILITY: 'x', VORN_USER_ZDOTDIR: '/' },
  });
  await command.page.exitOf(command.session.id);
  expect([command.session.control, command.shown().includes('VORN_')]).toEqual([undefined, false]);
});
