/** What agents change, reviewed and delivered in the whole application through the sample plugin. */
import { existsSync, globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { freePort } from '../driver/free-port.ts';
import { startOnce } from '../driver/start-once.ts';
import { git, PATIENT, startInRepository } from './agent/in-repository.ts';
import { bundleSamplePlugin } from './bundle.ts';

/** Every file outside the repository's own folder, to the byte and with its mode. */
function treeOf(folder: string): Record<string, string> {
  const names = globSync('**', { cwd: folder, exclude: ['.git'] });
  // Sorting makes Object.keys of the result come out in path order, which a test compares as a
  // list. The glob yields folders as well, and these are dropped because they cannot be read as
  // files, so an empty folder leaves no trace in the record.
  const files = names.toSorted().filter((name) => statSync(join(folder, name)).isFile());
  const contentOf = (name: string): string => {
    const path = join(folder, name);
    // latin1 turns each byte into exactly one character, so bytes that are no valid UTF-8 still
    // compare exactly. The mask drops the file type and keeps the permissions: a file of mode 0644
    // holding "two" and a line feed reads "644 two\n".
    return `${(statSync(path).mode & 0o777).toString(8)} ${readFileSync(path, 'latin1')}`;
  };
  return Object.fromEntries(files.map((name) => [name, contentOf(name)]));
}

/**
 * The lines run from value0 = 0 to value29 = 29. A search for " = 3;" hits value3 alone, since in
 * " = 13;" and " = 23;" another digit follows the space.
 */
const VALUES = Array.from({ length: 30 }, (_, index) => `export const value${index} = ${index};\n`).join('');
/**
 * The contents are awkward on purpose of the byte comparison: a.txt has a byte order mark and CRLF
 * line ends, and gone.bin ends in a NUL. Reading and writing them back as normalized text would
 * show up as a difference.
 */
const FILES = {
  'a.txt': `\uFEFF${Array.from({ length: 30 }, (_, index) => `line ${index}\r\n`).join('')}`,
  'gone.bin': 'gone\0',
  'old.ts': 'old\n',
  'one.txt': 'one\n',
  'run.sh': 'go\n',
  'tides.csv': 'Brest,4\nDover,6\nCalais,5\n',
  'values.ts': VALUES,
};

/**
 * The port goes into the start of the repository and is also handed to the tests, because the last
 * one has to write it into a server address by hand.
 */
const running = startOnce(async () => {
  const { folder: almanac } = await bundleSamplePlugin('almanac', makeFolder());
  const port = await freePort();
  return { ...(await startInRepository(FILES, port, [almanac])), port };
});

test('hunks and turns are taken back to the byte, and the Timeline brings one back', { timeout: 600_000 }, async () => {
  const { application, folder, press, says, run } = await running();
  const raise = (...lines: readonly number[]): string =>
    `sed -i ${lines.map((line) => `-e 's/^line ${line}\\r/LINE ${line}\\r/'`).join(' ')} a.txt`;
  // Three records are taken, before the first turn and after the first and second. The restores
  // further down are compared with them in reverse order.
  const first = treeOf(folder);
  await press('New claude', 'New claude');
  await run(`${raise(1)} && mkdir new && echo made > new/made.txt`);
  await says('Reviews', 'Turn 1: pending');
  const second = treeOf(folder);
  expect(second['a.txt']).toContain('LINE 1\r\n');
  // This turn mixes an edit, a move, a deletion and a change of mode, so that taking it back has
  // to undo each of these kinds.
  await run(`${raise(10)} && mv old.ts new/name.ts && rm gone.bin && chmod +x run.sh`);
  await says('Reviews', 'Turn 2: pending');
  const third = treeOf(folder);
  expect(Object.keys(third)).toEqual([
    'a.txt',
    'new/made.txt',
    'new/name.ts',
    'one.txt',
    'run.sh',
    'tides.csv',
    'values.ts',
  ]);
  // The three lines lie ten apart, so they form separate hunks, numbered 0, 1 and 2 from the top.
  await run(raise(5, 15, 25));
  await says('Reviews', 'Turn 3: pending');

  await press('Reject 3 a.txt:hunk:0', 'Reject 3 a.txt:hunk:0');
  await press('Reject 3 a.txt:hunk:2', 'Reject 3 a.txt:hunk:2');
  await application.takePicture('agent-reviews');
  expect(treeOf(folder)).toEqual({ ...third, 'a.txt': third['a.txt']!.replace('line 15', 'LINE 15') });
  await press('Restore 2', 'Restore 2');
  expect(treeOf(folder)).toEqual(second);
  await press('Restore 1', 'Restore 1');
  expect(treeOf(folder)).toEqual(first);

  const editing = new Editing(application);
  await editing.open('a.txt');
  await editing.run('Toggle timeline');
  const versions = application.page.locator('.timeline-row');
  await versions.first().getByRole('button', { name: 'Restore' }).click(PATIENT);
  await application.page
    .getByRole('alertdialog')
    .or(application.page.getByRole('dialog'))
    .getByRole('button', { name: 'Restore' })
    .click(PATIENT);
  await application.takePicture('agent-timeline');
  await expect.poll(() => editing.text.textContent(), PATIENT).toContain('LINE 1');
  await editing.run('Toggle timeline');
  await press('Stop', 'Stop');
});

test('a view that shows a file by its rows lets the person decide about each', { timeout: 400_000 }, async () => {
  const { application, folder, page, part, press, says, run } = await running();
  const rows = (): string => readFileSync(join(folder, 'tides.csv'), 'utf8');
  await press('New claude', 'New claude');
  await press('Take context', 'Take context');
  // Brest goes from 4 to 8 and Dover from 6 to 9, while Calais has neither digit. That leaves two
  // rows to decide about and one that must stay out of it.
  await run("sed -i -e 's/4/8/' -e 's/6/9/' tides.csv");
  await says('Reviews', 'Turn 1: pending');
  await page.getByRole('treeitem', { name: 'tides.csv' }).click();
  await page.getByRole('button', { name: 'reject Brest,8' }).click(PATIENT);
  await expect.poll(rows, PATIENT).toBe('Brest,4\nDover,9\nCalais,5\n');
  await application.takePicture('agent-elements');
  // A press on what was drawn before the last decision changes nothing.
  const accepted = async (): Promise<string | null> => {
    const accept = page.getByRole('button', { name: 'accept Dover,9' });
    // The click may fail because the button was redrawn, or is gone after an earlier round
    // succeeded. Its error is dropped, and the poll judges by the text of the reviews and tries
    // again.
    await accept.click({ timeout: 2000 }).catch(() => undefined);
    return part('Reviews').textContent();
  };
  await expect.poll(accepted, PATIENT).toContain('Turn 1: accepted');
  // Accepting writes nothing: Dover keeps its 9, and the rejected Brest stays at 4.
  expect(rows()).toBe('Brest,4\nDover,9\nCalais,5\n');
  await press('Stop', 'Stop');
});

test(
  'two tasks share a copy; copies are delivered to the project and a branch, or discarded',
  { timeout: 600_000 },
  async () => {
    const { application, folder, press, says, run } = await running();
    const first = treeOf(folder);
    await press('New claude in a copy', 'New claude in a copy');
    await run('echo first > b.txt');
    await press('New claude beside it', 'New claude beside it');
    // cat finds b.txt only if this task works in the same copy as the one before. c.txt later
    // holding "first" depends on that.
    await run('cat b.txt > c.txt && echo two > one.txt');
    expect(treeOf(folder)).toEqual(first);
    await press('Deliver');
    // Delivering into the project asks first, so its outcome can be awaited only once the question
    // has been answered.
    await application.answer('Apply');
    await says('Last', 'Deliver: done');
    await says('Reviews', 'Workstream: delivered');
    const delivered = treeOf(folder);
    const made = { 'one.txt': '644 two\n', 'b.txt': '644 first\n', 'c.txt': '644 first\n' };
    expect(delivered).toEqual({ ...first, ...made });

    await press('New claude in a copy', 'New claude in a copy');
    await run('echo branch > d.txt');
    await press('Deliver to a branch', 'Deliver to a branch');
    await says('Reviews', 'Workstream: delivered');
    const [branch = ''] = git(folder, 'branch', '--list', 'agent/*', '--format', '%(refname:short)').split('\n');
    // echo wrote a line break after the word, so git() has to hand the text back without it for
    // this to be equal.
    expect(git(folder, 'show', `${branch}:d.txt`)).toBe('branch');
    const [ledger = ''] = globSync(join(application.userData, 'agent-ledgers/sample.agents/*.json'));
    const { commitAttributions } = JSON.parse(readFileSync(ledger, 'utf8'));
    // An array has to match in length too, so exactly one commit is attributed: delivering
    // straight into the project has added none.
    expect(commitAttributions).toMatchObject([{ sha: git(folder, 'rev-parse', branch) }]);

    await press('New claude in a copy', 'New claude in a copy');
    await run('echo waste > e.txt');
    await press('Discard', 'Discard');
    await says('Reviews', 'Workstream: discarded');
    // The record was taken before the delivery to a branch. Equality thus shows that neither
    // d.txt, which went to the branch, nor the discarded e.txt has reached the project folder.
    expect(treeOf(folder)).toEqual(delivered);
  },
);

// The last one, since it starts the application again.
test(
  'a part of what an agent did in its copy is taken over while the person writes',
  { timeout: 600_000 },
  async () => {
    const { application, folder, port, model, page, part, press, says } = await running();
    const stored = (name = 'values.ts'): string => readFileSync(join(folder, name), 'utf8');

    // The person lets Claude use the tools of the IDE.
    await press('Start gateway');
    await says('Gateway', 'leader bind-complete serving');
    await press('Copy full token');
    await says('Gateway action', 'Copy full token: done');
    // The token passes through the clipboard, so it has to be read after the copy is reported done
    // and before anything else is copied.
    const token = await page.evaluate<string>('vorn.clipboardReadText()');
    await part('Server address').fill(`http://127.0.0.1:${port}/mcp`);
    await press('Save server');
    await says('Registry', 'Save server: done');
    await part('Server token').fill(token);
    await press('Save its token');
    await says('Registry', 'Save its token: done');

    const editing = new Editing(application);
    await editing.open('values.ts');
    // The caret goes to the very start, so that the typed line stands right before value0, where
    // isMine looks for it. It stays unsaved, and the file on disk keeps its old text.
    await page.keyboard.press('Control+Home');
    await editing.type('// Mine\n');

    await press('New claude in a copy', 'New claude in a copy');
    const command = `sed -i -e 's/ = 3;/ = 33;/' -e 's/ = 23;/ = 2323;/' values.ts && echo made > made.txt`;
    model.next(
      { tool: 'mcp__web__ide_symbols', input: { path: 'values.ts' } },
      { tool: 'Bash', input: { command, description: 'Changes values' } },
      { text: 'Both are changed.' },
    );
    await part('Prompt').fill('Change two values');
    await press('Send', 'Send');
    await press('Allow once', 'Allow once');
    await says('Talk', 'value23');
    // Waiting for the description of the command makes sure that the next "Allow once" answers
    // this request and not the one for the symbols, whose button reads the same.
    await says('Requests', 'Changes values');
    await press('Allow once');
    await says('Talk', 'Both are changed.');
    await says('Session', 'awaiting-input');
    expect([stored(), existsSync(join(folder, 'made.txt'))]).toEqual([VALUES, false]);

    // The changes to value3 and value23 are hunks 0 and 1. Without the second, the delivery brings
    // 33 for value3 and leaves value23 at 23, while made.txt comes along whole.
    await press('Reject 1 values.ts:hunk:1', 'Reject 1 values.ts:hunk:1');
    await press('Deliver');
    await application.answer('Apply');
    await says('Last', 'Deliver: done');
    const delivered = VALUES.replace(' = 3;', ' = 33;');
    expect([stored(), stored('made.txt')]).toEqual([delivered, 'made\n']);

    // A save would undo the agent's work, so the person is asked. Both texts are there after a crash too.
    const isMine = (): Promise<void> =>
      expect.poll(() => editing.text.innerText(), PATIENT).toContain('// Mine\nexport const value0');
    await isMine();
    await editing.text.focus();
    await page.keyboard.press('Control+s');
    const question = page.getByRole('alertdialog').or(page.getByRole('dialog'));
    await question.getByText('changed on disk since you opened it').waitFor(PATIENT);
    await application.takePicture('agent-day');
    await question.getByRole('button', { name: 'Cancel' }).click();
    // The unsaved text must have reached the disk before the kill, which leaves the application no
    // chance to write it.
    await expect.poll(() => application.storedTexts().join(), PATIENT).toContain('// Mine');
    await application.kill();
    await application.start();
    await isMine();
    expect(stored()).toBe(delivered);
  },
);
