/** A debug adapter on the standard streams that follows a script, its first argument. It reports each request as output. */
import { spawn } from 'node:child_process';

/** An answer, an event, or a mishap. */
export type ScriptStep =
  | { readonly answer: unknown }
  | { readonly refuse: object }
  | { readonly event: string; readonly body?: object }
  | { readonly ask: string }
  | { readonly raw: string }
  /** Starts a program in a process group of its own, with this word on its command line. */
  | { readonly launch: string }
  | 'exit'
  | 'ignore-signals';

/** What follows each request. One that is not named gets an empty answer, and "launch" the event "initialized" too. */
export type AdapterScript = Readonly<Record<string, readonly ScriptStep[]>>;

const script: AdapterScript = {
  launch: [{ event: 'initialized' }, { answer: {} }],
  ...(JSON.parse(process.argv[2] ?? '{}') as AdapterScript),
};

function frame(message: object): string {
  const content = JSON.stringify(message);
  return `Content-Length: ${Buffer.byteLength(content)}\r\n\r\n${content}`;
}

/** All of it goes out in one write, as a quick adapter's messages arrive. */
function follow(request: { seq: number; type: string; command: string }): void {
  const { seq, type, command } = request;
  const response = { type: 'response', request_seq: seq, command };
  let text = frame({ type: 'event', event: 'output', body: { category: 'heard', output: JSON.stringify(request) } });
  let ends = false;
  for (const step of type === 'request' ? (script[command] ?? [{ answer: {} }]) : []) {
    if (step === 'exit') ends = true;
    else if (step === 'ignore-signals')
      process.on('SIGTERM', () => {}).stdin.on('end', () => setInterval(() => {}, 1000));
    else if ('answer' in step) text += frame({ ...response, success: true, body: step.answer });
    else if ('refuse' in step) text += frame({ ...response, success: false, ...step.refuse });
    else if ('event' in step) text += frame({ type: 'event', ...step });
    else if ('ask' in step) text += frame({ type: 'request', seq: 1, command: step.ask });
    else if ('raw' in step) text += step.raw;
    else spawn('bash', ['-c', 'set -m; (exec -a "$0" sleep 600) &', step.launch], { stdio: 'ignore' }).unref();
  }
  process.stdout.write(text, () => ends && process.exit(1));
}

let pending = Buffer.alloc(0);
process.stdin.on('data', (chunk: Buffer) => {
  pending = Buffer.concat([pending, chunk]);
  for (;;) {
    const header = /^Content-Length: (\d+)\r\n\r\n/.exec(pending.toString('latin1', 0, 40));
    const end = header ? header[0].length + Number(header[1]) : Infinity;
    if (!header || pending.length < end) return;
    follow(JSON.parse(pending.toString('utf8', header[0].length, end)) as Parameters<typeof follow>[0]);
    pending = pending.subarray(end);
  }
});
