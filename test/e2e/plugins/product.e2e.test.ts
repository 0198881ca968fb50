/** What the product's own plugins may do: use the host's services, and change another tool's files. */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { useFileLeaseDirectory } from '#core/main/filesystem/durable/lease-file.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import { createPluginHostServiceEffectJournalStore } from '#core/main/plugin-host/services/calls/effect-store.ts';
import { ApplicationInstances } from '#core/main/workspace/instances.ts';
import { standInRuntime } from '#product/main/managed-runtime/testing.ts';
import { NO_ANSWER, startFakeQuorvane } from '#product/main/quorvane/testing.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder, makeProject } from '../../driver/fixture.ts';
import { cardOf, openPlugins } from '../../driver/plugins.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleCompanion } from '../../plugins/companion/package.ts';
import { openCompanion } from '../../plugins/companion/panel.ts';
import { bundleConfigTool, TOOL_FILES, TOOL_PROJECT_FILE } from '../../plugins/configuration/tool.ts';
import { program } from '../../program.ts';

/**
 * Given as the options of a test: 300,000 ms is five minutes. Tests without it pass their own
 * limit as the last argument.
 */
const long = { timeout: 300_000 };

/** A change that a plugin had asked of a host service, and that the application never heard the end of. */
const effect = {
  installationId: 'gone',
  packageDigest: `sha256:${'a'.repeat(64)}`,
  catalogueDigest: `sha256:${'a'.repeat(64)}`,
  sourceRevision: mintPluginRefHandle(),
  localId: 'wiki',
  operationId: 'publish',
  effect: 'write',
  idempotencyKey: mintPluginRefHandle(),
  input: null,
} as const;

/**
 * Opens the journal of host service effects in the user data folder below `home`. It is called
 * twice on the same home: before the application starts, to leave a record there, and after the
 * person has settled it, to read what became of that record. The folder exists the second time,
 * which `recursive` lets pass.
 */
function openEffects(home: string) {
  const userData = join(home, '.config/Vorn');
  mkdirSync(userData, { recursive: true });
  useFileLeaseDirectory(makeFolder());
  const instances = new ApplicationInstances(userData, () => false);
  const store = createPluginHostServiceEffectJournalStore(userData);
  return { instances, journal: new PluginHostServiceEffectJournal({ store, instances }) };
}

/**
 * What the files hold before the tool touches them. Each has a comment and values that an
 * insertion must leave alone. The JSON also has a byte order mark, CRLF line ends and an `mcp`
 * object already in use, and in the TOML another table follows `[mcp]`, so an entry has to go into
 * the middle. Tests compare whole files with these strings, so a changed blank or line end fails
 * them.
 */
const TEXTS: Record<keyof typeof TOOL_FILES, string> = {
  json: '\ufeff{\r\n  // Mine.\r\n  "theme": "dark",\r\n  "mcp": {\r\n    "mine": 1\r\n  }\r\n}\r\n',
  toml: '# Mine.\nname = "x"\n\n[mcp]\nmine = 1\n\n[server]\nport = 1\n',
  yaml: '# Mine.\nname: x\nmcp:\n  mine: 1\nlist:\n  - 1\n',
  env: '# Mine.\nTOKEN="a b"\n',
};
/**
 * `Object.keys` is typed as `string[]`, hence the cast.
 */
const ids = Object.keys(TOOL_FILES) as (keyof typeof TOOL_FILES)[];

/**
 * The sample "companion" with all that it uses: the services, an agent for keys, and a stand-in for the runtime of
 * agents. Beside it the sample "tool", with the files that it changes.
 */
const running = startOnce(async () => {
  // Collects what has to be ended. If a later step throws, `await using` disposes what was
  // registered so far, in reverse order.
  await using ends = new AsyncDisposableStack();
  const home = makeFolder();
  const { journal, instances } = openEffects(home);
  // A key that the journal has not seen gives `started`. The first test begins the same effect
  // again and gets `replay`, since the record is then in the store.
  const start = journal.begin(effect);
  if (start.outcome !== 'started') throw new Error(start.outcome);
  // Marked as sent, but no result is ever recorded for it here. That is the state a crash leaves
  // behind, and what makes the outcome unknown.
  journal.markDispatched(start.record);
  // The instance that began the effect has to be gone before the application starts, so that the
  // record belongs to nobody who is still at work on it.
  instances.dispose();
  const quorvane = await startFakeQuorvane(home, undefined, (end) => ends.defer(end));
  const socket = join(home, 'agent');
  // The agent comes in the same package.
  const sshKeygen = program('sshKeygen');
  // `-D` keeps the agent in the foreground, so that killing this child ends the agent itself. `-a`
  // sets the socket that the application and `ssh-add` are both given.
  const agent = spawn('ssh-agent', ['-D', '-a', socket], { stdio: ['ignore', 'pipe', 'inherit'] });
  ends.defer(() => void agent.kill());
  // The agent prints its socket once it listens there. Without this wait, `ssh-add` could come
  // before the socket exists.
  await once(agent.stdout, 'data');
  const runtime = standInRuntime(home);
  const identity = join(home, 'runtime.json');
  writeFileSync(identity, JSON.stringify(runtime));
  const toolFolder = join(home, '.tool');
  mkdirSync(toolFolder);
  // The mode is not the usual one on purpose: a test checks that a replaced file still has 0o640.
  for (const id of ids) writeFileSync(join(toolFolder, TOOL_FILES[id]), TEXTS[id], { mode: 0o640 });
  // With the first state committed, `git diff` and `git status` can show exactly what a command
  // has changed in the folder.
  commitAll(toolFolder);
  const project = makeFolder({ 'a.txt': 'a\n' });
  // Registered last, so it is disposed of first: the application ends while the agent is still
  // there.
  const application = ends.use(
    await startApplication({
      folder: project,
      home,
      builtinPackages: [await bundleCompanion(makeFolder()), await bundleConfigTool()],
      parameters: [`--vorn-home=${home}`],
      environment: { SSH_AUTH_SOCK: socket, VORN_E2E_MANAGED_RUNTIME_IDENTITY: identity },
    }),
  );
  // The whole environment of the `ssh-add` calls. They reach the agent started above and not that
  // of whoever runs the tests.
  const env = { SSH_AUTH_SOCK: socket, PATH: process.env['PATH'] };
  // Success hands the duty to end everything over to the returned object. Without `move`, the
  // application and its helpers would be disposed of as soon as this function returns.
  const started = ends.move();
  return {
    application,
    project,
    toolFolder,
    quorvane,
    runtime,
    /** Makes the only key in the home folder; the agent has none. */
    makeKey(passphrase: string): void {
      const file = join(home, '.ssh/boat');
      // `ssh-keygen` asks before it overwrites a key, and nobody is there to answer.
      rmSync(join(home, '.ssh'), { recursive: true, force: true });
      mkdirSync(join(home, '.ssh'));
      // An empty passphrase makes a key that is not encrypted. The comment `boat` is what `ssh-add
      // -l` prints for the key, and what the tests look for.
      execFileSync(sshKeygen, ['-q', '-t', 'ed25519', '-C', 'boat', '-N', passphrase, '-f', file]);
      // Takes out the keys that an earlier test has added, so that `boat` in the list means this
      // key.
      execFileSync('ssh-add', ['-q', '-D'], { env });
    },
    // `ssh-add -l` exits with 1 when the agent has no keys. `spawnSync` returns the output even
    // then, where `execFileSync` would throw.
    keys: () => spawnSync('ssh-add', ['-l'], { env, encoding: 'utf8' }).stdout,
    [Symbol.asyncDispose]: () => started.disposeAsync(),
  };
});

/** A test before may have ended it. */
async function runningAgain() {
  const all = await running();
  if (!all.application.isRunning) await all.application.start();
  return all;
}

/** The panel of the sample "companion". */
async function open() {
  const all = await runningAgain();
  all.quorvane.requests.length = 0;
  return { ...all, ...(await openCompanion(all.application)) };
}

/** The person says in the settings what came of a change with an unknown outcome. */
async function settle(application: Application, change: RegExp): Promise<void> {
  const { page } = application;
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: change });
  await row.waitFor();
  await application.takePicture('host-service-effects');
  // The button in the row opens a dialog whose button has the same name, so each click is bound to
  // its own container.
  await row.getByRole('button', { name: 'It was made' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'It was made' }).click();
  // The row goes once the answer is taken in. A caller may look at the journal or try again only
  // after that.
  await row.waitFor({ state: 'detached' });
}

test(
  'an unknown outcome stands in the settings after a crash, and a retry of a settled one changes nothing',
  long,
  async () => {
    const { application } = await running();
    await settle(application, /A removed plugin, wiki: publish/);
    // Begins the effect with the same key, straight on the journal in the application's home. It
    // comes back as a `replay` of the settled record instead of `started`, so nothing is sent
    // again. The result stays `outcome-unknown` even though the person said that it was made.
    expect(openEffects(application.home).journal.begin(effect)).toMatchObject({
      outcome: 'replay',
      record: { state: 'settled', result: { outcome: 'outcome-unknown' } },
    });
  },
);

test('a key goes to the running agent once the person agrees', long, async () => {
  const { application, makeKey, keys, press, says } = await open();
  makeKey('');
  await press('Add keys');
  await application.page.getByRole('button', { name: 'Add key', exact: true }).click();
  await says('boat: ok');
  // Asks the agent itself, not only the panel that reports `ok`.
  expect(keys()).toContain('boat');
});

test('a key with a passphrase is finished in a terminal, where the person types it', long, async () => {
  const { application, makeKey, keys, press } = await open();
  const { page } = application;
  makeKey('low tide');
  await press('Add keys');
  await page.getByRole('button', { name: 'Add key', exact: true }).click();
  await page.getByRole('button', { name: 'Open terminal', exact: true }).click({ timeout: 60_000 });
  const shown = () => page.locator('.xterm-rows').allTextContents();
  await expect.poll(shown, { timeout: 60_000 }).toContainEqual(expect.stringMatching(/Enter passphrase for .*boat/));
  // The prompt is open and the passphrase not yet typed, so the key must not be in the agent yet.
  expect(keys()).not.toContain('boat');
  await application.takePicture('ssh-passphrase');
  await page.bringToFront();
  await page.keyboard.type('low tide');
  await page.keyboard.press('Enter');
  // The terminal works on its own after Enter, so the list is asked until the key is there.
  await expect.poll(keys, { timeout: 30_000 }).toContain('boat');
  await expect.poll(shown).toContainEqual(expect.stringMatching(/Identity added/));
});

test('a call under way ends when the person withdraws the permission', long, async () => {
  const { application, quorvane, press } = await open();
  // The request arrives and gets no answer, which keeps the call open for as long as the test
  // needs. `waiting` counts such requests.
  quorvane.state.reply = () => NO_ANSWER;
  await press('Read');
  await expect.poll(() => quorvane.state.waiting, { timeout: 60_000 }).toBe(1);
  await openPlugins(application);
  const card = cardOf(application, 'sample.companion');
  await card.getByText('Permissions', { exact: true }).click();
  const permission = card.locator('[data-capability=host-service]');
  // The wait that follows is shorter than the call's own limit: a count of 0 within 15 seconds
  // comes from the withdrawal, not from the call running out of time.
  await permission.getByRole('button', { name: 'Revoke' }).click();
  // The call itself has 20 seconds.
  await expect.poll(() => quorvane.state.waiting, { timeout: 15_000 }).toBe(0);
  await permission.getByText('Denied').waitFor();
  // Later tests use the same application and plugin, so the permission is given back.
  await permission.getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission.getByText('Allowed').waitFor();
});

test(
  "nothing of an agent's session outlives a killed application, and a write with one key arrives once over it",
  long,
  async () => {
    const { application, quorvane, runtime, press, says } = await open();
    // The write will reach the server but get no answer, so its outcome is still open when the
    // application is killed.
    quorvane.state.reply = () => NO_ANSWER;
    await press('Start');
    await says(/Start: .*"running":true/);
    await press('Models');
    await says(/Models: .*local\/small/);
    await press('Config');
    await says(/Config: .*runtime_route_refused/);
    await press('Session');
    const shown = () => application.page.locator('.xterm-rows').allTextContents();
    await expect.poll(shown, { timeout: 30_000 }).toContainEqual(expect.stringMatching(/view of http.*ses_1/));
    await press('Write once');
    // The first write has to have arrived before the button is pressed again. The second press has
    // the same key and must not send another request, which the count at the end of the test
    // shows.
    await expect.poll(() => quorvane.requests.length, { timeout: 60_000 }).toBe(1);
    await press('Write once');

    // `-f` searches whole command lines, so it finds the processes started from the runtime's
    // folder. `pgrep` exits with 1 when there are none, and then this line throws.
    const listed = execFileSync(program('pgrep'), ['-f', runtime.root], { encoding: 'utf8' });
    // One process ID per line: `"12\n34\n"` becomes `[12, 34]`. Without `trim`, the last line end
    // would add an empty string, which `Number` turns into 0.
    const processes = listed.trim().split('\n').map(Number);
    expect(processes.length).toBeGreaterThan(0);
    await application.kill();
    // The IDs were taken before the kill, so this follows those very processes to their end. They
    // get 15 seconds, as they may end a little after the application.
    await expect.poll(() => processes.filter(isProcessAlive), { timeout: 15_000 }).toEqual([]);
    await application.start();

    // After the restart the cut-off write stands in the settings as one with an unknown outcome.
    // Once it is settled, a third press is answered from the record, and the server has still seen
    // a single request.
    await settle(application, /memory: write/);
    const again = await openCompanion(application);
    await again.press('Write once');
    await again.says(/Write once: .*outcome-unknown/);
    expect(quorvane.requests).toHaveLength(1);
  },
);

/** All that the commands of the sample "tool" have answered and still shows. */
async function saidIn({ page }: Application): Promise<string> {
  // Answers begin with a number, as in `3: …`. They are joined into one string, so that a caller
  // sees a new answer as a change of that string.
  return (await page.getByText(/^\d+: /).allTextContents()).join();
}

/** What a person does with the sample "tool". */
async function openTool() {
  const { application, project, toolFolder: folder } = await runningAgain();
  const file = (id: keyof typeof TOOL_FILES) => join(folder, TOOL_FILES[id]);
  const run = (title: string) => new Editing(application).run(title);
  const said = () => saidIn(application);
  return {
    application,
    project,
    folder,
    git: (...args: string[]) => execFileSync(program('git'), ['-C', folder, ...args], { encoding: 'utf8' }),
    file,
    /**
     * Runs a command until its question, or what else it opens, is there. Right after the start the targets may not be
     * known. Never again before it has answered: a second one would come while the person types.
     */
    async ask(title: string, opened = application.page.getByRole('dialog')): Promise<void> {
      // Up to ten attempts. When a command answers `failed` and opens nothing, the next attempt
      // runs it again. When something has opened, or an answer came without `failed`, the loop
      // ends in a last wait for `opened`.
      for (let attempt = 0; attempt < 10; attempt += 1) {
        // Read before the command runs, or a quick answer would already be part of `before` and go
        // unnoticed.
        const before = await said();
        await run(title);
        const isOver = async () => (await opened.isVisible()) || (await said()) !== before;
        // A time-out is swallowed here, because the check below decides whether to wait further,
        // to try again or to give up.
        await expect
          .poll(isOver, { timeout: 60_000 })
          .toBe(true)
          .catch(() => {});
        if ((await opened.isVisible()) || !(await said()).includes('failed'))
          return opened.waitFor({ timeout: 60_000 });
      }
      throw new Error(`Nothing opened: ${await said()}`);
    },
    // Has the shape of `TEXTS`, so one `toEqual` compares all four files.
    texts: () => Object.fromEntries(ids.map((id) => [id, readFileSync(file(id), 'utf8')])),
    // Shows whether a temporary file or a backup was left beside the four files. The `.git` folder
    // comes from the set-up.
    names: () => readdirSync(folder).filter((name) => name !== '.git'),
    run,
    /** Runs a command that asks nothing, until it has said what came of it. */
    async tell(title: string): Promise<void> {
      const before = await said();
      await run(title);
      await expect.poll(said, { timeout: 60_000 }).not.toBe(before);
    },
    press: (name: string) => application.page.getByRole('dialog').getByRole('button', { name, exact: true }).click(),
    says: (text: string) =>
      application.page.getByText(text).filter({ visible: true }).first().waitFor({ timeout: 90_000 }),
  };
}

test('entries come into four files after one question, and go again without a trace', async () => {
  const { application, git, names, file, texts, tell, ask, press, says } = await openTool();
  await ask('Tool: Add entries');
  await application.page.getByRole('dialog').getByText('Update external application configuration?').waitFor();
  await application.takePicture('config-question');
  // The question is still open, so nothing may have been written.
  expect(texts()).toEqual(TEXTS);
  await press('Apply changes');
  await says('"outcome":"applied"');
  // Character by character, nothing is gone.
  const diff = git('diff', '-U0', '--word-diff=porcelain', '--word-diff-regex=.').split('\n');
  // In this format removed text stands on lines that begin with `-`. The pattern leaves out the
  // file header `---`. With every character counted as a word, an insertion in the middle of a
  // line gives no such line, while one lost blank would.
  expect(diff.filter((line) => /^-(?!--)/.test(line))).toEqual([]);
  // The mark of the owner has a blank after the colon in some formats and none in others.
  for (const text of Object.values(texts())) expect(text).toMatch(/vorn-owner: ?tool/);
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());
  // The mask drops the bits for the type of file: 0o100640 becomes 0o640.
  expect(statSync(file('env')).mode & 0o777).toBe(0o640);

  // The same key asks nothing and writes nothing.
  const before = statSync(file('json')).mtimeMs;
  // `tell` waits for a new answer. The text looked for next is already on the page from the first
  // run, so it would not show by itself that this run is over.
  await tell('Tool: Add entries');
  await says('"outcome":"applied"');
  // Even writing the same text again would have moved this time on.
  expect(statSync(file('json')).mtimeMs).toBe(before);

  // The tool writes its file while the question is open.
  await ask('Tool: Change entries');
  await application.page.getByRole('dialog').waitFor();
  const edited = `${readFileSync(file('toml'), 'utf8')}more = 2\n`;
  // Read before the outside edit. The expected state is then these texts with `toml` replaced: one
  // stale file stops the change in all four.
  const others = texts();
  writeFileSync(file('toml'), edited);
  await press('Apply changes');
  await says('failed: config_target_stale');
  expect(texts()).toEqual({ ...others, toml: edited });
  // Takes the outside edit back, so that after the removal the files can be compared with `TEXTS`.
  writeFileSync(file('toml'), others['toml']!);

  await ask('Tool: Remove entries');
  await press('Apply changes');
  await says('"outcome":"applied"');
  // Two checks at once: the texts are those from the start, and git reports neither a changed nor
  // an added file.
  expect([texts(), git('status', '--porcelain')]).toEqual([TEXTS, '']);
}, 300_000);

/** The tool's connection in a project. */
function connectionIn(application: Application, folder: string) {
  // Works on one window and one project folder. `file` and `entry` look at the disk, the rest at
  // the page, and the two need not belong together: a window can move to another project.
  const { page } = application;
  const file = join(folder, TOOL_PROJECT_FILE);
  return {
    file,
    entry: () => (existsSync(file) ? /"vorn": "http:[^"]*"/.exec(readFileSync(file, 'utf8'))?.[0] : undefined),
    notices: () => page.getByText('Vorn added its entry to Tool settings'),
    // Runs a command until there is a new answer or a dialog, and returns all answers still shown,
    // not just the newest.
    async run(title: string): Promise<string> {
      const before = await saidIn(application);
      await new Editing(application).run(title);
      await expect
        .poll(async () => (await saidIn(application)) !== before || (await page.getByRole('dialog').isVisible()))
        .toBe(true);
      return saidIn(application);
    },
    async decide(button: string): Promise<void> {
      const question = page.getByRole('dialog', { name: 'Configure external-app automation' });
      // Each round of the poll runs the command once more and then looks for the question, as the
      // first runs may come too early to open it.
      await expect
        .poll(async () => (await this.run('Tool: Connect projects'), question.isVisible()), { timeout: 120_000 })
        .toBe(true);
      await application.takePicture(`automation-question-${button}`);
      await question.getByRole('button', { name: button, exact: true }).click();
      await question.waitFor({ state: 'hidden' });
    },
  };
}

test('an automation writes into each project once it is allowed, and not any more once it is not', async () => {
  const { application, project: folder } = await openTool();
  const other = makeProject({ 'b.txt': 'b\n' });
  // This project already has the tool's file, with a comment and a value that must outlast the new
  // entry.
  writeFileSync(join(other, TOOL_PROJECT_FILE), '{\n  // Mine.\n  "theme": "dark"\n}\n');
  const first = connectionIn(application, folder);
  await expect.poll(() => first.run('Tool: Tell of the connection'), { timeout: 120_000 }).toContain('"state":"off"');
  expect(first.entry()).toBeUndefined();

  await first.decide('Enable');
  await expect.poll(first.entry, { timeout: 60_000 }).toContain('http://127.0.0.1:4100/mcp#');
  // It holds a token.
  expect(statSync(first.file).mode & 0o777).toBe(0o600);
  await first.notices().first().waitFor();
  // The wait above only shows that there is a notice. The count rules out a second one.
  expect(await first.notices().count()).toBe(1);
  await application.takePicture('automation-notice');

  // Nobody is asked in the second window: what was allowed in the first one holds for this project
  // too.
  await using second = await application.startAnother(other);
  const elsewhere = connectionIn(second, other);
  await expect.poll(elsewhere.entry, { timeout: 120_000 }).toBeDefined();
  await elsewhere.notices().first().waitFor();
  expect(await elsewhere.notices().count()).toBe(1);
  // Each project gets an entry of its own, not a copy of the other's.
  expect(elsewhere.entry()).not.toBe(first.entry());
  expect(readFileSync(elsewhere.file, 'utf8')).toContain('// Mine.\n  "theme": "dark"');

  // Whoever moves a window to a project brings the entry there too.
  rmSync(first.file);
  // The file in the first project has just been deleted, so an entry found there afterwards was
  // written since.
  await second.page.locator('#titlebar-project').click();
  await second.page.locator('.quick-pick-overlay').getByText(basename(folder)).first().click();
  await second.page.getByRole('dialog').getByRole('button', { name: 'In its place' }).click();
  await expect.poll(first.entry, { timeout: 60_000 }).toBeDefined();

  // The second window takes the permission back. The first application is then killed and started
  // again, and it must find the automation off as well.
  await elsewhere.decide('Disable');
  rmSync(first.file);
  await application.kill();
  await application.start();
  const again = connectionIn(application, folder);
  await expect.poll(() => again.run('Tool: Tell of the connection'), { timeout: 120_000 }).toContain('"state":"off"');
  // With the automation off, the start has neither made the deleted file again nor shown a notice.
  expect([existsSync(first.file), await again.notices().count()]).toEqual([false, 0]);
}, 600_000);

/** Runs `act` as soon as the first of the files has been replaced. */
function afterFirstChange(folder: string, name: string, act: () => void): void {
  // Watches the folder, because a watch on the file itself can lose it when another file is
  // renamed into its place. It has to be set up before the change is confirmed. Closing comes
  // first, so that further events for the same name do not run `act` again.
  const watcher = watch(folder, (_event, changed) => {
    if (changed !== name) return;
    watcher.close();
    act();
  });
}

test('a change that fails in the middle is taken back, and one that a crash cut off waits for the person', async () => {
  const { application, folder, names, file, texts, run, ask, press, says } = await openTool();
  await ask('Tool: Fail to add');
  await application.page.getByRole('dialog').waitFor();
  // The JSON file has its new text when the TOML file changes under the running operation. The
  // change can then not be completed, so the JSON goes back to its old text, while the TOML keeps
  // what the outsider wrote.
  afterFirstChange(folder, TOOL_FILES.json, () => writeFileSync(file('toml'), 'mine = true\n'));
  await press('Apply changes');
  await says('"state":"rolled-back"');
  expect(texts()).toEqual({ ...TEXTS, toml: 'mine = true\n' });
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());

  await ask('Tool: Crash over a change');
  await application.page.getByRole('dialog').waitFor();
  // Kills the host between two files: the JSON is already replaced, the YAML not yet.
  afterFirstChange(folder, TOOL_FILES.json, () => application.host.kill('SIGKILL'));
  // The click may fail because the application dies under it, which is expected here.
  await press('Apply changes').catch(() => {});
  await application.ended();
  await application.kill();
  expect(texts()).toMatchObject({ toml: 'mine = true\n', yaml: TEXTS.yaml });
  // The half-made change is really on disk. Otherwise the recovery below would have nothing to
  // undo.
  expect(texts()['json']).toContain('"vorn": "off"');

  await application.start();
  const { page } = application;
  await run('Tool: Change entries again');
  // Until the person has decided about the interrupted change, the plugin cannot make another one
  // to these files.
  await says('failed: config_target_unavailable');
  // `match` gives `null` while the output has no such text, which fails the check and keeps the
  // poll going.
  await expect.poll(() => application.output.match(/plugin_config_recovery_required/g)).toHaveLength(1);
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: /^Configuration: json, toml, yaml, env/ });
  await row.waitFor();
  await application.takePicture('config-recovery');
  await row.getByRole('button', { name: 'Retry' }).click();
  await row.waitFor({ state: 'detached' });
  // `Retry` takes the interrupted change back and does not complete it: the JSON has its old text
  // again, and the TOML still has the outsider's.
  expect(texts()).toEqual({ ...TEXTS, toml: 'mine = true\n' });
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());
  await page.keyboard.press('Escape');
  await ask('Tool: Change entries again');
  await press('Apply changes');
  await says('"outcome":"applied"');
}, 300_000);

test('a window that is closed while the runtime starts leaves none of it', long, async () => {
  const { application, runtime, press } = await open();
  // `pgrep` exits with 1 when nothing matches. `spawnSync` does not throw then, and the output is
  // empty.
  const runtimes = () => spawnSync(program('pgrep'), ['-f', runtime.executable], { encoding: 'utf8' }).stdout;
  await press('Start without end');
  await expect.poll(runtimes, { timeout: 60_000 }).not.toBe('');
  expect(await application.close()).toBe(0);
  // Asked once, without polling: the processes must be gone by the time the close is over, not
  // some time later.
  expect(runtimes()).toBe('');
});

test('the person edits a tool’s file themselves, and their text outlives a crash without lying in the clear', async () => {
  const { application, file, ask, press, says } = await openTool();
  // Earlier tests leave entries in this file, so it gets its first text back.
  writeFileSync(file('json'), TEXTS.json);
  const editor = () => application.page.locator('.protected-config-pane .cm-content');
  // Goes to the end of the text and puts the new text in as a single input, not key by key.
  const type = async (text: string) => {
    await editor().click();
    await application.page.keyboard.press('Control+End');
    await application.page.keyboard.insertText(text);
  };
  const save = () => application.page.keyboard.press('Control+s');
  await ask('Tool: Open settings', editor());
  await expect.poll(() => editor().textContent()).toContain('"theme": "dark"');
  await type('{broken');
  await save();
  await application.page.getByRole('dialog').waitFor();
  await application.takePicture('config-invalid');
  await application.page.keyboard.press('Escape');
  // The text could not be read as a configuration and the question was dismissed, so the file is
  // untouched.
  expect(readFileSync(file('json'), 'utf8')).toBe(TEXTS.json);
  // One Backspace for each of the seven characters, which leaves the editor with the text of the
  // file again.
  for (const _ of '{broken') await application.page.keyboard.press('Backspace');
  await type('// a word of mine');
  await save();
  // The mark at the start and the CRLF line ends have to come through the editor unchanged.
  await expect.poll(() => readFileSync(file('json'), 'utf8')).toBe(`${TEXTS.json}// a word of mine`);

  const drafts = () => readdirSync(join(application.userData, 'plugin-config-drafts'));
  // After a save there is no draft left, so the one that appears next belongs to the unsaved
  // words.
  await expect.poll(drafts).toEqual([]);
  // It comes at once, so that a draft has all of it.
  await type(' and unsavedword');
  await expect.poll(drafts).toEqual([expect.stringMatching(/\.recovery$/)]);
  await application.kill();
  const found = () => execFileSync('grep', ['-rl', 'unsavedword', application.userData], { encoding: 'utf8' });
  // `grep` exits with 1 when it finds nothing, and `execFileSync` then throws. So the throw means
  // that no file in the user data has the word in plain text, although the draft can give it back
  // below.
  expect(found).toThrow();
  await application.start();
  await ask('Tool: Open settings');
  await press('Restore');
  await expect.poll(() => editor().textContent()).toContain('a word of mine and unsavedword');

  // The file changes behind the open editor. Saving must then be refused and leave the other text
  // in place.
  writeFileSync(file('json'), '{}');
  await editor().click();
  await save();
  await says('Not saved: the configuration changed on disk');
  expect(readFileSync(file('json'), 'utf8')).toBe('{}');
}, 300_000);

/** The last one: no plugin is left. */
test('a shipped package reads from and writes to Quorvane, until the packages are others', long, async () => {
  const { application, quorvane, press, says } = await open();
  quorvane.state.reply = ({ method }) => ({ body: { answered: method } });
  await press('Read');
  await says(/Read: .*"answered":"GET"/);
  await press('Write');
  await says(/Write: .*"answered":"POST"/);
  // `open` has emptied the list, so these are the two calls of this test in their order. The read
  // carries its text in the address, the write does not.
  expect(quorvane.requests.map(({ url }) => url)).toEqual(['/v1/notes?text=tide', '/v1/notes']);

  const now = new Date();
  // Only the time of the inventory changes, not its content. That is enough for the running
  // application to drop the plugins that came with it.
  utimesSync(join(application.dist, 'builtin-plugins/package-inventory.json'), now, now);
  await expect
    .poll(() => application.page.locator('.panel-body').textContent(), { timeout: 30_000 })
    .not.toMatch('Read');
  await expect(application.page.evaluate('vorn.pluginsList()')).resolves.toEqual([]);
});
