/** What the workbench asks of agents, with the sample plugin that runs them and a scripted agent. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { debugging } from '../driver/debugging.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeRepository } from '../driver/fixture.ts';
import { bundleAgentPlugin } from '../plugins/agent/package.ts';

/**
 * A single wait may take this long; the tests have five times as much in total.
 */
const PATIENT = { timeout: 60_000 };

/** The row comes once the plugin has said what its agents can do. */
async function askAboutSelection({ page }: Application, instruction: string, line = 'const a = 1;'): Promise<Locator> {
  // Selects the first line of the file from its start to its end, so the argument line has to be
  // text of that line. The right click lands near the start of the text, inside the selection, and
  // so asks about it. The hover rejects after two seconds when there is no AI item yet.
  const offer = async (): Promise<void> => {
    await page.keyboard.press('Control+Home');
    await page.keyboard.press('Shift+End');
    await page.getByText(line).click({ button: 'right', position: { x: 20, y: 5 } });
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
  };
  // A failed try presses Escape to close the menu and yields undefined, which is not true, so the
  // poll goes on. After a successful one the submenu is still open for the click below.
  await expect
    .poll(
      () =>
        offer().then(
          () => true,
          () => page.keyboard.press('Escape'),
        ),
      PATIENT,
    )
    .toBe(true);
  await page.getByRole('menuitem', { name: 'Ask about the selection' }).click();
  const chat = page.getByRole('region', { name: 'Ask about the selection' });
  await chat.getByRole('textbox').fill(instruction);
  await page.keyboard.press('Enter');
  // The caller waits for the answer in this region, or checks that the region has gone.
  return chat;
}

// The file is looked at three times: unchanged while the change is under review, changed in the
// editor once applied, and changed on disk after saving.
test('an agent changes the selected text of a file, and the person applies it', { timeout: 300_000 }, async () => {
  // The lines end in CR LF, and the last check compares the complete text, so a change that turned
  // them into plain LF would fail. The replacement has no line end, like the selection that it
  // replaces.
  const text = '<p>1 tea</p>\r\n<p>More</p>\r\n';
  const folder = makeRepository({
    'a.html': text,
    'agent-script.json': JSON.stringify({
      'inline-chat': {
        report: {
          schema: 'ide.inline-chat@1',
          revision: '$request.origin.revision',
          explanation: 'It is two now.',
          replacement: '<p>2 tea</p>',
        },
        files: { 'a.html': text.replace('1', '2') },
      },
    }),
  });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, builtinPackages: [sample] });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.html');
  // The default line is that of the text file in the last test, so the first line of this one is
  // passed.
  const chat = await askAboutSelection(application, 'Make it two', '<p>1 tea</p>');
  await chat.getByText('It is two now.').waitFor(PATIENT);
  await chat.getByRole('button', { name: 'Review the change' }).click();
  const review = page.getByRole('button', { name: 'Apply without verification' });
  await review.waitFor();
  // Reviewing alone must not write. The button is awaited before, so the review is already open
  // when the file is read.
  expect(readFileSync(join(folder, 'a.html'), 'utf8')).toBe(text);
  await review.click();
  // The button in the review asks again in a dialog, and its counterpart there has the same name.
  await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
  await editing.text.getByText('<p>2 tea</p>').waitFor(PATIENT);
  await page.keyboard.press('Control+s');
  // The expected text is made by replacing the first "1", the one before "tea", so the rest has to
  // match byte for byte.
  await expect.poll(() => readFileSync(join(folder, 'a.html'), 'utf8'), PATIENT).toBe(text.replace('1', '2'));
});

test('an agent explains a stop once the person has seen what it gets', { timeout: 300_000 }, async () => {
  const folder = makeRepository({
    'main.js': 'const price = (count) => {\n  const total = 10 * count;\n  return total;\n};\nprice(-2);\n',
    'agent-script.json': JSON.stringify({
      'debug.explain-stop': {
        report: { identity: '$stop', summary: 'The count is negative.', hypotheses: [], nextSteps: [] },
      },
    }),
  });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, builtinPackages: [sample] });
  const { page, editing, breakAt, stoppedAt, panel } = debugging(application);
  await editing.open('main.js');
  // At this line total has been computed, 10 * -2 or -20, so it is among the variables that the
  // question shows.
  await breakAt('return total');
  await page.keyboard.press('F5');
  await stoppedAt('return total');
  await panel.getByRole('button', { name: 'Explain stop' }).click(PATIENT);
  const question = page.getByRole('dialog');
  // The variable is looked for in the question itself, before anything is sent.
  await question.getByText('"name": "total"').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Refusing once has to leave the offer in place and bring the question back, not count as an
  // answer for later. The locator of the dialog finds the new one too.
  await panel.getByRole('button', { name: 'Explain stop' }).click();
  await question.getByRole('button', { name: 'Send' }).click();
  await panel.getByText('The count is negative.').waitFor(PATIENT);
  // A step moves the program on, so the explanation now belongs to an earlier stop and has to say
  // so.
  await page.keyboard.press('F10');
  await panel.getByText('For the previous stop').waitFor();
});

// The scripted delay of 200 seconds is longer than a single wait and shorter than the test, so the
// task is still running when the plugin goes.
test('a plugin that is switched off in mid-task ends it with one notice', { timeout: 300_000 }, async () => {
  const folder = makeRepository({
    'a.txt': 'const a = 1;\n',
    'agent-script.json': JSON.stringify({ 'inline-chat': { report: {}, delayMs: 200_000 } }),
  });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, builtinPackages: [sample] });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.txt');
  const chat = await askAboutSelection(application, 'Make it two');
  const progress = page.locator('.ide-assistant-progress');
  // The button to cancel shows that the task has begun; switching the plugin off earlier would
  // test something else.
  await progress.getByRole('button', { name: 'Cancel' }).waitFor(PATIENT);
  await page.locator('[data-pinned=plugins]').click();
  await page.locator('.plugin-card').getByRole('switch').uncheck();
  const notice = page.getByText('The plugin that runs the agents’ tasks is off or doesn’t answer');
  await notice.waitFor(PATIENT);
  // Several parts could each report the loss, hence the count once the notice is there.
  expect(await notice.count()).toBe(1);
  // Progress without its buttons means that the task has ended and isn't left waiting for the
  // delay.
  await progress.getByRole('button').first().waitFor({ state: 'detached' });
  await editing.tab('a.txt').click();
  await editing.text.getByText('const a = 1;').waitFor();
  await application.takePicture('assistants-off');
  expect(await chat.count()).toBe(0);
  // A click dismisses the notice, and it doesn't come back by itself before the menu is opened.
  await notice.click();
  await notice.waitFor({ state: 'detached' });
  await page.getByText('const a = 1;').click({ button: 'right', position: { x: 20, y: 5 } });
  // Some entry has to be visible first. Counting in a menu that isn't open yet would give zero for
  // the wrong reason.
  await page.getByRole('menuitem').first().waitFor();
  expect(await page.getByRole('menuitem', { name: 'AI', exact: true }).count()).toBe(0);
});
