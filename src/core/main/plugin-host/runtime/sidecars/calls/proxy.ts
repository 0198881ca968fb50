/** The only way to a sidecar's listener. Neither its address nor its token gets out, also not in an error. */
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import { MAX_SIDECAR_TIMEOUT_MS, type SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import { codedError } from '../../../services/contract.ts';
import { MAX_SIDECAR_REQUESTS, MAX_SIDECAR_RESPONSE_BYTES } from '../limits.ts';
import { loopbackExchange, redactTargetEcho, type SidecarTarget } from '../loopback.ts';

/** These say who asks and where a message ends. */
const HOST_HEADER =
  /^(?:authorization|host|connection|content-length|transfer-encoding|upgrade|expect|te|trailer|keep-alive|proxy-.*)$/i;
const RELAY_NEXT_PATH = '/relay/next';

/** Completes a request on its way, when it can already be cancelled. */
export type FillRequest = (request: SidecarRequest, signal: AbortSignal) => Promise<SidecarRequest>;

export interface SidecarProxyPorts {
  /** Settles when the handshake has ended, whichever way. */
  readonly ready: () => Promise<unknown>;
  readonly target: (path: string) => SidecarTarget | null;
  /** What of an answer may leave the host; null for none of it. */
  readonly filter: (body: string) => string | null;
}

export function sidecarError(code: string): Error {
  return codedError(code, code);
}

export class SidecarProxy {
  readonly #ports: SidecarProxyPorts;
  readonly #running = new Map<string, AbortController>();

  constructor(ports: SidecarProxyPorts) {
    this.#ports = ports;
  }

  target(path: string): SidecarTarget | null {
    return this.#ports.target(path);
  }

  async request(
    requestId: string,
    path: string,
    request: SidecarRequest,
    fill?: FillRequest,
  ): Promise<SidecarResponse> {
    if (this.#running.has(requestId)) throw sidecarError('sidecar_request_duplicate');
    if (this.#running.size >= MAX_SIDECAR_REQUESTS) throw sidecarError('sidecar_request_capacity');
    const controller = new AbortController();
    this.#running.set(requestId, controller);
    try {
      await this.#ports.ready();
      const { signal } = controller;
      signal.throwIfAborted();
      const target = this.target(path);
      if (!target) throw sidecarError('sidecar_unavailable');
      return await this.#send(target, fill ? await fill(request, signal) : request, signal);
    } finally {
      this.#running.delete(requestId);
    }
  }

  /** Waits for the next item that an attempt's gateway has for the window. */
  relayNext(requestId: string): Promise<SidecarResponse> {
    return this.request(requestId, RELAY_NEXT_PATH, { method: 'GET', timeoutMs: MAX_SIDECAR_TIMEOUT_MS });
  }

  cancel(requestId: string): void {
    this.#running.get(requestId)?.abort(sidecarError('sidecar_request_cancelled'));
  }

  close(): void {
    for (const controller of this.#running.values()) controller.abort(sidecarError('sidecar_unavailable'));
  }

  async #send(target: SidecarTarget, request: SidecarRequest, signal: AbortSignal): Promise<SidecarResponse> {
    const { method, timeoutMs } = request;
    const body = method === 'POST' ? request.body : undefined;
    const own = Object.entries(request.headers ?? {}).filter(([name]) => !HOST_HEADER.test(name));
    const headers = { ...Object.fromEntries(own), ...target.headers };
    const timeout = sidecarError('sidecar_request_timeout');
    const exchange = {
      url: target.url,
      method,
      headers,
      body,
      timeoutMs,
      maxBytes: MAX_SIDECAR_RESPONSE_BYTES,
      signal,
    };
    const answer = await Promise.try(loopbackExchange, exchange, () => timeout).catch((error: unknown) => {
      signal.throwIfAborted();
      // The system's own message names the address.
      throw error === timeout ? timeout : sidecarError('sidecar_unavailable');
    });
    if (answer.overLimit) throw sidecarError('sidecar_response_too_large');
    const filtered = this.#ports.filter(redactTargetEcho(target, answer.body));
    if (filtered === null) throw sidecarError('sidecar_response_refused');
    return { ok: answer.status >= 200 && answer.status < 300, status: answer.status, body: filtered };
  }
}
