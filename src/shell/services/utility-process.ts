/*
 * Starts a script as a separate Node process under Node's permission model, with an empty
 * environment and only the listed paths open to it. Messages and the end of the process pass
 * through an emitter to the listeners of the returned handle.
 */
import { fork } from 'node:child_process';
import { realpathSync } from 'node:fs';
import type { ForkOptions, UtilityProcess } from '#contracts/shared/shell/index.ts';
import { Emitter } from '../emitter.ts';

export function forkUtilityProcess(script: string, options: ForkOptions): UtilityProcess {
  const { serviceName, readable = [], writable = [], maxHeapMiB } = options;
  const events = new Emitter<{ message: [message: unknown]; exit: [code: number] }>();
  // The process may not follow a link on the way to its own script.
  const child = fork(realpathSync(script), [], {
    execArgv: [
      '--permission',
      `--title=${serviceName}`,
      ...readable.map((path) => `--allow-fs-read=${path}`),
      ...writable.map((path) => `--allow-fs-write=${path}`),
      ...(maxHeapMiB === undefined ? [] : [`--max-old-space-size=${maxHeapMiB}`]),
    ],
    env: {},
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  child.on('message', (message) => events.emit('message', message));
  // A failed start or write: "close" follows and tells of it.
  child.on('error', () => child.kill('SIGKILL'));
  // A signal leaves the code null and a failed start makes it negative; both become -1, while
  // codes such as 0 or 3 pass unchanged.
  child.once('close', (code) => events.emit('exit', code === null || code < 0 ? -1 : code));
  return {
    pid: child.pid,
    postMessage(message) {
      // Checked first so that the caller gets the error at once, from the call itself.
      if (!child.connected) throw new Error('the utility process is gone');
      child.send(message as object);
    },
    kill: () => child.kill('SIGKILL'),
    on: (event: 'message' | 'exit', listener: (value: never) => void) => events.on(event, listener as () => void),
  };
}
