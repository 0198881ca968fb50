/** Agents' tasks in the whole application: who works on them, who sees them, and how several instances share them. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import { AUTOMATION_STORE_FILENAME } from '#core/main/agents/automations/limits.ts';
import { action, tool } from '#core/renderer/plugin-host/agents/contributions/testing.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { makeFolder } from '../driver/fixture.ts';
import { openPanel, switchPlugin } from '../driver/plugins.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleSamplePlugin, type BundledSample } from './bundle.ts';
import { passMostOfMinute } from './schedules.ts';
import { SIGNING, terminalProfile } from './terminal-tool.ts';

/** Asking often takes three processes' time. */
const PATIENT = { timeout: 60_000, interval: 200 };

/** An installed plugin whose action stands to choice. */
async function helper(name: string, parent: string): Promise<string> {
  const id = `sample.${name.toLowerCase()}`;
  // The action names the tool of its own plugin: for Left that is sample.left/look@1. The title
  // carries the name, so that the options of two such plugins can be told apart.
  const agentContributions = [tool('look'), { ...action('help', `${id}/look@1`), title: `Help of ${name}` }];
  const changes = { id, name: { literal: name }, contributes: { agentContributions } };
  return (await bundleSamplePlugin('helper', parent, changes as never)).folder;
}

/** A sample's panel in one instance. */
class Panel {
  readonly application: Application;
  readonly #name: string;

  constructor(application: Application, name: string) {
    this.application = application;
    this.#name = name;
  }

  /** Looking for its parts in the whole window would take several times as long. */
  get #body(): Locator {
    // The attribute holds the id of the plugin, so Desk is found as sample.desk.
    return this.application.page.locator(`[data-plugin-view="sample.${this.#name.toLowerCase()}"]`);
  }

  /**
   * Waits for a control of the panel, and returns the panel so that making and opening one fits in
   * one expression. It also serves to come back after another panel was shown.
   */
  async open(control: string): Promise<this> {
    const { page } = this.application;
    const icon = page.getByRole('button', { name: this.#name, exact: true }).first();
    await openPanel(icon, page.getByRole('button', { name: control, exact: true }));
    return this;
  }

  async press(name: string): Promise<void> {
    // Looks in the whole page and not just in the panel, because tests also press the icon and the
    // buttons of a review with it. The exact name keeps "Enable" from matching "Enable
    // automation".
    await this.application.page.getByRole('button', { name, exact: true }).click(PATIENT);
  }

  async says(text: string): Promise<void> {
    const status = this.#body.getByRole('status', { name: this.#name, exact: true });
    // The text may stand anywhere in the status, and one that is already there passes at once.
    // Steps that follow each other should therefore wait for different texts.
    await expect.poll(() => status.textContent(), PATIENT).toContain(text);
  }

  async create(title: string): Promise<void> {
    await this.#body.getByLabel('Title', { exact: true }).fill(title);
    await this.press('Create');
  }

  /** Also once other windows' changes have come. */
  async tasks(...lines: string[]): Promise<void> {
    const list = this.#body.getByLabel('Tasks', { exact: true }).getByRole('paragraph');
    // The text of an entry includes the labels of its buttons, so it is cut at the first "Start ":
    // "Two is createdStart Two" becomes "Two is created". A title must not contain that word with
    // a space. The result is sorted, so callers give their lines in that order, "Three" before
    // "Two".
    const read = async (): Promise<string[]> =>
      (await list.allTextContents()).map((text) => text.split('Start ')[0]!).toSorted();
    // The whole list is compared. A task too many fails as well, and a call without lines waits
    // for an empty list.
    await expect.poll(read, PATIENT).toEqual(lines);
  }
}

/** One that may start agents' sessions: only such a plugin has automations, and attempts of its own. */
function bundleDesk(parent: string): Promise<BundledSample> {
  // Coordinate and digest come from the contract itself, so the request in the manifest cannot
  // drift away from what the contract declares.
  const { coordinate, contractDigest } = AGENT_SESSIONS_CONTRACT;
  const service = { id: 'agent-sessions', catalog: coordinate, contractDigest, operations: ['start'] };
  const changes = {
    capabilities: ['agent-orchestration', 'host-service', 'exec', 'files-workspace'],
    dependencies: { hostServices: [service] },
    nativeOperations: { tools: [SIGNING.tool], operations: [SIGNING.operation] },
    nativeProfiles: [terminalProfile()],
  };
  return bundleSamplePlugin('desk', parent, changes as unknown as Partial<PluginManifest>);
}

/**
 * The document lies in the project's folder under .vorn/automations. With the shortest wait being
 * a minute, the test that enables it has to allow for more than that.
 */
const AUTOMATION = `---
title: Daily report
schedule: every 1 minutes
agent: claude
model: default
workspaceMode: read-only
output: daily.md
---
Write the report.
`;

const running = startOnce(async () => {
  const parent = makeFolder();
  const folder = makeFolder({ 'a.txt': 'one\n', '.vorn/automations/daily.md': AUTOMATION });
  const builtin = await Promise.all([bundleDesk(parent), bundleSamplePlugin('clerk', parent)]);
  const installedPackages = await Promise.all(['Left', 'Right'].map((name) => helper(name, parent)));
  const builtinPackages = builtin.map((sample) => sample.folder);
  const application = await startApplication({ folder, builtinPackages, installedPackages });
  // One after the other, since both are switched on through the same window.
  for (const id of ['sample.left', 'sample.right']) await switchPlugin(application, id, true);
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

test('the person chooses who works on tasks, and which plugins see them', { timeout: 300_000 }, async () => {
  const { application, folder } = await running();
  const { page } = application;
  const desk = await new Panel(application, 'Desk').open('Choose');
  await desk.create('First');
  // Nobody has been chosen to work on tasks yet, so creating one is refused with a code. The list
  // with a single "First" further down shows that the refused attempt left nothing behind.
  await desk.says('agent_requirement_unselected');
  await desk.press('Choose');
  await application.takePicture('agent-provider');
  await page.getByRole('option', { name: 'Help of Right' }).click(PATIENT);
  await desk.says('"changed":true');
  await desk.create('First');
  await desk.tasks('First is created');
  // The plugin that was chosen starts with the first call of its tool.
  await desk.press('Ask the worker');
  // The answer names the plugin it came from, which proves that the choice of Right counts and
  // Left was not asked.
  await desk.says('sample.right has looked');

  await desk.press('Sign for First');
  await desk.says('Sign for First: "done"');
  await expect.poll(() => existsSync(join(folder, 'signed.txt')), PATIENT).toBe(true);

  await desk.press('Open First');
  await page.getByText('This is task-').waitFor(PATIENT);

  const clerk = await new Panel(application, 'Clerk').open('Ask for tasks');
  // The panel's first request is refused for want of consent before anything was pressed. Pressing
  // the button then brings up the question to the person.
  await clerk.says('consent_operation_missing');
  await clerk.press('Ask for tasks');
  await application.takePicture('agent-task-consent', await application.dialog());
  await application.answer('Allow');
  // Consent alone gives no view of a particular task: First is named here only after Desk has
  // shared it and the person has settled on the role of a viewer.
  await clerk.says('Sees: ');
  await desk.open('Choose');
  await desk.press('Share First');
  await application.answer('View only');
  await desk.says('"role":"viewer"');
  await clerk.open('Ask for tasks');
  await clerk.says('Sees: First');

  await desk.open('Choose');
  await desk.press('Delete First');
  await desk.tasks();
});

test(
  'two instances share the tasks of a project, deleted ones stay deleted, and an automation wakes its plugin',
  { timeout: 600_000 },
  async () => {
    const { application: first } = await running();
    const desk = await new Panel(first, 'Desk').open('Choose');
    await desk.press('Choose');
    await first.page.getByRole('option', { name: 'Help of Left' }).click(PATIENT);
    await desk.says('"changed":true');
    await desk.create('One');
    await desk.create('Two');
    await desk.tasks('One is created', 'Two is created');

    // The declaration ends this instance even if an expectation fails in between. The explicit
    // close further down is there for its exit code.
    await using second = await first.startAnother();
    const other = await new Panel(second, 'Desk').open('Choose');
    await other.tasks('One is created', 'Two is created');
    await desk.press('Delete One');
    await other.press('Start Two');
    // Each instance has changed something different, a deletion here and a start there. Both must
    // be in the list, so neither may overwrite the other's change.
    await desk.tasks('Two is running');
    // Neither instance writes it anew with what it saves next. The other one's plugin sees that with its next list.
    await other.create('Three');
    await desk.tasks('Three is created', 'Two is running');
    await desk.press('Start Three');
    await other.tasks('Three is running', 'Two is running');
    expect(await second.close()).toBe(0);

    await desk.press('Enable automation');
    // The first press leads to a review, and this one confirms it. The status speaks of a schedule
    // only afterwards.
    await desk.press('Enable');
    await desk.says('scheduled');
    await desk.create('Four');
    await desk.tasks('Four is created', 'Three is running', 'Two is running');
    // Nobody is to open the plugin after the restart.
    await desk.press('Desk');
    await first.kill();
    const file = join(first.userData, AUTOMATION_STORE_FILENAME);
    // Splitting gives one part more than there are mentions, two mentions making three parts. That
    // does not matter, as only the growth between two counts is used.
    const runs = (): number => readFileSync(file, 'utf8').split('automation_desk_has_no_agent').length;
    // Counted after the kill and before the start, so that a later increase can come only from the
    // new run.
    const before = runs();
    passMostOfMinute(first);
    await first.start();
    // The limit is well above a minute, because the automation is due once in that time and
    // PATIENT could run out before it.
    await expect.poll(runs, { timeout: 150_000 }).toBeGreaterThan(before);
    await desk.open('Choose');
    await desk.tasks('Four is created', 'Three is running', 'Two is running');
  },
);
