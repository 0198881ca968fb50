/** As much of a storage service as a multipart upload needs, on loopback. */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

/**
 * Takes the MD5 of each part, joins the raw digests in the order given, and hashes that again. The
 * suffix is the number of parts, so four parts give a tag that ends in `-4`. The same bytes cut
 * into other parts give another tag.
 */
export const etagOf = (parts: readonly Uint8Array[]): string => {
  const digests = parts.map((part) => createHash('md5').update(part).digest());
  return `${createHash('md5').update(Buffer.concat(digests)).digest('hex')}-${parts.length}`;
};

export interface TestStore {
  readonly origin: string;
  /** By upload id, with the parts that have come. */
  readonly uploads: Map<string, { readonly path: string; readonly parts: Map<number, Buffer> }>;
  readonly objects: Map<string, Buffer>;
  /** Whether a request waits. */
  held(): boolean;
  /** Every such request waits until the answer is called. */
  hold(matches: (method: string, query: URLSearchParams) => boolean): () => void;
}

/** `atEnd` is told how to end it. */
export async function startStore(
  secretKey = '',
  atEnd: (end: () => void) => void = onTestFinished,
): Promise<TestStore> {
  const uploads: TestStore['uploads'] = new Map();
  const objects: TestStore['objects'] = new Map();
  const tags = new Map<string, string>();
  let waiting = 0;
  // One hold at a time: a new one takes the place of the last.
  let held: { matches: Parameters<TestStore['hold']>[0]; freed: Promise<void> } | undefined;
  let count = 0;
  const server = createServer(async (request, response) => {
    // The body is read whole before a request can be held. A released request can therefore still
    // take effect after its sender has gone.
    const body = await buffer(request);
    const { pathname: path, searchParams: query } = new URL(request.url!, 'http://store');
    const method = request.method!;
    if (held?.matches(method, query)) {
      waiting += 1;
      await held.freed;
      waiting -= 1;
    }
    const answer = (status: number, value: object = {}, headers = {}) =>
      response.writeHead(status, headers).end(method === 'HEAD' ? undefined : JSON.stringify(value));
    // The header must equal the key exactly, with no scheme word before it. This comes after the
    // hold, so a held request is counted whether or not its key is right.
    if (secretKey !== '' && request.headers.authorization !== secretKey) return answer(403);
    if (query.has('uploads')) {
      // Ids count up from `upload-1`, which the tests rely on by name.
      const uploadId = `upload-${++count}`;
      uploads.set(uploadId, { path, parts: new Map() });
      return answer(200, { uploadId });
    }
    const uploadId = query.get('uploadId');
    if (uploadId === null) {
      const object = objects.get(path);
      if (!object) return answer(404);
      const headers = { 'content-length': object.length, etag: tags.get(path) ?? '' };
      return response.writeHead(200, headers).end(method === 'HEAD' ? undefined : object);
    }
    const upload = uploads.get(uploadId);
    // An upload belongs to the path it was begun for. Once completed or deleted its id is gone,
    // and a repeat gets 404.
    if (!upload || upload.path !== path) return answer(404);
    // A part sent again under the same number replaces the earlier one.
    if (method === 'PUT') upload.parts.set(Number(query.get('partNumber')), body);
    if (method === 'DELETE') uploads.delete(uploadId);
    if (method === 'POST') {
      // The map keeps the order of arrival, so parts that came as 3, 1, 2 must be sorted by number
      // to be joined as 1, 2, 3.
      const parts = [...upload.parts].toSorted(([one], [other]) => one - other).map(([, part]) => part);
      objects.set(path, Buffer.concat(parts));
      tags.set(path, etagOf(parts));
      uploads.delete(uploadId);
    }
    return answer(200, { parts: [...upload.parts.keys()] });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Closing alone would wait for open connections, among them held requests, so those are cut as
  // well.
  atEnd(() => server.close().closeAllConnections());
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    uploads,
    objects,
    held: () => waiting > 0,
    hold(matches) {
      const { promise: freed, resolve } = Promise.withResolvers<void>();
      held = { matches, freed };
      return () => {
        // The hold is lifted before the waiting requests go on, so that requests which arrive from
        // now on pass straight through.
        held = undefined;
        resolve();
      };
    },
  };
}
