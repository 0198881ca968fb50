/** What the workbench asks of agents, with the sample plugin that runs them and a scripted agent. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { installPackages } from '#core/main/developer/test/testing.ts';
import type { Application } from '../../driver/application.ts';
import { chooseAssistant } from '../../driver/assistants.ts';
import { debugging } from '../../driver/debugging.ts';
import { Editing } from '../../driver/editing.ts';
import { commitAll, makeFolder } from '../../driver/fixture.ts';
import { freePort } from '../../driver/free-port.ts';
import { endingWith, startOnce } from '../../driver/start-once.ts';
import { startWithOurNode, testing } from '../../driver/testing.ts';
import { AgentPanel, connectAgent, textOf } from '../../plugins/agent/outside.ts';
import { bundleAgentPlugin } from '../../plugins/agent/package.ts';

const PATIENT = { timeout: 120_000 };

async function askAboutSelection({ page }: Application, instruction: string, line = 'const a = 1;'): Promise<Locator> {
  const openMenu = async (): Promise<void> => {
    await page.keyboard.press('Control+Home');
    await page.keyboard.press('Shift+End');
    await page.getByText(line).click({ button: 'right', position: { x: 20, y: 5 } });
  };
  await chooseAssistant(page, openMenu, 'Ask about the selection', PATIENT);
  const chat = page.getByRole('region', { name: 'Ask about the selection' });
  await chat.getByRole('textbox').fill(instruction);
  await page.keyboard.press('Enter');
  return chat;
}

async function applyUnverified({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: 'Apply without verification' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
}

/** What an agent reports that wants to rename a symbol. */
function renaming(target: { readonly symbol: string }, newName: string, revision: string, explanation: string) {
  const step = {
    id: 'rename',
    label: `Rename ${target.symbol} to ${newName}`,
    explanation,
    dependsOn: [],
    operation: { kind: 'rename', newName },
    target,
  };
  const graph = { nodes: [], edges: [] };
  const plan = { id: 'plan', revision, goal: `Say ${newName}`, graphBefore: graph, graphAfter: graph, steps: [step] };
  return { plan, selectedSteps: [step.id] };
}

const SCRIPT = 'agent-script.json';
const PAGE = '<p>1 tea</p>\r\n<p>More</p>\r\n';
const FIRST_PRICE = 'export const price = (): number => Math.max(tax(), 10);';
const FILES = {
  '.gitignore': 'node_modules\n',
  'a.html': PAGE,
  'a.test.js': "import { expect, it } from 'vitest';\nit('adds', () => expect(1 + 1).toBe(3));\n",
  'a.txt': 'const a = 1;\n',
  'bill.ts': "import { fee } from './fee';\n\nexport const total = fee(3);\n",
  'fee.ts': `export function fee(count: number): number {
  return base() * count;
}
function base(): number {
  return 10;
}
`,
  'main.js': 'const cost = (count) => {\n  const total = 10 * count;\n  return total;\n};\ncost(-2);\n',
  'package.json': '{ "type": "module", "devDependencies": { "vitest": "*" } }',
  'price.ts': `${FIRST_PRICE}\nconst tax = (): number => 2;\n`,
  'shop.ts': "import { price } from './price';\n\nexport const total = 3 * price();\n",
  'tsconfig.json': '{ "compilerOptions": { "strict": true, "types": [] } }\n',
  [SCRIPT]: '{}',
};

const start = startOnce(async () => {
  const port = await freePort();
  const folder = commitAll(makeFolder(FILES));
  installPackages(folder, 'vitest');
  const { folder: sample } = await bundleAgentPlugin(makeFolder(), port);
  const application = await startWithOurNode(folder, {}, { builtinPackages: [sample] });
  return { application, folder, port, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/** The application, with what its agent is to do. */
async function startWith(script: object) {
  const started = await start();
  writeFileSync(join(started.folder, SCRIPT), JSON.stringify(script));
  return started;
}

test('an agent changes the selected text of a file, and the person applies it', { timeout: 300_000 }, async () => {
  const { application, folder } = await startWith({
    'inline-chat': {
      report: {
        schema: 'ide.inline-chat@1',
        revision: '$request.origin.revision',
        explanation: 'It is two now.',
        replacement: '<p>2 tea</p>',
      },
      files: { 'a.html': PAGE.replace('1', '2') },
    },
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.html');
  const chat = await askAboutSelection(application, 'Make it two', '<p>1 tea</p>');
  await chat.getByText('It is two now.').waitFor(PATIENT);
  await chat.getByRole('button', { name: 'Review the change' }).click();
  await page.getByRole('button', { name: 'Apply without verification' }).waitFor();
  expect(readFileSync(join(folder, 'a.html'), 'utf8')).toBe(PAGE);
  await applyUnverified(application);
  await editing.text.getByText('<p>2 tea</p>').waitFor(PATIENT);
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.html'), 'utf8'), PATIENT).toBe(PAGE.replace('1', '2'));
});

test('an agent explains a stop once the person has seen what it gets', { timeout: 300_000 }, async () => {
  const { application } = await startWith({
    'debug.explain-stop': {
      report: { identity: '$stop', summary: 'The count is negative.', hypotheses: [], nextSteps: [] },
    },
  });
  const { page, editing, breakAt, stoppedAt, panel } = debugging(application);
  await editing.open('main.js');
  await breakAt('return total');
  await page.keyboard.press('F5');
  await stoppedAt('return total');
  await panel.getByRole('button', { name: 'Explain stop' }).click(PATIENT);
  const question = page.getByRole('dialog');
  await question.getByText('"name": "total"').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  await panel.getByRole('button', { name: 'Explain stop' }).click();
  await question.getByRole('button', { name: 'Send' }).click();
  await panel.getByText('The count is negative.').waitFor(PATIENT);
  await page.keyboard.press('F10');
  await panel.getByText('For the previous stop').waitFor();
  await page.keyboard.press('F5');
  await editing.text.locator('.cm-debug-line').waitFor({ state: 'detached', ...PATIENT });
});

test('test failures go to an agent only once the person has seen them', { timeout: 300_000 }, async () => {
  const { application } = await startWith({});
  const { page, editing, summary, results, chooseToolchain } = testing(application);
  const panel = await new AgentPanel(page).open();
  await panel.press('Take context');
  await panel.says('Last', 'Take context: done');
  await editing.open('a.test.js');
  await editing.run('Run tests in file');
  await chooseToolchain(`Node.js ${process.versions.node}`);
  await summary.getByText('0 passed, 1 failed').waitFor(PATIENT);
  const send = results.getByRole('button', { name: 'Send failures to agent' });
  await send.click();
  const question = page.getByRole('dialog');
  await question.getByText('expected 2 to be 3').waitFor();
  await application.takePicture('failures-question');
  await question.getByRole('button', { name: 'Cancel' }).click();
  await results.getByText('You did not agree to share them.').waitFor();
  await panel.says('Last', 'Take context: done');
  await send.click();
  await question.getByRole('button', { name: 'Send' }).click();
  await panel.says('Last', 'Took: AssertionError: expected 2 to be 3');
});

test('a plugin that is switched off in mid-task ends it with one notice', { timeout: 300_000 }, async () => {
  const { application } = await startWith({ 'inline-chat': { report: {}, delayMs: 200_000 } });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.txt');
  const chat = await askAboutSelection(application, 'Make it two');
  const progress = page.locator('.ide-assistant-progress');
  await progress.getByRole('button', { name: 'Cancel' }).waitFor(PATIENT);
  await page.locator('[data-pinned=plugins]').click();
  await page.locator('.plugin-card').getByRole('switch').uncheck();
  const notice = page.getByText('The plugin that runs the agents’ tasks is off or doesn’t answer');
  await notice.waitFor(PATIENT);
  expect(await notice.count()).toBe(1);
  await progress.getByRole('button').first().waitFor({ state: 'detached' });
  await editing.tab('a.txt').click();
  await editing.text.getByText('const a = 1;').waitFor();
  await application.takePicture('assistants-off');
  expect(await chat.count()).toBe(0);
  await notice.click();
  await notice.waitFor({ state: 'detached' });
  await page.getByText('const a = 1;').click({ button: 'right', position: { x: 20, y: 5 } });
  await page.getByRole('menuitem').first().waitFor();
  expect(await page.getByRole('menuitem', { name: 'AI', exact: true }).count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.locator('[data-pinned=plugins]').click();
  await page.locator('.plugin-card').getByRole('switch').check();
});

test('an agent renames a symbol across files, and the person applies the plan', { timeout: 400_000 }, async () => {
  const { 'fee.ts': fee, 'bill.ts': bill } = FILES;
  const range = { start: { line: 0, character: 16 }, end: { line: 0, character: 19 } };
  const place = { path: 'fee.ts', position: range.start };
  const target = { path: 'fee.ts', symbol: 'fee', range };
  const { application, folder } = await startWith({
    refactoring: {
      tools: [
        ['ide.references', place],
        ['ide.callHierarchy', { ...place, direction: 'outgoing' }],
      ],
      report: renaming(target, 'charge', '$revision', '$tools'),
      refactor: ['rename'],
    },
  });
  const { page } = application;
  const editing = new Editing(application);
  const textIn = (name: string): string => readFileSync(join(folder, name), 'utf8');

  await editing.open('fee.ts');
  await page.keyboard.press('Control+Home');
  const word = editing.text.locator('.cm-line', { hasText: 'function fee' }).getByText('fee', { exact: true });
  await chooseAssistant(page, () => word.click({ button: 'right' }), 'Plan a refactoring…', PATIENT);
  await page.getByRole('dialog').getByRole('textbox').fill('Say charge');
  await page.getByRole('dialog').getByRole('button', { name: 'Plan a refactoring…' }).click();

  const steps = page.locator('.review-plan');
  await steps.getByText('Rename fee to charge').waitFor(PATIENT);
  await application.takePicture('agent-refactoring');
  const found = await steps.locator('.review-plan-step p').first().textContent();
  expect(found).toContain('bill.ts');
  expect(found).toContain('"name":"base"');
  expect([textIn('fee.ts'), textIn('bill.ts')]).toEqual([fee, bill]);

  writeFileSync(join(folder, 'bill.ts'), `${bill}// Mine\n`);
  await applyUnverified(application);
  const refusal = page.getByRole('dialog').filter({ hasText: '1 of 2 files changed meanwhile' });
  await refusal.waitFor(PATIENT);
  expect([textIn('fee.ts'), textIn('bill.ts')]).toEqual([fee, `${bill}// Mine\n`]);
  writeFileSync(join(folder, 'bill.ts'), bill);
  await refusal.getByRole('button', { name: 'Back to the review' }).click();
  await applyUnverified(application);
  await expect
    .poll(() => textIn('bill.ts'), PATIENT)
    .toBe(bill.replaceAll('fee(', 'charge(').replace('{ fee', '{ charge'));
  // An open file is left for the person to save.
  await editing.text.getByText('charge', { exact: true }).first().waitFor();
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  await expect.poll(() => textIn('fee.ts'), PATIENT).toBe(fee.replace('fee', 'charge'));
});

test('an agent from outside works on a task with the tools of the workbench', { timeout: 400_000 }, async () => {
  const { 'price.ts': price, 'shop.ts': shop } = FILES;
  const { application, folder, port } = await startWith({ 'inline-chat': { report: {}, delayMs: 350_000 } });
  const { page } = application;
  const editing = new Editing(application);
  const panel = await new AgentPanel(page).open();
  await panel.press('Start gateway');
  await panel.says('Gateway', 'leader bind-complete serving');

  await editing.open('price.ts');
  await askAboutSelection(application, 'Call it cost', FIRST_PRICE);
  await page.getByRole('button', { name: 'Connect an external agent' }).click(PATIENT);
  await application.answer('Open the route');
  await page.getByText('An external agent can work on the task now').waitFor(PATIENT);
  await application.takePicture('outside-agent');
  const { headers } = JSON.parse(await page.evaluate<string>('vorn.clipboardReadText()'));
  const token = headers.Authorization.replace('Bearer ', '');
  const agent = await connectAgent(port, token);
  const call = async (name: string, given: Record<string, unknown>, client = agent) =>
    JSON.parse(textOf(await client.callTool({ name, arguments: given }, undefined, PATIENT)));
  const { tools } = await agent.listTools();
  expect(tools.map(({ name }) => name).sort()).toEqual(['ide_applyRefactoring', 'ide_references', 'ide_symbols']);
  // The window has more tools for whoever has its own token.
  const everything = await connectAgent(port, await panel.token('full'));
  const echo = { name: 'echo', arguments: { text: 'tea' } };
  expect(textOf(await everything.callTool(echo))).toBe('echo: tea');
  expect(textOf(await agent.callTool(echo))).toContain('This route carries only its three IDE tools');

  const range = { start: { line: 0, character: 13 }, end: { line: 0, character: 18 } };
  const found = await call('ide_references', { path: 'price.ts', position: range.start });
  expect(JSON.stringify(found.outcome)).toContain('shop.ts');
  // What lies outside of the project is left out, and the answer says so.
  const outgoing = { path: 'price.ts', position: range.start, direction: 'outgoing' };
  expect(await call('ide_callHierarchy', outgoing, everything)).toMatchObject({
    truncated: true,
    outcome: { ok: true, data: [{ to: { name: 'tax', path: 'price.ts' } }] },
  });
  const target = { path: 'price.ts', symbol: 'price', range };
  const answer = await call('ide_applyRefactoring', renaming(target, 'cost', found.revision, 'As you said'));
  expect(answer.outcome).toMatchObject({ ok: true });
  await page.locator('.review-plan').getByText('Rename price to cost').waitFor(PATIENT);
  await application.takePicture('outside-refactoring');
  const textIn = (name: string): string => readFileSync(join(folder, name), 'utf8');
  expect([textIn('price.ts'), textIn('shop.ts')]).toEqual([price, shop]);
  writeFileSync(join(folder, 'shop.ts'), `${shop}// Written meanwhile\n`);
  await applyUnverified(application);
  await page.getByRole('dialog').getByText('1 of 2 files changed meanwhile').waitFor(PATIENT);
  expect([textIn('price.ts'), textIn('shop.ts')]).toEqual([price, `${shop}// Written meanwhile\n`]);
  writeFileSync(join(folder, 'shop.ts'), shop);
  await page.getByRole('dialog').getByRole('button', { name: 'Back to the review' }).click();
  await applyUnverified(application);
  await expect
    .poll(() => textIn('shop.ts'), PATIENT)
    .toBe(shop.replaceAll('price }', 'cost }').replace('* price', '* cost'));

  await page.getByRole('button', { name: 'Disconnect the external agent' }).click();
  await page.getByText('The external agent is disconnected', { exact: true }).first().waitFor(PATIENT);
  await expect(connectAgent(port, token)).rejects.toMatchObject({ code: 401 });
  expect(application.output).not.toContain(token);
});
