import { realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installPackages, makeVenv } from '#core/main/developer/test/testing.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeProject } from '../../driver/fixture.ts';
import { startWithOurNode, testing, WITHOUT_SERVERS } from '../../driver/testing.ts';
import { program } from '../../program.ts';

const LONG = 240_000;
const OUR_NODE = `Node.js ${process.versions.node}`;
const manifest = (...names: string[]): string =>
  JSON.stringify({ devDependencies: Object.fromEntries(names.map((name) => [name, '*'])) });

const VITEST = {
  'package.json': manifest('vitest', '@vitest/coverage-v8'),
  'src/tides.js': `export function height(hour) {
  if (hour < 0) {
    throw new RangeError('no such hour');
  }
  return hour * 2;
}
`,
  'src/tides.test.js': `import { describe, expect, it } from 'vitest';
import { height } from './tides.js';

describe('height', () => {
  it('starts at zero', () => {
    expect(height(0)).toBe(0);
  });
  it('rises', () => {
    expect(height(3)).toBe(6);
  });
});
`,
};

test(
  'a mark runs one test; its failure opens under its line; a save makes it green again',
  { timeout: LONG },
  async () => {
    const folder = realpathSync(makeProject(VITEST));
    installPackages(folder, 'vitest', '@vitest/coverage-v8');
    await using application = await startWithOurNode(folder, {}, WITHOUT_SERVERS);
    const { page, editing, view, marks, summary, peek, ...person } = testing(application);
    const glyphs = () => marks.allTextContents();
    const replaceLine = async (old: string, text: string): Promise<void> => {
      await editing.text.locator('.cm-line', { hasText: old }).click();
      await page.keyboard.press('End');
      await page.keyboard.press('Shift+Home');
      await editing.type(text);
      await page.keyboard.press('Control+s');
    };

    await editing.open('tides.test.js');
    await expect.poll(glyphs).toEqual(['▷', '▷']);
    await marks.nth(1).click();
    await person.chooseToolchain(OUR_NODE);
    await summary.getByText('1 passed, 0 failed, 0 skipped').waitFor();
    await expect.poll(glyphs).toEqual(['▷', '✓']);

    await replaceLine('height(3)', 'expect(height(-3)).toBe(6);');
    await expect.poll(glyphs).toEqual(['▷', '▷']);
    await editing.run('Run tests in file');
    await summary.getByText('1 passed, 1 failed').waitFor();
    await expect.poll(glyphs).toEqual(['✓', '×']);
    expect(await editing.tab(/^Test · /).count()).toBe(1);

    await person.showView();
    await view.locator('.testing-summary').getByRole('button', { name: 'rises' }).click();
    await peek.getByText('no such hour').waitFor();
    expect(await peek.evaluate((block) => block.previousElementSibling?.textContent)).toContain('height(-3)');
    await application.takePicture('tests-failure');
    await peek.getByRole('button', { name: /tides\.js:3/ }).click();
    await editing.text.locator('.cm-activeLine', { hasText: 'throw new RangeError' }).waitFor();
    await person.results.getByRole('button', { name: 'Send failures to agent' }).click();
    await person.results.getByText('The failures were not sent').waitFor();

    await editing.tab('tides.test.js').first().click();
    await person.moreAction('Continuous tests');
    await replaceLine('height(-3)', 'expect(height(3)).toBe(6);');
    await summary.getByText('2 passed, 0 failed').waitFor();
    await expect.poll(glyphs).toEqual(['✓', '✓']);
    await expect.poll(() => person.stateOf('src/tides.test.js')).toBe('passed');

    await person.rowAction('src/tides.test.js', 'Run with coverage');
    await person.row('src/tides.test.js').getByText('66%').waitFor({ state: 'attached' });
    await editing.open('tides.js');
    await page.locator('.cm-coverage-status-uncovered:visible').waitFor();
  },
);

const MIXED = {
  'web/package.json': manifest('jest'),
  'web/cart.test.js': `test('sums', () => {
  const total = 1 + 2;
  expect(total).toBe(3);
});
test('lists', () => {
  expect({ fruit: 'pear' }).toEqual({ fruit: 'plum' });
});
`,
  'server/go.mod': 'module example.test/server\n\ngo 1.19\n',
  'server/a_test.go': `package server

import "testing"

func TestПривет(t *testing.T) {
}

func TestFails(t *testing.T) {
	t.Fatal("low water")
}
`,
  'tests/test_a.py': `class TestOuter:
    class TestInner:
        def test_c(self):
            depth = 7
            assert depth == 7

def test_d():
    pass
`,
};

function makeMixedProject(): string {
  for (const name of ['go', 'pytest', 'debugpy'] as const) program(name);
  const folder = realpathSync(makeProject(MIXED));
  installPackages(join(folder, 'web'), 'jest');
  makeVenv(program('systemPython'), folder);
  return folder;
}

test('Jest, Go and pytest run together; nothing broken or stopped turns green', { timeout: LONG }, async () => {
  const folder = makeMixedProject();
  await using application = await startWithOurNode(folder, {}, WITHOUT_SERVERS);
  const { view, results, summary, peek, row, stateOf, ...person } = testing(application);
  const files = ['server/a_test.go', 'tests/test_a.py', 'web/cart.test.js'];
  const states = () => Promise.all(files.map(stateOf));
  const press = (name: string) => view.getByRole('button', { name, exact: true }).click();
  const earlierRuns = results.getByRole('option');

  await person.showView();
  await view.getByText('6 tests in 3 files').waitFor();
  await press('Run all');
  for (const toolchain of [/Go /, /\.venv/, OUR_NODE]) await person.chooseToolchain(toolchain);
  await expect.poll(states).toEqual(['failed', 'passed', 'failed']);
  await expect.poll(() => view.locator('.testing-counters > span').allTextContents()).toEqual(['4 Passed', '2 Failed']);

  await view.getByRole('combobox').selectOption('failed');
  await expect
    .poll(() => view.locator('.testing-node.test .testing-node-name').allTextContents())
    .toEqual(['TestFails', 'lists']);
  await row('lists').click();
  await expect
    .poll(() => peek.locator('.test-failure-diff-changed td').allTextContents())
    .toEqual([expect.stringContaining('plum'), expect.stringContaining('pear')]);
  await application.takePicture('tests-mixed');
  await view.getByRole('combobox').selectOption('');
  await press('Rerun failed');
  await expect.poll(() => earlierRuns.count()).toBe(1 + 3 + 2);
  await person.rowAction('test_c', 'Run');
  await summary.getByText('1 passed, 0 failed').waitFor();

  writeFileSync(
    join(folder, files[0]!),
    'package server\n\nimport "testing"\nimport "nowhere"\n\nfunc TestA(t *testing.T) {}\n',
  );
  writeFileSync(join(folder, files[1]!), 'import nowhere\n\ndef test_d():\n    pass\n');
  writeFileSync(join(folder, files[2]!), "require('nowhere');\ntest('a', () => {});\n");
  for (const file of files) {
    await person.rowAction(file, 'Run');
    await summary.getByText(new RegExp(`1 error.*${file}`)).waitFor();
    await results.locator('.test-result-detail', { hasText: 'nowhere' }).first().waitFor();
  }
  await expect.poll(states).toEqual(['failed', 'failed', 'failed']);

  writeFileSync(
    join(folder, files[1]!),
    'import time\n\ndef test_a():\n    pass\n\ndef test_b():\n    time.sleep(600)\n',
  );
  await press('Run all');
  await summary.getByText(/Running.*test_a\.py/).waitFor();
  await press('Cancel');
  await summary.getByText('Cancelled').waitFor();
  await expect.poll(states).toEqual(['failed', 'not-run', 'failed']);
});

test(
  'lenses debug a Vitest, a Jest and a pytest test; Go says that it has no debugger',
  { timeout: LONG },
  async () => {
    const folder = makeMixedProject();
    installPackages(folder, 'vitest');
    for (const name of ['package.json', 'src/tides.js', 'src/tides.test.js'] as const)
      writeFileSync(join(folder, name.replace('src/', '')), VITEST[name]);
    const brief = { testTimeout: 1000 };
    writeFileSync(join(folder, 'vitest.config.mjs'), `export default ${JSON.stringify({ test: brief })};\n`);
    writeFileSync(join(folder, 'web/jest.config.json'), JSON.stringify(brief));
    await using application = await startWithOurNode(folder, {}, WITHOUT_SERVERS);
    const { page, editing, summary, chooseToolchain } = testing(application);
    const { breakAt, stoppedAt } = debugging(application);
    const debugFirst = () => editing.text.getByText('Debug', { exact: true }).first().click();

    for (const [file, line, toolchain] of [
      ['tides.test.js', 'height(0)', OUR_NODE],
      ['cart.test.js', 'expect(total)', undefined],
      ['test_a.py', 'assert depth', /\.venv/],
    ] as const) {
      await editing.open(file);
      await breakAt(line);
      await debugFirst();
      if (toolchain) await chooseToolchain(toolchain);
      await stoppedAt(line);
      // Longer than these projects give a test.
      await page.waitForTimeout(2000);
      await page.keyboard.press('F5');
      await page.locator('.cm-test-status-passed:visible').waitFor();
      await editing.tab('Tests').click();
      await summary.getByText(new RegExp(`1 passed, 0 failed.*${file}`)).waitFor();
    }

    await editing.open('a_test.go');
    await debugFirst();
    await chooseToolchain(/Go /);
    await page
      .getByText(/No managed debug adapter/)
      .first()
      .waitFor();
    await application.takePicture('tests-debug-go');
  },
);

test('Playwright lists its tests, shows a screenshot and opens a trace', { timeout: LONG }, async () => {
  const use = { trace: 'on', screenshot: 'on', launchOptions: { executablePath: program('chromium') } };
  const folder = realpathSync(
    makeProject({
      'package.json': manifest('@playwright/test'),
      'playwright.config.js': `module.exports = ${JSON.stringify({ testDir: 'e2e', projects: [{ name: 'main' }], use })};`,
      'e2e/shop.spec.js': `const { test, expect } = require('@playwright/test');
test('sells', async ({ page }) => {
  await page.setContent('<h1>Closed</h1>');
  expect(await page.textContent('h1')).toBe('Open');
});
`,
    }),
  );
  installPackages(folder, '@playwright/test');
  await using application = await startWithOurNode(folder, {}, WITHOUT_SERVERS);
  const { page, view, results, summary, row, ...person } = testing(application);
  await person.showView();
  await view.getByText('Playwright', { exact: true }).click();
  await row('sells').click();
  await view.getByRole('button', { name: 'List tests' }).click();
  await person.chooseToolchain(OUR_NODE);
  await row('[main] sells').waitFor();
  expect(await person.stateOf('e2e/shop.spec.js')).toBe('not-run');

  await person.rowAction('[main] sells', 'Run');
  await summary.getByText('0 passed, 1 failed').waitFor();
  await application.takePicture('tests-playwright');
  await results.getByRole('button', { name: /\.png/ }).click();
  await expect
    .poll(() =>
      page
        .getByRole('dialog')
        .getByRole('img')
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(1280);
  await application.takePicture('tests-screenshot');
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await results.getByRole('button', { name: /\.zip/ }).click();
  await page.locator('.xterm:visible').getByText('Listening on').waitFor();
  await application.takePicture('tests-trace');
  await results.getByRole('button', { name: 'Stop' }).click();
  await summary.getByText('Finished').waitFor();
  expect(await person.stateOf('e2e/shop.spec.js')).toBe('failed');
});
