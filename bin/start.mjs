// npm start -- [folder] [switches]
import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { constants } from 'node:os';
import { join, resolve } from 'node:path';
import { SetupFailure, root, runScript, runtime, setUp } from './setup.mjs';

await runScript(async () => {
  const { DISPLAY, WAYLAND_DISPLAY, INIT_CWD } = process.env;
  if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY)
    throw new SetupFailure(
      'Vorn needs a display and found none: start it from a desktop session, or on a virtual display with "xvfb-run npm start" (package xvfb).',
    );
  const given = process.argv.slice(2);
  const folder = given.find((text) => !text.startsWith('-'));
  const switches = given.filter((text) => text !== folder);
  // npm runs scripts in the project's folder; INIT_CWD is where the person is.
  const path = folder === undefined ? undefined : resolve(INIT_CWD ?? process.cwd(), folder);
  if (path !== undefined && !statSync(path, { throwIfNoEntry: false })?.isDirectory())
    throw new SetupFailure(`There is no folder ${path}.`);
  await setUp();
  return await runHost([...switches, ...(path === undefined ? [] : [`--vorn-open-folder=${path}`])]);
});

/** Answers the host's exit status, and ends with it whatever else still holds the terminal's streams. */
async function runHost(parameters) {
  // The runtime comes with the application: what it calls experimental was tried with this very version.
  const host = spawn(
    runtime(),
    ['--disable-warning=ExperimentalWarning', join(root, 'dist/host/main.js'), ...parameters],
    {
      stdio: 'inherit',
    },
  );
  for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
  // The terminal sends Ctrl+C to the host as well, which ends in order.
  process.on('SIGINT', () => {});
  const status = await new Promise((done, fail) => {
    host.once('error', fail);
    host.once('exit', (code, signal) => done(code ?? 128 + constants.signals[signal]));
  });
  process.exit(status);
}
