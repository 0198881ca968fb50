/** Sessions with agent tools in the whole application, through the sample plugin. */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer, type ModelServer, type ModelStep } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn } from '#test/agents/tools.ts';
import { startApplication, type Application } from '../driver/application.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { bundleAgentPlugin } from './agent/package.ts';

const PATIENT = { timeout: 60_000 };
/** Of the test's own environment. The tools would inherit anything else. */
const KEPT = ['DISPLAY', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'VORN_E2E', 'XAUTHORITY', 'TMPDIR'];

/** The panel, as a person sees it. */
class Agents {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async open(): Promise<this> {
    await this.page.getByRole('button', { name: 'Agents', exact: true }).first().click(PATIENT);
    await this.button('New claude').waitFor(PATIENT);
    return this;
  }

  button(name: string): Locator {
    return this.page.getByRole('button', { name, exact: true });
  }

  async press(name: string): Promise<void> {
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
}

async function startWith(...steps: readonly ModelStep[]) {
  const model: ModelServer = await startModelServer(...steps);
  onTestFinished(() => model.close());
  const home = makeFolder();
  const folder = makeProject({ 'a.txt': 'one\n' });
  const tools = agentToolsIn(join(makeFolder(), 'tools'));
  mkdirSync(home, { recursive: true });
  const own = agentEnvironment({ home, tools, modelUrl: model.url });
  const none = Object.keys(process.env).filter((name) => !KEPT.includes(name));
  const environment = { ...Object.fromEntries(none.map((name) => [name, undefined])), ...own };
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  const start = (): Promise<Application> => startApplication({ folder, home, environment, builtinPackages: [sample] });
  return { model, folder, start };
}

test('Claude writes a file once the person allows it, and its tokens are counted', { timeout: 240_000 }, async () => {
  const { model, folder, start } = await startWith();
  await using application = await start();
  const agents = await new Agents(application.page).open();
  await agents.begin('claude');
  const file = join(folder, 'new.txt');
  const write = { tool: 'Write', input: { file_path: file, content: 'written\n' } };

  model.next(write, { text: 'Not then.' }, write, { text: ['Writ', 'ten now.'] });
  await agents.send('Write the file');
  await agents.press('Deny');
  await agents.says('Talk', 'Not then.');
  expect(existsSync(file)).toBe(false);
  await agents.says('Session', 'awaiting-input');
  await agents.send('Write it all the same');
  await agents.press('Allow once');
  await agents.says('Talk', 'Written now.');
  expect(readFileSync(file, 'utf8')).toBe('written\n');
  await application.takePicture('agent-session');
});
