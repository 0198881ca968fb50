/** What runs at its time in the whole application, through the sample plugin and an agent tool. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '#test/agents/model-server.ts';
import { agentEnvironment, agentToolsIn, nothingBut } from '#test/agents/tools.ts';
import { startApplication } from '../driver/application.ts';
import { makeFolder, makeRepository } from '../driver/fixture.ts';
import { bundleAgentPlugin } from './agent/package.ts';
import { PATIENT, SamplePanel } from './agent/panel.ts';
import { passMostOfMinute, scheduledTasks } from './schedules.ts';

/** Nothing can be asked to come sooner than in a minute. */
const A_MINUTE = { timeout: 150_000 };

/**
 * The test relies on three parts of this text: the schedule makes a run due within a minute, the
 * last line is what the review has to show, and `[Read]` is replaced literally later on to change
 * what the automation may do.
 */
const DOCUMENT = `---
title: Daily report
schedule: every 1 minutes
agent: claude
model: default
workspaceMode: isolated-worktree
tools: [Read]
output: reports/daily.md
---
Write the report.
`;

class Automations extends SamplePanel {
  override open(): Promise<this> {
    return super.open('Past runs');
  }

  /**
   * Passes as soon as the text stands anywhere in the part, so an older answer that contains it
   * would do as well. Callers therefore wait for words that only the new answer has.
   */
  async says(text: string, part = 'Automation'): Promise<void> {
    await expect.poll(() => this.page.getByLabel(part, { exact: true }).textContent(), PATIENT).toContain(text);
  }

  /** Asks again until it is so. */
  async until(name: string, text: string): Promise<void> {
    // Waiting for the button's name in front of the answer keeps the answer to another button from
    // being read as this one's.
    const ask = async (): Promise<string | null> => {
      await this.press(name);
      await this.says(`${name}: `);
      return await this.page.getByLabel('Automation', { exact: true }).textContent();
    };
    // 150 seconds cover two whole minutes, so a run that just missed its minute still gets the
    // next one. The two seconds between rounds keep the button from being pressed without a pause.
    await expect.poll(ask, { ...A_MINUTE, interval: 2000 }).toContain(text);
  }
}

test(
  'automations, wake-ups and background tasks run at their time, also after a restart',
  { timeout: 900_000 },
  async () => {
    const model = await startModelServer();
    onTestFinished(() => model.close());
    const home = makeFolder();
    const folder = makeRepository({ 'a.txt': 'one\n' });
    mkdirSync(join(folder, '.vorn', 'automations'), { recursive: true });
    const document = join(folder, '.vorn', 'automations', 'daily.md');
    writeFileSync(document, DOCUMENT);
    const own = agentEnvironment({ home, tools: agentToolsIn(join(makeFolder(), 'tools')), modelUrl: model.url });
    const environment = nothingBut(own);
    const { folder: sample } = await bundleAgentPlugin(makeFolder());
    await using application = await startApplication({ folder, home, environment, builtinPackages: [sample] });
    // The minute has to pass between the kill and the start, while nothing runs that could do the
    // work on time. The restart brings a new page, so callers must go on with the returned object;
    // the earlier one still holds the page of the killed application.
    const laterToday = async (): Promise<Automations> => {
      await application.kill();
      passMostOfMinute(application);
      await application.start();
      return await new Automations(application.page).open();
    };
    let automations = await new Automations(application.page).open();

    await automations.press('Automations');
    // A document in the project doesn't run by itself: it is listed as disabled until the person
    // has enabled it.
    await automations.says('project:daily disabled');
    // The agent may only read.
    model.next(
      { tool: 'Write', input: { file_path: join(folder, 'stolen.txt'), content: 'x' } },
      { text: 'I may not.' },
    );
    // The model's replies are queued before this, because the run asks for them at a moment that
    // the test doesn't choose.
    await automations.press('Enable automation');
    await application.page.getByText('Write the report.').waitFor(PATIENT);
    await application.takePicture('automation-review');
    await application.page.getByRole('button', { name: 'Enable', exact: true }).click(PATIENT);
    await automations.says('project:daily scheduled');
    await automations.press('Tidy every minute');
    // The kill that follows leaves no time to finish anything, so the task has to be listed before
    // it.
    await expect.poll(() => scheduledTasks(application), PATIENT).toContain('tidy');
    automations = await laterToday();
    await automations.until('Past runs', 'succeeded  file');
    // Only after a run that succeeded does the missing file show that the write was refused.
    // Before it, the file would be missing anyway.
    expect(existsSync(join(folder, 'stolen.txt'))).toBe(false);
    await automations.says('tidy ran', 'Tidied');
    // It is due after the restart.
    model.next({ text: 'I looked again.' });
    await automations.press('Wake me');
    await automations.says('Wake me: scheduled');

    // What the person enabled was the document as they saw it. One more tool makes it another
    // declaration, so it is disabled again until the next review, which the listed reason and the
    // new tool show.
    writeFileSync(document, DOCUMENT.replace('[Read]', '[Read, Write]'));
    await automations.until('Automations', 'disabled automation_declaration_changed');
    await automations.says('"Write"');

    automations = await laterToday();
    // The reply to the wake-up was queued before the restart, and the model server lives in the
    // test, so it is still there for the new process.
    await automations.until('Wake-ups', 'completed');
    await automations.says('tidy ran', 'Tidied');
  },
);
