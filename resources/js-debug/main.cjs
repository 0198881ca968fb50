// Starts js-debug, and ends it when the host is gone. After a crash of the host it would otherwise listen for ever, and
// start programs for whoever connects.
const { rmSync } = require('node:fs');
const { basename } = require('node:path');

/** js-debug ends its programs by itself when its connections close. */
const GRACE_MS = 1000;

function end() {
  const folder = process.env.TMPDIR ?? '';
  try {
    if (basename(folder).startsWith('vorn-js-debug-profile-')) rmSync(folder, { recursive: true, force: true });
  } finally {
    if (process.platform !== 'win32') process.kill(-process.pid, 'SIGKILL');
    process.exit(1);
  }
}

// js-debug may write to a connection that has just closed, after it has taken its own handler away. To die of that
// would leave its programs running. Other errors that it doesn't handle still end it.
process.on('uncaughtException', (error) => {
  const isLostConnection = ['EPIPE', 'ECONNRESET'].includes(error?.code);
  if (!isLostConnection && process.listenerCount('uncaughtException') === 1) throw error;
});

// Nobody reads the output any more by then.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
process.stdin.once('close', () => setTimeout(end, GRACE_MS)).resume();
require('./vsDebugServer.js');
