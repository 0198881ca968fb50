/*
 * Drives the application from outside: functions such as openAndSave and floodTerminal are handed
 * to page.evaluate, run inside the window's page against its `vorn` object, and send back plain
 * values. The test process then compares those values with the bytes on disk and the processes in
 * /proc. The first four tests take their application from `running`, and the fourth ends it by
 * quitting, so it has to come after the other three. The last test starts one of its own, because
 * it kills it.
 */
import { hash } from 'node:crypto';
import { readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { type Application, startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { processesWith } from '#test/driver/processes.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { encodedPieces } from '../filesystem/codec/encode-text.ts';
import { scriptedServer } from '../language-services/testing/language-host.ts';
import { posixProcessGroupExists } from '../platform/process/process-group.ts';

const folder = makeFolder({ 'a.ts': 'const answer: number = 42;\nsetInterval(() => answer, 1000);\n' });
/**
 * The shell is fixed because the terminal test expects the name `bash` and types commands in its
 * syntax.
 */
const start = () => startApplication({ folder, environment: { SHELL: '/bin/bash' } });
/** The built application, asked as its window asks it. */
const running = startOnce(start);

/** Opens a file as an editor does and saves its text with line feeds only, as it stands in the page. */
async function openAndSave(file: string): Promise<string> {
  // This body runs in the page, so it can use only its argument and the page's globals. HostApi
  // may be named because types are gone by then.
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const read = await vorn.readFile(file);
  const pieces: string[] = [];
  if (read.streamed) {
    const { requestId } = read;
    await new Promise<void>((resolve, reject) => {
      // The listener is in place before fileReadStart is called below, so the first chunk cannot
      // slip past.
      const unsubscribe = vorn.onFileChunk((chunk) => {
        if (chunk.requestId !== requestId) return;
        if (chunk.error !== undefined) reject(new Error(chunk.error));
        // The last chunk may carry data too. Resolving only schedules the code that waits, so the
        // push below still happens before the pieces are joined.
        if (chunk.done) {
          unsubscribe();
          resolve();
        }
        if (chunk.data === undefined) return;
        pieces.push(...chunk.data);
        vorn.fileReadReceived(requestId);
      });
      vorn.fileReadStart(requestId).catch(reject);
    });
  } else pieces.push(read.content);
  const { encoding, eol, revision } = read;
  // Joining comes first, since a chunk may end between \r and \n and the pair would then be
  // missed.
  const text = pieces.join('').replaceAll('\r\n', '\n');
  // The text now has bare line feeds, so `eol` has to go back with it for a CRLF file to keep its
  // bytes.
  const written = await vorn.writeFile(file, text, { encoding, eol, expectedRevision: revision });
  // Gives for example `utf8 crlf whole true`, where the last word tells that the revision after
  // saving equals the one that was read.
  return `${encoding} ${eol} ${read.streamed ? 'streamed' : 'whole'} ${written.contentRevision === revision}`;
}

/**
 * Hashes in the page what readFileBytes delivers, as lowercase hex like Node's `hash`, so a short
 * string crosses over instead of megabytes.
 */
async function digestOfBytes(file: string): Promise<string> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const digest = await crypto.subtle.digest('SHA-256', new Uint8Array(await vorn.readFileBytes(file)));
  return new Uint8Array(digest).toHex();
}

it('opens and saves files of every sort without changing a byte', async () => {
  const application = await running();
  // Each row holds the encoding, the text and the line openAndSave must answer. The two repeated
  // texts come to about 1.3 MB of UTF-16 and 5.2 MB of UTF-8, and their surrogate pairs and
  // multi-byte letters give chunk borders a chance to fall inside a character.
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
    // Keeps the last 1000 characters, so a marker split over two messages is still found while the
    // flood does not pile up in memory.
    tail = (tail + data).slice(-1000);
    // A wait stays in the map after it is met. Calling it again does nothing, as its promise is
    // already resolved.
    for (const [text, found] of waits) if (tail.includes(text)) found();
    vorn.ptyAck(id, data.length);
  });
  vorn.ptyAttach(created.id);
  // Has to be called before the command is typed: a marker is looked for only when data arrives,
  // not in what has already come.
  const until = (text: string) => new Promise<void>((resolve) => void waits.set(text, resolve));
  const type = (text: string): void => vorn.ptyWrite(created.id, text);

  const ready = until('here:');
  // The terminal echoes what is typed. The empty quotes keep `here:` out of that echo, so only the
  // command's real output matches.
  type('echo he""re:$PWD:\r');
  await ready;
  const directory = /here:([^:]*):/.exec(tail)?.[1] ?? '';
  // Starts the count anew, so the prompt and the first command are not part of the flood.
  units = 0;
  const flooded = until('flood-ended');
  type(`yes "a line of some length" | head -n ${lines}; echo flood"-"ended\r`);
  await flooded;
  // Taken before the endless output below adds to the same counter.
  const flood = units;
  // The echoed command also ends in `without end`, so this matches once `yes` itself has printed a
  // line after it.
  const endless = until('without end\r\nwithout end');
  type('yes without end\r');
  await endless;
  const answered = until('stopped');
  // Ctrl-C ends `yes`, then printf joins `stop` and `ped`. The echo shows them apart, so `stopped`
  // proves that input gets through an endless output.
  type('\u0003printf stop%s ped\r');
  await answered;
  return { shell: created.shell, directory, units: flood };
}

/** The programs that run in the project's folder: shells, and also language servers and what is debugged. */
const programsInFolder = (): string[] =>
  readdirSync('/proc').flatMap((id) => {
    try {
      // The link holds the resolved path, so `folder` must not lead through a symbolic link.
      return readlinkSync(`/proc/${id}/cwd`) === folder ? [readFileSync(`/proc/${id}/comm`, 'utf8').trim()] : [];
    } catch {
      // Entries of /proc that are no process, or whose process has just ended or may not be read,
      // count as nothing.
      return [];
    }
  });

it('runs shells at the speed of the window, and ends them with its page', async () => {
  const application = await running();
  const lines = 100_000;
  const flood = await application.page.evaluate(floodTerminal, lines);
  expect(flood).toMatchObject({ shell: 'bash', directory: folder });
  // A line is 21 characters and \r\n, so 100,000 lines make 2,300,000 units. The echo of the
  // command and the end marker put the count above that.
  expect(flood.units).toBeGreaterThan(lines * 'a line of some length\r\n'.length);

  expect(programsInFolder()).toContain('bash');
  // The timer lets evaluate return before the reload takes away the page it runs in.
  await application.page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(programsInFolder).toEqual([]);
  await application.join();
});

/**
 * The text travels with the request, so a.md, a.css and a.x need not exist in the folder.
 */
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
  const application = await running();
  const symbols = await askServer(application, 'a.md', 'markdown', '# Title\n', {
    method: 'textDocument/documentSymbol',
  });
  expect(symbols).toMatchObject({ value: [{ name: '# Title' }] });
  // Character 4 lies between the braces of `a {  }`, where the CSS server can offer every
  // property, hence the large answer.
  const position = { line: 0, character: 4 };
  const list = await askServer(application, 'a.css', 'css', 'a {  }', { method: 'textDocument/completion', position });
  expect(JSON.stringify(list.value.items).length).toBeGreaterThan(500_000);
});

/** Stops a TypeScript file at a breakpoint. Answers which of its adapter and its program still run. */
async function stopTypeScriptFile({ page }: Application): Promise<() => number[]> {
  const program = join(folder, 'a.ts');
  const stop = await page.evaluate(
    async ([cwd, program]) => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      // Listens before the program is launched, so a stop that comes early is not lost.
      const stopped = new Promise<number>((resolve) =>
        vorn.onDebugEvent((event) => {
          if (event.kind === 'state' && event.state.status === 'stopped') resolve(event.state.stoppedThreadId!);
        }),
      );
      await vorn.debugSetBreakpoints(program, [{ line: 2 }]);
      const options = { cwd, admissionId: await vorn.debugStartAdmission() };
      const answer = await vorn.debugStart({ name: 'a.ts', type: '', request: 'launch', program, cwd }, options);
      if (!answer.ok) throw new Error(answer.error);
      const { sessionId } = answer.state;
      const [frame] = await vorn.debugStackTrace(sessionId, await stopped);
      // Evaluated inside the stopped program: its parent is the adapter. An answer of
      // `42,1200,1201` becomes the numbers 42, 1200 and 1201.
      const asked = await vorn.debugEvaluate(sessionId, '[answer, process.ppid, process.pid].join()', frame?.id);
      return { ...frame, numbers: asked.result.match(/\d+/g)?.map(Number) ?? [] };
    },
    [folder, program] as const,
  );
  expect(stop).toMatchObject({ filePath: program, line: 2 });
  const [answer, ...adapterAndProgram] = stop.numbers;
  const stillRunning = () => adapterAndProgram.filter((id) => processesWith('node').includes(id));
  // Both processes must be seen running here, or an empty list later would prove nothing.
  expect([answer, stillRunning().length]).toEqual([42, 2]);
  return stillRunning;
}

it('takes its shells, language servers, debug adapters and their programs with it when it quits', async () => {
  const application = await running();
  await application.page.evaluate(
    async (languageServers) =>
      await (globalThis as unknown as { vorn: HostApi }).vorn.patchSettings({ languageServers }),
    [scriptedServer('parent', { withChild: true })],
  );
  // The window restarts its servers for the new settings, which may give the first request up.
  let server = 0;
  const hover = () => askServer(application, 'a.x', 'x', '', { method: 'textDocument/hover' });
  // An answer without a pid fails the comparison and is asked for again. The pid that passes stays
  // in `server` for the check of its process group after quitting.
  await expect.poll(async () => (server = (await hover()).value?.pid)).toBeGreaterThan(0);
  // One line is enough here: the call is made for the shell it leaves open.
  await application.page.evaluate(floodTerminal, 1);
  expect(programsInFolder()).toContain('bash');
  const debugged = await stopTypeScriptFile(application);

  await application.page.evaluate(() => (globalThis as unknown as { vorn: HostApi }).vorn.automationQuit?.());
  expect(await application.ended()).toBe(0);
  // Checked once, without polling: shells must be gone when the application has ended, while the
  // server and the debugged program get a moment more.
  expect(programsInFolder()).not.toContain('bash');
  await expect.poll(() => posixProcessGroupExists(server)).toBe(false);
  await expect.poll(debugged).toEqual([]);
  expect(application.output).not.toMatch(/cleanup failed|did not end|\[pty\]/);
});

it('leaves no debug adapter and no program behind when it crashes', async () => {
  // `await using` disposes of the application even when an expectation fails.
  await using application = await start();
  const debugged = await stopTypeScriptFile(application);
  await application.kill();
  await expect.poll(debugged).toEqual([]);
  expect(application.output).not.toMatch(/cleanup failed/);
});
