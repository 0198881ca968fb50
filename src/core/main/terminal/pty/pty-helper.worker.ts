// The process that holds one Windows pseudo-terminal for the host, and speaks with it in messages.
import { type IPty, spawn } from '@lydell/node-pty';
import {
  PTY_HELPER_PROTOCOL,
  type PtyHelperLaunch,
  type PtyHelperReply,
  type PtyHelperRequest,
  ptyHelperTextChunks,
} from './helper-protocol.ts';
import { PTY_HELPER_AHEAD_CHARS } from './limits.ts';

let terminal: IPty | undefined;
let sequence = 0;
let ended = false;
/** Lengths of the frames that the host has not handled yet, by their sequence. */
const unacknowledged = new Map<number, number>();
let ahead = 0;

function reply(message: PtyHelperReply): void {
  process.send?.({ protocol: PTY_HELPER_PROTOCOL, ...message });
}

function start({ file, args, options }: PtyHelperLaunch): void {
  let pty: IPty;
  try {
    pty = spawn(file, typeof args === 'string' ? args : [...args], options);
  } catch (error) {
    const reason = /conpty/i.test(String(error)) ? 'conpty-unavailable' : 'spawn-failed';
    ended = true;
    reply({ type: 'exit', code: -1, pid: null, noChild: true, reason });
    return;
  }
  terminal = pty;
  reply({ type: 'ready', pid: pty.pid });
  pty.onData((text) => {
    if (ended) return;
    for (const data of ptyHelperTextChunks(text)) {
      sequence += 1;
      unacknowledged.set(sequence, data.length);
      ahead += data.length;
      reply({ type: 'data', data, sequence });
    }
    if (ahead >= PTY_HELPER_AHEAD_CHARS) pty.pause();
  });
  pty.onExit(({ exitCode }) => {
    ended = true;
    reply({ type: 'exit', code: exitCode, pid: pty.pid, noChild: false, reason: 'process-exit' });
  });
}

function acknowledge(frame: number): void {
  ahead -= unacknowledged.get(frame) ?? 0;
  unacknowledged.delete(frame);
  if (!ended && ahead < PTY_HELPER_AHEAD_CHARS) terminal?.resume();
}

process.on('message', (message: PtyHelperRequest) => {
  if (message.type === 'start') start(message.launch);
  else if (message.type === 'ack') acknowledge(message.sequence);
  else if (message.type === 'retire') process.exit(0);
  else if (ended) return;
  else if (message.type === 'write') terminal?.write(message.data);
  else if (message.type === 'resize') terminal?.resize(message.cols, message.rows);
  else if (message.type === 'stop') terminal?.kill();
});
// The host is gone: nobody could use or end this terminal any more.
process.on('disconnect', () => {
  terminal?.kill();
  process.exit(0);
});
reply({ type: 'hello' });
