// Every check that a change must pass. The end-to-end tests bring their own display.
// npm test -- [folders]: only what lies there.
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { availableParallelism, constants, homedir, setPriority, tmpdir } from 'node:os';
import { delimiter, join, relative, resolve as resolvePath } from 'node:path';
import { findProgram, missingProgramPackages } from '../test/programs.mjs';
import { root, runScript, runtime, setUp } from './setup.mjs';

const tools = join(root, 'node_modules/.bin');
const environment = { ...process.env, PATH: [tools, withoutShims(process.env.PATH)].join(delimiter) };
// An application that sees it drops the front of its search path as npm's own, and with it what a test put there.
delete environment.npm_lifecycle_event;
// Most tests have a home folder of their own, where Go would compile its whole standard library again.
environment.GOCACHE ??= join(homedir(), '.cache/go-build');
const folders = process.argv.slice(2).map((folder) => relative(root, resolvePath(process.env.INIT_CWD ?? '', folder)));
/** An application with its browser and display keeps a little more than one processor busy. */
const applicationsAtOnce = Math.max(1, Math.floor(availableParallelism() / 1.3));

/**
 * The Pythons themselves in place of pyenv's stand-ins, each call of which runs some thirty shell scripts. Every
 * application asks each Python for its version, so these scripts took a twentieth of all processor time.
 */
function withoutShims(path) {
  const folders = path.split(delimiter);
  const shims = folders.find((folder) => /[/\\]\.?pyenv[/\\]shims$/.test(folder));
  if (shims === undefined) return path;
  try {
    const options = { cwd: root, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] };
    const pythons = execFileSync('pyenv', ['prefix'], options).trim().split(delimiter);
    return folders
      .flatMap((folder) => (folder === shims ? pythons.map((python) => join(python, 'bin')) : folder))
      .join(delimiter);
  } catch {
    return path;
  }
}

/** Answers whether the command succeeded, and what it said where that isn't shown at once. */
function run(script, parameters, stdio = 'inherit', variables = {}, priority = constants.priority.PRIORITY_NORMAL) {
  return new Promise((resolve, reject) => {
    const child = spawn(runtime(), [join(root, script), ...parameters], {
      cwd: root,
      env: { ...environment, ...variables },
      stdio,
    });
    if (child.pid !== undefined && priority !== constants.priority.PRIORITY_NORMAL) setPriority(child.pid, priority);
    let output = '';
    child.stdout?.on('data', (text) => (output += text));
    child.stderr?.on('data', (text) => (output += text));
    child.once('error', reject);
    child.once('close', (status) => resolve({ passed: status === 0, output }));
  });
}

/** Runs beside the tests, with the processor time that they leave, and tells its result when they are over. */
async function check(name, script, parameters) {
  const result = await run(script, parameters, ['ignore', 'pipe', 'pipe'], {}, constants.priority.PRIORITY_LOW);
  return () => {
    if (!result.passed) console.log(result.output);
    console.log(`${result.passed ? '✓' : '✗'} ${name}`);
    return result.passed;
  };
}

/** Runs test projects; adds what came of them to `total`. */
async function test(projects, switches, total) {
  const folder = mkdtempSync(join(tmpdir(), 'vorn-tests-'));
  const summary = join(folder, 'summary.json');
  const parameters = [
    'run',
    '--passWithNoTests',
    '--reporter=default',
    '--reporter=./test/summary-reporter.ts',
    ...projects.flatMap((one) => ['--project', one]),
    ...switches,
    ...folders,
  ];
  // On all processors each short run of Go and its language server takes half as much processor time again, or double.
  const variables = { VORN_TEST_SUMMARY: summary, GOMAXPROCS: environment.GOMAXPROCS ?? '2' };
  const { passed } = await run('node_modules/vitest/vitest.mjs', parameters, 'inherit', variables);
  try {
    const result = JSON.parse(readFileSync(summary, 'utf8'));
    total.passed += result.passed;
    total.skipped += result.skipped;
    total.failed.push(...result.failed);
    total.unsteady.push(...result.unsteady);
  } catch {
    console.log(`No report of the tests: ${projects.join(', ')}`);
    return false;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  return passed;
}

async function testEndToEnd(total) {
  if (process.platform !== 'linux' || !['Xvfb', 'openbox', 'xdotool'].every(findProgram)) {
    console.log('The end-to-end tests run on Linux only, with Xvfb, openbox and xdotool.');
    return !process.env.CI || process.platform !== 'linux';
  }
  const together = await test(['e2e'], ['--retry=1', `--maxWorkers=${applicationsAtOnce}`], total);
  return (await test(['alone'], ['--retry=1'], total)) && together;
}

await runScript(async () => {
  await setUp({ forTests: true });
  const checks = Promise.all([
    check('types', 'bin/types.mjs', folders),
    check('lint', 'node_modules/oxlint/bin/oxlint', ['--type-aware', '--deny-warnings', ...folders]),
    check('format', 'node_modules/oxfmt/bin/oxfmt', ['--check', ...folders]),
  ]);
  const total = { passed: 0, skipped: 0, failed: [], unsteady: [] };
  // One after the other: the application would be slow beside all the others, and its tests would time out.
  const tests = [await test(['threads', 'process', 'page'], ['--retry=1'], total), await testEndToEnd(total)];
  const checked = (await checks).map((tell) => tell());
  for (const name of total.failed) console.log(`Failed: ${name}`);
  for (const name of total.unsteady) console.log(`Unsteady, passed only when run once more: ${name}`);
  const missing = missingProgramPackages();
  if (missing.length > 0) console.log(`Some tests need these packages, please install them: ${missing.join(' ')}.`);
  console.log(`${total.passed} passed, ${total.failed.length} failed, ${total.skipped} skipped`);
  return [...checked, ...tests].every(Boolean) ? 0 : 1;
});
