/*
 * Checks the host behind the window: terminals and their bridges, file encodings, language servers
 * and debugging, and that their processes end with the page, a crash or a quit. One application
 * serves the tests in order; each test that needs a clean state closes the tabs left by the one
 * before. Some steps use the keyboard and mouse, others run functions inside the page that call
 * the host's interface there. What remains afterwards is read from outside, from /proc, the
 * runtime folder and process ids.
 */
import { hash } from 'node:crypto';
import { existsSync, globSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { LspRequestParams } from '#contracts/shared/lsp/records.ts';
import type { SettingsPatch } from '#contracts/shared/settings/snapshot.ts';
import { encodedPieces } from '#core/main/filesystem/codec/encode-text.ts';
import { scriptedServer } from '#core/main/language-services/testing/scripted-setting.ts';
import { posixProcessGroupExists } from '#core/main/platform/process/process-group.ts';
import { bridgesOf } from '#core/main/terminal/control/testing.ts';
import {
  CSS_LANGUAGE_SERVER_ID,
  DEFAULT_LANGUAGE_SERVERS,
  MARKDOWN_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import { processesWith } from '../driver/processes.ts';
import { SHELLS } from '../driver/shell-terminal.ts';
import { startOnce } from '../driver/start-once.ts';
import { program } from '../program.ts';

const patience = { timeout: 30_000 };

const folder = makeFolder({ 'a.ts': 'const answer: number = 42;\nsetInterval(() => answer, 1000);\n' });

/** Those that the tests ask: the window would start TypeScript's for a file that is debugged. */
const languageServers = [
  scriptedServer('parent', { withChild: true }),
  ...DEFAULT_LANGUAGE_SERVERS.filter(({ id }) => [CSS_LANGUAGE_SERVER_ID, MARKDOWN_LANGUAGE_SERVER_ID].includes(id)),
];

/** The built application, used by a person, and asked as its window asks it. */
const running = startOnce(async () => {
  // Without a .zshrc zsh would ask a new user its set-up questions, and fish generates completions
  // when their directory is missing. Either would disturb a first prompt.
  const home = makeFolder({ '.zshrc': '', '.local/share/fish/generated_completions/none': '' });
  // A runtime folder of its own makes the bridges and directories counted below those of this
  // application alone, and not of one that the person running the tests has open.
  const runtime = makeFolder();
  const environment = { SHELL: '/bin/bash', XDG_RUNTIME_DIR: runtime };
  const application = await startApplication({
    folder,
    home,
    environment,
    settings: { languageServers, allowProjectCode: true },
  });
  const dispose = () => application[Symbol.asyncDispose]();
  return { application, ...terminalsOf(application, runtime), [Symbol.asyncDispose]: dispose };
});

interface Heard {
  prompts: number;
  commands: string[];
}

/** Notes from now on what the window hears, beside its own terminal. */
function listen(): void {
  // Playwright sends this function to the page as source text, so it can use nothing from this
  // module but types, which are gone by then.
  const page = globalThis as unknown as { vorn: HostApi; heard: Heard };
  // A second call puts a new record in place. Listeners of earlier calls stay subscribed but hold
  // their own old record, so they don't count into the new one.
  const heard: Heard = (page.heard = { prompts: 0, commands: [] });
  page.vorn.onPtyControl((message) => {
    if (message.type !== 'event') return;
    if (message.kind === 'prompt.ready') heard.prompts += 1;
    if (message.kind !== 'command.finished' || message.exit.kind !== 'code') return;
    // After `echo yes` this gives "echo yes → 0 yes". `false` prints nothing, and trim removes the
    // space left at the end: "false → 1".
    heard.commands.push(`${message.journal.command} → ${message.exit.code} ${message.journal.output.text}`.trim());
  });
}

/** For the host, which chooses the shells. */
const changeSettings = ({ page }: Application, changes: SettingsPatch) =>
  page.evaluate((patch) => (globalThis as unknown as { vorn: HostApi }).vorn.patchSettings(patch), changes);

/** The window's terminals, and what their shells keep beside them: a bridge to the host each, with a directory. */
function terminalsOf(application: Application, runtime: string) {
  const heard = () => application.page.evaluate(() => (globalThis as unknown as { heard: Heard }).heard);
  const untilPrompt = (count: number) =>
    expect.poll(async () => (await heard()).prompts, patience).toBeGreaterThanOrEqual(count);
  const beside = (): [bridges: number[], directories: string[]] => [
    bridgesOf(join(runtime, 'vorn')),
    globSync('vorn/c-*', { cwd: runtime }),
  ];
  return {
    heard,
    untilPrompt,
    beside,
    async closeTabs(): Promise<void> {
      const tabs = application.page.locator('.tab');
      // Waits for one tab to go before the next click; otherwise first() could still find the tab
      // that is closing.
      for (let left = await tabs.count(); left > 0; left -= 1) {
        await tabs.first().locator('.tab-close').click();
        await expect.poll(() => tabs.count(), patience).toBeLessThan(left);
      }
    },
    /** Opens a terminal, and listens to what comes from then on. */
    async openTerminal(shell: (typeof SHELLS)[number]): Promise<void> {
      const { page } = application;
      // The profile makes the wanted shell the default just for this opening. It is taken back
      // once the prompt has come, so that later terminals use the shell from the environment.
      const settings = {
        terminalProfiles: [{ id: shell, name: shell, command: program(shell), args: [] }],
        defaultTerminalProfile: shell,
      };
      await changeSettings(application, settings);
      // Has to come before the key that opens the terminal, or the first prompt could pass unheard
      // and untilPrompt(1) would wait in vain.
      await page.evaluate(listen);
      await page.keyboard.press('Control+Backquote');
      await untilPrompt(1);
      await changeSettings(application, { terminalProfiles: [], defaultTerminalProfile: '' });
    },
  };
}

// The first one: the window has no emulator yet.
it('a person runs programs in terminals, starts them again, and is asked before they are lost', async () => {
  const { page } = (await running()).application;
  const rows = page.locator('.terminal-tab:not(.hidden) .xterm-rows');
  const tabs = page.locator('.tab');
  const shows = (text: string) => expect.poll(() => rows.textContent(), patience).toContain(text);
  const prompts = async () => (await rows.textContent())?.match(/[#$] /g)?.length;
  writeFileSync(join(folder, 'a.txt'), 'one\ntwo\n');
  rmSync(join(folder, 'made.txt'), { force: true });

  // Nobody waits for the shell before typing.
  await page.keyboard.press('Control+Backquote');
  await page.keyboard.type('echo "from the shel');
  // The line is typed in parts with a mistake that Backspace corrects. The file holds "from the
  // shell" only if the keys pressed before the shell was ready arrive complete and in order.
  await page.keyboard.press('x');
  await page.keyboard.press('Backspace');
  // The empty quotes split the word in the echoed input, while the shell joins it in the output.
  // So "finished" on the screen proves that the command ran, not just that it was typed. Later
  // commands use the same trick.
  await page.keyboard.type('l" >> made.txt; echo fi""nished\n');
  await expect.poll(() => tabs.allTextContents(), patience).toEqual([expect.stringContaining('bash')]);
  await shows('finished');
  expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('from the shell\n');

  // The keys that terminals have for the clipboard. Its text takes a moment to get there.
  const word = await rows.locator('> div', { hasText: /^finished/ }).boundingBox();
  await page.mouse.dblclick(word!.x + 10, word!.y + 5);
  await page.keyboard.press('Control+Shift+C');
  await page.keyboard.type('echo ');
  // Each try pastes again, so the line may end up with the word several times. That is why the
  // text need only contain it, and why Control+u clears the line afterwards.
  const paste = async () => {
    await page.keyboard.press('Control+Shift+V');
    return await rows.textContent();
  };
  await expect.poll(paste, patience).toContain('echo finished');
  await page.keyboard.press('Control+u');

  // A full-screen program gets the keys that the workbench has commands for.
  await page.keyboard.type(`${program('vi')} a.txt\n`);
  await shows('"a.txt" 2');
  await page.keyboard.press('Control+g');
  await shows('--50%--');
  await page.keyboard.type('ddZZ');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8'), patience).toBe('two\n');

  await page.getByRole('button', { name: 'New terminal' }).click();
  await expect.poll(() => tabs.last().textContent(), patience).toContain('bash 2');
  await expect.poll(prompts, patience).toBe(1);
  await page.keyboard.type('exit 3\n');
  await shows('code 3');
  await page.keyboard.press('Enter');
  // The restarted shell writes below the old text, which stays on the screen: one prompt from
  // before the exit and one from after it make two.
  await expect.poll(prompts, patience).toBe(2);
  // A shell that waits is closed without a question.
  await tabs.last().locator('.tab-close').click();
  await expect.poll(() => tabs.count(), patience).toBe(1);
  await shows('finished');

  await page.keyboard.type('echo goes"" on; sleep 1000; touch woke.txt\n');
  await shows('goes on');
  await tabs.locator('.tab-close').click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // Cancel has to leave the terminal usable. The interrupt also makes bash drop the rest of the
  // line, so touch doesn't run and woke.txt must be missing at the end.
  await page.keyboard.press('Control+c');
  await shows('^C');
  await page.keyboard.type('echo once"" more; sleep 1000\n');
  await shows('once more');
  await tabs.locator('.tab-close').click();
  await page.getByRole('button', { name: 'Close terminal' }).click();
  await expect.poll(() => tabs.count(), patience).toBe(0);
  expect(existsSync(join(folder, 'woke.txt'))).toBe(false);
});

it.each(SHELLS)('%s tells the window its commands, and goes on plain without its bridge', async (shell) => {
  const { application, heard, untilPrompt, beside, closeTabs, openTerminal } = await running();
  const { page } = application;
  await closeTabs();
  await openTerminal(shell);
  const shows = (text: string) =>
    expect.poll(() => page.locator('.xterm-rows').textContent(), patience).toContain(text);
  const badge = page.locator('.terminal-control-badge');
  await page.keyboard.type('echo yes\n');
  await untilPrompt(2);
  await page.keyboard.type('false\n');
  await untilPrompt(3);
  // exec puts sleep in the place of sh, so Control+c ends the very process the shell waits for.
  // The code is 128 plus 2, the number of SIGINT: 130.
  await page.keyboard.type(`sh -c 'echo ti""red; exec sleep 99'\n`);
  await shows('tired');
  await page.keyboard.press('Control+c');
  await untilPrompt(4);
  expect((await heard()).commands).toEqual([
    'echo yes → 0 yes',
    'false → 1',
    expect.stringContaining("99' → 130 tired"),
  ]);
  expect([await badge.getAttribute('data-mode'), await badge.isVisible()]).toEqual(['active', false]);

  // The tabs of earlier tests are closed and their bridges gone, so the one found belongs to the
  // terminal just opened.
  const [[bridge]] = beside();
  process.kill(bridge!, 'SIGKILL');
  await expect.poll(() => badge.textContent(), patience).toBe('No command marks: the link to the shell was lost');
  await page.keyboard.type('echo st""ill here\n');
  await shows('still here');
  // The shell ran a fourth command, as its output showed, but nothing reported it: the count stays
  // at the three from before the bridge was killed.
  expect((await heard()).commands).toHaveLength(3);
  await expect.poll(beside, patience).toEqual([[], []]);

  // The same again without a kill: a terminal closed in the ordinary way must leave neither a
  // bridge nor a directory.
  await closeTabs();
  await openTerminal(shell);
  await closeTabs();
  await expect.poll(beside, patience).toEqual([[], []]);
});

/** Opens a file as an editor does and saves its text with line feeds only, as it stands in the page. */
async function openAndSave(file: string): Promise<string> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const read = await vorn.readFile(file);
  const pieces: string[] = [];
  if (read.streamed) {
    const { requestId } = read;
    await new Promise<void>((resolve, reject) => {
      const unsubscribe = vorn.onFileChunk((chunk) => {
        if (chunk.requestId !== requestId) return;
        if (chunk.error !== undefined) reject(new Error(chunk.error));
        // A last chunk may carry data too. The promise is resolved first, but the code that awaits
        // it goes on only after this callback has returned, and by then the data is in pieces.
        if (chunk.done) {
          unsubscribe();
          resolve();
        }
        if (chunk.data === undefined) return;
        pieces.push(...chunk.data);
        vorn.fileReadReceived(requestId);
      });
      // Reading starts after the subscription above, so the first chunk can't be missed. Each
      // piece of data taken is confirmed with fileReadReceived.
      vorn.fileReadStart(requestId).catch(reject);
    });
  } else pieces.push(read.content);
  const { encoding, eol, revision } = read;
  const text = pieces.join('').replaceAll('\r\n', '\n');
  // The text has line feeds only, so the line ends of the file come back through eol. The revision
  // that was read goes along as the one expected on disk.
  const written = await vorn.writeFile(file, text, { encoding, eol, expectedRevision: revision });
  // Gives for instance "utf8 crlf whole true". The last word says whether the revision after the
  // save equals the one read, as it should when no content changed.
  return `${encoding} ${eol} ${read.streamed ? 'streamed' : 'whole'} ${written.contentRevision === revision}`;
}

async function digestOfBytes(file: string): Promise<string> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const digest = await crypto.subtle.digest('SHA-256', new Uint8Array(await vorn.readFileBytes(file)));
  return new Uint8Array(digest).toHex();
}

it('opens and saves files of every sort without changing a byte', async () => {
  const { application } = await running();
  // The two repeated texts are there for their size: 60,000 times 22 bytes is about 1.3 MB, and
  // 200,000 times 26 bytes is 5.2 MB. Both have to arrive in chunks, the short ones whole.
  const files: [FileEncoding, string, string][] = [
    ['utf8', 'Привет 🙂\r\n', 'utf8 crlf whole true'],
    ['utf8bom', 'one\ntwo', 'utf8bom lf whole true'],
    ['windows1251', 'Привет, мир\n', 'windows1251 lf whole true'],
    ['utf16be', 'Привет 🙂\r\n'.repeat(60_000), 'utf16be crlf streamed true'],
    ['utf8', 'Строка 🙂 of text\n'.repeat(200_000), 'utf8 lf streamed true'],
  ];
  for (const [index, [encoding, text, outcome]] of files.entries()) {
    const file = join(folder, `file-${index}`);
    const bytes = Buffer.concat([...encodedPieces(text, { encoding })]);
    writeFileSync(file, bytes);
    expect(await application.page.evaluate(openAndSave, file)).toBe(outcome);
    expect(readFileSync(file).equals(bytes)).toBe(true);
    expect(await application.page.evaluate(digestOfBytes, file)).toBe(hash('sha256', bytes));
  }
});

interface Flood {
  readonly shell: string;
  readonly directory: string;
  readonly units: number;
}

/** Runs a terminal as the workbench does: everything that comes is taken and acknowledged. */
async function floodTerminal(lines: number): Promise<Flood> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const created = await vorn.ptyCreate({ cols: 120, rows: 30 });
  let tail = '';
  let units = 0;
  const waits = new Map<string, () => void>();
  vorn.onPtyData(({ id, data }) => {
    if (id !== created.id) return;
    units += data.length;
    // Keeping the end of what came before finds a text that is split between two pieces of output,
    // and the limit of 1000 keeps the search short during the flood.
    tail = (tail + data).slice(-1000);
    for (const [text, found] of waits) if (tail.includes(text)) found();
    vorn.ptyAck(id, data.length);
  });
  vorn.ptyAttach(created.id);
  const until = (text: string) => new Promise<void>((resolve) => void waits.set(text, resolve));
  const type = (text: string): void => vorn.ptyWrite(created.id, text);

  const ready = until('here:');
  type('echo he""re:$PWD:\r');
  await ready;
  const directory = /here:([^:]*):/.exec(tail)?.[1] ?? '';
  // Starts the count anew, without the prompt and the first command. It is read again before the
  // endless output begins, so that doesn't count either.
  units = 0;
  const flooded = until('flood-ended');
  type(`yes "a line of some length" | head -n ${lines}; echo flood"-"ended\r`);
  await flooded;
  const flood = units;
  const endless = until('without end\r\nwithout end');
  type('yes without end\r');
  await endless;
  const answered = until('stopped');
  // Control+C has to get through while output without end is coming. "stopped" is put together by
  // printf, so the echo of the typed line can't be taken for the answer.
  type('\u0003printf stop%s ped\r');
  await answered;
  return { shell: created.shell, directory, units: flood };
}

/** The programs that run in the project's folder: shells, and also language servers and what is debugged. */
const programsInFolder = (): string[] =>
  readdirSync('/proc').flatMap((id) => {
    // Not every entry of /proc is a process, and a process can end between the listing and the
    // reading or belong to someone else. What can't be read counts as not in the folder.
    try {
      return readlinkSync(`/proc/${id}/cwd`) === folder ? [readFileSync(`/proc/${id}/comm`, 'utf8').trim()] : [];
    } catch {
      return [];
    }
  });

it('runs shells at the speed of the window, and ends them with its page', async () => {
  const { application } = await running();
  const lines = 100_000;
  const flood = await application.page.evaluate(floodTerminal, lines);
  expect(flood).toMatchObject({ shell: 'bash', directory: folder });
  // The terminal turns each line feed into two characters, so a line has 21 + 2 = 23 units and the
  // flood at least 2,300,000. The echoed command and the end mark come on top.
  expect(flood.units).toBeGreaterThan(lines * 'a line of some length\r\n'.length);

  expect(programsInFolder()).toContain('bash');
  // The timer lets evaluate return before the reload destroys the document it runs in; a direct
  // reload could make the call itself fail.
  await application.page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(programsInFolder).toEqual([]);
  await application.join();
});

const askServer = (
  { page }: Application,
  name: string,
  languageId: string,
  text: string,
  rest: Omit<LspRequestParams, 'document'>,
) =>
  page.evaluate((params) => (globalThis as unknown as { vorn: HostApi }).vorn.lspRequest(params), {
    ...rest,
    document: { filePath: join(folder, name), languageId, text, workspaceFolders: [folder] },
  }) as Promise<{ value: any }>;

it('parses Markdown and large answers on its threads', async () => {
  const { application } = await running();
  const symbols = await askServer(application, 'a.md', 'markdown', '# Title\n', {
    method: 'textDocument/documentSymbol',
  });
  expect(symbols).toMatchObject({ value: [{ name: '# Title' }] });
  const position = { line: 0, character: 4 };
  // Character 4 lies between the two spaces inside the braces, where nothing is typed yet to
  // narrow the list. This makes the answer large.
  const list = await askServer(application, 'a.css', 'css', 'a {  }', { method: 'textDocument/completion', position });
  expect(JSON.stringify(list.value.items).length).toBeGreaterThan(500_000);
});

/** Stops a TypeScript file at a breakpoint. Answers which of its adapter and its program still run. */
async function stopTypeScriptFile({ page }: Application): Promise<() => number[]> {
  const program = join(folder, 'a.ts');
  const stop = await page.evaluate(
    async ([cwd, program]) => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      // Listens before the start, as the program may reach its breakpoint before debugStart has
      // answered.
      const stopped = new Promise<number>((resolve) =>
        vorn.onDebugEvent((events) => {
          for (const event of events)
            if (event.kind === 'state' && event.state.status === 'stopped') resolve(event.state.stoppedThreadId!);
        }),
      );
      await vorn.debugSetBreakpoints(program, [{ line: 2 }]);
      const options = { cwd, admissionId: await vorn.debugStartAdmission() };
      const answer = await vorn.debugStart({ name: 'a.ts', type: '', request: 'launch', program, cwd }, options);
      if (!answer.ok) throw new Error(answer.error);
      const { sessionId } = answer.state;
      const [frame] = await vorn.debugStackTrace(sessionId, await stopped);
      // Evaluated inside the stopped program, whose parent is the adapter. A result such as
      // "42,310,322" becomes the numbers 42, 310 and 322 below, whether or not it comes in quotes.
      const asked = await vorn.debugEvaluate(sessionId, '[answer, process.ppid, process.pid].join()', frame?.id);
      return { ...frame, numbers: asked.result.match(/\d+/g)?.map(Number) ?? [] };
    },
    [folder, program] as const,
  );
  expect(stop).toMatchObject({ filePath: program, line: 2 });
  const [answer, ...adapterAndProgram] = stop.numbers;
  // Asks anew at each call which of the two ids still belong to a node process, so the tests can
  // poll it until the list is empty.
  const stillRunning = () => adapterAndProgram.filter((id) => processesWith('node').includes(id));
  expect([answer, stillRunning().length]).toEqual([42, 2]);
  return stillRunning;
}

it('leaves nothing running when it crashes; what a killed bridge left behind goes with the next terminal', async () => {
  const { application, beside, closeTabs, openTerminal } = await running();
  await closeTabs();
  await expect.poll(beside, patience).toEqual([[], []]);
  await openTerminal('zsh');
  // Read before the fish terminal opens, so these are the bridge and the directory of zsh.
  const [[stopped], [left]] = beside();
  await openTerminal('fish');
  const debugged = await stopTypeScriptFile(application);
  // A stopped process can't react to the death of the host. The bridge of fish isn't stopped and
  // has to clean up by itself, which is why only the pair of zsh remains.
  process.kill(stopped!, 'SIGSTOP');
  application.host.kill('SIGKILL');
  // Nobody is there to tidy up what the stopped one has.
  await expect.poll(beside, patience).toEqual([[stopped], [left]]);
  // Killed while stopped, the bridge has no chance to remove its directory. That is the state the
  // next terminal has to deal with.
  process.kill(stopped!, 'SIGKILL');
  await application.kill();
  await expect.poll(debugged).toEqual([]);
  expect(application.output).not.toMatch(/cleanup failed/);
  expect(beside()).toEqual([[], [left]]);

  await application.start();
  await openTerminal('bash');
  // Exactly one bridge and one directory, and not the old one: opening the new terminal removed
  // what was left behind.
  expect(beside()).toEqual([[expect.any(Number)], [expect.not.stringContaining(left!)]]);
});

it('takes its shells, language servers, debug adapters and their programs with it when it quits', async () => {
  const { application, beside, openTerminal } = await running();
  // The window may restart its servers, which gives the first request up.
  let server = 0;
  const hover = () => askServer(application, 'a.x', 'x', '', { method: 'textDocument/hover' });
  // Keeps the process id from the last answer. An answer without a value gives undefined, which
  // fails the comparison, and the poll asks again.
  await expect.poll(async () => (server = (await hover()).value?.pid)).toBeGreaterThan(0);
  await openTerminal('bash');
  expect(programsInFolder()).toContain('bash');
  const debugged = await stopTypeScriptFile(application);

  application.host.kill('SIGTERM');
  expect(await application.ended()).toBe(0);
  // Directories and shells must be gone as soon as the application has ended, so they are checked
  // without waiting. The processes polled below may take a moment longer.
  const [, directories] = beside();
  expect(directories).toEqual([]);
  expect(programsInFolder()).not.toContain('bash');
  // Looks at the whole process group, so a child that outlives the server would be noticed too.
  await expect.poll(() => posixProcessGroupExists(server)).toBe(false);
  await expect.poll(debugged).toEqual([]);
  expect(application.output).not.toMatch(/cleanup failed|did not end|\[pty\]/);
  await expect.poll(beside, patience).toEqual([[], []]);
});
