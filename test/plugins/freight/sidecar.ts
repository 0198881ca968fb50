/** Carries files between the host and a storage service: staged in parts upwards, plainly downwards. */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import {
  PRIVATE_TRANSFER_CONTROLS,
  S3_PRIVATE_TRANSFER_CONTROLS,
} from '#contracts/plugin-api/sidecars/private-controls.ts';
import { TRANSFER_CREDIT_HEADER, TRANSFER_SEQUENCE_HEADER } from '#contracts/plugin-api/sidecars/transfer-protocol.ts';

// What comes here is the host's and the test's.
// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * The most bytes asked for in one chunk of an upload, and the size of the pieces of a download:
 * 262144.
 */
const CREDIT = 256 * 1024;
const sha256 = (bytes: string | Uint8Array): string => `sha256:${createHash('sha256').update(bytes).digest('hex')}`;
const connections = new Map<string, Loose>();
/**
 * Jobs are never removed, so their number gives each new one an unused id, and a finished job can
 * still be asked about.
 */
const jobs = new Map<string, Loose>();

/**
 * Answers the response whatever its status, so callers that care have to look at it themselves.
 */
async function ask(config: Loose, method: string, path: string, body?: Uint8Array): Promise<Response> {
  const headers = { authorization: config.secretKey ?? '' };
  return fetch(`${config.endpoint}${path}`, { method, headers, ...(body && { body: body as BodyInit }) });
}

/**
 * Fetches the host's file chunk by chunk. The sequence moves on only after a chunk was used, so a
 * 425, which means that it is too early, leads to the same request again after 20 ms. An empty
 * chunk is the end.
 */
async function* credits(url: string): AsyncGenerator<Uint8Array> {
  for (let sequence = 0; ;) {
    const headers = { [TRANSFER_SEQUENCE_HEADER]: String(sequence), [TRANSFER_CREDIT_HEADER]: String(CREDIT) };
    const response = await fetch(url, { headers });
    if (response.status === 425) {
      await pause(20);
      continue;
    }
    if (!response.ok) throw new Error(`the host answered ${response.status} ${await response.text()}`);
    const chunk = new Uint8Array(await response.arrayBuffer());
    if (chunk.length === 0) return;
    yield chunk;
    sequence += 1;
  }
}

/**
 * Waits until the control of that name has been called for this job. A cancelled job ends here by
 * throwing, which begin turns into its final status.
 */
async function until(job: Loose, name: string): Promise<void> {
  while (!job.waits[name]) {
    if (job.isCancelled) throw new Error('cancelled');
    await pause(10);
  }
}

/**
 * Goes in steps that the host can follow and hold up. The receipt with the upload id is published
 * before any part is sent, so that a broken upload can be found and aborted later. The parts then
 * stay staged until the host permits the commit.
 */
async function upload(job: Loose, { connId, bucket, key, file }: Loose): Promise<void> {
  const config = connections.get(connId);
  const path = `/${bucket}/${key}`;
  const { uploadId } = (await (await ask(config, 'POST', `${path}?uploads`)).json()) as Loose;
  // The identity is the digest of the file reference in the payload, not of the bytes, which
  // haven't been fetched yet.
  job.value.receipt = { uploadId, sourceIdentity: sha256(file), connId, bucket, key };
  await until(job, S3_PRIVATE_TRANSFER_CONTROLS.acknowledgeReceipt);
  const digests: Buffer[] = [];
  for await (const chunk of credits(file)) {
    if (job.isCancelled) throw new Error('cancelled');
    digests.push(createHash('md5').update(chunk).digest());
    // The digest is added first, so its count is also the part's number and the first part is 1.
    await ask(config, 'PUT', `${path}?uploadId=${uploadId}&partNumber=${digests.length}`, chunk);
    job.value.loaded += chunk.length;
  }
  // The form that S3 uses for objects in parts: the MD5 of the joined binary MD5s, then the number
  // of parts. With full chunks, 600 KiB make three parts and the tag ends in "-3".
  const etag = `${createHash('md5').update(Buffer.concat(digests)).digest('hex')}-${digests.length}`;
  job.value.commit = { etag };
  await until(job, S3_PRIVATE_TRANSFER_CONTROLS.permitCommit);
  await ask(config, 'POST', `${path}?uploadId=${uploadId}`);
  job.value.result = { etag };
}

async function download(job: Loose, { connId, bucket, key, file }: Loose): Promise<void> {
  const response = await ask(connections.get(connId), 'GET', `/${bucket}/${key}`);
  if (!response.ok) throw new Error('no such object');
  const bytes = new Uint8Array(await response.arrayBuffer());
  job.value.total = bytes.length;
  let sequence = 0;
  // For 614400 bytes the pieces start at 0, 262144 and 524288, and the last holds 90112. The
  // sequence ends at 3, the number of pieces, which the seal then states. An empty object sends no
  // piece and is sealed with 0.
  for (let start = 0; start < bytes.length; start += CREDIT, sequence += 1) {
    const chunk = bytes.subarray(start, start + CREDIT);
    const headers = { [TRANSFER_SEQUENCE_HEADER]: String(sequence) };
    const answer = await fetch(file, { method: 'PUT', headers, body: chunk });
    if (!answer.ok) throw new Error(`the host answered ${answer.status}`);
    job.value.loaded += chunk.length;
  }
  const seal = { sequence, bytes: bytes.length, digest: sha256(bytes) };
  const sealed = await fetch(file, { method: 'POST', body: JSON.stringify(seal) });
  if (!sealed.ok) throw new Error('the host refused the seal');
}

/**
 * Answers at once while the work goes on. The value is the same object that the work keeps
 * changing, so a later status call sees its progress.
 */
function begin(payload: Loose, work: (job: Loose, payload: Loose) => Promise<void>): object {
  const id = `job-${jobs.size}`;
  const job: Loose = { value: { id, status: 'running', loaded: 0 }, waits: {}, isCancelled: false };
  jobs.set(id, job);
  work(job, payload).then(
    () => (job.value.status = 'done'),
    (error: Error) => {
      console.error(error.message);
      // A cancelled job fails as well, by its own throw, so the flag decides which of the two it
      // is called.
      job.value.status = job.isCancelled ? 'cancelled' : 'error';
    },
  );
  return job.value;
}

/**
 * Works from a record alone: the config may come with it, and otherwise the open connection of
 * that id is used.
 */
async function abort({ connId, config = connections.get(connId), bucket, key, uploadId }: Loose): Promise<object> {
  const { ok } = await ask(config, 'DELETE', `/${bucket}/${key}?uploadId=${uploadId}`);
  return { outcome: ok ? 'aborted' : 'failed' };
}

/**
 * Finds out what became of a recorded upload. If its parts can still be listed, it is staged. Only
 * a 404 means that the upload is gone, and then the object itself tells whether it was committed.
 */
async function look(recorded: Loose): Promise<object> {
  const { connId, config = connections.get(connId), bucket, key, uploadId, expectedBytes, expectedEtag } = recorded;
  const parts = await ask(config, 'GET', `/${bucket}/${key}?uploadId=${uploadId}`);
  if (parts.ok) return { outcome: 'staged' };
  if (parts.status !== 404) return { outcome: 'unreadable' };
  const { ok, headers } = await ask(config, 'HEAD', `/${bucket}/${key}`);
  // An object under the same key may stem from another upload, so both size and tag have to match.
  // The header is text, hence the conversion of the number.
  const isIt = headers.get('content-length') === String(expectedBytes) && headers.get('etag') === expectedEtag;
  return { outcome: ok && isIt ? 'committed' : 'absent' };
}

const operations: Readonly<Record<string, (payload: Loose) => unknown>> = {
  connect({ connId, config }) {
    connections.set(connId, config);
    return { open: connId };
  },
  put: (payload) => begin(payload, upload),
  get: (payload) => begin(payload, download),
  /** Ends within its call. */
  async count({ file }) {
    let bytes = 0;
    for await (const chunk of credits(file)) bytes += chunk.length;
    return { bytes, file };
  },
  [PRIVATE_TRANSFER_CONTROLS.status]: ({ id }) => jobs.get(id).value,
  // Only sets the flag. An upload notices it at its next wait or chunk, so the answer may still
  // say "running".
  [PRIVATE_TRANSFER_CONTROLS.cancel]({ id }) {
    const job = jobs.get(id);
    job.isCancelled = true;
    return job.value;
  },
  [S3_PRIVATE_TRANSFER_CONTROLS.abortRecorded]: abort,
  [S3_PRIVATE_TRANSFER_CONTROLS.reconcileRecorded]: look,
};
// Both controls just note their own name in the job, which is what until looks for. The names come
// from the host's contract, so they are added in a loop.
for (const name of [S3_PRIVATE_TRANSFER_CONTROLS.acknowledgeReceipt, S3_PRIVATE_TRANSFER_CONTROLS.permitCommit]) {
  Object.assign(operations, { [name]: ({ id }: Loose) => ({ waits: (jobs.get(id).waits[name] = true) }) });
}

const server = createServer(async (request, response) => {
  const body = await text(request);
  // Checked before any route, so that /hello too needs the token from the environment.
  if (request.headers.authorization !== `Bearer ${process.env['VORN_SIDECAR_TOKEN']}`) {
    return response.writeHead(401).end();
  }
  if (request.url === '/hello') {
    return response.end(JSON.stringify({ protocol: { name: 'sample', version: 2 }, capabilities: {} }));
  }
  try {
    const { operation, payload } = JSON.parse(body);
    // A failed or unknown operation is also answered with status 200. The caller has to look at ok
    // to tell the difference.
    response.end(JSON.stringify({ ok: true, value: await operations[operation]!(payload) }));
  } catch (error) {
    response.end(JSON.stringify({ ok: false, error: String(error) }));
  }
});
// Port 0 lets the system choose a free one, so the printed line has to tell which it is. The
// server listens on this machine only.
server.listen(0, '127.0.0.1', () =>
  console.log(`listening on http://127.0.0.1:${(server.address() as AddressInfo).port}`),
);
