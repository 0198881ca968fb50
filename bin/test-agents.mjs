// Runs the tests of agent sessions with the real tools in place of the scripted ones: npm run test:agents -- [files].
// They take 900 MB, so they stay in a cache folder, and their install scripts never run. They meet no account and no
// network: each test gives them a home of its own, a made-up key and a model on loopback.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { AGENT_PACKAGES } from '../test/agents/versions.mjs';
import { isOnPath, root, runScript, runtime, setUp, SetupFailure } from './setup.mjs';

const cache = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'vorn-agent-tools');
const files = process.argv.slice(2);

/** Answers the exit status. */
function run(command, parameters, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, parameters, { cwd: root, stdio: 'inherit', ...options });
    child.once('error', reject);
    child.once('exit', (status) => resolve(status ?? 1));
  });
}

/** Answers a folder that holds the tools and nothing else. */
async function installTools() {
  const wanted = Object.fromEntries(Object.values(AGENT_PACKAGES).map((row) => [row.package, row.version]));
  const note = join(cache, 'installed.json');
  const programs = Object.entries(AGENT_PACKAGES).map(([name, row]) => [
    name,
    join(cache, 'node_modules', row.program),
  ]);
  const isInstalled = () =>
    existsSync(note) &&
    readFileSync(note, 'utf8') === JSON.stringify(wanted) &&
    programs.every(([, program]) => existsSync(program));
  if (!isInstalled()) {
    mkdirSync(cache, { recursive: true });
    rmSync(note, { force: true });
    writeFileSync(join(cache, 'package.json'), JSON.stringify({ private: true, dependencies: wanted }));
    console.log('Installing the agent tools …');
    const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
    const switches = [
      'install',
      '--ignore-scripts',
      '--include=optional',
      '--no-audit',
      '--no-fund',
      '--loglevel=error',
    ];
    if ((await run(npm, switches, { cwd: cache })) !== 0)
      throw new SetupFailure('The agent tools could not be installed: npm says why above.');
    const missing = programs.filter(([, program]) => !existsSync(program)).map(([name]) => name);
    if (missing.length > 0)
      throw new SetupFailure(`No program for ${process.platform} on ${process.arch}: ${missing.join(', ')}.`);
    writeFileSync(note, JSON.stringify(wanted));
  }
  const folder = join(cache, 'programs');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  for (const [name, program] of programs) symlinkSync(program, join(folder, name));
  return folder;
}

/** As root on Linux the tests have no network but their own loopback. */
function withoutNetwork(command) {
  if (process.platform !== 'linux' || process.getuid() !== 0) return command;
  if (!isOnPath('ip')) throw new SetupFailure('The tests need the package iproute2, please install it.');
  return ['unshare', '-n', 'sh', '-c', 'ip link set lo up && exec "$@"', 'sh', ...command];
}

await runScript(async () => {
  await setUp({ forTests: true });
  const environment = {
    ...process.env,
    PATH: [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
    VORN_AGENT_TOOLS: await installTools(),
  };
  delete environment.npm_lifecycle_event;
  const wanted = files.length > 0 ? files : ['.agents.'];
  const tests = ['node_modules/vitest/vitest.mjs', 'run', '--project=process', '--project=e2e', '--maxWorkers=2'];
  const [command, ...parameters] = withoutNetwork([runtime(), ...tests, ...wanted]);
  return await run(command, parameters, { env: environment });
});
