// Every check that a change must pass. The end-to-end tests bring their own display.
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { root, runScript, runtime, setUp } from './setup.mjs';

const tools = join(root, 'node_modules/.bin');
const environment = { ...process.env, PATH: [tools, process.env.PATH].join(delimiter) };

/** Answers whether the command succeeded. */
function run(script, parameters, stdio = 'inherit') {
  return new Promise((resolve, reject) => {
    const child = spawn(runtime(), [join(root, script), ...parameters], { cwd: root, env: environment, stdio });
    let output = '';
    child.stdout?.on('data', (text) => (output += text));
    child.stderr?.on('data', (text) => (output += text));
    child.once('error', reject);
    child.once('close', (status) => {
      if (status !== 0 && output) console.log(output);
      resolve(status === 0);
    });
  });
}

async function check(name, script, parameters) {
  const passed = await run(script, parameters, ['ignore', 'pipe', 'pipe']);
  console.log(`${passed ? '✓' : '✗'} ${name}`);
  return passed;
}

/** Runs test projects; adds their counts to `total`. */
async function test(projects, total) {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-tests-'));
  const report = join(folder, 'report.json');
  const parameters = [
    'run',
    '--passWithNoTests',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
  ];
  const passed = await run('node_modules/vitest/vitest.mjs', [
    ...parameters,
    ...projects.flatMap((one) => ['--project', one]),
  ]);
  try {
    const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'));
    total.passed += numPassedTests;
    total.failed += numFailedTests;
    total.skipped += numPendingTests;
  } catch {
    console.log(`No report of the tests: ${projects.join(', ')}`);
    return false;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  return passed;
}

await runScript(async () => {
  await setUp({ forTests: true });
  const checks = await Promise.all([
    check('types', 'bin/types.mjs', []),
    check('lint', 'node_modules/oxlint/bin/oxlint', ['--type-aware', '--deny-warnings']),
    check('format', 'node_modules/oxfmt/bin/oxfmt', ['--check']),
  ]);
  const total = { passed: 0, failed: 0, skipped: 0 };
  // One after the other: the application would be slow beside all the others, and its tests would time out.
  const tests = [await test(['node', 'page'], total)];
  if (process.platform === 'linux') tests.push(await test(['e2e'], total));
  else console.log('The end-to-end tests run on Linux only.');
  console.log(`${total.passed} passed, ${total.failed} failed, ${total.skipped} skipped`);
  return [...checks, ...tests].every(Boolean) ? 0 : 1;
});
