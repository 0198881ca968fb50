/** What a project's team knows, told by a sample plugin: beside the code, and where a program stops on an exception. */
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeFolder, makeProject } from '../../driver/fixture.ts';
import { bundleKnowledgePlugin } from '../../plugins/elders/package.ts';

/**
 * Given to the waits that depend on the plugin or on the debugged program; the others keep the
 * default.
 */
const PATIENT = { timeout: 40_000 };
/**
 * The backslashes keep the inner template as text of the project's file; without them it would be
 * evaluated here, where no letter exists. The call at the end passes 8 characters, more than the 3
 * allowed, so a run ends in the exception.
 */
const LETTERS = `function seal(letter) {
  const wax = letter.length;
  if (wax > 3) throw new Error('no wax left');
  return \`[\${letter}]\`;
}
seal('Dear Ada');
`;

test(
  'the team tells of a symbol, and of an exception only when the person shares it',
  { timeout: 300_000 },
  async () => {
    const folder = makeProject({ 'letters.js': LETTERS });
    const { folder: elders } = await bundleKnowledgePlugin(makeFolder());
    // "await using" closes the application when the test ends, also when a step fails.
    await using application = await startApplication({ folder, builtinPackages: [elders] });
    const { page, editing, panel, breakAt, stoppedAt } = debugging(application);
    await editing.open('letters.js');

    // A layer, the title of its marker and the text behind it. The layers are shown one at a time
    // and hidden again before the next round.
    for (const [layer, label, text] of [
      ['Owners', 'Ada', 'Ask her about wax.'],
      ['Review findings', 'Too much wax', 'Half of it would do.'],
    ] as const) {
      await editing.run('Code layers');
      await page.locator('.quick-pick-item', { hasText: layer }).click();
      await page.locator(`.cm-code-layer-marker[title="${label}"]`).first().click(PATIENT);
      await page.getByText(text).waitFor();
      await application.takePicture(`knowledge-${label}`);
      // The click on the marker led away from the code, and the commands that follow are meant for
      // this file.
      await editing.tab('letters.js').click();
      await editing.run('Code layers');
      await page.locator('.quick-pick-item', { hasText: 'Hide all layers' }).click();
    }
    // Any place inside seal will do for the question why; the word is simply easy to find.
    await editing.text.getByText('return').click();
    await page.keyboard.press('Alt+Shift+F1');
    await page.getByRole('button', { name: 'Letters are sealed' }).click();
    await page.locator('.run-assistant', { hasText: 'Since the flood.' }).waitFor();
    await editing.tab('letters.js').click();

    const seen = panel.getByText('The team has investigated this before: No water at ebb');
    const question = page.getByRole('dialog', { name: 'Context for team memory' });
    // The stop on this line gives the time to switch on the exceptions, one line before the throw.
    await breakAt('const wax');
    // Two sessions of the same program: in the first the person refuses, in the second the person
    // shares once. The order lets the second round's check for zero also show that the refusal had
    // sent nothing that came back later.
    for (const answer of ['Cancel', 'Allow once']) {
      await page.keyboard.press('F5');
      await stoppedAt('const wax');
      await page.getByRole('tab', { name: 'Debug', exact: true }).click();
      await page.locator('.debug-panel:not(.compact)').getByRole('checkbox', { name: 'Uncaught Exceptions' }).check();
      // Continues from the breakpoint into the throw.
      await page.keyboard.press('F5');
      await question.getByText('no wax left').waitFor(PATIENT);
      await application.takePicture('knowledge-question');
      // The question is open and unanswered, so nothing may have been told by now.
      expect(await seen.count()).toBe(0);
      await question.getByRole('button', { name: answer }).click();
      // Leaves with the program still stopped, since the team's answer is read in the debug panel
      // after the loop.
      if (answer === 'Allow once') break;
      await question.waitFor({ state: 'detached' });
      await page.keyboard.press('Shift+F5');
      // Without this wait the next F5 could still reach the session that is ending.
      await page.locator('.cm-debug-exception').waitFor({ state: 'detached' });
    }
    await seen.waitFor(PATIENT);
    await application.takePicture('knowledge-seen');
  },
);
