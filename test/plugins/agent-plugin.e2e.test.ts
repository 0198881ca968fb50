/** An agent plugin in the whole application: private copies of the project, tasks of older versions, outside agents. */
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { ledgerRecord } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { inheritedDescriptors } from '#core/main/agents/containment/launch/inherited-descriptors.ts';
import { dataDirectory } from '#core/main/plugin-host/manager/data-locations.ts';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import { startOAuthServer } from '#test/agents/oauth-server.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { commitAll, git, makeFolder, makeProject } from '../driver/fixture.ts';
import { freePort } from '../driver/free-port.ts';
import { openPanel } from '../driver/plugins.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { AgentPanel, connectAgent, textOf } from './agent/outside.ts';
import { bundleAgentPlugin } from './agent/package.ts';
import { panelOf, PATIENT } from './agent/panel.ts';

/** With the controls of its private copy. */
class Copies extends AgentPanel {
  /**
   * The body runs at least once, since isShown starts as false. It goes on until the button for
   * opening a copy is visible, clicking Retry whenever that is offered instead.
   */
  override async open(): Promise<this> {
    const ofWindow = (name: string): Locator => this.page.getByRole('button', { name, exact: true }).first();
    const [wanted, retry] = [panelOf(this.page).getByRole('button', { name: 'Open copy' }), ofWindow('Retry')];
    for (let isShown = false; !isShown; isShown = await wanted.isVisible()) {
      // Either control ends the wait. The outer first() keeps the locator to one element even if
      // both are there, as Playwright refuses to act on a locator that matches several.
      await openPanel(ofWindow('Agents'), wanted.or(retry).first());
      // A machine that runs much else may take too long to start a plugin.
      if (await retry.isVisible()) await retry.click(PATIENT);
    }
    return this;
  }

  async fill(field: string, text: string): Promise<void> {
    await panelOf(this.page).getByLabel(field, { exact: true }).fill(text);
  }

  /** The panel may still be the one of the last project, and then closes. */
  async showsTasks(...tasks: readonly string[]): Promise<void> {
    // Opening is part of what is polled: after a change of project the panel can vanish between
    // two looks, and reading the tasks alone would then wait for a panel that nobody opens.
    const shown = async (): Promise<string[]> => {
      await this.open();
      return panelOf(this.page).getByLabel('Tasks', { exact: true }).getByRole('button').allTextContents();
    };
    await expect.poll(shown, PATIENT).toEqual(tasks);
  }

  /**
   * This returns once the command has started, not when it has ended. Tests that need its result
   * let the command write a marker file and wait for that.
   */
  async run(command: string): Promise<void> {
    await this.fill('Command', command);
    await this.press('Run in copy');
    await this.says('Copy', 'Run in copy: started');
  }

  /** Of the commit that the project stands at. */
  async openCopy(folder: string): Promise<void> {
    // The full hash is read from the project at the time of the call, so commits that earlier
    // tests made are taken into account.
    await this.fill('Base commit', git(folder, 'rev-parse', 'HEAD'));
    await this.press('Open copy');
    await this.says('Copy', 'Open copy: ready');
  }

  /** The next test finds its own copy by the same name. */
  async discard(): Promise<void> {
    await this.press('Discard copy');
    await this.says('Copy', 'Discard copy: closed');
  }
}

/**
 * These are for the changes that the agent makes later: a.txt gets a line, b.txt is deleted,
 * old.txt is moved with its text unchanged, and run.sh becomes executable.
 */
const FILES = { 'a.txt': 'one\n', 'b.txt': 'b\n', 'old.txt': 'a text that moves\n', 'run.sh': 'echo run\n' };

const OWNER = 'sample.agents';

/** Of the fifth version, which knew no actions, content, sessions or reviews. */
function fifthVersion(title: string): string {
  // Parts that are not named here are dropped. The result depends on nothing but the title and
  // ledgerRecord, and a test calls this again to compare it with the file on disk, so ledgerRecord
  // has to give the same record each time.
  const { task, events, attempts, contexts, effects, verifications, deliveries, recovery } = ledgerRecord();
  const named = { ...task, ownerPlugin: OWNER, presentation: { ...task.presentation, title } };
  const measured = { measurements: [], metricSummary: null, metricRevision: 0 };
  const record = { task: named, events, attempts, contexts, effects, verifications, deliveries, recovery, ...measured };
  return JSON.stringify({ schemaVersion: 5, ledgerRevision: 3, records: [record] });
}

function put(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

const call = async (agent: Client, name: string, text: string) =>
  textOf(await agent.callTool({ name, arguments: { text } }));

/**
 * The tests share this one application, its project and its home, so what one leaves behind is
 * there for the next: files, commits, settings and the open panel. A test that opens a copy has to
 * close it again.
 */
const running = startOnce(async () => {
  // The files are committed because a copy is opened at a commit. branch.txt is there for the test
  // that commits and pushes.
  const folder = commitAll(makeFolder({ ...FILES, 'branch.txt': 'one\n' }));
  const home = makeFolder({
    '.gitconfig': '[user]\nname = Ann\nemail = ann@example.org\n',
    // Only a tool that is there has its files changed.
    '.sample-agent/settings.json': '{}\n',
    '.sample-agent/skills/own.txt': '',
  });
  // A ledger that the plugin itself kept, as older versions let it.
  const kept = join(dataDirectory(join(home, '.config/Vorn'), OWNER, stateKey(folder)), 'tasks/ledger.json');
  // It is written before the application starts, so that the plugin's first start already finds
  // it.
  put(kept, fifthVersion('Imported'));
  // The port is built into the plugin's package and also returned, so that the tests' clients
  // connect to the same one.
  const port = await freePort();
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), port);
  // This stands in for the program that opens a browser: it writes the address it is given to
  // xdg-open.asked beside itself. The rename comes last, so a test that sees the file can read it
  // whole.
  const programs = makeFolder({ 'xdg-open': '#!/bin/sh\necho "$1" > "$0.part" && mv "$0.part" "$0.asked"\n' });
  chmodSync(join(programs, 'xdg-open'), 0o755);
  // The folder comes first in PATH, so its xdg-open is found before one that the machine has.
  const environment = { PATH: `${programs}:${process.env['PATH']}` };
  const application = await startApplication({ folder, home, environment, builtinPackages: [sample] });
  return { application, folder, home, kept, port, programs, [Symbol.asyncDispose]: endingWith(application, folder) };
});

test(
  'a ledger of an older version is upgraded, and one that the plugin itself kept is imported',
  { timeout: 300_000 },
  async () => {
    const { application, folder, kept } = await running();
    const panel = new Copies(application.page);
    // The whole list has to match, so this also waits until the import is done, which the check
    // for the new ledger file below relies on.
    await panel.showsTasks('1. Imported (running)');
    const ledgerOf = (project: string): string =>
      join(application.userData, 'agent-ledgers', OWNER, `${stateKey(project)}.json`);
    expect(existsSync(ledgerOf(folder))).toBe(true);

    const upgraded = makeProject({ 'upgraded.txt': 'two\n' });
    const old = fifthVersion('Upgraded');
    // The old ledger is put in place while the other project is open, so the change of project is
    // what makes the application read it.
    put(ledgerOf(upgraded), old);
    await application.changeProject(upgraded);
    await panel.showsTasks('1. Upgraded (running)');
    expect(JSON.parse(readFileSync(ledgerOf(upgraded), 'utf8'))).toMatchObject({ schemaVersion: 8, ledgerRevision: 3 });
    const copy = join(dirname(ledgerOf(upgraded)), 'rollback', `${stateKey(upgraded)}.schema-5.json`);
    expect(readFileSync(copy, 'utf8')).toBe(old);
    // Going back must show one task again: the source still lies in the plugin's directory, and a
    // second import would add to the list.
    await application.changeProject(folder);
    await panel.showsTasks('1. Imported (running)');
    expect(readFileSync(kept, 'utf8')).toBe(fifthVersion('Imported'));
  },
);

test('what Codex uses in a terminal is counted for its task', { timeout: 300_000 }, async () => {
  const { application, home } = await running();
  const copies = await new Copies(application.page).open();
  // The expected 42 tokens are the sum of these two, 40 and 2.
  const info = { total_token_usage: { input_tokens: 40, output_tokens: 2 } };
  const row = { type: 'event_msg', timestamp: 'NOW', payload: { type: 'token_count', info } };
  const record = `rollout-2026-01-01T00-00-00-${crypto.randomUUID()}.jsonl`;
  // The shell puts the time in when the command runs, not when the test builds it. With .999 the
  // time is the last millisecond of the current second, so it can't lie before the start of the
  // command. The row goes to descriptor 3, which the command opens on the record and which sleep
  // inherits.
  const told = `echo '${JSON.stringify(row)}' | sed "s/NOW/$(date -u +%Y-%m-%dT%H:%M:%S.999Z)/" >&3`;
  // The date is left to the shell as well. The same text is used for making the directory and for
  // opening the record.
  const folder = `${home}/.codex/sessions/$(date +%Y/%m/%d)`;
  // The tool names the session in its own record alone, and has it open while it works.
  await copies.fill('Command', `mkdir -p ${folder}; exec 3>>${folder}/${record}; ${told}; exec sleep 600`);
  await copies.press('Run as Codex');
  // Each look presses the button again, since the text shown is the answer to the last press. The
  // interval of a second keeps the presses apart.
  const usage = async (): Promise<string | null> => {
    await copies.press('Codex usage');
    return panelOf(application.page).getByLabel('Copy', { exact: true }).textContent();
  };
  await expect.poll(usage, { ...PATIENT, interval: 1000 }).toContain('42 tokens');
});

test('an agent works in a copy, and its reviewed changes reach the project', { timeout: 300_000 }, async () => {
  const { application, folder, home } = await running();
  // The project becomes a submodule of itself. Git refuses to clone a submodule from a local path
  // by default, hence the setting, which holds for this one command.
  git(folder, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', folder, 'module');
  symlinkSync('a.txt', join(folder, 'link'));
  // From here a.txt has three states: 'one' in the commit, a second line on disk, and soon a word
  // in the editor that is not saved. None of them may be lost when the agent's change arrives.
  writeFileSync(join(folder, 'a.txt'), 'one\nnot committed\n');
  const editing = new Editing(application);
  await editing.open('a.txt');
  // The editor has to show the text from disk before anything is typed into it.
  await editing.text.getByText('not committed').waitFor();
  await editing.type('unsaved ');
  // The status is not empty here, as it lists the submodule, the link and a.txt. What matters is
  // that it stays the same until something is applied.
  const before = git(folder, 'status', '--porcelain');

  const copies = await new Copies(application.page).open();
  await copies.openCopy(folder);
  // The marker lies in the home, outside the project and the copy, so the scan doesn't count it as
  // the agent's work.
  const done = join(home, 'done');
  // The scan reports these as replace, create, delete and rename, and the new mode of run.sh as a
  // replace although its text is the same.
  const work = 'echo two >> a.txt; echo new > new.txt; rm b.txt; mv old.txt moved.txt; chmod +x run.sh';
  // The long sleep keeps the terminal open, which the look at the host's descriptors below needs.
  await copies.run(`${work}; pwd > ${done}; sleep 600`);
  // Until the file is there the value is false, which fails the expectation and lets the poll go
  // on. The path shows that the command ran in the copy and not in the project.
  await expect.poll(() => existsSync(done) && readFileSync(done, 'utf8'), PATIENT).toContain('agent-workspaces');
  // What a sandboxed program would inherit from the host while a terminal is open.
  const held = [...inheritedDescriptors(application.host.pid)].filter(([, target]) => target.startsWith('/dev/'));
  expect(held).toEqual([]);
  expect(git(folder, 'status', '--porcelain')).toBe(before);
  await copies.press('Scan');
  await copies.says('Copy', 'replace a.txt, delete b.txt, rename moved.txt, create new.txt, replace run.sh');
  // A scan reads the copy and leaves the project as it was.
  expect(git(folder, 'status', '--porcelain')).toBe(before);

  await copies.press('Apply');
  const question = await (await application.dialog()).locator('body').innerText();
  for (const name of ['b.txt', 'moved.txt', 'new.txt', 'run.sh']) expect(question).toContain(name);
  expect(question).not.toContain('a.txt');
  // Declining keeps the copy and its review: Apply is pressed again below without a new scan.
  await application.answer('Cancel');
  await copies.says('Copy', 'workspace_review_declined');
  await copies.press('Apply');
  await application.answer('Apply');
  await copies.says('Copy', 'Apply: closed, applied');
  // The line that was not committed and the agent's line are both there, in this order.
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('one\nnot committed\ntwo\n');
  expect(readFileSync(join(folder, 'moved.txt'), 'utf8')).toBe(FILES['old.txt']);
  expect(['b.txt', 'old.txt'].filter((name) => existsSync(join(folder, name)))).toEqual([]);
  // The mask keeps the three execute bits, and one of them is enough.
  expect(statSync(join(folder, 'run.sh')).mode & 0o111).not.toBe(0);
  expect(readlinkSync(join(folder, 'link'))).toBe('a.txt');
  // The tab still has the typed word, although the file below it was written by the apply.
  await editing.tab(/a\.txt/).click();
  await expect.poll(() => editing.text.innerText()).toContain('unsaved one');

  await copies.open();
  // The base is not filled in again, since nothing was committed in between and HEAD is the same
  // commit.
  await copies.press('Open copy');
  await copies.says('Copy', 'Open copy: ready');
  await copies.run(`echo three > new.txt; echo again > ${done}`);
  // The marker is left from the first run, so its text is waited for and not its existence.
  await expect.poll(() => readFileSync(done, 'utf8'), PATIENT).toContain('again');
  await copies.press('Scan');
  // It is a replace and not a create, although new.txt was never committed. The copy therefore
  // starts with the project's files as they are on disk, not with those of the commit alone.
  await copies.says('Copy', 'awaiting-review, replace new.txt');
  // The agent didn't touch run.sh this time. A change to another file of the project is enough to
  // make the reviewed work stale, and Apply then ends without writing new.txt.
  writeFileSync(join(folder, 'run.sh'), 'saved by the person\n');
  await copies.press('Apply');
  await copies.says('Copy', 'workspace_input_stale');
  expect(readFileSync(join(folder, 'new.txt'), 'utf8')).toBe('new\n');
  await copies.discard();
});

test(
  'a tool that the plugin declares runs in the copy, and the scan finds what it wrote',
  { timeout: 300_000 },
  async () => {
    const { application, folder } = await running();
    const copies = await new Copies(application.page).open();
    await copies.openCopy(folder);
    await copies.press('Run tool in copy');
    await copies.says('Copy', 'Run tool in copy: started');
    // The copy's directory has a name that the test doesn't know, so the file is searched at any
    // depth. Exactly one may be found.
    const written = () => globSync(join(application.userData, 'agent-workspaces/**/signed.txt')).length;
    await expect.poll(written, PATIENT).toBe(1);
    await copies.press('Scan');
    await copies.says('Copy', 'awaiting-review, create signed.txt');
    await copies.discard();
  },
);

test(
  "an agent's work becomes a commit and a push, which move nothing of the person's",
  { timeout: 300_000 },
  async () => {
    const { application, folder, home, kept } = await running();
    const remote = makeProject();
    git(remote, 'init', '--quiet', '--bare');
    git(folder, 'remote', 'add', 'origin', remote);
    const base = git(folder, 'rev-parse', 'HEAD');
    // The branch, its commit, the index and the state of the working tree: together they tell
    // whether anything of the person's was moved. New branches and other refs don't show here, so
    // the agent's own may appear.
    const standing = (): string[] => [
      git(folder, 'symbolic-ref', 'HEAD'),
      git(folder, 'rev-parse', 'HEAD'),
      git(folder, 'ls-files', '--stage'),
      git(folder, 'status', '--porcelain'),
    ];
    const before = standing();
    const copies = await new Copies(application.page).open();
    await copies.openCopy(folder);
    const done = join(home, 'branched');
    await copies.run(`echo two > branch.txt; touch ${done}`);
    await expect.poll(() => existsSync(done), PATIENT).toBe(true);
    await copies.press('Scan');
    await copies.says('Copy', 'awaiting-review, replace branch.txt');

    // Another life of the application finds the copy again.
    await application.kill();
    await application.start();
    // The restart gives a new page, so a new panel is made for it and the old one is not used
    // again.
    const again = await new Copies(application.page).open();
    await again.press('Find copy');
    await again.says('Copy', 'Find copy: awaiting-review');
    // What was imported in the first one is not imported again.
    await again.showsTasks('1. Imported (running)');
    expect(readFileSync(kept, 'utf8')).toBe(fifthVersion('Imported'));
    await again.fill('Branch', 'agent/work');
    await again.press('Commit');
    await again.says('Copy', 'Commit: ');
    // The text 'Commit: ' alone doesn't tell success, so the branch is waited for in Git, and its
    // hash is then compared with the one the panel shows.
    await expect.poll(() => git(folder, 'branch', '--list', 'agent/work'), PATIENT).toContain('agent/work');
    const commit = git(folder, 'rev-parse', 'agent/work');
    await again.says('Copy', `Commit: ${commit}`);
    await again.press('Push');
    await again.says('Copy', `Push: ${commit}`);
    // The remote was empty before, so this also shows that no other ref was pushed along.
    expect(git(remote, 'for-each-ref', '--format=%(refname)')).toBe('refs/heads/agent/work');
    await again.press('Commit');
    await again.says('Copy', 'the branch agent/work already exists');

    // Somebody else moves a branch that the agent's work was to go on.
    git(folder, 'push', '--quiet', 'origin', `${base}:refs/heads/topic`);
    // The branch exists at the remote alone, and the second field names the commit at which it is
    // expected to stand.
    await again.fill('Branch', 'topic');
    await again.fill('Remote commit', base);
    await again.press('Commit');
    // There is no local branch to wait for here, so the test waits for a ref below refs/vorn.
    await expect.poll(() => git(folder, 'for-each-ref', 'refs/vorn'), PATIENT).not.toBe('');
    await again.says('Copy', 'Commit: ');
    // This makes a commit with the same tree on top of base without touching HEAD, the index or
    // the files, so the comparison of the standing at the end still holds.
    const other = git(folder, 'commit-tree', `${base}^{tree}`, '-p', base, '-m', 'Meanwhile');
    git(folder, 'push', '--quiet', 'origin', `${other}:refs/heads/topic`);
    await again.press('Push');
    await again.says('Copy', 'the remote branch moved after review');
    // The refused push left the other commit in its place.
    expect(git(remote, 'rev-parse', 'topic')).toBe(other);

    for (const repository of [folder, remote]) git(repository, 'fsck', '--strict');
    expect(standing()).toEqual(before);
    await again.discard();
  },
);

test(
  'a host that is killed while it applies leaves a choice, and each way is exact',
  { timeout: 500_000 },
  async () => {
    const { application, folder, home } = await running();
    // So many that the kill meets the apply at its work.
    const names = Array.from({ length: 300 }, (_, index) => `${1000 + index}.txt`);
    // The names run from 1000.txt to 1299.txt, so the pattern 1*.txt in the command below meets
    // all of them.
    for (const name of names) writeFileSync(join(folder, name), 'old\n');
    // The commit also takes in what earlier tests left in the project, so an empty status after
    // the rollback means that nothing of the apply remained.
    commitAll(folder);
    let copies = await new Copies(application.page).open();
    await copies.openCopy(folder);
    const done = join(home, 'written');
    // Besides the 300 replaced files there is one new file in two new directories, which a
    // rollback has to take away again.
    const work = 'for file in 1*.txt; do echo new > $file; done; mkdir -p 0/0; echo new > 0/0/0.txt';
    await copies.run(`${work}; touch ${done}`);
    await expect.poll(() => existsSync(done), PATIENT).toBe(true);
    // Two members mean that the apply stopped halfway, one that all files are in the same state.
    const textsIn = (): Set<string> => new Set(names.map((name) => readFileSync(join(folder, name), 'utf8')));

    const applyAndKill = async (): Promise<void> => {
      await copies.press('Scan');
      await copies.says('Copy', 'awaiting-review, create 0/0/0.txt, replace 1000.txt');
      await copies.press('Apply');
      await application.answer('Apply');
      // The third file is read about every millisecond, and the kill follows as soon as its text
      // has changed.
      while (readFileSync(join(folder, names[2]!), 'utf8') === 'old\n') await pause(1);
      // A process can't catch this signal, so the host gets no chance to finish or undo its work.
      application.host.kill('SIGKILL');
      await application.ended();
      // This proves that the kill came in time. Had all 300 files been written, the set would hold
      // 'new' alone and the test would fail instead of passing without a recovery.
      expect(textsIn()).toEqual(new Set(['new\n', 'old\n']));
      await application.kill();
      await application.start();
      // The variable that the rest of the test uses is set to the panel of the new page, which is
      // why it is declared with let.
      copies = await new Copies(application.page).open();
      await copies.press('Find copy');
      await copies.says('Copy', 'Find copy: recovery-required, continue-apply, rollback-apply');
    };
    await applyAndKill();
    await copies.press('Roll back');
    await copies.says('Copy', 'Roll back: awaiting-review');
    expect(git(folder, 'status', '--porcelain')).toBe('');
    // After the rollback the copy awaits review again, so the same work is scanned and applied a
    // second time, now for the other choice.
    await applyAndKill();
    await copies.press('Continue');
    await copies.says('Copy', 'Continue: closed, applied');
    expect(textsIn()).toEqual(new Set(['new\n']));
    // Git lists 300 changed files and one line for the untracked directory 0/, which it doesn't
    // open up: 301 in all.
    expect(git(folder, 'status', '--porcelain').split('\n').length).toBe(names.length + 1);
  },
);

test(
  'an outside agent calls the tools of the open project, as far as its token goes',
  { timeout: 400_000 },
  async () => {
    const { application, port } = await running();
    const panel = await new AgentPanel(application.page).open();
    await panel.press('Start gateway');
    await panel.says('Gateway', 'leader bind-complete serving');

    const full = await panel.token('full');
    const agent = await connectAgent(port, full);
    await expect.poll(async () => (await agent.listTools()).tools.map(({ name }) => name), PATIENT).toContain('echo');
    expect(await call(agent, 'remember', 'tea')).toBe('remember: tea');
    const ending = new AbortController();
    const pending = agent.callTool({ name: 'wait', arguments: {} }, undefined, { signal: ending.signal });
    // The call has to arrive before it is ended, or the cancellation would not meet a running
    // tool.
    await panel.says('Gateway', 'call wait');
    ending.abort('enough');
    // The reason given to abort is what the waiting client is rejected with.
    await expect(pending).rejects.toThrow('enough');
    await panel.says('Gateway', 'cancel');

    const reader = await connectAgent(port, await panel.token('read'));
    expect(await call(reader, 'echo', 'tea')).toBe('echo: tea');
    // The refusal comes back as the text of a result, not as an exception, while the same token
    // may call echo.
    expect(await call(reader, 'remember', 'tea')).toContain('tool_needs_full_access');

    await panel.press('New tokens');
    await panel.says('Gateway action', 'New tokens: done');
    // New tokens end the old ones at once: the connection itself is refused, before any tool is
    // called.
    await expect(connectAgent(port, full)).rejects.toMatchObject({ code: 401 });
    await panel.says('Gateway', 'leader bind-complete serving');
    expect(await call(await connectAgent(port, await panel.token('full')), 'echo', 'again')).toBe('echo: again');

    // What is stored tells no token, and the record of the owner is the person's alone.
    const journal = join(application.userData, 'machine-gateway.json');
    // The mask drops the bits for the type of file. What is left is reading and writing for the
    // owner alone.
    expect(statSync(journal).mode & 0o777).toBe(0o600);
    expect(application.output).not.toContain(full);
  },
);

test(
  'a server and a skill are registered once, and an agent gets them without the plugin',
  { timeout: 400_000 },
  async () => {
    await using server = await startOAuthServer();
    const { application, home } = await running();
    const { page } = application;
    const panel = await new AgentPanel(page).open();
    await page.getByLabel('Server address', { exact: true }).fill(server.url);
    await panel.press('Save server');
    await panel.says('Registry', 'Save server: done');
    await page.getByLabel('Server token', { exact: true }).fill('typed-secret');
    await panel.press('Save its token');
    await panel.says('Registry', 'Save its token: done');

    const settings = join(home, '.sample-agent/settings.json');
    // Pressing the button just proposes the change. The settings of the agent are written after
    // the person confirms it.
    const give = async (what: string): Promise<void> => {
      await panel.press(`Give ${what} to Claude`);
      await page.getByRole('button', { name: 'Apply changes' }).click(PATIENT);
      await panel.says('Registry', '"outcome":"applied"');
    };
    await give('server');
    // The agent's own settings hold the token in plain text, since it has to reach the server
    // without the plugin. The checks below are about the other places: the panel, the registry's
    // file and the output.
    expect(readFileSync(settings, 'utf8')).toContain('Bearer typed-secret');
    await panel.press('Save skill');
    await panel.says('Registry', 'Save skill: done');
    await give('skill');
    expect(readFileSync(join(home, '.sample-agent/skills/review/SKILL.md'), 'utf8')).toContain('Read it twice.');

    await panel.press('List registries');
    // The list names the credential that is stored but doesn't give its value.
    await panel.says('Registry', '"storedCredentials":["TOKEN"]');
    expect(await page.getByRole('status', { name: 'Registry' }).textContent()).not.toContain('typed-secret');
    const registry = join(application.userData, 'agent-mcp-registry');
    // If the directory is missing the value is false, so the comparison fails with a clear
    // difference instead of an exception.
    expect(existsSync(registry) && readdirSync(registry)).toEqual(['machine.json']);
    expect(readFileSync(join(registry, 'machine.json'), 'utf8') + application.output).not.toContain('typed-secret');
  },
);

test(
  'the person signs in at a server in their browser, and only the host learns the token',
  { timeout: 400_000 },
  async () => {
    await using server = await startOAuthServer();
    const { application, home, programs } = await running();
    const { page } = application;
    const panel = await new AgentPanel(page).open();
    await page.getByLabel('Server address', { exact: true }).fill(server.url);
    await panel.press('Save server');
    await panel.says('Registry', 'Save server: done');

    // The xdg-open script from the shared setup writes this file when it is asked to open an
    // address.
    const asked = join(programs, 'xdg-open.asked');
    const answer = async (choice: string): Promise<void> => {
      await panel.press('Sign in');
      const question = page.getByRole('dialog').filter({ hasText: 'MCP authorization' });
      // The dialog has to name the server before either choice is clicked.
      await question.getByText(server.url).waitFor(PATIENT);
      await application.takePicture('mcp-sign-in');
      await question.getByRole('button', { name: choice, exact: true }).click();
    };
    await answer('Cancel');
    await panel.says('Registry', 'Sign in: {"ok":false,"code":"mcp_oauth_declined"}');
    // After a refusal no browser was opened and the server gave out no token. The first holds just
    // as long as no earlier test had an address opened, since the file is not removed.
    expect([existsSync(asked), server.tokens()]).toEqual([false, []]);

    await answer('Sign in');
    await expect.poll(() => existsSync(asked), PATIENT).toBe(true);
    const signIn = new URL(readFileSync(asked, 'utf8').trim());
    // Whoever doesn't know the state of this sign-in can't end it with an account of their own.
    const redirect = new URL(signIn.searchParams.get('redirect_uri')!);
    // The foreign answer is turned away but doesn't end the sign-in, as the real one succeeds
    // right after it.
    expect((await fetch(`${redirect}?code=foreign&state=guessed`)).status).toBe(404);
    // The server lets everybody in at once, and sends the browser back.
    expect(await (await fetch(signIn)).text()).toContain('You can close this page');
    await panel.says('Registry', 'Sign in: {"ok":true}');
    // The server tells the test which token it gave out, so the checks below can look for its
    // exact text.
    const [token] = server.tokens();

    await panel.press('Give server to Claude');
    await page.getByRole('button', { name: 'Apply changes' }).click(PATIENT);
    await panel.says('Registry', '"outcome":"applied"');
    const given = readFileSync(join(home, '.sample-agent/settings.json'), 'utf8');
    expect(given).toContain(`Bearer ${token}`);
    expect(await page.getByRole('status', { name: 'Registry' }).textContent()).not.toContain(token);
    await panel.press('List registries');
    await panel.says('Registry', '"storedCredentials":["TOKEN"]');
    expect(await page.getByRole('status', { name: 'Registry' }).textContent()).not.toContain(token);
    const stored = readFileSync(join(application.userData, 'agent-mcp-registry/machine.json'), 'utf8');
    // Both places are searched at once: the registry's file and everything that the application
    // printed.
    expect(stored + application.output).not.toContain(token);
  },
);

// The last one, since it kills the application that they share.
test(
  'a second instance reaches the first one’s gateway, and takes over when that is killed',
  { timeout: 900_000 },
  async () => {
    const { application: first, port, folder } = await running();
    const owner = await new Copies(first.page).open();
    await owner.openCopy(folder);
    await owner.press('Tidy every minute');
    await owner.press('Start gateway');
    // The first instance has to serve already before the second starts its gateway, or the roles
    // could be the other way round.
    await owner.says('Gateway', 'leader bind-complete serving');
    await using second = await first.startAnother(makeProject({ 'second.txt': '' }));
    const follower = await new AgentPanel(second.page).open();
    await follower.press('Start gateway');
    await follower.says('Gateway', 'follower compatible-leader serving');

    // Each instance gives out its own token, yet both clients connect to the same port, which the
    // first one holds.
    const [one, two] = [await owner.token('full'), await follower.token('full')];
    expect(await call(await connectAgent(port, one), 'echo', 'one')).toBe('echo: one');
    expect(await call(await connectAgent(port, two), 'echo', 'two')).toBe('echo: two');
    // The call shows up in the instance whose token was used, so the leader passes the second call
    // on to its follower.
    await owner.says('Gateway', '"one"');
    await follower.says('Gateway', '"two"');

    // What the first one works with is left to it by the start of the second.
    await owner.press('Scan');
    await owner.says('Copy', 'Scan: awaiting-review');
    // The tidying may run in either instance, so one of the two is enough, and this fails only if
    // both time out. Two and a half minutes leave room for two turns of a task that runs every
    // minute.
    await Promise.any([owner, follower].map((panel) => panel.says('Tidied', 'tidy ran', { timeout: 150_000 })));

    // The first one can't hand anything over, so the second has to notice by itself that the
    // gateway is gone.
    first.host.kill('SIGKILL');
    await follower.says('Gateway', 'leader bind-complete serving');
    // The follower's token from before the takeover still works. Each look connects anew, so
    // attempts that fail in the meantime are simply repeated.
    await expect.poll(async () => call(await connectAgent(port, two), 'echo', 'three'), PATIENT).toBe('echo: three');
  },
);
