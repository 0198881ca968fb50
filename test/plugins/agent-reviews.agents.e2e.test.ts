/** What agents change, reviewed and delivered in the whole application through the sample plugin. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFailed, onTestFinished, test } from 'vitest';
import { startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn } from '#test/agents/tools.ts';
import { startApplication } from '../driver/application.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { bundleAgentPlugin } from './agent/package.ts';

const PATIENT = { timeout: 60_000 };
const KEPT = ['DISPLAY', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'VORN_E2E', 'XAUTHORITY', 'TMPDIR'];

function git(cwd: string, ...args: readonly string[]): string {
  return execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe' }).trim();
}

async function startInRepository(files: Readonly<Record<string, string>>) {
  const model = await startModelServer();
  onTestFinished(() => model.close());
  const home = makeFolder();
  const folder = makeProject(files);
  git(folder, 'init', '--quiet');
  // Delivered commits are the person's.
  git(folder, 'config', 'user.name', 'Ann');
  git(folder, 'config', 'user.email', 'ann@example.org');
  git(folder, 'add', '--all');
  git(folder, 'commit', '--quiet', '--message', 'First');
  const tools = agentToolsIn(join(makeFolder(), 'tools'));
  mkdirSync(home, { recursive: true });
  const own = agentEnvironment({ home, tools, modelUrl: model.url });
  const none = Object.keys(process.env).filter((name) => !KEPT.includes(name));
  const environment = { ...Object.fromEntries(none.map((name) => [name, undefined])), ...own };
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  const application = await startApplication({ folder, home, environment, builtinPackages: [sample] });
  const { page } = application;
  const button = (name: string | RegExp): Locator => page.getByRole('button', { name, exact: true }).first();
  const part = (name: string): Locator => page.getByLabel(name, { exact: true });
  const says = (name: string, text: string): Promise<void> =>
    expect.poll(() => part(name).textContent(), PATIENT).toContain(text);
  const press = async (name: string | RegExp, done?: string): Promise<void> => {
    await button(name).click(PATIENT);
    if (done !== undefined) await says('Last', `${done}: done`);
  };
  await press('Agents');
  await button('New claude').waitFor(PATIENT);
  onTestFailed(async () => console.error(await part('Last').textContent().catch(String)));
  const write = async (path: string, content: string): Promise<void> => {
    model.next({ tool: 'Write', input: { file_path: path, content } }, { text: `Wrote ${content}` });
    await part('Prompt').fill('Write');
    await press('Send', 'Send');
    await press('Allow once');
    await says('Talk', `Wrote ${content}`);
    await says('Session', 'awaiting-input');
  };
  return { application, folder, page: page as Page, press, says, write };
}

test('turns are rejected and restored, and a copy is delivered', { timeout: 400_000 }, async () => {
  const { application, folder, press, says, write } = await startInRepository({ 'a.txt': '1\n2\n3\n4\n5\n' });
  await using _ = application;
  const file = join(folder, 'a.txt');
  await press('New claude', 'New claude');
  await write(file, 'one\n2\n3\n4\nfive\n');
  await says('Reviews', 'Turn 1: pending');
  await press('Reject 1 a.txt:hunk:0', 'Reject 1 a.txt:hunk:0');
  expect(readFileSync(file, 'utf8')).toBe('1\n2\n3\n4\nfive\n');
  const made = join(folder, 'made.txt');
  await write(made, 'made');
  await says('Reviews', 'Turn 2: pending');
  await application.takePicture('agent-reviews');
  await press('Restore 1', 'Restore 1');
  expect(readFileSync(file, 'utf8')).toBe('1\n2\n3\n4\n5\n');
  expect(existsSync(made)).toBe(false);

  await press('New claude in a copy', 'New claude in a copy');
  await write('b.txt', 'copied');
  expect(existsSync(join(folder, 'b.txt'))).toBe(false);
  await press('Deliver to a branch', 'Deliver to a branch');
  await says('Reviews', 'Workstream: delivered');
  const [branch = ''] = git(folder, 'branch', '--list', 'agent/*', '--format', '%(refname:short)').split('\n');
  expect(git(folder, 'show', `${branch}:b.txt`)).toBe('copied');
});
