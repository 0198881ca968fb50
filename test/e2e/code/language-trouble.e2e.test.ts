/*
 * Two end-to-end tests run the application against scripted language servers, which are listed in
 * the settings file of a newly made home folder. The path of a start log is part of each server's
 * arguments, so it serves both as the record of which processes were started and as the mark by
 * which live ones are found. A listener inside the page collects what each server reports, and the
 * tests compare that with the editor. The first test mixes random edits with kills; the second
 * surrounds a sound server with misbehaving ones, then closes the window and waits until none of
 * their process groups is left.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { ServerScript } from '#core/main/language-services/testing/scripted-server.ts';
import { posixProcessGroupExists } from '#core/main/platform/process/process-group.ts';
import { startApplication, type Application } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { endProcesses, processesWith } from '../../driver/processes.ts';

const PATIENT = { timeout: 60_000 };
const SCRIPTED = new URL('../../../src/core/main/language-services/testing/scripted-server.ts', import.meta.url);

/** Servers for ".x" files, each of which tells the text that it holds as a finding. */
function homeWithServers(rows: Readonly<Record<string, readonly [script: ServerScript, capabilities: string[]]>>) {
  const startLog = join(makeFolder({}), 'starts');
  const languageServers = Object.entries(rows).map(([id, [script, capabilities]]) => {
    // The row's script is spread last, so it can override the defaults before it.
    const args = [fileURLToPath(SCRIPTED), JSON.stringify({ pushes: true, startLog, ...script })];
    return { id, command: process.execPath, args, extensions: ['x'], enabled: true, capabilities };
  });
  return {
    home: makeFolder({ '.config/Vorn/settings.json': JSON.stringify({ languageServers }) }),
    running: () => processesWith(startLog),
    // A log that does not exist yet counts as no starts. Without the trim, the newline at the end
    // would add an empty piece, which Number turns into 0.
    started: () => (existsSync(startLog) ? readFileSync(startLog, 'utf8').trim().split('\n').map(Number) : []),
  };
}

async function heldTexts({ page }: Application): Promise<() => Promise<Record<string, string | undefined>>> {
  const held = await page.evaluateHandle(() => {
    const texts: Record<string, string | undefined> = {};
    (globalThis as unknown as { vorn: HostApi }).vorn.onLspDiagnostics(({ serverId, diagnostics }) => {
      if (diagnostics[0]) texts[String(serverId)] = diagnostics[0].message;
    });
    return texts;
  });
  return () => held.jsonValue();
}

test('after random keys, undos, saves, requests and kills, in a slow start too, both servers hold the editor’s text', async () => {
  const completes = { capabilities: { completionProvider: {} }, answers: { 'textDocument/completion': [] } };
  const { home, started, running } = homeWithServers({
    first: [{ ...completes, startDelayMs: 700 }, ['diagnostics', 'completion']],
    second: [{ startDelayMs: 2500 }, ['lint', 'symbols']],
  });
  await using application = await startApplication({ home, folder: makeFolder({ 'a.x': 'one' }) });
  const { keyboard } = application.page;
  const editing = new Editing(application);
  const held = await heldTexts(application);
  await editing.open('a.x');
  const keys = 'a b . Backspace Delete ArrowLeft Home End Control+z Control+Shift+z Control+s Control+Space'.split(' ');
  let seed = 7;
  // The fixed seed repeats the same keys in each run. The first value is 337897, and 337897 % 8 is
  // 1, so a key is pressed; the next is 1278240558, whose remainder by 12 is 6, which is Home.
  const below = (count: number): number => (seed = (seed * 48_271) % 2_147_483_647) % count;

  for (let round = 0; round < 6; round += 1) {
    for (let step = 0; step < 40; step += 1) {
      await (below(8) === 0 ? keyboard.insertText('😀') : keyboard.press(keys[below(keys.length)]!));
      if (round % 2 === 1 && step === 20) endProcesses(running().slice(0, round));
    }
    // A killed server returns with an edit, and may be noticed only after this round's last one.
    await expect
      .poll(async () => {
        await keyboard.insertText('z');
        await application.page.waitForTimeout(1500);
        // No key in the list breaks the line, so just one line matches; textContent would throw on
        // several.
        const text = await editing.text.locator('> .cm-line').textContent();
        return Object.values(await held()).map((one) => one === text);
      }, PATIENT)
      .toEqual([true, true]);
  }
  // Two starts are the ordinary ones, so a third proves that a killed server came back.
  expect(started().length).toBeGreaterThan(2);
}, 300_000);

test('beside servers that hang, flood, write garbage or are stopped, one serves on; none outlives the window', async () => {
  const { home, started, running } = homeWithServers({
    sound: [{ withChild: true }, ['diagnostics']],
    hangs: [{ withChild: true, answers: { initialize: 'never' } }, ['hover']],
    floods: [{ withChild: true, misbehaves: 'flood' }, ['lint']],
    garbles: [{ withChild: true, misbehaves: 'garbage' }, ['symbols']],
    deaf: [{ withChild: true, misbehaves: 'deaf' }, ['completion']],
  });
  const folder = makeFolder({ 'a.x': 'one' });
  await using application = await startApplication({ home, folder });
  const { page, person } = application;
  const editing = new Editing(application);
  await editing.open('a.x');
  await page.getByTitle(/\d errors?/).click();
  await editing.text.focus();
  await page.keyboard.type('some');
  await page.locator('.problems-row', { hasText: 'someone' }).first().waitFor();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.x'), 'utf8'), PATIENT).toBe('someone');

  // The negative id stops the whole process group. Stopped processes cannot answer a request to
  // end, so closing must not depend on their help.
  for (const processId of running()) process.kill(-processId, 'SIGSTOP');
  await person.close((await person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  // The log also names servers that ended earlier, and the check is by group, so a child left
  // behind by a dead server counts too.
  await expect.poll(() => started().filter(posixProcessGroupExists), PATIENT).toEqual([]);
}, 300_000);
