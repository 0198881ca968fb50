/*
 * Drives real shells in the application's window and checks what a person sees of them: marks,
 * hints, links and history. The first test must stay first, for it expects a home in which no
 * history has been stored yet. It ends by starting the application that the later tests share.
 * Each of those starts a fresh shell there through `anew`, but history, settings and the work
 * folder carry over from test to test. As the screen lags behind the keys, most checks poll until
 * the expected value appears.
 */
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { makeFolder } from '#test/driver/fixture.ts';
import { startLocalService } from '#test/driver/local-service.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { openShell, patience, SHELLS, shellHome } from '#test/driver/shell-terminal.ts';
import { program } from '#test/program.ts';

/**
 * One loop in two grammars; zsh takes that of bash. Typed line by line, it is complete only at its
 * third line.
 */
const LOOPS = { bash: ['for i in 1 2', 'do echo n$i', 'done'], fish: ['for i in 1 2', 'echo n$i', 'end'] };

/**
 * 9 times 17 characters and 9 more make 162, so that the printed path wraps in any narrower
 * terminal.
 */
const DEEP_SCRIPT = `${'long-folder-name/'.repeat(9)}script.py`;

/** A repository on a branch without upstream, in which one file is new. */
function makeWorkFolder(): string {
  // Two files are called main.c, so that a link followed from the wrong folder shows in the text
  // that opens.
  const folder = makeFolder({
    'main.c': 'the wrong file\n',
    'private.c': 'int a = missing;\n',
    'sub/main.c': 'int main() {\n  int a = 1;\n  return missing;\n}\n',
    [`sub/${DEEP_SCRIPT}`]: 'a = 1\nraise SystemError\n',
    'sub/my module (1).mjs': 'first;\nsecond;\n',
  });
  const git = (...args: string[]) => execFileSync(program('git'), args, { cwd: folder });
  git('init', '-qb', 'topic');
  git('add', '.');
  // The name and address come with the command, so that the commit needs no git settings of the
  // machine.
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qm', 'first');
  // The folder is its own remote. With an origin in place, a plain push fails for want of an
  // upstream and not of a remote.
  git('remote', 'add', 'origin', folder);
  // Written after the commit, so git lists it as untracked, and without the right to execute, so
  // that running it fails.
  writeFileSync(join(folder, 'tool.sh'), '#!/bin/sh\necho tool ran\n');
  return folder;
}

/** Runs in the page: an assistant that notes what it is asked. */
function provideAssistant(pluginId: string): void {
  // Playwright sends this function to the page as source text, so its body must not use anything
  // from outside itself.
  const page = globalThis as unknown as EventTarget & { asked: unknown[] };
  page.asked = [];
  const proposal = { version: 1, command: 'echo big.iso', effect: 'inspect', risk: 'safe', quoting: 'opaque-v1' };
  // Notes the request before it answers, so `asked` holds the requests of all three kinds in the
  // order they came.
  const answer = (explanation: string) => async (request: unknown) => {
    page.asked.push(request);
    return { explanation, proposal };
  };
  const assistant = {
    commandFromText: answer('Lists the big files.'),
    handOffProfile: { version: 1, title: 'Helper', capabilities: ['read-files'] },
    handOff: answer('It **always** fails.'),
    followUp: answer('By design.'),
  };
  const detail = {
    select: () => ({ pluginId, providerGeneration: 1, assistant }),
    onDidChange: () => () => {},
  };
  page.dispatchEvent(new CustomEvent('vorn:terminal-assistants', { detail }));
}

/**
 * The same event without a detail, which is then null, takes the place of the assistant offered
 * before.
 */
const provideNoAssistant = "dispatchEvent(new CustomEvent('vorn:terminal-assistants'))";

/** The person has agreed to usage data, and has worked in each shell before. */
const home = shellHome({
  '.config/Vorn/settings.json': '{ "telemetry": true, "languageServers": [] }',
  '.bash_history': 'make from-bash\nexport OLD_TOKEN=hush-old\n',
  '.zsh_history': `: ${Math.floor(Date.now() / 1000)}:0;make from-zsh\n`,
  '.local/share/fish/fish_history': '- cmd: make from-fish\n',
});

/**
 * Reads every file whose name begins so. In latin1 each byte becomes one character, so plain words
 * are found in a binary file too. Empty when there is no such file.
 */
const storedHistory = (): string =>
  globSync(join(home, '.config/Vorn/terminal-history*'))
    .map((file) => readFileSync(file, 'latin1'))
    .join();

async function deleteHistory({ application, page }: Awaited<ReturnType<typeof openShell>>): Promise<void> {
  await page.getByRole('button', { name: 'Settings' }).first().click();
  await page.locator('.settings-pane').getByText('Terminal', { exact: true }).first().click();
  await application.takePicture('terminal-settings');
  const remove = page.getByRole('button', { name: 'Delete history' });
  await remove.click();
  // The same button name is on the page and in the dialog, so the second click looks only inside
  // the dialog.
  await page.getByRole('dialog').or(page.getByRole('alertdialog')).locator(remove).click();
}

/**
 * The collector has to listen first, because its address goes into the application's environment.
 */
const running = startOnce(async () => {
  const collector = await startLocalService();
  const variables = { VORN_APTABASE_HOST: collector.origin, VORN_E2E_ANALYTICS_KEY: 'A-SH-0000000000' };
  return Object.assign(await openShell('bash', { folder: makeWorkFolder(), home, variables }), { collector });
});

// The first one: no application has run in this home.
it(
  'remembers commands across processes, never secrets, forgets them for good, and counts without words',
  { timeout: 240_000 },
  async () => {
    // The block ends both applications, the second one first, before the shared one starts in the
    // same home.
    {
      await using first = await openShell('zsh', { home });
      // The bash history also holds an export of a token. The exact comparison below fails if that
      // line is imported.
      const imported = ['make from-bash', 'make from-fish', 'make from-zsh'];
      await expect.poll(first.offered, patience).toEqual(imported);

      await using second = await openShell('bash', { home });
      await first.run('export API_TOKEN=hush-token');
      await first.run(' echo hush-blank');
      await first.run('echo shared');
      // The other process offers the new command first, and neither the export nor the line that
      // began with a blank.
      await expect.poll(second.offered, patience).toEqual(['echo shared', ...imported]);
      // Finding "echo shared" proves that the files were written and read, without which the
      // absence of "hush" would mean nothing.
      expect([storedHistory().includes('echo shared'), storedHistory().includes('hush')]).toEqual([true, false]);
      await second.openHistory();
      await second.page.getByRole('option', { name: 'echo shared' }).click();
      await second.shows('> echo shared');
      // A picked command only stands at the prompt. Without output that starts there is no block,
      // and so no mark.
      expect(await second.marks()).toEqual([]);

      await deleteHistory(second);
      // Deleting in one process must also empty what the other one offers.
      await expect.poll(first.offered, patience).toEqual([]);
      await expect.poll(storedHistory, patience).not.toMatch(/echo shared|make from/);
    }

    const { page, collector, run, offered, followLink } = await running();
    await run('echo anew');
    // Only the new command: a later start must not import the shells' own histories again.
    await expect.poll(offered, patience).toEqual(['echo anew']);

    // A diagnosis and an opened link are counted, neither command nor path is said.
    const sent = () => collector.requests.map(({ body }) => body).join();
    await run('./private.c');
    await expect.poll(sent, patience).toMatch(/"terminal_diagnosis".*"adapterId".*"hintKey".*"hasProposal":true/);
    await page.keyboard.press('Escape');
    await run(`${program('gcc')} private.c`);
    // In "int a = missing;" the unknown name begins at column 9, which is the place that gcc
    // prints.
    await followLink('private.c:1:9');
    await expect.poll(sent, patience).toMatch(/"terminal_link_opened".*"parserId".*"kind"/);
    expect(sent()).not.toContain('private');
  },
);

describe.each(SHELLS)('in %s', (shell) => {
  /** A new shell in the same window. */
  async function anew() {
    const terminal = await running();
    await terminal.application.applySettings({ telemetry: false });
    await terminal.startAnew(shell);
    return terminal;
  }

  it('stores no secret, offers none again, and believes no printed marker', async () => {
    // History is shared by the whole window, so it is emptied before the exact lists below.
    await deleteHistory(await running());
    const terminal = await anew();
    await expect.poll(terminal.offered, patience).toEqual([]);
    const { page, run, marks } = terminal;
    await run('export API_TOKEN=hush-token');
    await run(' echo hush-blank');
    // "ghp_" and 9 times 4 letters have the shape of a GitHub token, which must be taken out of
    // the command.
    await run(`echo ghp_${'hush'.repeat(9)}`);
    await page.locator('.terminal-block-mark[title*="[redacted"]').last().click();
    // The block holds only the redacted text, and running that would not repeat what was typed.
    expect(await page.getByRole('menuitem', { name: 'Run again' }).isDisabled()).toBe(true);
    await page.keyboard.press('Escape');

    // Raw, so that the backslashes reach printf, which turns them into the sequences for a
    // command's end with code 7, a prompt and a start of output.
    const forged = String.raw`printf '\033]133;D;7\007\033]133;A\007\033]133;C\007\033]633;D;7\007'`;
    await run(forged);
    // Four commands, four marks. Had the printed end been believed, the last would show 7.
    await expect.poll(marks, patience).toEqual(['✓', '✓', '✓', '✓']);
    await expect.poll(terminal.offered, patience).toEqual([forged]);
    await expect.poll(storedHistory, patience).toContain('printf');
    expect(storedHistory()).not.toContain('hush');
  });

  it('marks each command, under the person’s own prompt, alias and hook', async () => {
    const terminal = await anew();
    const { page, run, marks, choose, shows } = terminal;
    await run('greet');
    await shows('hello there');
    expect(await terminal.rows()).toEqual(expect.arrayContaining(['hooked', 'upper line']));
    await run('true');
    await run('false');
    // The shell joins ti""red, so "tired" appears only in the output and never in the echo of the
    // typed line. Waiting for it proves that the command runs.
    await page.keyboard.type(`sh -c 'echo ti""red; exec sleep 99'\n`);
    await shows('tired');
    await expect.poll(marks, patience).toEqual(['✓', '✓', '1', '•']);
    await terminal.untilPrompt(() => page.keyboard.press('Control+c'));
    // 130 is 128 and the 2 of the interrupt signal.
    await expect.poll(marks, patience).toEqual(['✓', '✓', '1', '130']);

    await run(`printf '%0100d\\n' 7`);
    await run('seq 41 42');
    // Counted from 0: five commands came before, so 5 is `seq 41 42`.
    await choose(5, 'Copy output');
    await expect.poll(terminal.clipboard, patience).toBe('41\n42');
    const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
    await page.setViewportSize({ width: 760, height: 900 });
    // The row of 100 digits is gone once the narrower window has wrapped it. Only then does the
    // next check say whether the mark moved along with its line.
    await expect.poll(terminal.rows, patience).not.toContain('7'.padStart(100, '0'));
    await expect.poll(() => terminal.rowOfMark(-1), patience).toBe('41');
    await terminal.untilPrompt(() => choose(-1, 'Run again'));
    // Once from the first run and once from the second.
    await expect.poll(async () => (await terminal.rows()).filter((row) => row === '41'), patience).toHaveLength(2);
    await page.setViewportSize(size);
  });

  it('gives the next command its own mark after whatever came before', { timeout: 240_000 }, async () => {
    const terminal = await anew();
    const { page, run, shows, untilPrompt } = terminal;
    const { keyboard } = page;
    const disturbances: (() => Promise<void>)[] = [
      () => run(''),
      async () => {
        await keyboard.type('half a line');
        await shows('half a line');
        // fish tells of no new prompt.
        await (shell === 'fish' ? keyboard.press('Control+c') : untilPrompt(() => keyboard.press('Control+c')));
      },
      async () => {
        // bash and zsh report the error and prompt again. fish keeps the faulty line for editing,
        // so it has to be cleared by hand.
        if (shell !== 'fish') return await run('echo )');
        await keyboard.type('echo )\n');
        await shows('Unexpected');
        await keyboard.press('Control+c');
      },
      () => run(LOOPS[shell === 'fish' ? 'fish' : 'bash'].join('\n')),
      async () => {
        // Takes the other screen, without the person's vi settings. The keys to leave must wait
        // until vi has drawn itself.
        await keyboard.type(`${program('vi')} -u NONE fresh.txt\n`);
        await shows('[New');
        await run(':q');
      },
      async () => {
        // A second shell inside the command, whose prompts and `exit` all belong to the one outer
        // block.
        await keyboard.type(`env PS1=nested: sh -c 'echo in""side; exec sh'\n`);
        await shows('inside');
        await run('exit');
      },
      // Far more than the window takes at once.
      () => run('seq 300000'),
    ];
    for (const [index, disturb] of disturbances.entries()) {
      await disturb();
      await run(`echo next ${index}`);
      // A mark's title begins with its command. With seven disturbances the index is a single
      // digit, so no title begins with another.
      const mark = page.locator(`.terminal-block-mark.ok[title^="echo next ${index}"]`);
      await mark.waitFor(patience);
      await expect.poll(() => terminal.rowOfMark(-1), patience).toBe(`next ${index}`);
    }
  });

  it('proposes the right line for a typo, and explains real failures', { timeout: 240_000 }, async () => {
    const server = createServer().listen(0);
    onTestFinished(() => void server.close());
    const { port } = server.address() as { port: number };
    const terminal = await anew();
    const { page, run, hint, proposal, untilPrompt } = terminal;
    // Skips the empty rows below the prompt.
    const lastLine = async () => (await terminal.rows()).findLast(Boolean);

    await run('git status');
    await run('gti status');
    await expect.poll(proposal, patience).toBe('git status');
    await terminal.application.takePicture(`terminal-hint-${shell}`);
    await page.keyboard.press('Enter');
    await expect.poll(lastLine, patience).toMatch(/^> git status/);
    // Enter has only put the proposal at the prompt: there is still no third mark. The empty run
    // below sends it off.
    expect(await terminal.marks()).toEqual(['✓', '127']);
    await run('');
    await run('gti status -s');
    await expect.poll(proposal, patience).toBe('git status -s');
    // With Control, the proposal runs at once on an empty line.
    await untilPrompt(() => page.keyboard.press('Control+Enter'));
    await expect.poll(() => terminal.rowOfMark(-1), patience).toBe('?? tool.sh');

    // Command, words of the hint, and proposal, where an empty one means none. The script must
    // stay last, as its proposal is the one inserted at the end.
    const failures = [
      ['git psuh', 'git has no command “psuh”', 'git push'],
      ['git push', '“topic” has no upstream', `git push --set-upstream 'origin' 'topic'`],
      ['npm run build --prefix . --no-update-notifier', 'no package.json', ''],
      [`node -e 'net.createServer().listen(${port})'`, `Port ${port} is already in use`, `lsof -i :${port}`],
      ['./tool.sh', './tool.sh is not executable', `chmod +x './tool.sh'`],
    ] as const;
    for (const [command, text, proposed] of failures) {
      await run(command);
      await expect.poll(hint, patience).toContain(text);
      expect(await proposal()).toBe(proposed);
    }
    await expect.poll(terminal.isCardInSight, patience).toBe(true);
    await terminal.application.takePicture(`terminal-hint-full-${shell}`);

    // Behind typed text a proposal is only inserted.
    await page.keyboard.type('echo ');
    await page.keyboard.press('Control+Enter');
    await expect.poll(lastLine, patience).toBe(`> echo chmod +x './tool.sh'`);
  });

  it('runs no proposal behind what was typed ahead, and marks again after a restart', async () => {
    const terminal = await anew();
    const { page, run, marks, shows, proposal } = terminal;
    await run('git --version');
    // Both lines are typed without waiting, so the second already stands at the prompt when the
    // hint for the first appears.
    await page.keyboard.type('gti --version\necho ahead ');
    await expect.poll(proposal, patience).toBe('git --version');
    await page.keyboard.press('Control+Enter');
    await shows('> echo ahead git --version');
    expect(await marks()).toEqual(['✓', '127']);
    await run('');

    await page.keyboard.type('exit 3\n');
    await page.locator('.terminal-pane:not(.running)').waitFor(patience);
    // `exit 3` ends the shell itself, and its block still gets that code.
    await expect.poll(marks, patience).toEqual(['✓', '127', '✓', '3']);
    await terminal.untilPrompt(() => page.keyboard.press('Enter'));
    await run('echo anew');
    await expect.poll(() => terminal.rowOfMark(-1), patience).toBe('anew');
    // Erases the lines that the earlier marks hang on. The next block must still find its own
    // output.
    await run('clear');
    await run('seq 5 6');
    await terminal.choose(-1, 'Copy output');
    await expect.poll(terminal.clipboard, patience).toBe('5\n6');
  });

  it('opens printed paths at their line, by the folder of their command', async () => {
    const terminal = await anew();
    const { page, run } = terminal;
    await run('cd sub');
    await run(`${program('gcc')} main.c`);
    await run(`${program('systemPython')} ${DEEP_SCRIPT}`);
    await run(`printf ' at f (file://%s/my%%20module%%20(1).mjs:2:3)\\n' "$PWD"`);
    // Back in the parent before any link is followed, so a path resolved by the shell's present
    // folder would miss or open the wrong main.c.
    await run('cd ..');
    const activeLine = page.locator('.cm-activeLine:visible');
    await terminal.followLink('main.c:3:10');
    await expect.poll(() => activeLine.textContent(), patience).toBe('  return missing;');
    // The opened file has covered the terminal.
    await page.getByRole('tab', { name: shell }).click();
    // The wrapped path begins on an earlier row than the text clicked here.
    await terminal.followLink('py", line 2');
    await expect.poll(() => activeLine.textContent(), patience).toBe('raise SystemError');
    await page.getByRole('tab', { name: shell }).click();
    await terminal.followLink('module%20(1)');
    await expect.poll(() => activeLine.textContent(), patience).toBe('second;');
  });

  it('turns a "#" line into a command, and talks a failure over with an agent', async () => {
    const terminal = await anew();
    const { page, run, hint, proposal } = terminal;
    // What the person allows for good, they allow to one plugin.
    await page.evaluate(provideAssistant, `scripted-in-${shell}`);
    await run(' # kept to myself');
    await run('# list big files');
    await expect.poll(hint, patience).toBe('Lists the big files.');
    expect(await proposal()).toBe('echo big.iso');
    // Exactly one request: the line with a leading blank was never sent, and folder, shell and
    // platform go out empty.
    expect(await page.evaluate('asked')).toEqual([{ text: 'list big files', cwd: '', shell: '', platform: '' }]);
    await terminal.untilPrompt(() => page.getByRole('button', { name: 'Run', exact: true }).click());
    await expect.poll(() => terminal.rowOfMark(-1), patience).toBe('big.iso');

    await run('false');
    await page.getByRole('button', { name: 'Hand to agent' }).click();
    await page.getByRole('button', { name: 'Always run' }).click();
    // The answer's asterisks have become bold text, so it is drawn as Markdown.
    await page.locator('.terminal-hint strong', { hasText: 'always' }).waitFor(patience);
    await page.getByRole('textbox', { name: 'Ask a further question' }).fill('Why?');
    await page.keyboard.press('Enter');
    await expect.poll(hint, patience).toMatch(/You: Why\?\s*By design\./);
    await terminal.application.takePicture(`terminal-agent-${shell}`);
    // The window is shared, so the next shell's tests would otherwise meet this assistant.
    await page.evaluate(provideNoAssistant);
  });
});
