/*
 * Starts the shell against a temporary folder that holds a small page, its bridge and the bundled
 * page scripts, and lets tests run code in that page. A test's code travels from `run` over the
 * bridge to the page, is evaluated there, and its answer comes back under the same number.
 * Starting changes DISPLAY for the whole process, and `end` puts it back, so desktops that overlap
 * have to end in reverse order of their start.
 */
import { globSync, mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import type { Clone, WindowOptions } from '#contracts/shared/shell/index.ts';
import { Desktop } from '../desktop.ts';
import type { ShellOptions } from '../options.ts';
import { createServices, type ShellServices } from '../services/services.ts';
import type { ApplicationWindow } from '../windows/application-window.ts';
import { startDisplay } from './display.ts';

/**
 * Both the place where page scripts are searched and the base from which the style sheet's source
 * is found.
 */
const sources = fileURLToPath(new URL('../page', import.meta.url));

/**
 * The bridge between the window and the test page. The page hands over its function through
 * `runner`, which also tells that the document is up; from then on `test:run` calls that function
 * and `test:ran` carries the result back with the id it came with. The other members pass calls
 * through, so that tests can try them from the page.
 */
const BRIDGE = `
  const side = globalThis.shellBridgeSide;
  side.on('test:run', async (id, code) => side.send('test:ran', id, await page.run(code)));
  const page = { run: null };
  side.expose('host', {
    arguments: side.arguments,
    runner: (run) => { page.run = run; side.send('test:ready'); },
    invoke: (channel, ...values) => side.invoke(channel, ...values),
    invokeBulk: (channel, ...values) => side.invokeBulk(channel, ...values),
    send: (channel, ...values) => side.send(channel, ...values),
    on: (channel, listener) => side.on(channel, listener),
    group: { scoped: (name) => ({ name, ask: (value) => side.invoke('test:scoped', name, value) }) },
    pathOf: (file) => side.pathOf(file),
    reject: () => Promise.reject({ kind: 'refused', details: { a: [1, null] } }),
  });
`;

/**
 * The policy has 'unsafe-eval' because the page evaluates the code that tests send; without it
 * every `run` would answer with an error.
 */
const DOCUMENT = `<!doctype html><title>Test</title>
<meta http-equiv="Content-Security-Policy" content="default-src 'self'; script-src 'self' 'unsafe-eval'; connect-src 'self'; frame-src http: https:">
<a id="out" href="https://example.com/out">out</a> <a id="blank" target="_blank" href="https://example.com/blank">new</a>
<input id="file" type="file"><script type="module" src="page.js"></script>`;

/**
 * The code becomes the body of an async function, so it may use `await` and needs `return` to
 * answer: 'return 1' gives { value: 1 }. The indirect eval runs it in the global scope, away from
 * the names here. Errors are turned into strings.
 */
const PAGE = `host.runner(async (code) => {
  try { return { value: await (0, eval)('(async () => {' + code + '})()') }; }
  catch (error) { return { error: String(error) }; }
});`;

/** Runs the body of an async function in the page's own world and answers what it returns. */
export type RunInPage = (code: string) => Promise<Clone>;

/**
 * One open window together with the means to run code in its page.
 */
export interface TestWindow {
  readonly window: ApplicationWindow;
  readonly run: RunInPage;
  /** Answers when the next document is up. */
  reloaded(): Promise<void>;
}

export interface TestDesktop {
  readonly desktop: Desktop;
  readonly services: ShellServices;
  /** The status with which the application ended. */
  readonly ended: Promise<number>;
  /**
   * The options given replace the defaults of `openWindow` one by one at the top level; a `page`
   * given here replaces the whole default, bridge included.
   */
  open(options?: Partial<WindowOptions>): Promise<TestWindow>;
  /** Writes a script for a page's preferences, and answers its path. */
  script(name: string, text: string): string;
  browserProcessId(): number;
  /**
   * Quits the application, waits until it has ended, then gives back the display and removes the
   * folder.
   */
  end(): Promise<void>;
}

/** What the shell's pages are made of, bundled once for all tests of a file. */
let pageFiles: Promise<readonly { readonly path: string; readonly contents: Uint8Array }[]> | undefined;

/**
 * Bundles in memory, without writing to the sources. Each `*.page.ts` becomes an entry named after
 * the file alone, so `some/frame.page.ts` comes out as `frame.js`; two such files of the same name
 * in different folders would collide.
 */
async function bundlePageFiles() {
  const { outputFiles } = await build({
    entryPoints: {
      ...Object.fromEntries(
        globSync('**/*.page.ts', { cwd: sources }).map((file) => [basename(file, '.page.ts'), join(sources, file)]),
      ),
      styles: join(sources, '../../core/renderer/ui/kit/styles.ts'),
    },
    outdir: sources,
    write: false,
    bundle: true,
    format: 'iife',
    target: 'esnext',
    loader: { '.svg': 'text' },
  });
  // Without their folders the files can be written side by side into a test's folder.
  return outputFiles.map(({ path, contents }) => ({ path: basename(path), contents }));
}

/** The real shell on a display of its own, with a page that runs whatever a test asks. */
export async function startTestDesktop({
  automation = false,
  schemes = [] as string[],
  browser = undefined as string | undefined,
} = {}): Promise<TestDesktop> {
  const folder = mkdtempSync(join(tmpdir(), 'shell-test-'));
  const display = await startDisplay();
  // Kept for `end`. Programs started from here on inherit the new value.
  const displayBefore = process.env['DISPLAY'];
  process.env['DISPLAY'] = display.name;
  // The promise is kept rather than its result, so desktops that start at the same time share one
  // build.
  for (const { path, contents } of await (pageFiles ??= bundlePageFiles())) writeFileSync(join(folder, path), contents);
  writeFileSync(join(folder, 'bridge.js'), BRIDGE);
  writeFileSync(join(folder, 'index.html'), DOCUMENT);
  writeFileSync(join(folder, 'page.js'), PAGE);
  writeFileSync(join(folder, 'icon.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>');

  // Resolved by the application's own `exit`, so a test sees the status while its process goes on.
  const ended = Promise.withResolvers<number>();
  const options: ShellOptions = {
    name: 'Test',
    version: '1',
    packaged: false,
    app: folder,
    resources: folder,
    pageScripts: folder,
    styleSheet: join(folder, 'styles.css'),
    icon: join(folder, 'icon.svg'),
    automation,
    browser,
    exit: ended.resolve,
  };
  const desktop = new Desktop(options);
  // Keeps the browser's profile in the test's folder, where `browserProcessId` looks for it and
  // `end` removes it.
  desktop.paths.set('userData', join(folder, 'data'));
  desktop.sessions.register(schemes);
  await desktop.ready();
  return {
    desktop,
    services: createServices(desktop, options),
    ended: ended.promise,
    open: (options) => openWindow(desktop, folder, options),
    script(name, text) {
      writeFileSync(join(folder, name), text);
      return join(folder, name);
    },
    browserProcessId: () => {
      // The browser names itself in its profile: "machine-pid".
      const [profile] = readdirSync(join(folder, 'data', 'browser')) as [string];
      // The lock is a link whose target ends in the process id. The machine's name may have dashes
      // of its own, so the last part counts: "my-pc-4711" gives 4711.
      return Number(
        readlinkSync(join(folder, 'data', 'browser', profile, 'SingletonLock'))
          .split('-')
          .at(-1),
      );
    },
    async end() {
      desktop.quit.start();
      // The display and the folder are in use until the application has ended, so both go after
      // this.
      await ended.promise;
      if (displayBefore === undefined) delete process.env['DISPLAY'];
      else process.env['DISPLAY'] = displayBefore;
      await display.end();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/**
 * Opens a window with the test page and answers once that page has handed over its runner, so
 * `run` works from the first call.
 */
async function openWindow(desktop: Desktop, folder: string, options: Partial<WindowOptions> = {}): Promise<TestWindow> {
  const window = desktop.createWindow({
    bounds: { x: 100, y: 80, width: 900, height: 600 },
    minimum: { width: 400, height: 300 },
    background: '#202028',
    title: 'Test',
    page: { bridge: join(folder, 'bridge.js'), bridgeArguments: ['first', ''] },
    ...options,
  });
  const { page } = window;
  // Those who wait for an answer, by the number of their run.
  const answers = new Map<number, (answer: { value?: Clone; error?: string }) => void>();
  let lastRun = 0;
  desktop.ipc.on('test:ran', ({ sender }, id, answer) => {
    // The channel serves the whole desktop, and each window counts its runs from 1, so without
    // this check another window's answer could settle the wrong run.
    if (sender === page) answers.get(id as number)?.(answer as { value?: Clone; error?: string });
  });
  // Resolves at the next `test:ready` of this page and then stops listening; the same function
  // serves the first load and later reloads.
  const ready = (): Promise<void> =>
    new Promise((resolve) => {
      const remove = desktop.ipc.on('test:ready', ({ sender }) => {
        if (sender !== page) return;
        remove();
        resolve();
      });
    });
  // Listens before the load begins, or the message could pass unheard.
  const isReady = ready();
  void page.load(pathToFileURL(join(folder, 'index.html')).href);
  window.show();
  await isReady;
  return {
    window,
    reloaded: ready,
    run: async (code) => {
      const id = ++lastRun;
      const answer = await new Promise<{ value?: Clone; error?: string }>((resolve) => {
        // Registered before the code is sent, so the answer finds its receiver.
        answers.set(id, resolve);
        page.send('test:run', id, code);
      });
      answers.delete(id);
      // The page sent the error as a string; here it becomes a rejection of `run`.
      if (answer.error !== undefined) throw new Error(answer.error);
      return answer.value;
    },
  };
}
