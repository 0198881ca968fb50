/** Code intelligence: search by meaning, why a symbol is so, layers, and what the team knows through a sample plugin. */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { startLocalService } from '../../driver/local-service.ts';
import { patience } from '../../driver/shell-terminal.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { bundleKnowledgePlugin } from '../../plugins/elders/package.ts';
import { program } from '../../program.ts';

const long = { timeout: 300_000 };
/**
 * The length of the vectors that the service returns. The first test enters the same constant in
 * the settings, so both sides agree on it.
 */
const DIMENSIONS = 64;

/** Texts with the same words have close vectors. */
function vectorOf(text: string): number[] {
  // One counter for each position. A text without a single word that counts keeps zeros
  // throughout.
  const vector = Array.from({ length: DIMENSIONS }, () => 0);
  // A word is a run of at least three letters from a to z, so "a" and "in" don't count. match
  // gives null when there is none, hence the empty list.
  for (const word of text.toLowerCase().match(/[a-z]{3,}/g) ?? []) {
    // The hash depends on the letters alone, so the same word lands at the same position in a
    // query and in code. For "ebb" it goes 318, 9956, 46650, and 46650 % 64 is position 58.
    // Different words can share a position, which makes texts look a little closer than they are.
    let hash = 7;
    for (const letter of word) hash = (hash * 31 + letter.charCodeAt(0)) % 65_521;
    // It adds instead of setting, so a word that occurs twice weighs twice. The remainder lies
    // between 0 and 63, so the position exists.
    vector[hash % DIMENSIONS]! += 1;
  }
  return vector;
}

/**
 * The handler reads the variable service, which is assigned after this function has returned its
 * result. That works because a request can come only when the address has been entered in the
 * settings, long after the assignment.
 */
const startEmbeddings = () =>
  startLocalService((_path, response) => {
    // The last recorded request is taken for the one being answered, so a request has to be
    // recorded before the handler runs.
    const { authorization, body } = service.requests.at(-1)!;
    // A wrong or absent key ends here, before the body is parsed. The first test goes through both
    // cases on its way to the right key.
    if (authorization !== 'Bearer orchid') return void response.writeHead(401).end();
    const { input } = JSON.parse(body) as { input: string[] };
    // One vector for each text, in the order of the input and with its index, so the receiver can
    // match them.
    response.end(JSON.stringify({ data: input.map((text, index) => ({ index, embedding: vectorOf(text) })) }));
  });
/**
 * It is declared outside the test because the handler above needs it; the first test sets it
 * before it opens the application.
 */
let service: Awaited<ReturnType<typeof startEmbeddings>>;

/**
 * Three files define a function seal, and the one under made/ is ignored by Git. The other two
 * differ in purpose: the one in letters.ts is found by its comment, while wax.js calls its own
 * with "Dear Ada", whose 8 characters exceed 3, so it throws. Letters, wax, tide and moon are the
 * four files of code that the index is expected to count.
 */
const PROJECT = {
  'src/letters.ts':
    '// Puts a letter into the envelope and closes it.\nexport function seal(letter: string) {\n  return `[${letter}]`;\n}\n',
  'wax.js': `function seal(letter) {
  const wax = letter.length;
  if (wax > 3) throw new Error('no wax left');
  return \`[\${letter}]\`;
}
seal('Dear Ada');
`,
  'tide.py': 'def ebb(level):\n    """Lowers the water in the harbour."""\n    return level - 1\n',
  '.gitignore': 'made/\n',
  'made/bundle.ts': 'export function seal(letter: string) { return letter; } // envelope\n',
  'go.mod': 'module tide\n\ngo 1.19\n',
  'moon.go':
    'package tide\n\n// Pull attracts the ocean towards the moon.\nfunc Pull(ocean int) int { return ocean + 1 }\n',
};

const running = startOnce(async () => {
  const folder = makeFolder(PROJECT);
  // Git gets the name and address with each command, so the commit doesn't depend on the machine's
  // own configuration. The name and the message come back in the second test as "Ada: Seal
  // letters".
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
    ['commit', '-qm', 'Seal letters'],
  ])
    execFileSync(program('git'), ['-c', 'user.name=Ada', '-c', 'user.email=a@b', ...args], { cwd: folder });
  // Built outside the project, so its files are neither committed nor indexed.
  const { folder: elders } = await bundleKnowledgePlugin(makeFolder());
  const application = await startApplication({ folder, builtinPackages: [elders] });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

// The settings pass through four states in order: no service, one on another computer without
// consent, one on this computer with a missing and then a wrong key, and finally the right key.
// Each state has to be seen before the next is entered, or a later message could hide that an
// earlier one never came.
test(
  'with a service of embeddings code is found by what it does, no file being open',
  { timeout: 450_000 },
  async () => {
    service = await startEmbeddings();
    program('go');
    program('gopls');
    const { application } = await running();
    const { page } = application;
    // Escape closes a palette left over from the question before, and "#?" in front of the words
    // asks for the search by meaning.
    const ask = async (query: string): Promise<void> => {
      await page.keyboard.press('Escape');
      await page.keyboard.press('Control+p');
      await page.locator('.quick-pick-input').fill(`#?${query}`);
    };
    await ask('envelope for a letter');
    await page.getByText('Enter an embeddings service in the settings').first().waitFor();
    await page.keyboard.press('Escape');

    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('tab', { name: 'AI', exact: true }).click();
    const field = (name: string) => page.locator('.settings-row', { hasText: name }).getByRole('textbox');
    // A number input has the role spinbutton, so the textbox lookup above would not find it.
    const number = (name: string) => page.locator('.settings-row', { hasText: name }).getByRole('spinbutton');
    // Tab leaves the control, which makes the browser report the change and not just the typing.
    const fill = async (control: ReturnType<typeof field>, value: string): Promise<void> => {
      await control.fill(value);
      await control.press('Tab');
    };
    // To the application every address but this computer's own name is another computer.
    const elsewhere = await startLocalService(undefined, '127.0.0.2');
    // The server there speaks plain HTTP, so a handshake for HTTPS can't succeed. It needn't: what
    // is counted is whether a connection was opened at all.
    await fill(field('Embeddings service'), `${elsewhere.origin.replace('http', 'https')}/v1`);
    await fill(field('Model'), 'words');
    await fill(number('Numbers in a vector'), String(DIMENSIONS));
    const consent = page.locator('.settings-row', { hasText: 'Send code to the service' }).getByRole('checkbox');
    await consent.waitFor();
    // The search is made on purpose while the consent is missing, so that the zero connections
    // below cover a real attempt.
    await ask('envelope for a letter');
    await page.getByText('The service is on another computer').last().waitFor();
    await page.keyboard.press('Escape');
    await application.takePicture('intelligence-consent');
    // The address is known and a search was made, yet nothing has connected. The poll after the
    // checkbox is the counterpart, showing that the consent alone made the difference.
    expect(elsewhere.connections()).toBe(0);
    await consent.check();
    await expect.poll(elsewhere.connections, patience).toBeGreaterThan(0);
    await fill(field('Embeddings service'), `${service.origin}/v1`);
    // With an address on this computer the question of consent disappears, where being merely
    // unchecked would not be enough.
    await consent.waitFor({ state: 'detached' });
    const refused = page.getByText('The embeddings service answers 401');
    // No key has been entered yet, so the service answers 401.
    await refused.waitFor({ timeout: 60_000 });
    await fill(page.getByLabel('Key of the service'), 'rose');
    await page.getByPlaceholder('Stored').waitFor();
    // The message about 401 may still stand from the request without a key. Waiting for a request
    // that carries "rose" proves that the new key was tried before the message is looked for
    // again.
    await expect.poll(() => service.requests.at(-1)!.authorization, patience).toBe('Bearer rose');
    await refused.waitFor();
    // The right one brings the index back.
    await fill(page.getByLabel('Key of the service'), 'orchid');
    await page.getByText('Ready. Files: 4').waitFor({ timeout: 60_000 });
    await application.takePicture('intelligence-settings');

    // A locator looks the element up at each use, so this one serves the results of all three
    // queries.
    const first = page.locator('.quick-pick-item').first();
    // The queries share words with the comments, not with the names: "lowers", "water", "the" and
    // "harbour" all stand in the text of ebb. Pull has to stay last, because the result it leaves
    // in first place is opened below.
    for (const [query, name] of [
      ['closes the envelope with the letter', 'seal'],
      ['lowers water in the harbour', 'ebb'],
      ['the moon attracts the ocean', 'Pull'],
    ] as const) {
      await ask(query);
      // Results of the previous query can still be in the list for a moment, hence the poll.
      await expect.poll(() => first.textContent(), patience).toContain(name);
    }
    await application.takePicture('intelligence-search');
    expect(service.requests.at(-1)!.authorization).toBe('Bearer orchid');
    // Opens the first result, which is Pull from the last round of the loop.
    await page.keyboard.press('Enter');
    await page.locator('.cm-content', { hasText: 'func Pull' }).waitFor();
    // A selected function would be gone with the next key.
    await page.locator('.cm-activeLine', { hasText: 'Pull' }).waitFor();
    // The caret is placed at the function without selecting it.
    expect(await page.evaluate('getSelection().toString()')).toBe('');
    // This looks through the bodies of all requests that the service has recorded, not just the
    // last.
    expect(service.requests.some(({ body }) => body.includes('bundle'))).toBe(false);
    // Takes back the settings of the index, so the tests that follow start without a service.
    application.changeSettings({ 'ai.semanticIndex': null });
  },
);

test('“why” tells the commits of a symbol, and layers show what changed and what tests reach', long, async () => {
  const { application, folder } = await running();
  writeFileSync(join(folder, 'lcov.info'), 'SF:src/letters.ts\nDA:2,4\nDA:3,0\nend_of_record\n');
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('letters.ts');
  // The caret goes into the body, not onto the name, so the question is about the function that
  // surrounds it.
  await editing.text.getByText('return').click();
  await page.keyboard.press('Alt+Shift+F1');
  const peek = page.getByRole('region', { name: 'Why “seal” is so' });
  await peek.getByRole('button', { name: 'Ada: Seal letters' }).waitFor();
  await application.takePicture('intelligence-why');
  await peek.getByRole('button', { name: 'Ada: Seal letters' }).click();
  await page.locator('.commit-content', { hasText: 'envelope' }).waitFor();

  // The click on the commit led to another view, so the file is opened again for the layers.
  await editing.open('letters.ts');
  await editing.run('Import coverage report');
  await application.choose(join(folder, 'lcov.info'));
  await page.locator('.cm-code-lens', { hasText: '50% covered' }).waitFor();
  // The layers are switched on one after the other and both legends are awaited afterwards, so the
  // second must not have replaced the first.
  for (const layer of ['Recent changes', 'Test coverage']) {
    await editing.run('Code layers');
    await page.locator('.quick-pick-item', { hasText: layer }).click();
  }
  await page.locator('.cm-code-layers-legend:visible', { hasText: 'Recent changes' }).waitFor();
  await page.locator('.cm-code-layers-legend:visible', { hasText: 'Test coverage: 0–100%' }).waitFor();
  await editing.run('Code layers');
  await page.locator('.quick-pick-item', { hasText: 'Test failures' }).click();
  // A layer without data still gets its legend, which says so; otherwise it would look as if the
  // choice had done nothing.
  await page.locator('.cm-code-layers-legend:visible', { hasText: 'Test failures: nothing in this file' }).waitFor();
  await application.takePicture('intelligence-layers');
  await page.getByRole('button', { name: 'Hide all layers' }).click();
  await page.locator('.cm-code-layers-legend:visible').waitFor({ state: 'detached' });
});

// The absence of something proves little while a view is still being built, so each check for zero
// comes after a wait for something that has to be there.
test('without an agent plugin nothing is offered that needs one, in both languages', long, async () => {
  const { application, folder } = await running();
  const { page } = application;
  // A string given to a number is a type error, and its mark is what the tooltip below is opened
  // on.
  writeFileSync(join(folder, 'level.ts'), 'const level: number = "high";\n');
  // English comes last, so the window is left in the language whose labels the following tests
  // look for.
  for (const [language, layers, proposals] of [
    ['ru', 'Слои кода', 'Предложить конфигурации'],
    ['en', 'Code layers', 'Propose run'],
  ] as const) {
    application.changeSettings({ language });
    const input = page.locator('.quick-pick-input');
    const command = (name: string) => page.locator('.quick-pick-item', { hasText: name }).first();
    // It leaves the palette open when it returns, and the next query is typed into that same
    // input.
    const isThere = async (): Promise<boolean> => {
      await page.keyboard.press('Escape');
      await page.keyboard.press('Control+p');
      await input.fill(`>${layers}`);
      return await command(layers)
        .waitFor({ timeout: 2000 })
        .then(
          () => true,
          () => false,
        );
    };
    await expect.poll(isThere, patience).toBe(true);
    await input.fill(`>${proposals}`);
    // Once the entry of the old query is gone, the list has been filtered by the new text.
    // Counting earlier could find zero merely because the list had not changed yet.
    await command(layers).waitFor({ state: 'detached' });
    expect(await command(proposals).count()).toBe(0);
    await page.keyboard.press('Escape');
    await page.getByRole('treeitem', { name: 'level.ts' }).dblclick();
    await page.locator('.cm-lsp-diagnostic-error:visible').first().hover();
    // The tooltip has to be open before its icons are counted, or the zero would say nothing.
    await page.locator('.cm-tooltip').first().waitFor();
    expect(await page.locator('.cm-tooltip [data-icon=sparkle], .problems-assistant').count()).toBe(0);
  }
});

// The first half reads what the team knows beside the code; the second stops on an exception
// twice, refusing to share it and then allowing it.
test(
  'the team tells of a symbol, and of an exception only when the person shares it',
  { timeout: 300_000 },
  async () => {
    const { application } = await running();
    const { page, editing, panel, breakAt, stoppedAt } = debugging(application);
    await editing.open('wax.js');

    // Each round hides its layer again at the end, so the markers of the first can't be mistaken
    // for those of the second.
    for (const [layer, label, text] of [
      ['Owners', 'Ada', 'Ask her about wax.'],
      ['Review findings', 'Too much wax', 'Half of it would do.'],
    ] as const) {
      await editing.run('Code layers');
      await page.locator('.quick-pick-item', { hasText: layer }).click();
      await page.locator(`.cm-code-layer-marker[title="${label}"]:visible`).first().click(patience);
      // The text is looked up in the panel named after the marker, which ties it to the click.
      await page.getByRole('tabpanel', { name: label }).getByText(text).waitFor();
      await application.takePicture(`knowledge-${label}`);
      // The details were opened in another tab, so the editor is brought back before its commands
      // are used.
      await editing.tab('wax.js').click();
      await editing.run('Code layers');
      await page.locator('.quick-pick-item', { hasText: 'Hide all layers' }).click();
    }
    await editing.text.getByText('return').click();
    await page.keyboard.press('Alt+Shift+F1');
    await page.getByRole('button', { name: 'Letters are sealed' }).click();
    await page.locator('.run-assistant', { hasText: 'Since the flood.' }).waitFor();
    await editing.tab('wax.js').click();

    const seen = panel.getByText('The team has investigated this before: No water at ebb');
    const question = page.getByRole('dialog', { name: 'Context for team memory' });
    // This line runs before the throw, so the program stops here first and the exceptions can be
    // switched on while it waits.
    await breakAt('const wax');
    // Refusal comes first: a memory that was already shown after "Allow once" would make the check
    // for zero fail in a second round.
    for (const answer of ['Cancel', 'Allow once']) {
      await page.keyboard.press('F5');
      await stoppedAt('const wax');
      await page.getByRole('tab', { name: 'Debug', exact: true }).click();
      await page.locator('.debug-panel:not(.compact)').getByRole('checkbox', { name: 'Uncaught Exceptions' }).check();
      // Here F5 continues instead of starting. The letter has 8 characters, so the next line
      // throws and the question appears.
      await page.keyboard.press('F5');
      await question.getByText('no wax left').waitFor(patience);
      await application.takePicture('knowledge-question');
      expect(await seen.count()).toBe(0);
      await question.getByRole('button', { name: answer }).click();
      // The program stays stopped at the exception, for the answer of the team is awaited after
      // the loop. After a refusal the session is ended instead.
      if (answer === 'Allow once') break;
      await question.waitFor({ state: 'detached' });
      await page.keyboard.press('Shift+F5');
      // The mark of the exception has to be gone before the next round, where F5 should start a
      // new session.
      await page.locator('.cm-debug-exception').waitFor({ state: 'detached' });
    }
    await seen.waitFor(patience);
    await application.takePicture('knowledge-seen');
  },
);

// The window is given things that belong to the old folder, a file and a breakpoint, so that
// leaving it has something to go wrong with.
test('a change of project tells of no folder that the window has left', long, async () => {
  const { application } = await running();
  const { page, editing, breakAt } = debugging(application);
  // Its own settings switch a plugin off, so the plugins change together with the folder.
  const other = makeFolder({ '.vorn/settings.json': '{ "plugins": { "a.b": { "enabled": false, "config": {} } } }' });
  // So the change of the project is one of the index settings and of the plugins too.
  await page.evaluate(async () => {
    // The function is sent to the page and runs there, so it can't use variables of this test; the
    // object is made inside for that reason. 1 << 20 is 1048576 bytes.
    const index = { endpoint: 'http://localhost:9/v1', model: 'words', dimensions: 3, maxIndexBytes: 1 << 20 };
    await (globalThis as unknown as { vorn: HostApi }).vorn.patchSettings({ 'ai.semanticIndex': index });
  });
  await editing.open('wax.js');
  await breakAt('const wax');
  // The listener is attached before the change of project, because messages that come during the
  // change would otherwise be missed.
  const failures: string[] = [];
  page.on('console', (message) => {
    if (message.type() === 'error') failures.push(message.text());
  });
  await application.changeProject(other);
  // Only this message matters here; other errors on the console don't fail the test. Comparing
  // with an empty list, not a count, prints the texts when there are some.
  expect(failures.filter((text) => text.includes('not chosen by you'))).toEqual([]);
});
