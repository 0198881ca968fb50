/**
 * Runs a program for as long as the host holds the other end of this process's input. The host may be killed without a
 * chance to end anything, and the agent runtime itself does not mind a closed input.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { endAll, startedBy } from './descendants.ts';

const GRACE_MS = 2000;

const [program = '', ...argv] = process.argv.slice(2);
const run = randomUUID();
const child = spawn(program, argv, {
  env: { ...process.env, VORN_AGENT_RUN: run },
  stdio: ['ignore', 'inherit', 'inherit'],
  windowsHide: true,
});
let ending: Promise<void> | undefined;

/** The commands of an agent run in groups of their own, and lose their parent as soon as it ends. */
const commands = () => startedBy(child.pid!, `VORN_AGENT_RUN=${run}`);

async function end(): Promise<void> {
  if (child.pid === undefined) return;
  const started = await commands();
  child.kill('SIGTERM');
  const timer = setTimeout(() => child.kill('SIGKILL'), GRACE_MS);
  if (child.exitCode === null && child.signalCode === null) {
    await new Promise((resolve) => child.once('exit', resolve));
  }
  clearTimeout(timer);
  await endAll(started);
}

function finish(): void {
  ending ??= end().finally(() => process.exit(0));
}

child.on('error', (error) => {
  console.error(error.message);
  process.exit(127);
});
child.on('exit', (code) => {
  if (ending) return;
  ending = commands().then(endAll);
  void ending.finally(() => process.exit(code ?? 1));
});
process.stdin.on('end', finish).on('close', finish).on('error', finish).resume();
process.on('SIGTERM', finish).on('SIGINT', finish).on('SIGHUP', finish);
