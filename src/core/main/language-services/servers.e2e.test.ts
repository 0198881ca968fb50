/*
 * Drives the built application through its page, from outside, and checks both its answers and its
 * end. It first asks the built-in servers for Markdown symbols and for a very large CSS completion
 * list, then puts a scripted server with a child process in their place. Last it quits the
 * application and checks that the server's process group is gone.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { LspRequestParams } from '#contracts/shared/lsp/records.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { posixProcessGroupExists } from '../platform/process/process-group.ts';
import { scriptedServer } from './testing/language-host.ts';

test('the built application parses Markdown and large answers on its threads, and takes its servers with it', async () => {
  const folder = makeFolder({ 'a.txt': '' });
  // `await using` disposes of the application when the test ends, also after a failed expectation.
  await using application = await startApplication({ folder });
  // The function runs inside the page, so it cannot see variables of the test; everything it needs
  // is passed as serializable parameters.
  const ask = (name: string, languageId: string, text: string, rest: Omit<LspRequestParams, 'document'>) =>
    application.page.evaluate((params) => (globalThis as unknown as { vorn: HostApi }).vorn.lspRequest(params), {
      ...rest,
      document: { filePath: join(folder, name), languageId, text, workspaceFolders: [folder] },
    }) as Promise<{ value: any }>;

  const symbols = await ask('a.md', 'markdown', '# Title\n', { method: 'textDocument/documentSymbol' });
  expect(symbols).toMatchObject({ value: [{ name: '# Title' }] });
  const position = { line: 0, character: 4 };
  const list = await ask('a.css', 'css', 'a {  }', { method: 'textDocument/completion', position });
  expect(JSON.stringify(list.value.items).length).toBeGreaterThan(500_000);

  await application.page.evaluate(
    async (languageServers) =>
      await (globalThis as unknown as { vorn: HostApi }).vorn.patchSettings({ languageServers }),
    [scriptedServer('parent', { withChild: true })],
  );
  // The window restarts its servers for the new settings, which may give the first request up.
  let pid = 0;
  // The poll keeps the process id of its latest answer. An answer without one fails the comparison
  // and is asked for again.
  await expect
    .poll(async () => (pid = (await ask('a.x', 'x', '', { method: 'textDocument/hover' })).value?.pid))
    .toBeGreaterThan(0);
  await application.page.evaluate(() => (globalThis as unknown as { vorn: HostApi }).vorn.automationQuit?.());
  expect(await application.ended()).toBe(0);
  await expect.poll(() => posixProcessGroupExists(pid)).toBe(false);
  expect(application.output).not.toMatch(/cleanup failed|did not end/);
});
