import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';

/** Whoever asks the system for just any port gets one above these, maybe before the program that is told has started. */
const [LOWEST, HIGHEST] = [20_000, 32_000];

/** A port that nobody listens on, for a program that is told its port. */
export async function freePort(): Promise<number> {
  const port = randomInt(LOWEST, HIGHEST);
  const server = createServer().listen(port);
  try {
    await once(server, 'listening');
  } catch {
    return await freePort();
  }
  await new Promise((resolve) => server.close(resolve));
  return port;
}
