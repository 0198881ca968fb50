/** Outside agents at the machine's gateway, and what the person registers for them, in the whole application. */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { expect, test } from 'vitest';
import { startOAuthServer } from '#test/agents/oauth-server.ts';
import { startApplication, type Application } from '../driver/application.ts';
import { commitAll, makeFolder, makeProject } from '../driver/fixture.ts';
import { freePort } from '../driver/free-port.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { AgentPanel, connectAgent, textOf } from './agent/outside.ts';
import { PATIENT } from './agent/panel.ts';
import { program } from '../program.ts';
import { bundleAgentPlugin } from './agent/package.ts';

/**
 * A refused tool answers with text as well, so a caller can look for the refusal's code in what
 * comes back.
 */
const call = async (agent: Client, name: string, text: string) =>
  textOf(await agent.callTool({ name, arguments: { text } }));

/**
 * The tests share one application, one home and one port, so the gateway and registries are as the
 * tests before left them. Each presses and awaits what it needs itself.
 */
const running = startOnce(async () => {
  const port = await freePort();
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), port);
  // Only a tool that is there has its files changed.
  const home = makeFolder({ '.sample-agent/settings.json': '{}\n', '.sample-agent/skills/own.txt': '' });
  // Stands in for the program that opens the browser and notes the address beside itself. Writing
  // to `.part` and renaming it means that `.asked` is complete from the moment it exists, so a
  // test that sees it can read it at once.
  const programs = makeFolder({ 'xdg-open': '#!/bin/sh\necho "$1" > "$0.part" && mv "$0.part" "$0.asked"\n' });
  chmodSync(join(programs, 'xdg-open'), 0o755);
  // The folder comes first in the path, so this `xdg-open` is found before one of the system.
  const environment = { PATH: `${programs}:${process.env['PATH']}` };
  // A second instance gets the same home, environment and plugin, and with the plugin the same
  // port; only the project differs. That is what makes the two meet at one gateway.
  const start = (folder: string): Promise<Application> =>
    startApplication({ folder, home, environment, builtinPackages: [sample] });
  // The last test opens a copy based on `HEAD`, so the project needs a commit.
  const folder = commitAll(makeFolder({ 'a.txt': 'one\n' }));
  const application = await start(folder);
  return { application, port, home, folder, programs, start, [Symbol.asyncDispose]: endingWith(application, folder) };
});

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
    // Not awaited, since it is to be cancelled. The abort waits until the panel shows the call;
    // sooner, it could end the request before the host had heard of it.
    const pending = agent.callTool({ name: 'wait', arguments: {} }, undefined, { signal: ending.signal });
    await panel.says('Gateway', 'call wait');
    ending.abort('enough');
    await expect(pending).rejects.toThrow('enough');
    // The client rejects its own promise whatever the host does. Only this line shows that the
    // cancellation arrived there too.
    await panel.says('Gateway', 'cancel');

    // Both tokens reach the same tools by name, but with this one a call that needs full access is
    // answered with a code instead of being carried out.
    const reader = await connectAgent(port, await panel.token('read'));
    expect(await call(reader, 'echo', 'tea')).toBe('echo: tea');
    expect(await call(reader, 'remember', 'tea')).toContain('tool_needs_full_access');

    await panel.press('New tokens');
    await panel.says('Gateway action', 'New tokens: done');
    // The old token is refused when connecting, while the gateway goes on serving at the same port
    // and takes the new one.
    await expect(connectAgent(port, full)).rejects.toMatchObject({ code: 401 });
    await panel.says('Gateway', 'leader bind-complete serving');
    expect(await call(await connectAgent(port, await panel.token('full')), 'echo', 'again')).toBe('echo: again');

    // What is stored tells no token, and the record of the owner is the person's alone.
    const journal = join(application.userData, 'machine-gateway.json');
    // The mode also holds the kind of file; the mask leaves the permissions. `0o600` lets the
    // owner read and write, and nobody else.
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
    const give = async (what: string): Promise<void> => {
      // Pressing only proposes the change. The agent's files are written after the person has
      // applied it, so they may be read once the outcome is there.
      await panel.press(`Give ${what} to Claude`);
      await page.getByRole('button', { name: 'Apply changes' }).click(PATIENT);
      await panel.says('Registry', '"outcome":"applied"');
    };
    await give('server');
    // The agent calls the server itself, without the plugin, so its settings must hold the token
    // in full. The panel, the registry's file and the output below must not.
    expect(readFileSync(settings, 'utf8')).toContain('Bearer typed-secret');
    await panel.press('Save skill');
    await panel.says('Registry', 'Save skill: done');
    await give('skill');
    expect(readFileSync(join(home, '.sample-agent/skills/review/SKILL.md'), 'utf8')).toContain('Read it twice.');

    await panel.press('List registries');
    await panel.says('Registry', '"storedCredentials":["TOKEN"]');
    expect(await page.getByRole('status', { name: 'Registry' }).textContent()).not.toContain('typed-secret');
    const registry = join(application.userData, 'agent-mcp-registry');
    // If the folder is missing, this compares `false` with the list and fails with a clear
    // difference, where reading it would throw.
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

    const asked = join(programs, 'xdg-open.asked');
    // The panel's button and the one that agrees have the same name, so the choice is looked for
    // within the dialog only. The address is awaited first, because the person has to see which
    // server they sign in at.
    const answer = async (choice: string): Promise<void> => {
      await panel.press('Sign in');
      const question = page.getByRole('dialog').filter({ hasText: 'MCP authorization' });
      await question.getByText(server.url).waitFor(PATIENT);
      await application.takePicture('mcp-sign-in');
      await question.getByRole('button', { name: choice, exact: true }).click();
    };
    await answer('Cancel');
    await panel.says('Registry', 'Sign in: {"ok":false,"code":"mcp_oauth_declined"}');
    // Declining has to be tried first: once the browser has been asked for, the file stays, and
    // its absence could prove nothing any more.
    expect([existsSync(asked), server.tokens()]).toEqual([false, []]);

    await answer('Sign in');
    await expect.poll(() => existsSync(asked), PATIENT).toBe(true);
    const signIn = new URL(readFileSync(asked, 'utf8').trim());
    // Whoever doesn't know the state of this sign-in can't end it with an account of their own.
    const redirect = new URL(signIn.searchParams.get('redirect_uri')!);
    // A foreign code with a wrong state is turned away without ending the sign-in, which is still
    // completed with the right state just below.
    expect((await fetch(`${redirect}?code=foreign&state=guessed`)).status).toBe(404);
    // The server lets everybody in at once, and sends the browser back.
    expect(await (await fetch(signIn)).text()).toContain('You can close this page');
    await panel.says('Registry', 'Sign in: {"ok":true}');
    // The test learns the token from the server, since the application shows it nowhere. It can
    // then look for it in the places where it must and must not be.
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
    expect(stored + application.output).not.toContain(token);
  },
);

// The last one, since it kills the application that they share.
test(
  'a second instance reaches the first one’s gateway, and takes over when that is killed',
  { timeout: 900_000 },
  async () => {
    const { application: first, port, folder, start } = await running();
    const commit = execFileSync(program('git'), ['rev-parse', 'HEAD'], { cwd: folder, encoding: 'utf8' }).trim();
    const owner = await new AgentPanel(first.page).open();
    await first.page.getByLabel('Base commit', { exact: true }).fill(commit);
    await owner.press('Open copy');
    await owner.says('Copy', 'Open copy: ready');
    // Leaves the first instance with something that recurs, besides the open copy. Both must go on
    // after a second one has started with the same home.
    await owner.press('Tidy every minute');
    await owner.press('Start gateway');
    await owner.says('Gateway', 'leader bind-complete serving');
    await using second = await start(makeProject({ 'second.txt': '' }));
    const follower = await new AgentPanel(second.page).open();
    await follower.press('Start gateway');
    // The port is already taken by the first instance, so the second serves through it instead of
    // failing.
    await follower.says('Gateway', 'follower compatible-leader serving');

    // Each instance hands out its own token, but both agents connect to the same port. The token
    // decides where a call goes: `two` turns up in the second window although the first instance
    // holds the port.
    const [one, two] = [await owner.token('full'), await follower.token('full')];
    expect(await call(await connectAgent(port, one), 'echo', 'one')).toBe('echo: one');
    expect(await call(await connectAgent(port, two), 'echo', 'two')).toBe('echo: two');
    await owner.says('Gateway', '"one"');
    await follower.says('Gateway', '"two"');

    // What the first one works with is left to it by the start of the second.
    await owner.press('Scan');
    await owner.says('Copy', 'Scan: awaiting-review');
    // Reads both windows, because the test doesn't care which of the two instances runs the task,
    // only that it still runs.
    const tidied = async (): Promise<string> => {
      const texts = [first, second].map(({ page }) =>
        page.getByRole('status', { name: 'Tidied', exact: true }).textContent(),
      );
      return (await Promise.all(texts)).join('\n');
    };
    await expect.poll(tidied, { timeout: 150_000 }).toContain('tidy ran');

    // A killed process can't hand anything over or say goodbye, so the second instance has to
    // notice by itself that the leader is gone.
    first.host.kill('SIGKILL');
    await follower.says('Gateway', 'leader bind-complete serving');
    // Every round connects anew, and a failed connection just leads to the next round. The token
    // is the one from before the kill: agents of the second instance need no new one after it
    // takes over.
    await expect.poll(async () => call(await connectAgent(port, two), 'echo', 'three'), PATIENT).toBe('echo: three');
  },
);
