/** An agent that asks the language servers, and renames through them in a copy of the project. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { openAssistants } from '../../driver/assistants.ts';
import { Editing } from '../../driver/editing.ts';
import { makeFolder, makeRepository } from '../../driver/fixture.ts';
import { bundleAgentPlugin } from '../../plugins/agent/package.ts';

/**
 * Used for single waits on the language servers or the agent, which may take far longer than
 * Playwright's default; the test's own limit of 400 seconds has to cover several of them.
 */
const PATIENT = { timeout: 180_000 };
const PRICE = `export function price(count: number): number {
  return base() * count;
}
function base(): number {
  return 10;
}
`;
/**
 * The name occurs in three places here, as import, as call and in the module path './price'. A
 * rename has to change the first two and leave the path alone.
 */
const SHOP = "import { price } from './price';\n\nexport const total = price(3);\n";

test('an agent renames a symbol across files, and the person applies the plan', { timeout: 400_000 }, async () => {
  // Lines and characters count from zero. `export function ` is 16 characters long, so the five
  // letters of `price` lie from 16 up to but not including 21.
  const range = { start: { line: 0, character: 16 }, end: { line: 0, character: 21 } };
  const place = { path: 'price.ts', position: range.start };
  const graph = { nodes: [], edges: [] };
  const step = {
    id: 'rename',
    label: 'Rename price to cost',
    explanation: '$tools',
    dependsOn: [],
    operation: { kind: 'rename', newName: 'cost' },
    target: { path: 'price.ts', symbol: 'price', range },
  };
  const plan = { id: 'plan', revision: '$revision', goal: 'Say cost', graphBefore: graph, graphAfter: graph };
  const folder = makeRepository({
    'tsconfig.json': '{ "compilerOptions": { "strict": true } }\n',
    'price.ts': PRICE,
    'shop.ts': SHOP,
    'agent-script.json': JSON.stringify({
      refactoring: {
        tools: [
          ['ide.references', place],
          ['ide.callHierarchy', { ...place, direction: 'outgoing' }],
        ],
        report: { plan: { ...plan, steps: [step] }, selectedSteps: ['rename'] },
        refactor: ['rename'],
      },
    }),
  });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, builtinPackages: [sample] });
  const { page } = application;
  const editing = new Editing(application);
  const textOf = (name: string): string => readFileSync(join(folder, name), 'utf8');

  await editing.open('price.ts');
  await page.keyboard.press('Control+Home');
  const word = editing.text.locator('.cm-line', { hasText: 'function price' }).getByText('price', { exact: true });
  await openAssistants(page, () => word.click({ button: 'right' }), PATIENT);
  await page.getByRole('menuitem', { name: 'Plan a refactoring…' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('Say cost');
  await page.getByRole('dialog').getByRole('button', { name: 'Plan a refactoring…' }).click();

  const steps = page.locator('.review-plan');
  await steps.getByText('Rename price to cost').waitFor(PATIENT);
  await application.takePicture('agent-refactoring');
  // The step's explanation was given as '$tools', and this paragraph shows what the tools
  // answered: shop.ts comes from the references, and `base` from the outgoing calls, since `price`
  // calls it.
  const found = await steps.locator('.review-plan-step p').first().textContent();
  expect(found).toContain('shop.ts');
  expect(found).toContain('"name":"base"');
  expect([textOf('price.ts'), textOf('shop.ts')]).toEqual([PRICE, SHOP]);

  const apply = async (): Promise<void> => {
    await page.getByRole('button', { name: 'Apply without verification' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
  };
  // The plan was made against the old text of shop.ts, so this added line makes it stale. The
  // refusal has to hold back both files, also price.ts, which hasn't changed.
  writeFileSync(join(folder, 'shop.ts'), `${SHOP}// Mine\n`);
  await apply();
  const refusal = page.getByRole('dialog').filter({ hasText: '1 of 2 files changed meanwhile' });
  await refusal.waitFor(PATIENT);
  expect([textOf('price.ts'), textOf('shop.ts')]).toEqual([PRICE, `${SHOP}// Mine\n`]);
  // With the exact old text back, the plan fits again and can be applied from the same review,
  // without asking the agent a second time.
  writeFileSync(join(folder, 'shop.ts'), SHOP);
  await refusal.getByRole('button', { name: 'Back to the review' }).click();
  await apply();
  // `price(` becomes `cost(` and `{ price` becomes `{ cost`, while './price' stays. Polling is
  // needed because the click returns before the file is written.
  await expect
    .poll(() => textOf('shop.ts'), PATIENT)
    .toBe(SHOP.replaceAll('price(', 'cost(').replace('{ price', '{ cost'));
  // An open file is left for the person to save.
  await editing.text.getByText('cost', { exact: true }).first().waitFor();
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  await expect.poll(() => textOf('price.ts'), PATIENT).toBe(PRICE.replace('price', 'cost'));
});
