/** A shipped plugin connects another tool in each project: only once the person has agreed, and never against them. */
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';
import { bundleGatewayTool, TOOL_PROJECT_FILE } from '../../plugins/configuration/gateway.ts';

const NOTICE = 'Vorn added its entry to Tool settings';

/**
 * Bound to one window and one project's tool file. The page is taken once, at this call, so a
 * window that has been started again needs a new helper, as at the end of the test.
 */
function person(application: Application, folder: string) {
  const { page } = application;
  const file = join(folder, TOOL_PROJECT_FILE);
  return {
    file,
    // Reads the disk at each call and gives just the quoted pair, or undefined while the file or
    // the entry is missing. Matching the text copes with comments in the file, which JSON.parse
    // would refuse.
    entry: () => (existsSync(file) ? /"vorn": "http:[^"]*"/.exec(readFileSync(file, 'utf8'))?.[0] : undefined),
    notices: () => page.getByText(NOTICE),
    async run(title: string): Promise<string> {
      // Messages that begin like "3: " are joined into one string, so a new one makes it differ
      // from what was read before the command.
      const said = async () => (await page.getByText(/^\d+: /).allTextContents()).join();
      const before = await said();
      await new Editing(application).run(title);
      // A command may open a question instead of saying something, so either one ends the wait.
      await expect
        .poll(async () => (await said()) !== before || (await page.getByRole('dialog').isVisible()))
        .toBe(true);
      return said();
    },
    async decide(button: string): Promise<void> {
      const question = page.getByRole('dialog', { name: 'Configure external-app automation' });
      // The comma runs the command first and then yields whether the question is visible, so each
      // attempt runs it again until the question is there.
      await expect
        .poll(async () => (await this.run('Tool: Connect projects'), question.isVisible()), { timeout: 120_000 })
        .toBe(true);
      await application.takePicture(`automation-question-${button}`);
      await question.getByRole('button', { name: button, exact: true }).click();
      await question.waitFor({ state: 'hidden' });
    },
  };
}

test('an automation writes into each project once it is allowed, and not any more once it is not', async () => {
  const home = makeFolder();
  const builtinPackages = [await bundleGatewayTool()];
  const [folder, other] = [makeProject({ 'a.txt': 'a\n' }), makeProject({ 'b.txt': 'b\n' })];
  writeFileSync(join(other, TOOL_PROJECT_FILE), '{\n  // Mine.\n  "theme": "dark"\n}\n');
  await using application = await startApplication({ folder, home, builtinPackages });
  const first = person(application, folder);
  await expect.poll(() => first.run('Tool: Tell of the connection'), { timeout: 120_000 }).toContain('"state":"off"');
  expect(first.entry()).toBeUndefined();

  await first.decide('Enable');
  await expect.poll(first.entry, { timeout: 60_000 }).toContain('http://127.0.0.1:4100/mcp#');
  // It holds a token.
  expect(statSync(first.file).mode & 0o777).toBe(0o600);
  // count() does not wait, so the first notice has to be there before exactly one can be asserted.
  await first.notices().first().waitFor();
  expect(await first.notices().count()).toBe(1);
  await application.takePicture('automation-notice');

  // The home is the same and the project another. Nothing is answered in this window, so the entry
  // rests on the consent given in the first one.
  await using second = await startApplication({ folder: other, home, builtinPackages });
  const elsewhere = person(second, other);
  await expect.poll(elsewhere.entry, { timeout: 120_000 }).toBeDefined();
  await elsewhere.notices().first().waitFor();
  expect(await elsewhere.notices().count()).toBe(1);
  expect(elsewhere.entry()).not.toBe(first.entry());
  expect(readFileSync(elsewhere.file, 'utf8')).toContain('// Mine.\n  "theme": "dark"');

  // Whoever moves a window to a project brings the entry there too.
  rmSync(first.file);
  await second.page.locator('#titlebar-project').click();
  await second.page.locator('.quick-pick-overlay').getByText(basename(folder)).first().click();
  await second.page.getByRole('dialog').getByRole('button', { name: 'In its place' }).click();
  await expect.poll(first.entry, { timeout: 60_000 }).toBeDefined();

  await elsewhere.decide('Disable');
  // With the file gone, an entry after the restart could only come from an automation that still
  // runs.
  rmSync(first.file);
  await application.kill();
  await application.start();
  const again = person(application, folder);
  await expect.poll(() => again.run('Tool: Tell of the connection'), { timeout: 120_000 }).toContain('"state":"off"');
  expect([existsSync(first.file), await again.notices().count()]).toEqual([false, 0]);
}, 600_000);
