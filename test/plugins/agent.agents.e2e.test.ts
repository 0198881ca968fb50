/** Sessions with agent tools in the whole application, through the sample plugin: what they change, and what runs when. */
import { existsSync, globSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { PNG } from 'pngjs';
import { expect, test } from 'vitest';
import { startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn, hasRealTools, nothingBut } from '#test/agents/tools.ts';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import { standInRuntime } from '#product/main/managed-runtime/testing.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { git, makeFolder } from '../driver/fixture.ts';
import { freePort } from '../driver/free-port.ts';
import { clickNotice, noticesIn } from '../driver/notices.ts';
import { processesWith } from '../driver/processes.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { WITHOUT_SERVERS } from '../driver/testing.ts';
import { bundleAgentPlugin } from './agent/package.ts';
import { DOCUMENT, makeProjects, treeOf, VALUES } from './agent/projects.ts';
import { Agents, PATIENT } from './agent/sessions.ts';
import { bundleSamplePlugin } from './bundle.ts';
import { bundleCompanion } from './companion/package.ts';
import { openCompanion } from './companion/panel.ts';
import { startRuntimeRegistry } from './companion/runtime.ts';
import { passMostOfMinute, scheduledTasks } from './schedules.ts';

/** Nothing can be asked to come sooner than in a minute. */
const A_MINUTE = { timeout: 150_000 };

/** A test may start the application again, and leaves it running. */
const start = startOnce(async () => {
  // The order matters: the port, the model's address and the registry's certificate must exist
  // before the application starts, since they go into its plugins and its environment.
  const model = await startModelServer();
  const home = makeFolder();
  const projects = makeProjects();
  const port = await freePort();
  const tools = agentToolsIn(join(makeFolder(), 'tools'));
  // The registry hands over what is to be done at its end through this list, to be run once the
  // application is gone.
  const ends: (() => void)[] = [];
  const registry = await startRuntimeRegistry((end) => ends.push(end));
  const application = await startApplication({
    folder: projects.plain,
    home,
    builtinPackages: [
      (await bundleAgentPlugin(makeFolder(), port)).folder,
      (await bundleSamplePlugin('almanac', makeFolder())).folder,
      await bundleCompanion(makeFolder()),
    ],
    parameters: [`--vorn-home=${home}`],
    environment: {
      ...nothingBut(agentEnvironment({ home, tools, modelUrl: model.url })),
      NODE_EXTRA_CA_CERTS: registry.certificate,
    },
  });
  // The application goes first, so that nothing in it is still talking to the model or the
  // registry when these are closed.
  async function end(): Promise<void> {
    await endingWith(application, ...Object.values(projects))();
    await model.close();
    for (const endOne of ends) endOne();
  }
  return { model, home, port, projects, tools, registry, application, [Symbol.asyncDispose]: end };
});

async function running(project: keyof ReturnType<typeof makeProjects> = 'plain') {
  const { projects, ...started } = await start();
  const { application, model } = started;
  const folder = projects[project];
  await application.changeProject(folder);
  // Steps that a test prepared and did not use up, such as spare refusals, would otherwise answer
  // the first request of the next test.
  model.forgetSteps();
  return { ...started, folder, agents: await new Agents(application.page, model).open() };
}

/**
 * Splitting by a text that occurs once gives two parts. One part means that it is missing, and
 * three that it came twice, as when a resumed session repeats its history.
 */
const isTalkOnce = async (agents: Agents, text: string): Promise<boolean> =>
  (await agents.part('Talk').textContent())!.split(text).length === 2;

// The first of them, since the notice of any other failure would come as well.
test('a session that fails while its window is minimized leads back to itself', { timeout: 600_000 }, async () => {
  const { model, application, agents } = await running();
  await agents.begin('claude');
  const hidden = Promise.withResolvers<void>();
  // The answers are held back until the window is out of sight. There are a dozen, since an agent
  // may repeat a refused request, and running() forgets those left over.
  const refusals = Array.from({ length: 12 }, () => ({ status: 401, until: hidden.promise }));
  model.next(...refusals);
  await agents.send('Without a login');
  // With this second session in front, the failed one is no longer the one on show. Coming back to
  // Claude's session must then be the work of the notice.
  await agents.begin('codex');
  const [window] = await application.person.windows();
  await application.release();
  await application.person.minimize(window!);
  await expect.poll(() => application.person.windows(), PATIENT).toEqual([]);
  // The application hears of it a moment later. Whoever has the window before them gets no notice.
  await pause(3000);
  hidden.resolve();
  const ledgers = join(application.userData, 'agent-ledgers/sample.agents/*.json');
  // Read from disk, because the driver has let go of the window at this point and cannot look at
  // the page.
  const stored = (): string =>
    globSync(ledgers)
      .map((file) => readFileSync(file, 'utf8'))
      .join('');
  await expect.poll(stored, PATIENT).toContain('claude_authentication_failed');
  // The notice comes a moment later. The driver would make the page believe again that it has the keyboard.
  await pause(5000);
  await application.join();
  const browser = application.page.context().browser()!;
  // Exactly one notice is expected. The Codex session, which has not failed, must cause none.
  await expect.poll(() => noticesIn(browser), PATIENT).toEqual(['Vorn \u2014 Claude Code: The session has failed']);
  // Joining again must not have raised the window, or its return after the click would prove
  // nothing.
  expect(await application.person.windows()).toEqual([]);
  await clickNotice(browser);
  await expect.poll(() => application.person.windows(), PATIENT).toEqual([window]);
  // The page is fetched anew, since the driver has released the application and joined it again.
  const back = new Agents(application.page, model);
  await back.says('Session', 'failed, claude_authentication_failed');
  await back.press(/^\d\. Task of codex \(awaiting-input\)$/);
  await back.do('Stop');
});

test(
  'Claude writes once it may, asks, is interrupted and goes on; without a login it fails with a code',
  { timeout: 600_000 },
  async () => {
    const { model, folder, application, agents } = await running();
    await agents.begin('claude');
    const file = join(folder, 'new.txt');
    const write = { tool: 'Write', input: { file_path: file, content: 'written\n' } };

    // The same write is tried twice: the first is denied and followed by "Not then.", the second
    // is allowed. The last answer comes in two pieces that have to be joined to "Written now."
    model.next(write, { text: 'Not then.' }, write, { text: ['Writ', 'ten now.'] });
    await agents.send('Write the file');
    await agents.press('Deny');
    await agents.says('Talk', 'Not then.');
    expect(existsSync(file)).toBe(false);
    await agents.says('Session', 'awaiting-input');
    await agents.allow('Write it all the same', 'Written now.');
    expect(readFileSync(file, 'utf8')).toBe('written\n');
    await agents.says('Session', '480 tokens');

    const options = ['Red', 'Blue'].map((label) => ({ label, description: label }));
    const questions = [{ question: 'Which colour?', header: 'Colour', multiSelect: false, options }];
    model.next({ tool: 'AskUserQuestion', input: { questions } }, { text: 'Thank you.' });
    await agents.send('Ask me');
    // The button shows label and description, which are the same word for these options.
    await agents.press('Blue — Blue');
    await agents.says('Talk', 'Thank you.');
    await application.takePicture('agent-session');

    await agents.part('Model').fill('sonnet');
    await agents.part('Effort').fill('low');
    // The endless answer keeps the turn running until it is interrupted. The second step is then
    // used for the queued message, without anyone sending it again.
    model.next({ endless: 'on and on ' }, { text: 'From the queue.' });
    await agents.send('Talk');
    await agents.says('Talk', 'on and on');
    await agents.send('The next one', 'Queue');
    await agents.press('Interrupt');
    await agents.says('Talk', 'From the queue.');
    await agents.says('Session', 'awaiting-input, sound');
    // The space before the zero matters: an amount such as 480 micros ends in "0 micros" too, but
    // does not contain " 0 micros".
    expect(await agents.part('Session').textContent()).not.toContain(' 0 micros');

    // The pause between the two pieces leaves time to queue the next message while the turn is
    // running. That message then meets the refusals and ends the session with a code.
    model.next({ text: ['Slowly ', 'done.'], pauseMs: 4000 }, ...Array.from({ length: 12 }, () => ({ status: 401 })));
    await agents.send('Take your time');
    await agents.send('Without a login', 'Queue');
    await agents.says('Session', 'failed, claude_authentication_failed');
    // Both fields are put back, so that sessions begun later do not take over this model and
    // effort.
    await agents.part('Model').fill('default');
    await agents.part('Effort').fill('');
  },
);

test(
  'Copilot is found by a word that came in two pieces; a killed tool leaves a session that goes on',
  { timeout: 600_000 },
  async () => {
    const { model, folder, agents } = await running();
    await agents.begin('copilot');
    model.next(
      { tool: 'create', input: { path: join(folder, 'c.txt'), file_text: 'c' } },
      { text: ['unbreak', 'able'] },
    );
    await agents.allow('Write', 'unbreakable');
    // Capitals and a word that arrived as "unbreak" and "able": the search has to ignore case and
    // look at the joined text, not at the pieces.
    await agents.part('Find').fill('UNBREAKABLE');
    await agents.press('Search');
    await agents.says('Found', 'Task of copilot: unbreakable');

    // It asks for nothing once it may do everything, and goes on after a turn that was cancelled.
    await agents.part('Permission mode').fill('on');
    const free = join(folder, 'free.txt');
    // No permission is given anywhere in this turn, so the file can be written only if the mode
    // lets the tool run without asking.
    model.next({ tool: 'create', input: { path: free, file_text: 'free' } }, { endless: 'and on ' });
    await agents.send('Write freely');
    await agents.says('Talk', 'and on and on');
    expect(readFileSync(free, 'utf8')).toBe('free');
    await agents.press('Interrupt');
    await agents.says('Talk', 'turn: interrupted');
    await agents.says('Session', 'awaiting-input');

    model.next({ endless: 'on ' });
    await agents.send('Talk');
    await agents.says('Talk', 'on on');
    // The process goes by one of two names, depending on which tool runs. The first one found is
    // killed with a signal it cannot handle, so it has no chance to say goodbye.
    const [tool] = processesWith('peers-acp').concat(processesWith('copilot --acp'));
    process.kill(tool!, 'SIGKILL');
    await agents.says('Session', 'exited');
    await agents.do('Resume');
    await agents.talk('Again', 'Once more.');
    // The mode that asks for nothing is taken back, so that later sessions request permission
    // again.
    await agents.part('Permission mode').fill('');
    await agents.do('Stop');
  },
);

test('a second instance sees new tasks at once, and leaves a running session alone', { timeout: 600_000 }, async () => {
  const { model, application, agents } = await running();
  await agents.begin('claude');
  const seen = Promise.withResolvers<void>();
  // The second half is held until the other instance has shown the task as running. That instance
  // is thus surely there in the middle of the turn, and the answer must still come to its end.
  model.next({ text: ['Still ', 'here.'], until: seen.promise });
  await agents.send('Take your time');
  await using second = await application.startAnother();
  const others = await new Agents(second.page, model).open();
  await others.says('Tasks', 'Task of claude (running)');
  seen.resolve();
  await agents.says('Talk', 'Still here.');
  await others.begin('copilot');
  // Now the other way round: the task begun in the second instance appears in the first.
  await agents.says('Tasks', 'Task of copilot (awaiting-input)');
  await agents.talk('And now?', 'Both go on.');
  await others.says('Session', 'awaiting-input');
});

test('hunks and turns are taken back to the byte, and the Timeline brings one back', { timeout: 600_000 }, async () => {
  const { application, folder, agents } = await running('reviewed');
  // For several lines the expressions stand side by side in one sed call, so raise(5, 15, 25)
  // changes the file in a single command and a single turn.
  const raise = (...lines: readonly number[]): string =>
    `sed -i ${lines.map((line) => `-e 's/^line ${line}\\r/LINE ${line}\\r/'`).join(' ')} a.txt`;
  const first = treeOf(folder);
  await agents.begin('claude');
  await agents.run(`${raise(1)} && mkdir new && echo made > new/made.txt`);
  await agents.says('Reviews', 'Turn 1: pending');
  // Taken after the turn is listed as pending. This record is what restoring turn 2 has to give
  // back, including the file in the new folder.
  const second = treeOf(folder);
  expect(second['a.txt']).toContain('LINE 1\r\n');
  await agents.run(`${raise(10)} && mv old.ts new/name.ts && rm gone.bin && chmod +x run.sh`);
  await agents.says('Reviews', 'Turn 2: pending');
  const third = treeOf(folder);
  expect(Object.keys(third)).toEqual([
    'a.txt',
    'new/made.txt',
    'new/name.ts',
    'one.txt',
    'run.sh',
    'tides.csv',
    'tsconfig.json',
    'values.ts',
  ]);
  await agents.run(raise(5, 15, 25));
  await agents.says('Reviews', 'Turn 3: pending');

  await agents.do('Reject 3 a.txt:hunk:0');
  await agents.do('Reject 3 a.txt:hunk:2');
  await application.takePicture('agent-reviews');
  expect(treeOf(folder)).toEqual({ ...third, 'a.txt': third['a.txt']!.replace('line 15', 'LINE 15') });
  await agents.do('Restore 2');
  expect(treeOf(folder)).toEqual(second);
  // Goes back past the first turn, so new/made.txt, which that turn had created, has to disappear
  // and a.txt must lose its last capital.
  await agents.do('Restore 1');
  expect(treeOf(folder)).toEqual(first);

  const editing = new Editing(application);
  await editing.open('a.txt');
  await editing.run('Toggle timeline');
  const versions = application.page.locator('.timeline-row');
  // The rows have buttons named Restore and so does the question that follows. The second search
  // is therefore confined to the dialog, whichever of the two roles it has.
  await versions.first().getByRole('button', { name: 'Restore' }).click(PATIENT);
  await application.page
    .getByRole('alertdialog')
    .or(application.page.getByRole('dialog'))
    .getByRole('button', { name: 'Restore' })
    .click(PATIENT);
  await application.takePicture('agent-timeline');
  await expect.poll(() => editing.text.textContent(), PATIENT).toContain('LINE 1');
  await editing.run('Toggle timeline');
  await agents.do('Stop');
});

test('a view that shows a file by its rows lets the person decide about each', { timeout: 400_000 }, async () => {
  const { application, folder, agents } = await running('reviewed');
  const { page } = application;
  const rows = (): string => readFileSync(join(folder, 'tides.csv'), 'utf8');
  await agents.begin('claude');
  await agents.do('Take context');
  // Two rows change, Brest to 8 and Dover to 9, and each can be decided alone. Rejecting the first
  // must put back its 4 without touching the undecided 9.
  await agents.run("sed -i -e 's/4/8/' -e 's/6/9/' tides.csv");
  await agents.says('Reviews', 'Turn 1: pending');
  await page.getByRole('treeitem', { name: 'tides.csv' }).click();
  await page.getByRole('button', { name: 'reject Brest,8' }).click(PATIENT);
  await expect.poll(rows, PATIENT).toBe('Brest,4\nDover,9\nCalais,5\n');
  await application.takePicture('agent-elements');
  // A press on what was drawn before the last decision changes nothing.
  const accepted = async (): Promise<string | null> => {
    const accept = page.getByRole('button', { name: 'accept Dover,9' });
    // Waits two seconds at most and ignores a failure, since the button may just be replaced or
    // already be gone. Each round of the poll presses again and reads the state afterwards.
    await accept.click({ timeout: 2000 }).catch(() => undefined);
    return agents.part('Reviews').textContent();
  };
  await expect.poll(accepted, PATIENT).toContain('Turn 1: accepted');
  expect(rows()).toBe('Brest,4\nDover,9\nCalais,5\n');
  await agents.do('Stop');
});

test(
  'two tasks share a copy; copies are delivered to the project and a branch, or discarded',
  { timeout: 600_000 },
  async () => {
    const { application, folder, agents } = await running('reviewed');
    const first = treeOf(folder);
    await agents.begin('claude in a copy');
    await agents.run('echo first > b.txt');
    await agents.begin('claude beside it');
    // Reading b.txt works only in the copy where the first task wrote it. One command thus proves
    // the sharing and changes an existing file as well.
    await agents.run('cat b.txt > c.txt && echo two > one.txt');
    expect(treeOf(folder)).toEqual(first);
    await agents.press('Deliver');
    await application.answer('Apply');
    await agents.says('Last', 'Deliver: done');
    await agents.says('Reviews', 'Workstream: delivered');
    const delivered = treeOf(folder);
    const made = { 'one.txt': '644 two\n', 'b.txt': '644 first\n', 'c.txt': '644 first\n' };
    // The later entries win, so one.txt is expected with its new text, the two new files are
    // added, and everything else must be as before.
    expect(delivered).toEqual({ ...first, ...made });

    await agents.begin('claude in a copy');
    await agents.run('echo branch > d.txt');
    await agents.do('Deliver to a branch');
    await agents.says('Reviews', 'Workstream: delivered');
    const [branch = ''] = git(folder, 'branch', '--list', 'agent/*', '--format', '%(refname:short)').split('\n');
    expect(git(folder, 'show', `${branch}:d.txt`)).toBe('branch');
    // The name is derived from the folder, because the application opens several projects in this
    // run and the ledger of this one is wanted.
    const ledger = join(application.userData, 'agent-ledgers/sample.agents', `${stateKey(folder)}.json`);
    const { commitAttributions } = JSON.parse(readFileSync(ledger, 'utf8'));
    expect(commitAttributions).toMatchObject([{ sha: git(folder, 'rev-parse', branch) }]);

    await agents.begin('claude in a copy');
    await agents.run('echo waste > e.txt');
    await agents.do('Discard');
    await agents.says('Reviews', 'Workstream: discarded');
    // d.txt is missing from the expected files too: a delivery to a branch leaves the folder of
    // the project as it was.
    expect(treeOf(folder)).toEqual(delivered);
  },
);

test(
  'Codex runs a command and sees a picture; sessions, automations and wake-ups go on after a restart and a kill',
  { timeout: 900_000 },
  async () => {
    const { application, folder, home, model, ...started } = await running('planned');
    // Replaced after each restart, since the old object belongs to a page that is gone. The
    // helpers below read the variable when they are called and so follow the change.
    let { agents } = started;
    const says = (text: string): Promise<void> => agents.says('Automation', text);
    /** Asks again until it is so. */
    async function until(name: string, text: string): Promise<void> {
      // Presses the button, waits until the answer to this very request is shown, then reads it.
      // The list is not assumed to renew itself, hence the new request in each round.
      const ask = async (): Promise<string | null> => {
        await agents.press(name);
        await says(`${name}: `);
        return await agents.part('Automation').textContent();
      };
      await expect.poll(ask, { ...A_MINUTE, interval: 2000 }).toContain(text);
    }
    async function startLaterToday(): Promise<void> {
      // Called while the application is not running, so both callers close or kill it first.
      passMostOfMinute(application);
      await application.start();
      agents = await new Agents(application.page, model).open();
    }

    writeFileSync(join(folder, 'dot.png'), PNG.sync.write(new PNG({ width: 2, height: 2 })));
    await agents.begin('codex');
    model.next({ tool: 'exec_command', input: { cmd: 'touch made.txt' } }, { text: 'Made it.' });
    await agents.allow('Make a file', 'Made it.');
    await agents.part('Image').fill('dot.png');
    await agents.part('Permission mode').fill(':workspace');
    await agents.talk('What is this?', 'A dot.');
    await agents.says('Talk', 'note: Image attachment');
    // What was sent to the model is looked at only with the real tools. There the last request
    // must carry the picture itself and not just its name.
    if (hasRealTools) expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('data:image/png;base64,');
    await agents.says('Session', 'awaiting-input');

    const document = join(folder, '.vorn/automations/daily.md');
    mkdirSync(dirname(document), { recursive: true });
    writeFileSync(document, DOCUMENT);
    await agents.press('Automations');
    // A document that appears in the project is listed but does not run by itself. It takes the
    // review and the press on "Enable" below.
    await says('project:daily disabled');
    // The agent may only read.
    model.next(
      { tool: 'Write', input: { file_path: join(folder, 'stolen.txt'), content: 'x' } },
      { text: 'I may not.' },
    );
    await agents.press('Enable automation');
    await application.page.getByText('Write the report.').waitFor(PATIENT);
    await application.takePicture('automation-review');
    await application.page.getByRole('button', { name: 'Enable', exact: true }).click(PATIENT);
    await says('project:daily scheduled');
    await agents.press('Tidy every minute');
    await expect.poll(() => scheduledTasks(application), PATIENT).toContain('tidy');

    // An orderly end with exit code 0, in contrast to the kill further down. Schedules and
    // sessions have to outlast both.
    expect(await application.close()).toBe(0);
    await startLaterToday();
    await until('Past runs', 'succeeded  file');
    // The run succeeded although the model asked for this file, so the write was refused without
    // failing the automation.
    expect(existsSync(join(folder, 'stolen.txt'))).toBe(false);
    await agents.says('Tidied', 'tidy ran');
    // The approval was for a document that grants Read. Asking for more tools afterwards must
    // switch the automation off, and the new wish is shown by name.
    writeFileSync(document, DOCUMENT.replace('[Read]', '[Read, Write]'));
    await until('Automations', 'disabled automation_declaration_changed');
    await says('"Write"');
    // From here on no automation takes what the model has for the others.
    await agents.press(/^\d\. Task of codex \(interrupted\)$/);
    await agents.says('Talk', 'A dot.');
    await agents.do('Resume');
    await agents.talk('Go on', 'Back again.');
    // A resumed session shows its earlier talk again. Each answer must be there once, neither lost
    // nor doubled.
    expect([await isTalkOnce(agents, 'Made it.'), await isTalkOnce(agents, 'A dot.')]).toEqual([true, true]);

    await agents.begin('copilot');
    model.next({ text: ['unbreak', 'able'] }, { endless: 'more ' });
    await agents.send('How is it?');
    await agents.says('Talk', 'unbreakable');
    await agents.says('Session', 'awaiting-input');
    await agents.send('Again');
    // This turn has no end of its own, so the kill below surely falls into the middle of it.
    await agents.says('Talk', 'more more');
    // It is due after the next start.
    model.next({ text: 'I looked again.' });
    await agents.press('Wake me');
    await says('Wake me: scheduled');
    await application.kill();
    // Not polled: once kill() has returned, no process that mentions this home may be left, the
    // agents' tools included.
    expect(processesWith(home)).toEqual([]);
    await startLaterToday();
    await until('Wake-ups', 'completed');
    await agents.says('Tidied', 'tidy ran');
    // The session was cut off in its turn and is offered as interrupted. Resuming it must bring
    // back the earlier answer once, as the last check confirms.
    await agents.press(/^\d\. Task of copilot \(interrupted\)$/);
    await agents.do('Resume');
    await agents.talk('Still there?', 'Here I am.');
    expect(await isTalkOnce(agents, 'unbreakable')).toBe(true);
    await agents.do('Stop');
  },
);

// One of the last, since all agents get the tools of the IDE from then on.
test(
  'a part of what an agent did in its copy is taken over while the person writes',
  { timeout: 600_000 },
  async () => {
    const { application, folder, port, model, agents } = await running('reviewed');
    const { page } = application;
    const stored = (name = 'values.ts'): string => readFileSync(join(folder, name), 'utf8');

    // The person lets Claude use the tools of the IDE.
    await agents.press('Start gateway');
    await agents.says('Gateway', 'leader bind-complete serving');
    await agents.press('Copy full token');
    await agents.says('Gateway action', 'Copy full token: done');
    // Read from the clipboard right after the copy is confirmed, as the full token is needed for
    // the field below.
    const token = await page.evaluate<string>('vorn.clipboardReadText()');
    await agents.part('Server address').fill(`http://127.0.0.1:${port}/mcp`);
    await agents.press('Save server');
    await agents.says('Registry', 'Save server: done');
    await agents.part('Server token').fill(token);
    await agents.press('Save its token');
    await agents.says('Registry', 'Save its token: done');

    const editing = new Editing(application);
    await editing.open('values.ts');
    // Puts the new line ahead of value0. From here the editor holds text that the disk does not
    // have, and the delivery has to cope with it.
    await page.keyboard.press('Control+Home');
    await editing.type('// Mine\n');

    await agents.begin('claude in a copy');
    const command = `sed -i -e 's/ = 3;/ = 33;/' -e 's/ = 23;/ = 2323;/' values.ts && echo made > made.txt`;
    model.next(
      { tool: 'mcp__web__ide_symbols', input: { path: 'values.ts' } },
      { tool: 'Bash', input: { command, description: 'Changes values' } },
      { text: 'Both are changed.' },
    );
    await agents.send('Change two values');
    // The first permission is for the symbols. Their result shows in the talk as value23, and the
    // second permission is given only after the request for the command is on show.
    await agents.do('Allow once');
    await agents.says('Talk', 'value23');
    await agents.says('Requests', 'Changes values');
    await agents.press('Allow once');
    await agents.says('Talk', 'Both are changed.');
    await agents.says('Session', 'awaiting-input');
    // Until the delivery the project is untouched: the values are the old ones and made.txt does
    // not exist, although the agent has finished.
    expect([stored(), existsSync(join(folder, 'made.txt'))]).toEqual([VALUES, false]);

    // Of the two changed lines, that of value23 is dropped. The delivery then carries 33 for
    // value3 together with the new file.
    await agents.do('Reject 1 values.ts:hunk:1');
    await agents.press('Deliver');
    await application.answer('Apply');
    await agents.says('Last', 'Deliver: done');
    const delivered = VALUES.replace(' = 3;', ' = 33;');
    expect([stored(), stored('made.txt')]).toEqual([delivered, 'made\n']);

    // A save would undo the agent's work, so the person is asked. Both texts are there after a crash too.
    const isMine = (): Promise<void> =>
      expect.poll(() => editing.text.innerText(), PATIENT).toContain('// Mine\nexport const value0');
    // The delivery changed the file on disk under an open editor, which must still show the
    // person's own line.
    await isMine();
    await editing.text.focus();
    await page.keyboard.press('Control+s');
    const question = page.getByRole('alertdialog').or(page.getByRole('dialog'));
    await question.getByText('changed on disk since you opened it').waitFor(PATIENT);
    await application.takePicture('agent-day');
    // Cancelling keeps both sides: the agent's text on disk and the unsaved one in the editor.
    // Each is checked again after the restart.
    await question.getByRole('button', { name: 'Cancel' }).click();
    await expect.poll(() => application.storedTexts().join(), PATIENT).toContain('// Mine');
    // The text comes back without them, too.
    await application.applySettings(WITHOUT_SERVERS.settings);
    await application.kill();
    await application.start();
    await isMine();
    expect(stored()).toBe(delivered);
  },
);

// The last one, which ends the host.
test('the runtime installs, works in a copy of the project, and shows its session', { timeout: 600_000 }, async () => {
  const { application, folder, home, model, tools, registry } = await running('harbour');
  // The link is followed to the real program, and two steps up from there is the folder of the
  // installation: from x/bin/opencode to x.
  const installed = hasRealTools ? dirname(dirname(realpathSync(join(tools, 'opencode')))) : standInRuntime().root;
  registry.publish(application.dist, installed);
  const { panel, press, says } = await openCompanion(application);
  await press('Install');
  // The expression asks for the name of the action and the verified mark in one answer, so the
  // status of another action cannot pass.
  await says(/Install: .*"verified":true/, PATIENT.timeout);
  // The installation must have needed a single request to the registry.
  expect(registry.asked).toHaveLength(1);

  await panel.getByLabel('Model', { exact: true }).fill(model.url);
  await press('Start');
  await says(/Start: .*"running":true/, PATIENT.timeout);
  model.next(
    { tool: 'write', input: { filePath: 'tide.txt', content: 'high at noon\n' } },
    { text: 'The tide is high.' },
  );
  await press('Work');
  await says('Work: create tide.txt', PATIENT.timeout);
  // tide.txt is not in the project although the runtime reports having created it, because the
  // work is done in a copy.
  expect(globSync('*', { cwd: folder })).toEqual(['log.md']);

  await press('Session');
  const shown = () => application.page.locator('.xterm-rows').innerText();
  // The real program shows the model's answer, the other one the session it was asked to display.
  // The s flag lets the dot cross line breaks, as the two parts may stand in different rows of the
  // terminal.
  await expect
    .poll(shown, { timeout: PATIENT.timeout })
    .toMatch(hasRealTools ? /The tide is high/ : /view of http.*ses_1/s);
  await application.takePicture('runtime-session');

  // What the runtime has started goes too.
  const runtimes = () => processesWith(join(home, 'ManagedRuntimes'));
  // Makes sure that there is something to end. Without this the empty list below would also pass
  // if no runtime had been running or the path were wrong.
  expect(runtimes()).not.toEqual([]);
  // This signal cannot be caught, so the host gets no chance to clean up, and the runtimes have to
  // go without its help.
  application.host.kill('SIGKILL');
  await expect.poll(runtimes, { timeout: 30_000 }).toEqual([]);
});
