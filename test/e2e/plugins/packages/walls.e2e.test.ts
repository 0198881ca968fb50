/** What an installed plugin can and cannot do, and what a person sees of it. */
import { execFileSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { appendFileSync, copyFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { NATIVE_MANIFEST, sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY } from '#core/main/plugin-host/runtime/containers/pages/container-session.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { cardOf, openPlugins, press } from '../../../driver/plugins.ts';
import { commandLine, processesWith } from '../../../driver/processes.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const SLOWLY = { timeout: 60_000 };
const LONG = 480_000;
/**
 * Relies on Linux. An ended process still counts as alive until its parent has reaped it.
 */
const isAlive = (pid: number): boolean => existsSync(`/proc/${pid}`);

/**
 * Manifest parts for a plugin that may run one fixed command, `git version`. As it takes no input
 * and drops the error stream, its text can be compared with what the same program prints when the
 * test runs it.
 */
const GIT = {
  nativeProfiles: [sampleNativeProfile()],
  nativeOperations: {
    tools: NATIVE_MANIFEST.nativeOperations!.tools,
    operations: [
      {
        id: 'version',
        tool: 'git',
        argv: [{ literal: 'version' }],
        effect: 'read',
        cwd: 'none',
        stdin: 'none',
        stdout: { mode: 'text' },
        stderr: { mode: 'discard' },
      },
    ],
  },
};

/**
 * Builds a variant of the `walls` sample and answers its folder. Deed `greet` of `roads` becomes
 * command `roads.greet`, titled `roads: greet` and activated by `onCommand:roads.greet`. `start`
 * looks for the title and `ask` for the id, so the two forms must stay in step with them.
 */
async function sample(id: string, deeds: readonly string[], more: object = {}, contributes: object = {}) {
  const commands = deeds.map((deed) => ({
    id: `${id}.${deed}`,
    title: `${id}: ${deed}`,
    ...(deed === 'relink' && { actionSlots: ['picker'] }),
  }));
  const activationEvents = commands.map((command) => `onCommand:${command.id}`);
  // `more` is spread last and can replace any field, even the whole of `contributes`. Further
  // contributions belong in the fourth argument, which keeps the commands.
  const changes = { id, name: id, activationEvents, contributes: { commands, ...contributes }, ...more };
  return (await bundleSamplePlugin('walls', makeProject(), changes as Partial<PluginManifest>)).folder;
}

/**
 * Steps on plugins by their id, for one application. It stores no state about them: pids and
 * containers are asked for anew, because a plugin gets another process when it is started again.
 */
class Plugins {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  card(id: string) {
    return cardOf(this.#application, id);
  }

  async show(): Promise<void> {
    const { page } = this.#application;
    // Looks before opening, so that a step can call this wherever the test happens to be.
    if (!(await page.getByRole('button', { name: 'Install from folder' }).isVisible())) {
      await openPlugins(this.#application);
    }
  }

  async press(name: string): Promise<void> {
    await press(this.#application, name);
  }

  async switchOn(...ids: string[]): Promise<void> {
    await this.show();
    for (const id of ids) {
      await this.card(id).getByRole('switch').check();
      // Waits for one plugin before switching on the next, so callers can use them all on return.
      await this.card(id).getByRole('button', { name: 'Reload' }).waitFor();
    }
  }

  /** So that nothing of them runs in the next test. */
  async switchOff(...ids: string[]): Promise<void> {
    await this.show();
    for (const id of ids) await this.card(id).getByRole('switch').uncheck();
    // Waits until no container is left at all, not just those of `ids`. A test must therefore name
    // whatever it switched on, or this runs into its timeout.
    await expect.poll(async () => (await this.capacity()).containers, SLOWLY).toEqual([]);
    // The process ends before the change is stored.
    for (const id of ids) await this.card(id).locator('[role=switch]:enabled:not(:checked)').waitFor(SLOWLY);
  }

  async decide(id: string, capability: string, button: 'Allow' | 'Revoke'): Promise<void> {
    await this.show();
    const row = this.card(id).locator(`[data-capability=${capability}]`);
    // A click on an open section would close it and hide the row.
    if (!(await this.card(id).locator('details[open]').count())) {
      await this.card(id).getByText('Permissions', { exact: true }).click();
    }
    await row.getByRole('button', { name: button }).click();
    // Granting asks for a confirmation, revoking does not.
    if (button === 'Allow') await this.#application.answer('Allow');
    await row.getByText(button === 'Allow' ? 'Allowed' : 'Denied').waitFor();
  }

  /**
   * Reads no outcome, unlike `ask`, so it also serves deeds that end their plugin before it could
   * answer.
   */
  async start(id: string, deed: string): Promise<void> {
    await new Editing(this.#application).run(`${id}: ${deed}`);
  }

  /** Runs a command, and answers what its notice says. */
  async ask(id: string, deed: string, meanwhile?: () => Promise<void>): Promise<unknown> {
    const { page } = this.#application;
    // The observer has to be in place before the command starts, or a short-lived notice could be
    // missed. Elements already on the page are remembered and skipped, so an older notice of the
    // same deed is not taken for the new answer. Elements with children are skipped as well, which
    // leaves the one that holds the text itself.
    await page.evaluate(`{
      globalThis.outcome = undefined;
      globalThis.observer?.disconnect();
      const known = new Set(document.querySelectorAll('*'));
      globalThis.observer = new MutationObserver(() => {
        for (const one of document.querySelectorAll('*')) {
          if (!known.has(one) && !one.children.length && one.textContent.includes('${id}.${deed} = ')) outcome = one.textContent;
        }
      });
      observer.observe(document.body, { childList: true, subtree: true });
    }`);
    await this.start(id, deed);
    // Runs while the command is still waiting, which lets a test answer a file picker that the
    // command has opened.
    await meanwhile?.();
    await expect.poll(() => page.evaluate('outcome'), SLOWLY).toBeDefined();
    // From `roads.greet = "here"` this parses `"here"`. An answer must not contain ` = ` itself,
    // as the text is cut there too.
    return JSON.parse((await page.evaluate<string>('outcome')).split(' = ')[1]!);
  }

  capacity(): Promise<PluginContainerCapacityReport> {
    return this.#application.page.evaluate('vorn.pluginContainerCapacity()');
  }

  /**
   * Compares the first plugin of a container. For a plugin that is not running the result is
   * undefined despite the `!`, and `pidOf` then throws, so let the plugin answer something first.
   */
  async containerOf(id: string) {
    return (await this.capacity()).containers.find(({ plugins }) => plugins[0]?.pluginId === id)!;
  }

  async pidOf(id: string): Promise<number> {
    return (await this.containerOf(id)).pid!;
  }

  /**
   * The answer comes first, as it shows that the plugin has a live process whose pid can be read.
   * Comparing two results tells whether the plugin was restarted in between.
   */
  async greet(id: string): Promise<number> {
    expect(await this.ask(id, 'greet')).toBe('here');
    return this.pidOf(id);
  }
}

/**
 * Deeds that are all expected to end their plugin for the same reason, an invalid message. They
 * run one after another in the plugin `unruly`.
 */
const UNRULY = ['garble', 'map', 'cycle', 'sparse', 'port', 'flood'];
/** Found out only after a while, so they do it side by side. */
const SLOW = { eater: 'eat', spinner: 'spin' };

/** Each test switches on its own plugins, and off again. */
const running = startOnce(async () => {
  const folder = makeFolder({ 'a.txt': 'text', 'typed.txt': '' });
  const accepted = join(makeFolder(), 'accepted');
  // Loaded through `NODE_OPTIONS` ahead of the application's own code. It appends the local port
  // of each connection that a Node server there accepts, one per line, which shows arrivals that
  // the plugin itself might not report.
  const watch = `import { subscribe } from 'node:diagnostics_channel';
    import { appendFileSync } from 'node:fs';
    subscribe('net.server.socket', ({ socket }) => appendFileSync(${JSON.stringify(accepted)}, socket.localPort + '\\n'));`;
  // Built side by side before the start, because the application is given them as it starts.
  // `walls` is missing here, since its test installs it by hand to meet the permission questions.
  const installedPackages = await Promise.all([
    sample('roads', ['greet', 'roads'], { capabilities: ['files-workspace', 'http'] }),
    sample('unruly', ['greet', ...UNRULY]),
    ...Object.entries(SLOW).map(([id, deed]) => sample(id, ['greet', deed])),
    ...['calm', 'first', 'second'].map((id) => sample(id, ['greet'])),
    sample('vcs', ['relink', 'status', 'unlink', 'launch'], { ...GIT, capabilities: ['exec'] }),
  ]);
  const application = await startApplication({
    folder,
    installedPackages,
    environment: { NODE_OPTIONS: `--import=${join(makeFolder({ 'watch.mjs': watch }), 'watch.mjs')}` },
  });
  // `accepted` reads the file afresh on each call, and throws as long as no connection has been
  // written to it.
  return Object.assign(application, { folder, accepted: () => readFileSync(accepted, 'utf8').trim().split('\n') });
});

test(
  'what is denied is refused in every family of calls, what is granted works, and both outlast a restart',
  async () => {
    const application = await running();
    const { folder } = application;
    const secretSlots = [
      { id: 'token', title: 'Token', kind: 'utf8-text', scope: 'project', cardinality: 'single', maxBytes: 256 },
    ];
    const settings = [{ key: 'file', title: 'File', type: 'string', default: join(folder, 'a.txt') }];
    const capabilities = ['files-workspace', 'secrets', 'exec'];
    // The three required capabilities are allowed below and `files-private` is denied, so the
    // first probe must list everything except `data`.
    const walls = await sample(
      'walls',
      ['probe'],
      { ...GIT, capabilities, optionalCapabilities: ['files-private'], secretSlots },
      { settings },
    );
    const plugins = new Plugins(application);
    await plugins.show();
    await plugins.press('Install from folder');
    await application.choose(walls);
    await application.answer('Allow');
    await application.answer('Deny');
    await plugins.switchOn('walls');
    // The probe answers the names of the calls that worked, in a fixed order. The file is opened
    // first so that there is an editor with a document to ask about, also after the restart.
    const probe = async () => {
      await new Editing(application).open('a.txt');
      return plugins.ask('walls', 'probe');
    };
    const files = ['root', 'path', 'snapshot', 'editor', 'document', 'problems'];
    expect(await probe()).toEqual([...files, 'secret', 'run', 'tool']);
    const pid = await plugins.pidOf('walls');
    await plugins.decide('walls', 'files-private', 'Allow');
    expect(await probe()).toEqual([...files, 'data', 'secret', 'run', 'tool']);
    // A granted permission takes effect in a new process, so the old pid must be gone.
    expect(await plugins.pidOf('walls')).not.toBe(pid);
    for (const capability of ['secrets', 'exec']) await plugins.decide('walls', capability, 'Revoke');
    // Without `secrets` and `exec` the names `secret`, `run` and `tool` drop out together, while
    // the file calls stay.
    expect(await probe()).toEqual([...files, 'data']);
    await plugins.decide('walls', 'files-workspace', 'Revoke');
    await application.takePicture('plugin-denied');
    expect(await probe()).toEqual(['data']);
    // Killed rather than closed, so the decisions must have been stored when they were made.
    await application.kill();
    await application.start();
    expect(await probe()).toEqual(['data']);
    await plugins.switchOff('walls');
  },
  LONG,
);

test(
  'no road leads from an installed plugin to a listener or to the host’s own port',
  async () => {
    const application = await running();
    const { folder, accepted } = application;
    let arrivals = 0;
    // Whatever arrives counts, even if it is dropped at once.
    const tcp = createServer((socket) => (arrivals++, socket.destroy())).listen(0);
    const udp = createSocket({ type: 'udp6' }, () => arrivals++).bind(0);
    onTestFinished(() => {
      tcp.close();
      udp.close();
    });
    // The ports are known only once both are listening.
    await Promise.all([once(tcp, 'listening'), once(udp, 'listening')]);
    const plugins = new Plugins(application);
    await plugins.switchOn('roads');
    await plugins.greet('roads');
    // Read after the greeting, so that connections made while the plugin started are not counted
    // against it.
    const before = accepted();
    const ports = [(tcp.address() as AddressInfo).port, udp.address().port];
    // Each entry is a host, a TCP port and a UDP port. The third puts a port on which the
    // application itself last accepted a connection in place of the test's own TCP port.
    const targets = [
      ['127.0.0.1', ...ports],
      ['localhost', ...ports],
      ['127.0.0.1', Number(before.at(-1)), ports[1]],
    ];
    // Must be written before the deed runs, as this file carries the targets to the plugin.
    writeFileSync(join(folder, 'job.json'), JSON.stringify(targets));
    // The number of tries matters as much as the empty list: a deed that tried nothing would also
    // find nothing open.
    expect(await plugins.ask('roads', 'roads')).toEqual({ tried: 39, open: [] });
    const { containerId } = await plugins.containerOf('roads');
    const walls = await application.page.evaluate(`vorn.automationContainerContainment('${containerId}')`);
    expect(walls).toMatchObject({ fetchBlocked: true, servedCsp: PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY });
    // Confirms the plugin's own report from the other side: neither listener was reached, and the
    // application accepted nothing new.
    expect({ arrivals, accepted: accepted() }).toEqual({ arrivals: 0, accepted: before });
    await plugins.switchOff('roads');
  },
  LONG,
);

test(
  'a plugin that misbehaves ends alone while typing goes on, its card says why, and it starts again',
  async () => {
    // A silent plugin can be noticed in more than one way, hence the alternatives.
    const [invalid, silent] = [
      /sent an invalid message/,
      /stopped responding|process has ended.*(no call in flight|unresponsive)/,
    ];
    const reasons: Record<string, RegExp> = {
      ...Object.fromEntries(UNRULY.map((cause) => [cause, invalid])),
      SIGKILL: /process has ended.*killed/,
      eat: /process has ended.*MiB of memory/,
      spin: silent,
      SIGSTOP: silent,
    };
    const codes: Record<string, RegExp> = {
      eat: /memory_exceeded/,
      spin: /cpu_exceeded|unresponsive/,
      SIGSTOP: /unresponsive/,
    };
    // Plugin id to cause. `first` has no slow deed, so it is frozen from outside: its process
    // stays but does nothing more, until the host finds out.
    const slow = { ...SLOW, first: 'SIGSTOP' };
    // What remains are the six unruly deeds and `SIGKILL`. Being quick to show, they can take
    // turns in one plugin.
    const others = Object.keys(reasons).filter((cause) => !Object.values(slow).includes(cause));
    const application = await running();
    const plugins = new Plugins(application);
    const editing = new Editing(application);
    await plugins.switchOn('unruly', ...Object.keys(slow), 'calm');
    const calm = await plugins.greet('calm');

    // Starts the trouble and returns without waiting for the end. The file is opened beforehand,
    // so that typing falls into the time in which the plugin misbehaves.
    async function misbehave(id: string, cause: string): Promise<number> {
      const pid = await plugins.greet(id);
      await editing.open('typed.txt');
      if (cause.startsWith('SIG')) process.kill(pid, cause);
      else await plugins.start(id, cause);
      await editing.type(`${cause} `);
      // The typed text must appear although the plugin is in trouble, which shows that the editor
      // does not wait for it.
      await editing.text.getByText(cause).waitFor();
      return pid;
    }
    async function endsAndStartsAgain(id: string, cause: string, pid: number): Promise<void> {
      await expect.poll(() => isAlive(pid), { ...SLOWLY, message: cause }).toBe(false);
      await plugins.show();
      const card = plugins.card(id);
      expect(await card.locator('.plugin-state:has(.v-error-text)').textContent(), cause).toMatch(reasons[cause]!);
      const listed = async () => (await plugins.capacity()).containers.map((row) => row.pid);
      // The end of the process and its removal from the report are separate events, so both are
      // waited for.
      await expect.poll(listed, SLOWLY).not.toContain(pid);
      // `unruly` ends several times in this test, so the latest diagnostic is the one that counts.
      const told = (await plugins.capacity()).diagnostics.findLast((one) => one.plugins.includes(id));
      if (codes[cause]) expect(told?.code).toMatch(codes[cause]);
      if (cause === 'eat') await application.takePicture('plugin-ended');
      // Needed before the next cause, which uses the same plugin again.
      await card.getByRole('button', { name: 'Reload' }).click();
      await card.getByText('Failed').waitFor({ state: 'detached' });
    }

    const waiting: [string, string, number][] = [];
    // All slow causes are set off before the first is waited for, so their waiting times overlap
    // instead of adding up.
    for (const [id, cause] of Object.entries(slow)) waiting.push([id, cause, await misbehave(id, cause)]);
    for (const one of waiting) await endsAndStartsAgain(...one);
    for (const cause of others) await endsAndStartsAgain('unruly', cause, await misbehave('unruly', cause));
    for (const id of ['unruly', ...Object.keys(slow)]) await plugins.greet(id);
    // The same pid as at the start shows that the bystander was not restarted along the way.
    expect(await plugins.greet('calm')).toBe(calm);
    await plugins.switchOff('unruly', ...Object.keys(slow), 'calm');
  },
  LONG,
);

test(
  'one of two plugins is stopped, and both run again after the window’s process was killed',
  async () => {
    const application = await running();
    const plugins = new Plugins(application);
    await plugins.switchOn('first', 'second');
    const [first, second] = [await plugins.greet('first'), await plugins.greet('second')];
    expect(first).not.toBe(second);
    const { containerId } = (await plugins.capacity()).containers.find(({ pid }) => pid === first)!;
    await plugins.press('Capacity');
    const row = application.page.locator('.plugin-capacity tr').filter({ hasText: String(first) });
    await row.getByRole('button', { name: 'Stop' }).click();
    await application.page.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
    await expect.poll(() => isAlive(first), SLOWLY).toBe(false);
    await application.takePicture('plugin-capacity-stopped');
    // The container has already gone, so stopping it a second time answers false.
    expect(await application.page.evaluate(`vorn.pluginContainerStop('${containerId}')`)).toBe(false);
    expect(await plugins.greet('second')).toBe(second);

    // The command alone brings the stopped plugin back, without a reload. Its new pid and the
    // unchanged one of `second` are what must vanish with the window.
    const containers = [await plugins.greet('first'), second];
    const bearer = await application.page.evaluate(
      'vorn.pluginsRuntimeList().then((all) => all.find(({ id }) => id === "first").principal)',
    );
    // Turns success or refusal of a call made as `first` into true or false, so the same principal
    // can be tried before and after the window is lost.
    const isHonoured = () =>
      application.page.evaluate(
        `vorn.pluginToolRelinkStatus(${JSON.stringify(bearer)}, 'git').then(() => true, () => false)`,
      );
    expect(await isHonoured()).toBe(true);
    const pages = processesWith(application.home).filter((pid) => commandLine(pid).includes('--type=renderer'));
    const windows = pages.filter((pid) => !containers.includes(pid));
    // Plugin containers are renderer processes too. Exactly two must have been left out, or the
    // loop below would kill a container directly and prove nothing about the window.
    expect(pages.length - windows.length).toBe(2);
    for (const pid of windows) process.kill(pid, 'SIGKILL');
    await expect.poll(() => containers.filter(isAlive), SLOWLY).toEqual([]);
    await application.join();
    // The principal belonged to the lost window, so it must be refused even though the plugin can
    // run again.
    expect(await isHonoured()).toBe(false);
    await plugins.greet('first');

    const loaded = await plugins.greet('second');
    // The timer lets `evaluate` return before the reload takes its page away, and `void` keeps the
    // timer's handle out of the result.
    await application.page.evaluate('void setTimeout(() => location.reload())');
    await expect.poll(() => isAlive(loaded), SLOWLY).toBe(false);
    await application.join();
    await plugins.greet('second');
    await plugins.switchOff('first', 'second');
  },
  LONG,
);

test(
  'a relinked tool runs until its program changes, and a damaged list of links is left alone',
  async () => {
    // A copy in a folder of its own, as the test changes the program later.
    const git = join(makeProject(), 'git');
    copyFileSync(program('git'), git);
    const printed = execFileSync(git, ['version'], { encoding: 'utf8' }).trim();
    const application = await running();
    const plugins = new Plugins(application);
    const relink = () => plugins.ask('vcs', 'relink', () => application.choose(git));
    await plugins.switchOn('vcs');
    // No file is chosen here, because the call is refused while `exec` is not granted.
    expect(await plugins.ask('vcs', 'relink')).toEqual({ failed: expect.stringContaining('“exec”') });
    await plugins.decide('vcs', 'exec', 'Allow');
    // From a line such as `git version 2.43.0` the pattern takes `2.43.0`.
    const bound = { bound: true, version: /\d[\d.]+/.exec(printed)![0] };
    expect(await relink()).toEqual(bound);
    expect(await plugins.ask('vcs', 'status')).toEqual(bound);
    expect(await plugins.ask('vcs', 'launch')).toBe(printed);
    // One more byte at the end is enough to make it a different program from the one that was
    // linked.
    appendFileSync(git, '\0');
    expect(await plugins.ask('vcs', 'launch')).toEqual({ failed: expect.stringContaining('tool_binding_changed') });
    expect(await plugins.ask('vcs', 'unlink')).toEqual({ unlinked: true });
    // With the link gone the changed copy no longer matters, and the tool runs as it did before.
    expect(await plugins.ask('vcs', 'launch')).toBe(printed);

    const links = join(application.userData, 'plugin-tool-relinks.json');
    writeFileSync(links, '{"format":');
    // The list is cut off in the middle of its JSON. Relinking must fail and leave those bytes as
    // they are, rather than write a new list over them.
    expect(await relink()).toEqual({ failed: 'tool_unreadable' });
    expect(readFileSync(links, 'utf8')).toBe('{"format":');
    // Takes the damaged list away, so that it does not stay behind in the shared application.
    rmSync(links);
    await plugins.switchOff('vcs');
  },
  LONG,
);
