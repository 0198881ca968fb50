import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { requireProgram } from '../programs.mjs';
import { quoted } from '../quoted.ts';

/** It ends with this process, which it does not hold up. */
function startShell() {
  const shell = spawn('sh', { stdio: ['pipe', 'pipe', 'ignore'] });
  shell.unref();
  for (const stream of [shell.stdin, shell.stdout]) (stream as Socket).unref();
  shell.stdout.setEncoding('utf8');
  return shell;
}

let shell: ReturnType<typeof startShell> | undefined;
let last: Promise<unknown> = Promise.resolve();

/**
 * Presses keys and moves windows on a display; answers what the program prints. A shell starts it, one after the other:
 * from Node, which is copied first, each start would take ten times the processor time.
 */
export function xdotool(display: string, ...parameters: readonly (string | number)[]): Promise<string> {
  const answer = last.then(() => run(display, parameters));
  last = answer.catch(() => null);
  return answer;
}

function run(display: string, parameters: readonly (string | number)[]): Promise<string> {
  const { stdin, stdout } = (shell ??= startShell());
  return new Promise((resolve, reject) => {
    let output = '';
    const read = (text: string): void => {
      output += text;
      const end = /ended with (\d+)\n$/.exec(output);
      if (!end) return;
      stdout.off('data', read);
      if (end[1] === '0') resolve(output.slice(0, end.index).trim());
      else reject(new Error(`xdotool ${parameters.join(' ')} ${end[0].trim()}`));
    };
    stdout.on('data', read);
    const command = [requireProgram('xdotool'), ...parameters].map(quoted).join(' ');
    stdin.write(`DISPLAY=${quoted(display)} ${command} </dev/null; echo "ended with $?"\n`);
  });
}
