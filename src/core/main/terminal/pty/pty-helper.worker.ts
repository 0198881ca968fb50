// The process that holds one Windows pseudo-terminal for the host, and speaks with it in messages.
import { createRequire } from 'node:module';
import type * as Pty from '@lydell/node-pty';
import { PTY_HELPER_PROTOCOL, type PtyHelperRequest } from './helper-protocol.ts';
import { PtyHelper } from './pty-helper.ts';

// Only the package's later builds for Windows bring the pseudo-terminal's library along.
const source = process.platform === 'win32' ? `@lydell/node-pty-win32-${process.arch}` : '@lydell/node-pty';
const { spawn } = createRequire(import.meta.url)(source) as typeof Pty;

const helper = new PtyHelper({
  spawn: ({ file, args, options }) => spawn(file, typeof args === 'string' ? args : [...args], options),
  reply: (message) => void process.send?.({ protocol: PTY_HELPER_PROTOCOL, ...message }),
});
process.on('message', (message: PtyHelperRequest) => {
  if (message.type === 'retire') process.exit(0);
  else helper.receive(message);
});
process.on('disconnect', () => {
  helper.abandon();
  process.exit(0);
});
