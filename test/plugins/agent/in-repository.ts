/** Agents' sessions in a project under version control, as the person sees them in the sample's panel. */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, onTestFailed } from 'vitest';
import { startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn, nothingBut } from '#test/agents/tools.ts';
import { startApplication } from '../../driver/application.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { endingWith } from '../../driver/start-once.ts';
import { bundleAgentPlugin } from './package.ts';
import { program } from '../../program.ts';

export const PATIENT = { timeout: 120_000 };

export function git(cwd: string, ...args: readonly string[]): string {
  return execFileSync(program('git'), args, { cwd, encoding: 'utf8', stdio: 'pipe' }).trim();
}

/**
 * The application with the sample's panel open, and agent tools that a scripted model tells what to do. All of it ends
 * with what this answers.
 */
export async function startInRepository(
  files: Readonly<Record<string, string>>,
  gatewayPort?: number,
  packages: readonly string[] = [],
) {
  const model = await startModelServer();
  const home = makeFolder();
  const folder = commitAll(makeFolder(files));
  // Delivered commits are the person's.
  git(folder, 'config', 'user.name', 'Ann');
  git(folder, 'config', 'user.email', 'ann@example.org');
  const tools = agentToolsIn(join(makeFolder(), 'tools'));
  const own = agentEnvironment({ home, tools, modelUrl: model.url });
  const environment = nothingBut(own);
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), gatewayPort);
  const application = await startApplication({ folder, home, environment, builtinPackages: [sample, ...packages] });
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
  let turns = 0;
  /** One turn of the agent that is shown, in which it runs a command. */
  const run = async (command: string): Promise<void> => {
    const said = `Turn ${(turns += 1)} is done.`;
    model.next({ tool: 'Bash', input: { command, description: 'Changes files' } }, { text: said });
    await part('Prompt').fill('Go on');
    await press('Send', 'Send');
    await press('Allow once');
    await says('Talk', said);
    await says('Session', 'awaiting-input');
  };
  async function end(): Promise<void> {
    await endingWith(application, folder)();
    await model.close();
  }
  return { application, folder, model, page, part, press, says, run, [Symbol.asyncDispose]: end };
}
