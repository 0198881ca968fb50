import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import type { Browser, Page } from 'playwright-core';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from '#core/main/plugin-host/packages/admission/cache/storage/layout.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { removeAbandonedProfiles } from '#shell/browser/profile.ts';
import { startDisplay, type TestDisplay } from '#shell/testing/display.ts';
import { pressLast } from '#shell/testing/press-last.ts';
import { evaluateEarly, joinBrowser } from './browser-connection.ts';
import { Editing } from './editing.ts';
import { makeFolder } from './fixture.ts';
import { Person } from './person.ts';
import { descendantsOf, endProcesses, processesWith, stillRunning } from './processes.ts';

const root = fileURLToPath(new URL('../..', import.meta.url));
const pictures = join(root, '.vitest-attachments');
const DIALOG_ADDRESS = 'https://dialog.invalid/';
/** The page itself waits a while: questions that follow each other would slow its start. */
const IS_READY = `new Promise((answer) => {
  const end = performance.now() + 1_000;
  const look = () => {
    const isReady = performance.getEntriesByName('vorn:session').length === 1;
    if (isReady || performance.now() > end) answer(isReady);
    else setTimeout(look, 20);
  };
  look();
})`;
/** Far more than it takes, for a machine that runs much else. */
const START_TIMEOUT_MS = 120_000;
const END_TIMEOUT_MS = 30_000;
const SETTINGS_HEARD_MS = 5_000;
const LOOK_MS = 20;
/** Asking a page takes three processes' time, just while they start. */
const ASK_MS = 100;
const JOIN_ATTEMPT_MS = 25_000;
const JOIN_TIMEOUT_MS = 5 * JOIN_ATTEMPT_MS;

export interface ApplicationOptions {
  /** The project folder to open. */
  readonly folder?: string;
  /** The home folder, below which all data of the application lies; a new one when absent. */
  readonly home?: string;
  /** What the person has changed in the settings before the first start. */
  readonly settings?: object;
  readonly parameters?: readonly string[];
  readonly environment?: Readonly<Record<string, string | undefined>>;
  /** Folders of packages that the application ships, signed: they are on, and of the "product" tier. */
  readonly builtinPackages?: readonly string[];
  /** Folders of packages that lie in the profile at the first start. They are off until somebody switches them on. */
  readonly installedPackages?: readonly string[];
}

/** Those of this file's tests: several may share a home. */
const applications = new Set<Application>();

/**
 * The built application as a person has it, on a display of its own, with everything it stores in a folder of its own.
 *
 *     await using application = await startApplication({ folder: makeFolder({ 'a.txt': 'text' }) });
 *     await application.page.getByRole('button', { name: 'Settings' }).click();
 *
 * At the end of the block every process that it started is gone, also when the test failed.
 */
export class Application implements AsyncDisposable {
  readonly home: string;
  readonly person: Person;
  /** The build that runs: a copy of its own when it ships packages. */
  readonly dist: string;
  readonly #options: ApplicationOptions;
  readonly #display: TestDisplay;
  #host: ChildProcess | null = null;
  #driver: Browser | null = null;
  #page: Page | null = null;
  /** The project that the next start opens. */
  #folder: string | undefined;
  /** Everything that the host wrote since its last start. */
  output = '';

  constructor(options: ApplicationOptions, display: TestDisplay, dist: string) {
    this.#options = options;
    this.#folder = options.folder;
    this.#display = display;
    this.home = options.home ?? makeFolder();
    this.person = new Person(display.name);
    this.dist = dist;
    if (options.settings) {
      mkdirSync(this.userData, { recursive: true });
      this.changeSettings(options.settings);
    }
    applications.add(this);
  }

  /** The workbench page of the first window. */
  get page(): Page {
    if (!this.#page) throw new Error('The application does not run');
    return this.#page;
  }

  get host(): ChildProcess {
    if (!this.#host) throw new Error('The application does not run');
    return this.#host;
  }

  /** Whether it has neither ended nor been killed. */
  get isRunning(): boolean {
    return this.#host !== null && this.#host.exitCode === null && this.#host.signalCode === null;
  }

  get userData(): string {
    return join(this.home, '.config/Vorn');
  }

  get #settings(): object {
    const file = join(this.userData, 'settings.json');
    return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as object) : {};
  }

  /** As a person does who edits the settings file. */
  changeSettings(changes: object): void {
    writeFileSync(join(this.userData, 'settings.json'), JSON.stringify({ ...this.#settings, ...changes }));
  }

  /** The same, until the window has heard of it. `undefined` brings a setting's default back. */
  async applySettings(changes: object): Promise<void> {
    const waiting = await this.page.evaluateHandle(() => {
      const { vorn } = globalThis as unknown as { vorn: HostApi };
      const heard = Promise.withResolvers<void>();
      const end = vorn.onSettingsChanged(() => heard.resolve());
      return { heard: heard.promise.finally(end) };
    });
    const before = this.#settings;
    this.changeSettings(changes);
    if (isDeepStrictEqual(this.#settings, before)) return;
    // A window that reads its settings just then, as it does for a new project, has them and isn't told.
    await Promise.race([waiting.evaluate(({ heard }) => heard), pause(SETTINGS_HEARD_MS, undefined, { ref: false })]);
  }

  /** The unsaved texts on disk that the next start finds: those that the list of what is open names too. */
  storedTexts(): string[] {
    return globSync(join(this.userData, '**/drafts/*.txt')).flatMap((draft) => {
      const list = join(draft, '../../session.json');
      const isNamed = existsSync(list) && readFileSync(list, 'utf8').includes(basename(draft, '.txt'));
      return isNamed ? [readFileSync(draft, 'utf8')] : [];
    });
  }

  /** The parameters named hold for this one start. */
  async start(...more: readonly string[]): Promise<void> {
    const { parameters = [], environment } = this.#options;
    const open = this.#folder === undefined ? [] : [`--vorn-open-folder=${this.#folder}`];
    this.output = '';
    const host = spawn(
      process.execPath,
      [join(this.dist, 'host/main.js'), '--vorn-automation', ...open, ...parameters, ...more],
      {
        cwd: root,
        env: {
          ...process.env,
          // With it the application would take the front of the search path for npm's own.
          npm_lifecycle_event: undefined,
          HOME: this.home,
          XDG_CONFIG_HOME: join(this.home, '.config'),
          XDG_DATA_HOME: join(this.home, '.local/share'),
          // Otherwise Go would compile its own library anew in each home.
          GOCACHE: process.env['GOCACHE'] ?? join(homedir(), '.cache/go-build'),
          DISPLAY: this.#display.name,
          VORN_E2E: '1',
          ...environment,
        },
        stdio: ['ignore', 'pipe', 'pipe'],
      },
    );
    this.#host = host;
    for (const stream of [host.stdout, host.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => (this.output += text));
    await this.join();
  }

  /** Joins the windows; once more after a page was lost, since the driver gives that one up. */
  async join(): Promise<void> {
    // A driver that meets a page between its loss and its return waits for ever, so it gets another chance.
    await this.#until(JOIN_TIMEOUT_MS, 'the windows could not be joined', () =>
      Promise.race([this.#join().then(() => true), pause(JOIN_ATTEMPT_MS, undefined, { ref: false })]),
    );
  }

  /** Until the next `join` the pages know whether they have the keyboard: the driver makes them believe that they do. */
  async release(): Promise<void> {
    await this.#driver?.close();
    this.#driver = null;
    this.#page = null;
  }

  async #join(): Promise<void> {
    await this.#driver?.close();
    const endpoint = await this.#endpoint();
    const isWorkbench = (address: string): boolean => address.startsWith('https:') && address !== DIALOG_ADDRESS;
    const isReady = async (): Promise<true | undefined> =>
      (await evaluateEarly(endpoint, isWorkbench, IS_READY)) === true || undefined;
    await this.#until(START_TIMEOUT_MS, 'the workbench was not ready', isReady, ASK_MS);
    this.#driver = await joinBrowser(endpoint);
    const page = await this.nextPage(isWorkbench);
    this.#page = page;
  }

  /** Waits for a page that a test hasn't asked for yet. */
  async nextPage(isWanted: (address: string) => boolean, known: readonly Page[] = []): Promise<Page> {
    return await this.#until(START_TIMEOUT_MS, 'no such window came', () => {
      const pages = this.#driver?.contexts().flatMap((context) => context.pages()) ?? [];
      const page = pages.find((one) => !known.includes(one) && one.url().startsWith('https:') && isWanted(one.url()));
      // Without a listener the driver itself would let every page be left.
      page?.on('dialog', () => {});
      return page;
    });
  }

  /** The message box or file dialog that waits for an answer. */
  async dialog(): Promise<Page> {
    return await this.nextPage((address) => address === DIALOG_ADDRESS);
  }

  /** Presses a button of the message box that is open or about to open. */
  async answer(button: string): Promise<void> {
    const dialog = await this.dialog();
    const closed = dialog.waitForEvent('close');
    await pressLast(dialog.getByRole('button', { name: button, exact: true }));
    await closed;
  }

  /** Gives a path to the file dialog that is open or about to open. */
  async choose(path: string): Promise<void> {
    const dialog = await this.dialog();
    const closed = dialog.waitForEvent('close');
    await dialog.getByRole('textbox').last().fill(path);
    await pressLast(dialog.locator('.v-primary'));
    await closed;
  }

  /**
   * Opens a project in place of the one that is open, as a person does, or starts again with it after the end.
   * `meanwhile` is what the person does while it opens.
   */
  async changeProject(folder: string, meanwhile?: () => Promise<unknown>): Promise<void> {
    if (!this.isRunning) {
      await this.kill();
      this.#folder = folder;
      return await this.start();
    }
    if (folder === this.#folder) return;
    const before = this.#lastStored(folder);
    await new Editing(this).run('Open folder');
    await this.choose(folder);
    await this.page.getByRole('dialog').getByRole('button', { name: 'In its place' }).click();
    await meanwhile?.();
    // That happens once the tabs of the last project are gone.
    await this.#until(
      START_TIMEOUT_MS,
      'the project did not open',
      () => this.#lastStored(folder) > before || undefined,
    );
    this.#folder = folder;
  }

  /** When the list of what is open in a project was written; 0 for one that was never open. */
  #lastStored(folder: string): number {
    const lists = globSync(join(this.userData, '**/session.json'));
    const own = lists.filter((list) => readFileSync(list, 'utf8').includes(JSON.stringify(folder)));
    return Math.max(0, ...own.map((list) => statSync(list).mtimeMs));
  }

  /** Keeps a picture of the page for whoever looks at the test's results. Answers its path. */
  async takePicture(name: string, page = this.page): Promise<string> {
    const path = join(pictures, `${name}.png`);
    mkdirSync(pictures, { recursive: true });
    await page.screenshot({ path });
    return path;
  }

  /** Closes its only window as a person does, and the application with it. Answers the exit status. */
  async close(): Promise<number | null> {
    const [window] = await this.person.windows();
    await this.person.close(window!);
    return await this.ended();
  }

  /** Closes it, and starts it again with what it has stored. */
  async restart(): Promise<void> {
    const status = await this.close();
    if (status !== 0) throw new Error(`The application ended with ${status}.\n${this.output}`);
    await this.kill();
    await this.start();
  }

  /** Answers the host's exit status. */
  async ended(): Promise<number | null> {
    const { host } = this;
    if (this.isRunning) {
      const tooLate = pause(END_TIMEOUT_MS, 'too late', { ref: false });
      if ((await Promise.race([once(host, 'exit'), tooLate])) === 'too late')
        throw new Error(`The application did not end.\n${this.output}`);
    }
    return host.exitCode;
  }

  /** Another instance on the same profile, with the same project unless another is named. */
  async startAnother(folder = this.#folder): Promise<Application> {
    const { parameters, environment } = this.#options;
    const options = { home: this.home, ...(folder && { folder }), ...(parameters && { parameters }) };
    const another = new Application(
      { ...options, ...(environment && { environment }) },
      await startDisplay(),
      this.dist,
    );
    return await startedOrGone(another);
  }

  /**
   * Ends the host without any chance to save, as a power failure would, and everything that it had started. Another
   * instance on the same profile goes on.
   */
  async kill(): Promise<void> {
    await this.release();
    const isShared = [...applications].some((one) => one !== this && one.home === this.home && one.isRunning);
    const own = isShared && this.isRunning ? descendantsOf(this.host.pid!) : [];
    this.#host?.kill('SIGKILL');
    if (this.#host) await this.ended();
    this.#host = null;
    await this.#until(END_TIMEOUT_MS, 'processes stayed', () => {
      const left = isShared ? stillRunning(own).map(({ pid }) => pid) : processesWith(this.home);
      endProcesses(left);
      return left.length === 0 || undefined;
    });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    try {
      await this.kill();
    } finally {
      applications.delete(this);
      await this.#display.end();
      // As the next start would: its killed browser has left a folder elsewhere too.
      removeAbandonedProfiles(this.userData);
      if (this.#options.home === undefined) this.#removeHome();
      if (this.#options.builtinPackages) rmSync(join(this.dist, '..'), { recursive: true, force: true });
    }
  }

  #removeHome(): void {
    const cache = join(this.userData, PLUGIN_PACKAGE_CACHE_DIRECTORY);
    if (existsSync(cache)) removePrivateTree(cache);
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }

  async #endpoint(): Promise<string> {
    const profiles = join(this.userData, 'browser');
    return await this.#until(START_TIMEOUT_MS, 'the browser did not start', () => {
      if (this.host.exitCode !== null) throw new Error(`The application ended at its start.\n${this.output}`);
      const profile = existsSync(profiles) && readdirSync(profiles).find((name) => name.endsWith(`.${this.host.pid}`));
      const file = profile && join(profiles, profile, 'DevToolsActivePort');
      const port = file && existsSync(file) && readFileSync(file, 'utf8').split('\n')[0];
      return port ? `http://127.0.0.1:${port}` : undefined;
    });
  }

  async #until<Value>(
    timeoutMs: number,
    fault: string,
    look: () => Value | undefined | Promise<Value | undefined>,
    intervalMs = LOOK_MS,
  ): Promise<Value> {
    for (const end = performance.now() + timeoutMs; performance.now() < end; await pause(intervalMs)) {
      const value = await look();
      if (value !== undefined) return value;
    }
    throw new Error(`Waited in vain: ${fault}.\n${this.output}`);
  }
}

/** "npm test" has just built it. */
let isBuilt = process.env['VORN_TEST_SUMMARY'] !== undefined;

/** Starts the application as it is in the sources now. */
export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  if (!isBuilt) execFileSync(process.execPath, [join(root, 'bin/setup.mjs'), '--test'], { stdio: 'inherit' });
  isBuilt = true;
  const { builtinPackages, installedPackages } = options;
  // Most tests bring no packages, and are spared the two hundred modules that know how to place them.
  const packages = builtinPackages || installedPackages ? await import('./plugin-packages.ts') : undefined;
  const dist = builtinPackages && packages?.buildWithPackages(root, makeFolder(), builtinPackages);
  const application = new Application(options, await startDisplay(), dist ?? join(root, 'dist'));
  if (installedPackages) packages?.placeInstalledPackages(application.userData, installedPackages);
  return await startedOrGone(application);
}

async function startedOrGone(application: Application): Promise<Application> {
  try {
    await application.start();
    return application;
  } catch (error) {
    await application[Symbol.asyncDispose]();
    throw error;
  }
}
