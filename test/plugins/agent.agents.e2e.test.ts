/** Sessions with agent tools in the whole application, through the sample plugin. */
import { existsSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { PNG } from 'pngjs';
import { expect, onTestFailed, test } from 'vitest';
import { type ModelServer, startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn, hasRealTools, nothingBut } from '#test/agents/tools.ts';
import { startApplication, type Application } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import { clickNotice, noticesIn } from '../driver/notices.ts';
import { openPanel } from '../driver/plugins.ts';
import { processesWith } from '../driver/processes.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleAgentPlugin } from './agent/package.ts';

const PATIENT = { timeout: 120_000 };

/** The panel, as a person sees it. */
class Agents {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async open(): Promise<this> {
    const [begin, retry] = [this.button('New claude'), this.button('Retry')];
    for (let isShown = false; !isShown; isShown = await begin.isVisible()) {
      await openPanel(this.button('Agents').first(), begin.or(retry).first());
      if (!(await retry.isVisible())) continue;
      // A machine that runs much else may take too long to start a plugin. Why it failed must not stay hidden.
      console.error('Retry:', await retry.locator('xpath=../..').textContent());
      await retry.click(PATIENT);
    }
    onTestFailed(async () => console.error(await this.part('Last').textContent().catch(String)));
    return this;
  }

  button(name: string | RegExp): Locator {
    return this.page.getByRole('button', { name, exact: true });
  }

  async press(name: string | RegExp): Promise<void> {
    await this.button(name).click(PATIENT);
  }

  part(name: string): Locator {
    return this.page.getByLabel(name, { exact: true });
  }

  async says(part: string, text: string): Promise<void> {
    await expect.poll(() => this.part(part).textContent(), PATIENT).toContain(text);
  }

  async send(prompt: string, how = 'Send'): Promise<void> {
    await this.part('Prompt').fill(prompt);
    await this.press(how);
    await this.says('Last', `${how}: done`);
  }

  async begin(tool: string): Promise<void> {
    await this.press(`New ${tool}`);
    await this.says('Last', `New ${tool}: done`);
    await this.says('Session', 'awaiting-input');
  }

  async resume(): Promise<void> {
    await this.press('Resume');
    await this.says('Last', 'Resume: done');
  }
}

/** A test may start the application again, and leaves it running. */
const start = startOnce(async () => {
  const model = await startModelServer();
  const home = makeFolder();
  const folder = makeFolder({ 'a.txt': 'one\n' });
  const environment = nothingBut(
    agentEnvironment({ home, tools: agentToolsIn(join(makeFolder(), 'tools')), modelUrl: model.url }),
  );
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  const startAnother = (): Promise<Application> =>
    startApplication({ folder, home, environment, builtinPackages: [sample] });
  const application = await startAnother();
  async function end(): Promise<void> {
    await endingWith(application, folder)();
    await model.close();
  }
  return { model, folder, home, application, startAnother, [Symbol.asyncDispose]: end };
});

async function running() {
  const started = await start();
  started.model.forgetSteps();
  return { ...started, agents: await new Agents(started.application.page).open() };
}

/** A prompt that the agent only answers. */
async function talk(model: ModelServer, agents: Agents, prompt: string, answer: string): Promise<void> {
  model.next({ text: answer });
  await agents.send(prompt);
  await agents.says('Talk', answer);
}

/** A prompt for which the person must allow something first. */
async function allow(agents: Agents, prompt: string, then: string): Promise<void> {
  await agents.send(prompt);
  await agents.press('Allow once');
  await agents.says('Talk', then);
  await agents.says('Session', 'awaiting-input');
}

const isTalkOnce = async (agents: Agents, text: string): Promise<boolean> =>
  (await agents.part('Talk').textContent())!.split(text).length === 2;

// The first of them, since the notice of any other failure would come as well.
test('a session that fails while its window is minimized leads back to itself', { timeout: 600_000 }, async () => {
  const { model, application, agents } = await running();
  await agents.begin('claude');
  const hidden = Promise.withResolvers<void>();
  const refusals = Array.from({ length: 12 }, () => ({ status: 401, until: hidden.promise }));
  model.next(...refusals);
  await agents.send('Without a login');
  await agents.begin('codex');
  const [window] = await application.person.windows();
  await application.release();
  await application.person.minimize(window!);
  await expect.poll(() => application.person.windows(), PATIENT).toEqual([]);
  // The application hears of it a moment later. Whoever has the window before them gets no notice.
  await pause(3000);
  hidden.resolve();
  const ledgers = join(application.userData, 'agent-ledgers/sample.agents/*.json');
  const stored = (): string =>
    globSync(ledgers)
      .map((file) => readFileSync(file, 'utf8'))
      .join('');
  await expect.poll(stored, PATIENT).toContain('claude_authentication_failed');
  // The notice comes a moment later. The driver would make the page believe again that it has the keyboard.
  await pause(5000);
  await application.join();
  const browser = application.page.context().browser()!;
  await expect.poll(() => noticesIn(browser), PATIENT).toEqual(['Vorn \u2014 Claude Code: The session has failed']);
  expect(await application.person.windows()).toEqual([]);
  await clickNotice(browser);
  await expect.poll(() => application.person.windows(), PATIENT).toEqual([window]);
  const back = new Agents(application.page);
  await back.says('Session', 'failed, claude_authentication_failed');
  await back.press(/^\d\. Task of codex \(awaiting-input\)$/);
  await back.press('Stop');
  await back.says('Last', 'Stop: done');
});

test(
  'Claude writes once it may, asks, is interrupted and goes on; without a login it fails with a code',
  { timeout: 600_000 },
  async () => {
    const { model, folder, application, agents } = await running();
    await agents.begin('claude');
    const file = join(folder, 'new.txt');
    const write = { tool: 'Write', input: { file_path: file, content: 'written\n' } };

    model.next(write, { text: 'Not then.' }, write, { text: ['Writ', 'ten now.'] });
    await agents.send('Write the file');
    await agents.press('Deny');
    await agents.says('Talk', 'Not then.');
    expect(existsSync(file)).toBe(false);
    await agents.says('Session', 'awaiting-input');
    await allow(agents, 'Write it all the same', 'Written now.');
    expect(readFileSync(file, 'utf8')).toBe('written\n');
    await agents.says('Session', '480 tokens');

    const options = ['Red', 'Blue'].map((label) => ({ label, description: label }));
    const questions = [{ question: 'Which colour?', header: 'Colour', multiSelect: false, options }];
    model.next({ tool: 'AskUserQuestion', input: { questions } }, { text: 'Thank you.' });
    await agents.send('Ask me');
    await agents.press('Blue — Blue');
    await agents.says('Talk', 'Thank you.');
    await application.takePicture('agent-session');

    await agents.part('Model').fill('sonnet');
    await agents.part('Effort').fill('low');
    model.next({ endless: 'on and on ' }, { text: 'From the queue.' });
    await agents.send('Talk');
    await agents.says('Talk', 'on and on');
    await agents.send('The next one', 'Queue');
    await agents.press('Interrupt');
    await agents.says('Talk', 'From the queue.');
    await agents.says('Session', 'awaiting-input, sound');
    expect(await agents.part('Session').textContent()).not.toContain(' 0 micros');

    model.next({ text: ['Slowly ', 'done.'], pauseMs: 4000 }, ...Array.from({ length: 12 }, () => ({ status: 401 })));
    await agents.send('Take your time');
    await agents.send('Without a login', 'Queue');
    await agents.says('Session', 'failed, claude_authentication_failed');
    await agents.part('Model').fill('default');
    await agents.part('Effort').fill('');
  },
);

test('Codex runs a command, sees a picture, and comes back after a restart', { timeout: 600_000 }, async () => {
  const { model, folder, application, ...started } = await running();
  let { agents } = started;
  writeFileSync(join(folder, 'dot.png'), PNG.sync.write(new PNG({ width: 2, height: 2 })));
  await agents.begin('codex');
  model.next({ tool: 'exec_command', input: { cmd: 'touch made.txt' } }, { text: 'Made it.' });
  await allow(agents, 'Make a file', 'Made it.');
  await agents.part('Image').fill('dot.png');
  await agents.part('Permission mode').fill(':workspace');
  await talk(model, agents, 'What is this?', 'A dot.');
  await agents.says('Talk', 'note: Image attachment');
  if (hasRealTools) expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('data:image/png;base64,');
  await agents.says('Session', 'awaiting-input');
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);

  await application.start();
  agents = await new Agents(application.page).open();
  await agents.press(/^\d\. Task of codex \(interrupted\)$/);
  await agents.says('Talk', 'A dot.');
  await agents.resume();
  await talk(model, agents, 'Go on', 'Back again.');
  expect([await isTalkOnce(agents, 'Made it.'), await isTalkOnce(agents, 'A dot.')]).toEqual([true, true]);
});

test(
  'Copilot is found by a word that came in two pieces; killed tools and hosts leave sessions that go on',
  { timeout: 600_000 },
  async () => {
    const { model, folder, home, application, ...started } = await running();
    let { agents } = started;
    await agents.begin('copilot');
    model.next(
      { tool: 'create', input: { path: join(folder, 'c.txt'), file_text: 'c' } },
      { text: ['unbreak', 'able'] },
    );
    await allow(agents, 'Write', 'unbreakable');
    await agents.part('Find').fill('UNBREAKABLE');
    await agents.press('Search');
    await agents.says('Found', 'Task of copilot: unbreakable');

    // It asks for nothing once it may do everything, and goes on after a turn that was cancelled.
    await agents.part('Permission mode').fill('on');
    const free = join(folder, 'free.txt');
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
    const [tool] = processesWith('peers/acp').concat(processesWith('copilot --acp'));
    process.kill(tool!, 'SIGKILL');
    await agents.says('Session', 'exited');
    await agents.resume();
    model.next({ endless: 'more ' });
    await agents.send('Again');
    await agents.says('Talk', 'more more');
    await application.kill();
    expect(processesWith(home)).toEqual([]);
    await application.start();
    agents = await new Agents(application.page).open();
    await agents.press(/^\d\. Task of copilot \(interrupted\)$/);
    await agents.resume();
    await talk(model, agents, 'Still there?', 'Here I am.');
    expect(await isTalkOnce(agents, 'unbreakable')).toBe(true);
    await agents.press('Stop');
    await agents.says('Last', 'Stop: done');
  },
);

// The last of them, since the end of the second instance ends processes of the first as well.
test('a second instance sees new tasks at once, and leaves a running session alone', { timeout: 600_000 }, async () => {
  const { model, startAnother, agents } = await running();
  await agents.begin('claude');
  const seen = Promise.withResolvers<void>();
  model.next({ text: ['Still ', 'here.'], until: seen.promise });
  await agents.send('Take your time');
  await using second = await startAnother();
  const others = await new Agents(second.page).open();
  await others.says('Tasks', 'Task of claude (running)');
  seen.resolve();
  await agents.says('Talk', 'Still here.');
  await others.begin('copilot');
  await agents.says('Tasks', 'Task of copilot (awaiting-input)');
  await talk(model, agents, 'And now?', 'Both go on.');
  await others.says('Session', 'awaiting-input');
});
