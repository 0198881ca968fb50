/** The loopback address at which sidecars fetch and deliver the bytes of their transfers. */
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { TRANSFER_CREDIT_HEADER, TRANSFER_SEQUENCE_HEADER } from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { createServer } from '../../../platform/http.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { sidecarEnvelopeOf } from './answers.ts';
import type { PluginTransferBroker } from './broker.ts';
import { TRANSFER_CHUNK_MAX_BYTES } from './limits.ts';
import { mintTransferId } from './staging-path.ts';

/**
 * The only parts of the broker that a request can reach.
 */
type ByteLanes = Pick<PluginTransferBroker, 'sourceCredit' | 'sinkCredit' | 'sinkSeal' | 'isSourceArmed'>;

/**
 * What a token stands for. The direction is fixed when the address is made, so a source address
 * can't be written to.
 */
interface Exposed {
  readonly bindingId: string;
  readonly field: string;
  readonly direction: 'read' | 'write';
}

const MAX_SEAL_BYTES = 1024;
const LOOPBACK = '127.0.0.1';

/**
 * Takes plain decimal digits only. A missing, signed or malformed header becomes NaN, which the
 * sequence and credit checks further on refuse.
 */
function numberIn(request: IncomingMessage, header: string): number {
  const value = request.headers[header];
  return typeof value === 'string' && /^\d{1,16}$/.test(value) ? Number(value) : NaN;
}

/** Of a longer body just enough to have it refused. */
async function bodyOf(request: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    bytes += piece.length;
    pieces.push(piece);
    // Stops at the first piece that passes the limit: with 1024 allowed, two pieces of 1000 give
    // 2000 bytes. The sink then refuses a chunk by that length.
    if (bytes > maxBytes) break;
  }
  return Buffer.concat(pieces, bytes);
}

/**
 * Members that are missing or of the wrong type don't throw here. A NaN sequence equals no
 * expected number, so the cursor refuses the seal.
 */
function sealIn(body: Buffer): { readonly sequence: number; readonly bytes: number; readonly digest: string } {
  const { sequence, bytes, digest } = sidecarEnvelopeOf(body.toString()) ?? {};
  const numberOf = (value: unknown): number => (typeof value === 'number' ? value : NaN);
  return {
    sequence: numberOf(sequence),
    bytes: numberOf(bytes),
    digest: typeof digest === 'string' ? digest : '',
  };
}

/** It runs from the first transfer until `close`. An address answers only while its binding lives. */
export class PluginTransferCreditServer {
  /**
   * A function, asked anew for each request, so the server can be built while the broker that
   * revokes its addresses is still being set up.
   */
  readonly #lanes: () => ByteLanes;
  readonly #exposed = new Map<string, Exposed>();
  /**
   * The promise is kept and not the server, so that transfers which begin at the same time share
   * one listener.
   */
  #server: Promise<Server> | undefined;

  constructor(lanes: () => ByteLanes) {
    this.#lanes = lanes;
  }

  /** For a source. */
  expose(bindingId: string, field: string): Promise<string> {
    return this.#expose({ bindingId, field, direction: 'read' });
  }

  exposeDownload(bindingId: string, field: string): Promise<string> {
    return this.#expose({ bindingId, field, direction: 'write' });
  }

  /**
   * A binding may have several addresses, one for each exposed field, and all of them go. Deleting
   * from a Map during its own iteration is allowed.
   */
  revoke(bindingId: string): void {
    for (const [token, exposed] of this.#exposed) if (exposed.bindingId === bindingId) this.#exposed.delete(token);
  }

  async close(): Promise<void> {
    // Cleared first, so a request that arrives while the server is still being awaited finds no
    // address.
    this.#exposed.clear();
    // A server that never came to listen has nothing to close, so its error is dropped here.
    const server = await this.#server?.catch(() => undefined);
    this.#server = undefined;
    // `close` alone would wait for connections that are still busy.
    server?.closeAllConnections();
    server?.close();
  }

  async #expose(exposed: Exposed): Promise<string> {
    // The port is known only once the server listens, so the address is built after that.
    const { port } = (await (this.#server ??= this.#listen())).address() as AddressInfo;
    const token = mintTransferId();
    this.#exposed.set(token, exposed);
    return `http://${LOOPBACK}:${port}/${token}`;
  }

  #listen(): Promise<Server> {
    const { promise, resolve, reject } = Promise.withResolvers<Server>();
    // The promise can be left alone because `#answer` turns failures into responses.
    const server = createServer((request, response) => void this.#answer(request, response));
    server.on('error', reject);
    // Port 0 lets the system pick a free one. `unref` keeps the server from holding the process
    // open.
    server.listen(0, LOOPBACK, () => resolve(server.unref()));
    return promise;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number, code: string): void => {
      // Some refusals come before the body has been read, so the connection isn't kept for another
      // request.
      response.writeHead(status, { 'content-type': 'application/json', connection: 'close' });
      response.end(JSON.stringify({ code }));
    };
    try {
      // A page of any browser on this machine could ask, but never without this header or under this name.
      const isLocal = request.headers.host === `${LOOPBACK}:${request.socket.localPort}`;
      if (request.headers.origin !== undefined || !isLocal) return refuse(403, 'transfer_origin_refused');
      // The path is the token and nothing else: "/abc" looks up "abc", and an added query would no
      // longer match.
      const exposed = this.#exposed.get(request.url?.slice(1) ?? '');
      if (!exposed) return refuse(404, 'transfer_closed');
      await this.#serve(exposed, request, response, refuse);
    } catch (error) {
      // Faults of the broker arrive here and pass on their code with a 409. Once headers are out,
      // a second status can't be sent.
      if (!response.headersSent) refuse(409, errorCode(error) ?? 'transfer_invalid');
    }
  }

  async #serve(
    { bindingId, field, direction }: Exposed,
    request: IncomingMessage,
    response: ServerResponse,
    refuse: (status: number, code: string) => void,
  ): Promise<void> {
    const lanes = this.#lanes();
    const answer = (value: object): void => void response.end(JSON.stringify(value));
    if (request.method === 'GET' && direction === 'read') {
      // The host has not read the answer that names the job yet.
      if (!lanes.isSourceArmed(bindingId, field)) return refuse(425, 'transfer_not_started');
      // A greedy credit is cut to the chunk limit, not refused. NaN stays NaN through `Math.min`
      // and is refused further on.
      const credit = Math.min(numberIn(request, TRANSFER_CREDIT_HEADER), TRANSFER_CHUNK_MAX_BYTES);
      const { chunk } = lanes.sourceCredit(bindingId, field, numberIn(request, TRANSFER_SEQUENCE_HEADER), credit);
      response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': chunk.length });
      response.end(chunk);
    } else if (request.method === 'PUT' && direction === 'write') {
      // The piece is gathered whole before the lane sees it. A body that breaks off throws, so
      // half a piece never reaches the sink.
      const chunk = await bodyOf(request, TRANSFER_CHUNK_MAX_BYTES);
      answer({ total: lanes.sinkCredit(bindingId, field, numberIn(request, TRANSFER_SEQUENCE_HEADER), chunk) });
    } else if (request.method === 'POST' && direction === 'write') {
      const { sequence, bytes, digest } = sealIn(await bodyOf(request, MAX_SEAL_BYTES));
      answer(lanes.sinkSeal(bindingId, field, sequence, bytes, digest));
    } else refuse(405, 'transfer_invalid');
  }
}
