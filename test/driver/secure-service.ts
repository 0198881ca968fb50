import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { program } from '../program.ts';
import { makeFolder } from './fixture.ts';

/** A web service on loopback over HTTPS, and the file of the certificate to trust. `atEnd` is told how to end it. */
export async function startSecureService(answer: RequestListener, atEnd: (end: () => void) => void = onTestFinished) {
  const folder = makeFolder();
  // Registered before openssl runs, so the folder goes even when a later step throws.
  atEnd(() => rmSync(folder, { recursive: true, force: true }));
  const request = 'req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=127.0.0.1';
  // Clients compare an IP address with the subjectAltName, not with the CN: without it, trusting
  // the certificate would not be enough.
  const words = [...request.split(' '), '-addext', 'subjectAltName=IP:127.0.0.1'];
  execFileSync(program('openssl'), words, { cwd: folder, stdio: 'pipe' });
  const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name)));
  const server = createServer({ key, cert }, answer);
  // Port 0 has the system pick a free port, which `address()` knows only after 'listening'.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // `close` alone would leave open connections that still have a request under way.
  atEnd(() => server.close().closeAllConnections());
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { origin, certificate: join(folder, 'cert.pem') };
}
