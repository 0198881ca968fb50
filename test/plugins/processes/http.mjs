// A sidecar with a loopback listener.
import { spawn } from 'node:child_process';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';

const token = process.env.VORN_SIDECAR_TOKEN;

/**
 * Splits the secret over two writes, 30 ms apart, so that no single chunk holds it whole.
 * "correct-horse-battery" would go out as "<correct-ho" and then "rse-battery>".
 */
function printInHalves(secret) {
  process.stdout.write(`<${secret.slice(0, 10)}`);
  setTimeout(() => process.stdout.write(`${secret.slice(10)}>\n`), 30);
}

const server = createServer(async (request, response) => {
  const body = await text(request);
  const answer = (value) => response.end(JSON.stringify(value));
  if (request.headers.authorization !== `Bearer ${token}`) return response.writeHead(401).end();
  if (request.url === '/hello')
    return answer({ protocol: { name: 'sample', version: 2 }, capabilities: { fast: true } });
  if (request.url === '/moved') return response.writeHead(302, { location: '/echo' }).end();
  // The response is never ended, so the caller waits until it gives up or the process stops.
  if (request.url === '/never') return console.log('waiting');
  // There is no return here: the request goes on to the common answer while the second half is
  // still to be printed.
  if (request.url === '/leak') printInHalves(body ? JSON.parse(body).payload.auth : token);
  if (request.url === '/stubborn') {
    const script = 'process.on("SIGTERM", () => {}); console.log("up"); setInterval(() => {}, 1000)';
    const grandchild = spawn(process.execPath, ['-e', script]);
    // Answers only after "up" was printed, when the grandchild already ignores SIGTERM.
    return grandchild.stdout.once('data', () => answer({ pid: grandchild.pid }));
  }
  // Secrets are answered reversed, which proves that they arrived without repeating them: "abc"
  // gives "cba".
  const backwards = (value) => value?.split('').toReversed().join('');
  const { pid, env } = process;
  const seen = { pid, body, headers: request.headers, cwd: process.cwd(), names: Object.keys(env) };
  return answer({ ...seen, auth: backwards(body && JSON.parse(body).payload?.auth), key: backwards(env.KEY) });
});
// Port 0 lets the system choose a free port, so the printed line is how a reader learns the
// address.
server.listen(0, '127.0.0.1', () => console.log(`starting\nlistening on http://127.0.0.1:${server.address().port}`));
