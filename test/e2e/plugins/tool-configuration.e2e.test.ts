/** A shipped plugin changes another tool's files: after one question, in one step each, and so that it can be undone. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, statSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { startOnce } from '../../driver/start-once.ts';
import { bundleConfigTool, TOOL_FILES } from '../../plugins/configuration/tool.ts';
import { program } from '../../program.ts';

/**
 * Each text holds a comment and a value of the person's own. The JSON one also has a byte order
 * mark, CRLF line ends and a trailing line break, and the env one a quoted space, so a file that
 * is parsed and printed anew would not compare equal.
 */
const TEXTS: Record<keyof typeof TOOL_FILES, string> = {
  json: '\ufeff{\r\n  // Mine.\r\n  "theme": "dark",\r\n  "mcp": {\r\n    "mine": 1\r\n  }\r\n}\r\n',
  toml: '# Mine.\nname = "x"\n\n[mcp]\nmine = 1\n\n[server]\nport = 1\n',
  yaml: '# Mine.\nname: x\nmcp:\n  mine: 1\nlist:\n  - 1\n',
  env: '# Mine.\nTOKEN="a b"\n',
};
const ids = Object.keys(TOOL_FILES) as (keyof typeof TOOL_FILES)[];

const running = startOnce(async () => {
  const home = makeFolder();
  const folder = join(home, '.tool');
  mkdirSync(folder);
  // The mode differs from the usual 0o644, so the check after the change can tell whether a
  // replaced file kept it.
  for (const id of ids) writeFileSync(join(folder, TOOL_FILES[id]), TEXTS[id], { mode: 0o640 });
  const git = (...args: string[]) => execFileSync(program('git'), ['-C', folder, ...args], { encoding: 'utf8' });
  // Committed before the application starts, so that git's diff and status later show nothing but
  // what happened to the files since.
  commitAll(folder);
  const application = await startApplication({
    folder: makeFolder(),
    home,
    builtinPackages: [await bundleConfigTool()],
    parameters: [`--vorn-home=${home}`],
  });
  const dispose = () => application[Symbol.asyncDispose]();
  return { application, folder, git, ...person(application, folder), [Symbol.asyncDispose]: dispose };
});

function person(application: Application, folder: string) {
  const file = (id: keyof typeof TOOL_FILES) => join(folder, TOOL_FILES[id]);
  const run = (title: string) => new Editing(application).run(title);
  const said = async () => (await application.page.getByText(/^\d+: /).allTextContents()).join();
  return {
    file,
    /**
     * Runs a command until its question, or what else it opens, is there. Right after the start the targets may not be
     * known. Never again before it has answered: a second one would come while the person types.
     */
    async ask(title: string, opened = application.page.getByRole('dialog')): Promise<void> {
      // Another attempt is made only if nothing opened and a failure has been said. If the command
      // is merely slow, the wait goes on for what it should open, without running it twice. After
      // ten failed attempts the error carries what was said.
      for (let attempt = 0; attempt < 10; attempt += 1) {
        const before = await said();
        await run(title);
        const isOver = async () => (await opened.isVisible()) || (await said()) !== before;
        await expect
          .poll(isOver, { timeout: 60_000 })
          .toBe(true)
          .catch(() => {});
        if ((await opened.isVisible()) || !(await said()).includes('failed'))
          return opened.waitFor({ timeout: 60_000 });
      }
      throw new Error(`Nothing opened: ${await said()}`);
    },
    texts: () => Object.fromEntries(ids.map((id) => [id, readFileSync(file(id), 'utf8')])),
    // Lists whatever lies in the folder besides git's own directory, so a temporary file or a
    // backup left behind makes the comparisons of names fail.
    names: () => readdirSync(folder).filter((name) => name !== '.git'),
    run,
    /** Runs a command that asks nothing, until it has said what came of it. */
    async tell(title: string): Promise<void> {
      // Read before the command runs, since an answer that came quickly would otherwise count as
      // old and the wait would never end.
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
  const { application, git, names, file, texts, tell, ask, press, says } = await running();
  await ask('Tool: Add entries');
  await application.page.getByRole('dialog').getByText('Update external application configuration?').waitFor();
  await application.takePicture('config-question');
  // The question alone has written nothing: the files are still what they were while it is open.
  expect(texts()).toEqual(TEXTS);
  await press('Apply changes');
  await says('"outcome":"applied"');
  // Character by character, nothing is gone.
  const diff = git('diff', '-U0', '--word-diff=porcelain', '--word-diff-regex=.').split('\n');
  // With one character as a word, a removed piece stands on a line of its own that begins with
  // "-". The lookahead skips the file headers, so "--- a/x" is passed over while "-x" would be
  // reported.
  expect(diff.filter((line) => /^-(?!--)/.test(line))).toEqual([]);
  for (const text of Object.values(texts())) expect(text).toMatch(/vorn-owner: ?tool/);
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());
  expect(statSync(file('env')).mode & 0o777).toBe(0o640);

  // The same key asks nothing and writes nothing.
  const before = statSync(file('json')).mtimeMs;
  // Uses tell and not ask, because ask would wait for a dialog that must not come here. The time
  // of the last write then shows that the file was left alone.
  await tell('Tool: Add entries');
  await says('"outcome":"applied"');
  expect(statSync(file('json')).mtimeMs).toBe(before);

  // The tool writes its file while the question is open.
  await ask('Tool: Change entries');
  await application.page.getByRole('dialog').waitFor();
  // The added line goes onto the text that already holds the entries, so the file differs from
  // what the question was asked about.
  const edited = `${readFileSync(file('toml'), 'utf8')}more = 2\n`;
  const others = texts();
  writeFileSync(file('toml'), edited);
  await press('Apply changes');
  await says('failed: config_target_stale');
  // One stale file refuses the whole change: the other three are untouched too, and the line that
  // was added meanwhile is kept.
  expect(texts()).toEqual({ ...others, toml: edited });
  // Takes the added line away again, so that the removal below can end in exactly the texts of the
  // beginning.
  writeFileSync(file('toml'), others['toml']!);

  await ask('Tool: Remove entries');
  await press('Apply changes');
  await says('"outcome":"applied"');
  // An empty porcelain status means that git sees neither a changed nor an untracked file in the
  // folder.
  expect([texts(), git('status', '--porcelain')]).toEqual([TEXTS, '']);
}, 300_000);

/** Runs `act` as soon as the first of the files has been replaced. */
function afterFirstChange(folder: string, name: string, act: () => void): void {
  // Events for other names, such as those of temporary files, are passed over. The watcher closes
  // before it acts, so a second event for the same file cannot run the act twice.
  const watcher = watch(folder, (_event, changed) => {
    if (changed !== name) return;
    watcher.close();
    act();
  });
}

test('a change that fails in the middle is taken back, and one that a crash cut off waits for the person', async () => {
  const { application, folder, names, file, texts, run, ask, press, says } = await running();
  await ask('Tool: Fail to add');
  await application.page.getByRole('dialog').waitFor();
  // Set up once the question is open and before it is answered, as a watcher hears only of later
  // changes. The JSON file has been replaced by then, and the TOML file changes under the plugin's
  // hands.
  afterFirstChange(folder, TOOL_FILES.json, () => writeFileSync(file('toml'), 'mine = true\n'));
  await press('Apply changes');
  await says('"state":"rolled-back"');
  // The JSON file is back to its old text, while the TOML file keeps what was written into it
  // meanwhile. That text stays for the rest of this test.
  expect(texts()).toEqual({ ...TEXTS, toml: 'mine = true\n' });
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());

  await ask('Tool: Crash over a change');
  await application.page.getByRole('dialog').waitFor();
  afterFirstChange(folder, TOOL_FILES.json, () => application.host.kill('SIGKILL'));
  // The host may die while the click is still under way, so its failure says nothing about the
  // test.
  await press('Apply changes').catch(() => {});
  await application.ended();
  await application.kill();
  expect(texts()).toMatchObject({ toml: 'mine = true\n', yaml: TEXTS.yaml });
  // The crash left the change half done: this file has its new entry, while the TOML and YAML
  // files still have their old text.
  expect(texts()['json']).toContain('"vorn": "off"');

  await application.start();
  const { page } = application;
  await run('Tool: Change entries again');
  await says('failed: config_target_unavailable');
  // match() gives null while the code is missing, which has no length, so the poll goes on.
  // Exactly one report is expected.
  await expect.poll(() => application.output.match(/plugin_config_recovery_required/g)).toHaveLength(1);
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.locator('#settings-tab-session').click();
  const row = page.getByRole('group', { name: /^Configuration: json, toml, yaml, env/ });
  await row.waitFor();
  await application.takePicture('config-recovery');
  await row.getByRole('button', { name: 'Retry' }).click();
  await row.waitFor({ state: 'detached' });
  // Retry has finished the taking back: the new entry is gone from the JSON file, and the others
  // are as they were before the crash.
  expect(texts()).toEqual({ ...TEXTS, toml: 'mine = true\n' });
  expect(names().toSorted()).toEqual(Object.values(TOOL_FILES).toSorted());
  await page.keyboard.press('Escape');
  // The same command was refused while the recovery was open. Now it asks and goes through.
  await ask('Tool: Change entries again');
  await press('Apply changes');
  await says('"outcome":"applied"');
}, 300_000);

test('the person edits a tool’s file themselves, and their text outlives a crash without lying in the clear', async () => {
  const { application, file, ask, press, says } = await running();
  // The test before ends with entries applied, so this one puts its own starting text in place.
  writeFileSync(file('json'), TEXTS.json);
  const editor = () => application.page.locator('.protected-config-pane .cm-content');
  // Control+End puts the cursor behind the last character, so what is typed is appended wherever
  // the click landed.
  const type = async (text: string) => {
    await editor().click();
    await application.page.keyboard.press('Control+End');
    await application.page.keyboard.type(text);
  };
  const save = () => application.page.keyboard.press('Control+s');
  // Here the editor is what opens, not a dialog, so it is passed as the thing to wait for.
  await ask('Tool: Open settings', editor());
  await expect.poll(() => editor().textContent()).toContain('"theme": "dark"');
  await type('{broken');
  await save();
  await application.page.getByRole('dialog').waitFor();
  await application.takePicture('config-invalid');
  await application.page.keyboard.press('Escape');
  expect(readFileSync(file('json'), 'utf8')).toBe(TEXTS.json);
  // One Backspace for each of the seven characters typed above, which brings the text back to what
  // is on disk.
  for (const _ of '{broken') await application.page.keyboard.press('Backspace');
  await type('// a word of mine');
  await save();
  await expect.poll(() => readFileSync(file('json'), 'utf8')).toBe(`${TEXTS.json}// a word of mine`);

  await type(' and unsavedword');
  await expect.poll(() => readdirSync(join(application.userData, 'plugin-config-drafts'))).toHaveLength(1);
  // The first draft can be there before the last characters are in it. The pause gives a later
  // write time to land before the kill.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await application.kill();
  const found = () => execFileSync('grep', ['-rl', 'unsavedword', application.userData], { encoding: 'utf8' });
  // grep ends with an error code when it finds nothing, and execFileSync throws on that. So
  // throwing means that no file below the user data holds the word in plain text.
  expect(found).toThrow();
  await application.start();
  await ask('Tool: Open settings');
  await press('Restore');
  await expect.poll(() => editor().textContent()).toContain('a word of mine and unsavedword');

  // The file changes behind the restored draft, so saving has to be refused and the text on disk
  // stays.
  writeFileSync(file('json'), '{}');
  await editor().click();
  await save();
  await says('Not saved: the configuration changed on disk');
  expect(readFileSync(file('json'), 'utf8')).toBe('{}');
}, 300_000);
