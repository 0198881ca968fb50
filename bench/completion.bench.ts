/*
 * Compares the editor with a bare exchange with the same kind of language server, for the first
 * problem shown and for the completion list, and then compares typing with and without language
 * servers. All three use one folder of sample files, and the windows live only as long as their
 * comparison or round. Times in a window run from the action to what is drawn, while the bare
 * server's run to the arrival of the message.
 */
import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { makeFolder } from '#test/driver/fixture.ts';
import { percentile, type Bench, type Compare } from './support/harness.ts';
import { programLines } from './support/texts.ts';
import { startWindow, type BenchWindow } from './support/window.ts';

const MODULES = join(import.meta.dirname, '../node_modules');
/**
 * The string given to a number is the problem that both sides wait for. The empty first line is
 * where the bare server is asked for completions.
 */
const TEXT = "\nexport const level: number = 'high';\n";
/**
 * Fifteen characters and fifteen times Backspace: after these 30 keys the text is as it was, so
 * each round starts alike.
 */
const KEYS = [...' = window.name;'.split(''), ...Array<string>(15).fill('Backspace')];
/** Of somebody who types at ease: long enough for completion to be asked for. */
const PAUSE_MS = 120;

/** What language features add to the server's own time, and what they take from typing. */
const bench: Bench = async (compare) => {
  // The settings under home switch the language servers off. Only a window started with that home
  // reads them.
  const folder = makeFolder({
    'tsconfig.json': '{ "files": ["main.ts"] }',
    'main.ts': TEXT,
    'long.ts': `\n${programLines(10_000).join('\n')}`,
    'home/.config/Vorn/settings.json': '{ "languageServers": [] }',
  });
  try {
    await compareFirstProblem(compare, folder);
    await compareList(compare, folder);
    await compareTyping(compare, folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
};
export default bench;

async function compareFirstProblem(compare: Compare, folder: string): Promise<void> {
  await compare({
    name: 'opening a file to its first problem',
    // Each round has a fresh window, so the file is opened there for the first time. The clock
    // starts only when the window has come to rest.
    async run() {
      await using window = await startWindow({ folder });
      await window.rest();
      const start = performance.now();
      await window.openFile(join(folder, 'main.ts'));
      await window.waitFor('.cm-lsp-diagnostic-error');
      return performance.now() - start;
    },
    peer: {
      name: 'a bare exchange with the server',
      async run() {
        const start = performance.now();
        // The constructor starts the process, so the server's own start is part of this time.
        using server = new BareServer(folder);
        await server.firstProblem();
        return performance.now() - start;
      },
    },
    rounds: 5,
    atMost: { ratio: 1.3 },
  });
}

async function compareList(compare: Compare, folder: string): Promise<void> {
  await using window = await startWindow({ folder });
  using server = new BareServer(folder);
  // Both servers must have read the file before completion is timed, otherwise their first load
  // would be counted.
  await Promise.all([server.firstProblem(), window.openFile(join(folder, 'main.ts'))]);
  await window.waitFor('.cm-lsp-diagnostic-error');
  await compare({
    name: 'Ctrl+Space to the drawn list',
    async run() {
      // The grammar alone never knows more names than the list shows at once.
      const time = await timeToPaint(window, 'Control+ ', '.cm-completionListIncompleteBottom');
      // The list has to be closed again, or the next round would find it already drawn.
      await window.press('Escape');
      await window.rest();
      return time;
    },
    peer: { name: 'a bare exchange with the server', run: () => server.complete() },
    atMost: { ratio: 2 },
  });
}

async function compareTyping(compare: Compare, folder: string): Promise<void> {
  await using served = await startWindow({ folder });
  // Same folder, but the home whose settings list no language servers.
  await using plain = await startWindow({ folder, home: join(folder, 'home') });
  await served.openFile(join(folder, 'long.ts'));
  await plain.openFile(join(folder, 'long.ts'));
  await served.waitFor('.cm-lsp-diagnostic');
  const slowKeys = async (window: BenchWindow): Promise<number> => {
    const times: number[] = [];
    for (const key of KEYS) {
      times.push(await timeToPaint(window, key, '.cm-content'));
      await delay(PAUSE_MS);
    }
    // Of 30 times the 95th percentile is close to the slowest, so it shows the keys that lag and
    // not the usual ones.
    return percentile(times, 0.95);
  };
  await compare({
    name: 'key to paint in 10,000 lines, 95th percentile',
    run: () => slowKeys(served),
    peer: { name: 'without language servers', run: () => slowKeys(plain) },
    rounds: 5,
    atMost: { ratio: 1.5 },
  });
}

/** From a key to the end of the first frame that has the element. */
async function timeToPaint(window: BenchWindow, key: string, selector: string): Promise<number> {
  // The listener must be in place before the key is pressed. With void, evaluate returns at once
  // and does not wait for a promise that only the key can fulfil. The event's own time stamp is
  // the start, at least one frame is awaited, and the timeout lets that frame be finished before
  // the clock is read.
  await window.evaluate(`void (globalThis.painted = new Promise((resolve) => addEventListener('keydown', async (event) => {
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector(${JSON.stringify(selector)}));
    setTimeout(() => resolve(performance.now() - event.timeStamp));
  }, { once: true, capture: true })))`);
  await window.press(key);
  return (await window.evaluate('painted')) as number;
}

/** The TypeScript server with nothing before it but the framing of its messages. */
class BareServer implements Disposable {
  readonly #folder: string;
  readonly #uri: string;
  /**
   * Passes on what #read finds: an answer under its id as text, diagnostics as 'problem'.
   */
  readonly #heard = new EventEmitter();
  readonly #child = spawn(process.execPath, [join(MODULES, 'typescript-language-server/lib/cli.mjs'), '--stdio']);
  /**
   * Bytes received that do not yet make a whole message.
   */
  #rest = Buffer.alloc(0);
  #lastId = 0;

  constructor(folder: string) {
    this.#folder = folder;
    this.#uri = pathToFileURL(join(folder, 'main.ts')).href;
    this.#child.stdout.on('data', (chunk: Buffer) => this.#read(chunk));
  }

  async firstProblem(): Promise<void> {
    // The protocol wants this order: the answer to initialize first, then the initialized notice,
    // and only then documents.
    await this.#ask('initialize', {
      processId: process.pid,
      rootUri: pathToFileURL(this.#folder).href,
      capabilities: { textDocument: { publishDiagnostics: {} } },
      initializationOptions: { tsserver: { path: join(MODULES, 'typescript-lsp-sdk/lib/tsserver.js') } },
    });
    this.#send({ method: 'initialized', params: {} });
    const textDocument = { uri: this.#uri, languageId: 'typescript', version: 1, text: TEXT };
    this.#send({ method: 'textDocument/didOpen', params: { textDocument } });
    await once(this.#heard, 'problem');
  }

  /**
   * Needs firstProblem to have run, as the server must know the document by then.
   */
  complete(): Promise<void> {
    const params = { textDocument: { uri: this.#uri }, position: { line: 0, character: 0 } };
    return this.#ask('textDocument/completion', params);
  }

  [Symbol.dispose](): void {
    this.#child.stdin.end();
  }

  /**
   * Waiting begins in the same turn as the sending, so the answer cannot come before the listener.
   * An error answer carries the id as well and ends the wait too.
   */
  async #ask(method: string, params: object): Promise<void> {
    this.#send({ id: ++this.#lastId, method, params });
    await once(this.#heard, String(this.#lastId));
  }

  #send(message: object): void {
    const body = JSON.stringify({ jsonrpc: '2.0', ...message });
    // The header counts bytes, not characters: an é is one character but two bytes.
    this.#child.stdin.write(`Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`);
  }

  /**
   * A chunk may hold part of a message or several, so it is joined to the rest and taken apart as
   * far as it goes.
   */
  #read(chunk: Buffer): void {
    this.#rest = Buffer.concat([this.#rest, chunk]);
    // When there is no blank line, indexOf gives -1 and start is 3, which ends the loop. After the
    // header "Content-Length: 52" the blank line is at 18, so the body starts at 22 and ends at
    // 74.
    for (let start; (start = this.#rest.indexOf('\r\n\r\n') + 4) >= 4;) {
      const end = start + Number(/\d+/.exec(this.#rest.toString('latin1', 0, start))?.[0]);
      // The body is not complete; everything stays in the rest until the next chunk.
      if (this.#rest.length < end) return;
      const { id, method, params } = JSON.parse(this.#rest.toString('utf8', start, end)) as Message;
      this.#rest = this.#rest.subarray(end);
      // Only answers lack a method. An empty list of diagnostics is no problem and is passed over.
      if (method === undefined) this.#heard.emit(String(id));
      else if (params?.diagnostics?.length) this.#heard.emit('problem');
    }
  }
}

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: { readonly diagnostics?: readonly unknown[] };
}
