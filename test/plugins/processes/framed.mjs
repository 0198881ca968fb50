// A framed sidecar that serves one call with the help of a native child.
import { createInterface } from 'node:readline';

const [mode] = process.argv.slice(2);
const send = (frame) => console.log(JSON.stringify(frame));
/**
 * Holds the request until the child's frame arrives, because the answer repeats its fields.
 */
let call;
for await (const line of createInterface({ input: process.stdin })) {
  // A line is an opened child, a frame from that child, or else the request itself.
  const { nativeChildOpen: opened, frame, ...rest } = JSON.parse(line);
  if (opened) {
    const nonce = mode === 'forge' ? 'another' : opened.nonce;
    if (mode === 'garble') console.log('no frame');
    else if (mode !== 'idle')
      send({ nativeChild: { slot: opened.slot, nonce }, frame: { id: 1, method: 'initialize' } });
  } else if (frame) {
    const value = { ...frame.result, token: 'told to nobody' };
    // Exits in the write callback, so that the answer is out before the process ends.
    process.stdout.write(JSON.stringify({ ok: true, ...call, value }) + '\n', () => process.exit(0));
  } else {
    call = rest;
  }
}
