import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { startDisplay } from '#shell/testing/display.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { endProcesses, processesWith } from '#test/driver/processes.ts';
import { KEY_TRACE_CATEGORIES, keyCostsOf, TRACE_CATEGORIES, tasksOf, type TraceEvent } from './trace.ts';

const hostScript = fileURLToPath(new URL('../../dist/host/main.js', import.meta.url));
const START_TIMEOUT_MS = 120_000;
const REST_MS = 700;

interface Evaluated {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: { readonly exception?: { readonly description?: string } };
}

type Given = string | number | readonly string[];

export interface WindowOptions {
  readonly folder: string;
  /** Where the application keeps its data. One that was used before brings its session back. */
  readonly home?: string;
  /** Another build than the project's own, such as one with plugins. */
  readonly dist?: string;
  readonly hostSwitches?: readonly string[];
  readonly environment?: Readonly<Record<string, string>>;
}

/**
 * The application as a person has it. Unlike the driver of the tests it listens to nothing that page and host say to
 * each other, which would slow them down.
 */
export interface BenchWindow extends AsyncDisposable {
  readonly hostId: number;
  /** The value of DISPLAY, for windows beside this one. */
  readonly display: string;
  /** Runs a function in the page. It can use nothing from outside but what it is given. */
  run<Result>(work: (given: never) => Result | Promise<Result>, given?: Given): Promise<Result>;
  /** Runs a script in the page, as it stands. */
  evaluate(script: string): Promise<unknown>;
  /** Waits until a selector finds something. */
  waitFor(selector: string): Promise<void>;
  /** Opens a file as a click in the explorer does, and waits until its text is in an editor. */
  openFile(path: string): Promise<void>;
  /** Gives the keyboard to the editor in sight. Answers whether there is one. */
  focusEditor(): Promise<boolean>;
  /** Waits for so many frames of the page. */
  frames(count: number): Promise<void>;
  /** Waits until the page has nothing more to do. */
  rest(): Promise<void>;
  /** Types a character, or presses a key by its name, with "Control+" before it for a command. */
  press(key: string): Promise<void>;
  /** The processor time of each task that the page's main thread ran meanwhile, in milliseconds. */
  tasksDuring(work: () => Promise<unknown>): Promise<readonly number[]>;
  /** Presses keys one after another. Answers the processor time of the page's main thread from each until it is drawn. */
  costsOfKeys(keys: readonly string[]): Promise<readonly number[]>;
  /** Every process of the application. */
  processes(): readonly number[];
  /** A command of the browser’s own protocol. */
  command(method: string, params?: object): Promise<unknown>;
  /** Ends everything as a power failure would. */
  kill(): Promise<void>;
}

export async function startWindow({
  folder,
  home,
  dist,
  hostSwitches = [],
  environment,
}: WindowOptions): Promise<BenchWindow> {
  const ownHome = home ?? makeFolder();
  const display = await startDisplay();
  const person = { HOME: ownHome, XDG_CONFIG_HOME: join(ownHome, '.config'), DISPLAY: display.name };
  const host = spawn(
    process.execPath,
    [
      ...hostSwitches,
      dist ? join(dist, 'host/main.js') : hostScript,
      '--vorn-automation',
      `--vorn-open-folder=${folder}`,
      `--vorn-home=${ownHome}`,
    ],
    { env: { ...process.env, ...person, VORN_E2E: '1', ...environment }, stdio: 'ignore' },
  );
  const page = await joinPage(ownHome, host.pid as number);
  const processes = (): readonly number[] => processesWith(ownHome);

  const evaluate = async (script: string): Promise<unknown> => {
    const params = { expression: script, awaitPromise: true, returnByValue: true, userGesture: true };
    const { result, exceptionDetails } = (await page.command('Runtime.evaluate', params)) as Evaluated;
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? 'The page threw');
    return result.value;
  };
  const waitFor = async (selector: string): Promise<void> => {
    const end = performance.now() + START_TIMEOUT_MS;
    while (!(await evaluate(`document.querySelector(${JSON.stringify(selector)}) !== null`))) {
      if (performance.now() > end) throw new Error(`The window never showed ${selector}`);
      await delay(50);
    }
  };
  const kill = async (): Promise<void> => {
    page.close();
    if (host.exitCode === null && host.kill('SIGKILL')) await once(host, 'exit');
    while (processes().length > 0) {
      endProcesses(processes());
      await delay(50);
    }
    await display.end();
  };

  const frames = async (count: number): Promise<void> => {
    const script = `(async () => { for (let frame = 0; frame < ${count}; frame++) await new Promise(requestAnimationFrame); })()`;
    await evaluate(script);
  };

  const press = async (key: string): Promise<void> => {
    const name = key.replace('Control+', '');
    const isCommand = name !== key;
    const text = isCommand || name.length > 1 ? {} : { text: name };
    const common = { key: name, modifiers: isCommand ? 2 : 0, ...keyCode(name) };
    await page.command('Input.dispatchKeyEvent', {
      type: 'text' in text ? 'keyDown' : 'rawKeyDown',
      ...common,
      ...text,
    });
    await page.command('Input.dispatchKeyEvent', { type: 'keyUp', ...common });
  };

  const traced = async (includedCategories: readonly string[], work: () => Promise<void>): Promise<TraceEvent[]> => {
    const events: TraceEvent[] = [];
    page.heard = (method, params) => {
      if (method === 'Tracing.dataCollected') events.push(...(params as { value: TraceEvent[] }).value);
    };
    await page.command('Tracing.start', { transferMode: 'ReportEvents', traceConfig: { includedCategories } });
    await work();
    const complete = page.next('Tracing.tracingComplete');
    await page.command('Tracing.end');
    await complete;
    return events;
  };

  const focusEditor = async (): Promise<boolean> => {
    const editors = `[...document.querySelectorAll('.editor-group.active .cm-content')]`;
    return (await evaluate(`{
      const editor = ${editors}.find((one) => one.checkVisibility());
      editor?.focus();
      editor !== undefined;
    }`)) as boolean;
  };

  while (!(await evaluate(`performance.getEntriesByName('vorn:session').length`))) await delay(50);
  return {
    hostId: host.pid as number,
    display: display.name,
    run: async <Result>(work: (given: never) => Result | Promise<Result>, given?: Given) =>
      (await evaluate(`(${work.toString()})(${JSON.stringify(given)})`)) as Result,
    evaluate,
    waitFor,
    frames,
    focusEditor,
    async rest() {
      await evaluate(`new Promise((resolve) => requestIdleCallback(resolve))`);
      // What waits for a pause in the typing.
      await delay(REST_MS);
    },
    async openFile(path) {
      const row = `[data-path=${JSON.stringify(path)}]`;
      await waitFor(row);
      await evaluate(`document.querySelector(${JSON.stringify(row)}).click()`);
      const title = `document.querySelector('.editor-group.active [role="tab"][aria-selected="true"]')?.textContent`;
      while (!String(await evaluate(title)).includes(basename(path)) || !(await focusEditor())) await delay(20);
    },
    press,
    async tasksDuring(work) {
      const events = await traced(TRACE_CATEGORIES, async () => {
        await evaluate(`performance.mark('action-begin')`);
        await work();
        await evaluate(`performance.mark('action-end')`);
      });
      return tasksOf(events);
    },
    async costsOfKeys(keys) {
      const events = await traced(KEY_TRACE_CATEGORIES, async () => {
        for (const key of keys) {
          await press(key);
          await frames(2);
        }
      });
      return keyCostsOf(events);
    },
    processes,
    command: page.command,
    kill,
    async [Symbol.asyncDispose]() {
      await kill();
      if (home === undefined) rmSync(ownHome, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}

function keyCode(name: string): object {
  const named: Readonly<Record<string, number>> = {
    Enter: 13,
    Escape: 27,
    Backspace: 8,
    PageDown: 34,
    End: 35,
    ' ': 32,
  };
  const windowsVirtualKeyCode = named[name] ?? name.toUpperCase().charCodeAt(0);
  const code = name.length > 1 ? name : `Key${name.toUpperCase()}`;
  return { windowsVirtualKeyCode, code };
}

/** The page's end of the browser's own protocol. */
interface PageProtocol {
  /** A command of the browser’s own protocol. */
  command(method: string, params?: object): Promise<unknown>;
  next(method: string): Promise<void>;
  heard: (method: string, params: unknown) => void;
  close(): void;
}

async function joinPage(home: string, hostId: number): Promise<PageProtocol> {
  const socket = new WebSocket(await addressOfPage(home, hostId));
  await once(socket, 'open');
  const waiting = new Map<number | string, PromiseWithResolvers<unknown>>();
  const expect = async (key: number | string): Promise<unknown> => {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(key, answer);
    return await answer.promise;
  };
  let last = 0;
  const protocol: PageProtocol = {
    async command(method, params = {}) {
      last += 1;
      socket.send(JSON.stringify({ id: last, method, params }));
      return await expect(last);
    },
    async next(method) {
      await expect(method);
    },
    heard() {},
    close: () => socket.close(),
  };
  socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
    const { id, method = '', params, result, error } = JSON.parse(data) as Answer;
    const key = id ?? method;
    if (id === undefined) protocol.heard(method, params);
    if (error) waiting.get(key)?.reject(new Error(error.message));
    else waiting.get(key)?.resolve(result);
    waiting.delete(key);
  });
  return protocol;
}

interface Answer {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

async function addressOfPage(home: string, hostId: number): Promise<string> {
  for (const end = performance.now() + START_TIMEOUT_MS; performance.now() < end; await delay(50)) {
    const [file] = globSync(join(home, `.config/Vorn/browser/*.${hostId}/DevToolsActivePort`));
    if (file === undefined) continue;
    const [port] = readFileSync(file, 'utf8').split('\n');
    // The file is there a moment before its text.
    if (!port) continue;
    const targets = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as Target[];
    const page = targets.find(({ url }) => url.startsWith('https:'));
    if (page !== undefined) return page.webSocketDebuggerUrl;
  }
  throw new Error('The window never came');
}

interface Target {
  readonly url: string;
  readonly webSocketDebuggerUrl: string;
}
