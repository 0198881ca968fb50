/** Proves that a listener is the process that the host started, and that it speaks the declared protocol. */
import { randomBytes } from 'node:crypto';
import type { SidecarFailure } from '#contracts/plugin-api/sidecars/answers.ts';
import type { PluginSidecarHandshakeLaunch } from '#contracts/plugin-api/sidecars/handshake-launch.ts';
import { isRecord, isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import * as limits from './limits.ts';
import { isProtocolPath, loopbackProbe, parseLoopbackEndpoint, type SidecarTarget } from './loopback.ts';

export type HandshakeSpec = PluginSidecarHandshakeLaunch & { readonly tokenEnvVar?: string };

/**
 * The part of an endpoint that can be handed around: it carries neither address nor token, and
 * only the broker's resolve turns it into a target.
 */
export interface SidecarEndpointRef {
  readonly kind: 'sidecar-endpoint';
  readonly id: string;
  readonly protocol: string;
  readonly protocolVersion: number;
  readonly capabilities?: Readonly<Record<string, boolean>>;
}

export type HandshakeOutcome = { readonly ok: true; readonly ref: SidecarEndpointRef } | SidecarFailure;

interface Endpoint {
  readonly baseUrl: string;
  readonly token: string;
  readonly ref: SidecarEndpointRef;
}

export function sidecarFailure(code: string, message: string, details: SidecarFailure['details'] = {}): SidecarFailure {
  return { ok: false, code, message, details };
}

/** 0 for another protocol, or a version outside the window. */
export function negotiatedVersion(payload: unknown, spec: HandshakeSpec): number {
  const { name, version } = membersOf(membersOf(payload)['protocol']);
  // 0 can mean no match because the LaunchHandshake constructor demands a minVersion of at least
  // 1. With a window of 2 to 4, version 3 answers 3 and version 5 answers 0.
  return name === spec.protocol && isWholeNumber(version, spec.minVersion, spec.maxVersion) ? version : 0;
}

/** One bad member drops them all. */
export function sidecarHandshakeCapabilities(payload: unknown): SidecarEndpointRef['capabilities'] {
  const { capabilities } = membersOf(payload);
  if (!isRecord(capabilities)) return undefined;
  const entries = Object.entries(capabilities);
  const isFlag = (entry: [string, unknown]): entry is [string, boolean] =>
    /^[a-z][A-Za-z0-9]{0,31}$/.test(entry[0]) && typeof entry[1] === 'boolean';
  const holds = entries.length <= limits.MAX_HANDSHAKE_CAPABILITIES;
  // Undefined doesn't fail the handshake; #accept then just leaves the member out. So { stream:
  // true, max: 3 } gives undefined, while an empty object gives an empty frozen one.
  return holds && entries.every(isFlag) ? Object.freeze(Object.fromEntries(entries)) : undefined;
}

/**
 * One launch from start to end: the child gets the token through launchEnv, observeOutput finds
 * the address in its stdout, and ready() probes that address with the token until the answer
 * settles the outcome. The class serves a single child, since token, address and outcome are never
 * reset.
 */
export class LaunchHandshake {
  readonly launchEnv: Readonly<Record<string, string>>;
  readonly #spec: HandshakeSpec;
  readonly #probe: typeof loopbackProbe;
  readonly #register: (endpoint: Endpoint) => void;
  readonly #drop: (ref: SidecarEndpointRef) => void;
  readonly #token = randomBytes(32).toString('base64url');
  #baseUrl = '';
  /**
   * The unfinished last line, kept back from the output until it's known whether it names the
   * endpoint. Forwarded output uses #scanned instead, which holds nothing back.
   */
  #held = '';
  #scanned = '';
  /**
   * Once true, stdout is no longer searched. A found address, an exit and a settled outcome each
   * set it.
   */
  #isOpen = false;
  #isOver = false;
  /**
   * Does nothing until #wait puts its own resolver here, so an early capture or exit may call it
   * freely.
   */
  #wake = (): void => undefined;
  #outcome: Promise<HandshakeOutcome> | undefined;
  #ref: SidecarEndpointRef | undefined;

  constructor(
    spec: HandshakeSpec,
    probe: typeof loopbackProbe,
    register: (endpoint: Endpoint) => void,
    drop: (ref: SidecarEndpointRef) => void,
  ) {
    if (!isProtocolPath(spec.handshakePath)) throw new TypeError('sidecar handshakePath must be a safe absolute path');
    // The negated form also refuses NaN, for which both comparisons are false.
    if (!(spec.minVersion >= 1 && spec.maxVersion >= spec.minVersion)) {
      throw new TypeError('sidecar protocol version window is invalid');
    }
    this.#spec = spec;
    this.#probe = probe;
    this.#register = register;
    this.#drop = drop;
    this.launchEnv = Object.freeze({ [spec.tokenEnvVar ?? limits.DEFAULT_TOKEN_ENV_VAR]: this.#token });
  }

  /** Takes a piece of the child's output, and answers what may be passed on. */
  observeOutput(stream: string, chunk = ''): string {
    if (stream !== 'stdout') return chunk;
    // Held text goes out before the new chunk, so the order of the output survives when the search
    // ends without a find.
    if (this.#isOpen) return this.flushOutput(stream) + chunk;
    if (this.#spec.endpointOutput === 'forwarded') {
      // The kept tail lets a line split over two chunks be found whole.
      const text = this.#scanned + chunk;
      this.#scanned = text.slice(-limits.SCAN_WINDOW_BYTES);
      // Whole lines only: the rest of a port may still come.
      this.#capture(text.slice(0, text.lastIndexOf('\n') + 1));
      return chunk;
    }
    // Here the line with the endpoint is cut out of the output. The chunk "a\nb" passes on "a\n"
    // and holds "b"; a following "c\n" is examined as "bc\n", then dropped if it names the
    // endpoint and passed on if not.
    const text = this.flushOutput(stream) + chunk;
    let start = 0;
    // A missing newline makes indexOf answer -1, so end becomes 0 and the loop stops.
    for (let end = text.indexOf('\n') + 1; end > 0; start = end, end = text.indexOf('\n', start) + 1) {
      if (this.#capture(text.slice(start, end))) return text.slice(0, start) + text.slice(end);
    }
    // An overlong unfinished line is passed on instead of growing in memory; flushOutput has
    // already emptied #held.
    if (text.length - start > limits.MAX_HELD_BYTES) return text;
    this.#held = text.slice(start);
    return text.slice(0, start);
  }

  flushOutput(stream: string): string {
    if (stream !== 'stdout') return '';
    const held = this.#held;
    this.#held = '';
    return held;
  }

  /**
   * An exit before anybody waits counts too, because #wait looks at #isOver. A running probe isn't
   * cancelled; #run drops its answer.
   */
  notifyExit(): void {
    this.#isOpen = true;
    this.#isOver = true;
    this.#wake();
  }

  /** The first call starts it. It never rejects. */
  ready(): Promise<HandshakeOutcome> {
    // Later calls share the same promise. Opening at the end, also after a failure, stops
    // observeOutput from holding back further lines.
    return (this.#outcome ??= this.#run().finally(() => (this.#isOpen = true)));
  }

  /**
   * Ends a running handshake and takes the endpoint out of the broker. A second call finds no ref
   * and drops nothing.
   */
  close(): void {
    this.notifyExit();
    if (this.#ref) this.#drop(this.#ref);
    this.#ref = undefined;
  }

  #capture(text: string): boolean {
    // A text without an endpoint sets this to '', which can't erase a found address because
    // observeOutput stops searching once #isOpen is true.
    this.#baseUrl = parseLoopbackEndpoint(text);
    this.#isOpen = this.#baseUrl !== '';
    if (this.#isOpen) this.#wake();
    return this.#isOpen;
  }

  /**
   * Ends by the timer, by a captured address or by an exit, whichever comes first. Clearing the
   * timer keeps an early wake from leaving it pending.
   */
  async #wait(timeMs: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, Math.max(0, timeMs));
    this.#wake = resolve;
    if (!this.#isOver) await promise;
    clearTimeout(timer);
  }

  async #run(): Promise<HandshakeOutcome> {
    const { timeoutMs = limits.DEFAULT_TIMEOUT_MS, pollIntervalMs = limits.DEFAULT_POLL_INTERVAL_MS } = this.#spec;
    const { handshakePath, maxHandshakeBytes: maxBytes = limits.DEFAULT_MAX_HANDSHAKE_BYTES } = this.#spec;
    // One deadline covers both the announcement and the probing: with a timeout of 10000 ms and an
    // address after 4000, 6000 remain for the probes. The monotonic clock keeps changes of the
    // system time out of it.
    const deadline = performance.now() + timeoutMs;
    const leftMs = (): number => deadline - performance.now();
    // The address may have been captured before the first call of ready(), and then there is
    // nothing to wait for.
    if (this.#baseUrl === '') await this.#wait(timeoutMs);
    if (this.#baseUrl === '') {
      return this.#isOver
        ? sidecarFailure('process_exited', 'The sidecar exited before it announced a listener')
        : sidecarFailure('handshake_timeout', 'The sidecar did not announce a loopback listener in time');
    }
    const url = this.#baseUrl + handshakePath;
    const headers = { authorization: `Bearer ${this.#token}`, accept: 'application/json' };
    while (leftMs() > 0 && !this.#isOver) {
      const request = { url, headers, maxBytes, timeoutMs: Math.min(leftMs(), limits.MAX_PROBE_TIMEOUT_MS) };
      // Promise.try also turns a synchronous throw into a rejection. A failed probe counts as not
      // yet listening and is tried again.
      const answer = await Promise.try(this.#probe, request).catch(() => null);
      // An endpoint that was entered after the close would stay for ever.
      if (this.#isOver) break;
      if (answer?.overLimit) {
        return sidecarFailure('handshake_too_large', 'The sidecar handshake exceeds its byte limit', { maxBytes });
      }
      // The first 2xx answer is final, even if #accept finds it invalid. Any other status leads to
      // another try.
      if (answer && answer.status >= 200 && answer.status < 300) return this.#accept(answer.body);
      await this.#wait(Math.min(pollIntervalMs, leftMs()));
    }
    // With time left, only an exit or close can have ended the loop.
    return leftMs() > 0
      ? sidecarFailure('process_exited', 'The sidecar exited before it completed its protocol handshake')
      : sidecarFailure('handshake_timeout', 'The sidecar did not complete its protocol handshake in time');
  }

  #accept(body: string): HandshakeOutcome {
    let payload: unknown;
    try {
      payload = JSON.parse(body);
    } catch {
      return sidecarFailure('handshake_invalid', 'The sidecar returned a handshake that is not JSON');
    }
    const { protocol, minVersion, maxVersion } = this.#spec;
    const protocolVersion = negotiatedVersion(payload, this.#spec);
    if (protocolVersion === 0) {
      const details = { protocol, minVersion, maxVersion };
      return sidecarFailure('handshake_mismatch', 'The sidecar does not speak the declared protocol', details);
    }
    const capabilities = sidecarHandshakeCapabilities(payload);
    const id = randomBytes(24).toString('base64url');
    const kind = 'sidecar-endpoint';
    const ref = Object.freeze({ kind, id, protocol, protocolVersion, ...(capabilities && { capabilities }) });
    this.#ref = ref;
    // Nothing is awaited between the check of #isOver in #run and this call, so a close can't slip
    // in between.
    this.#register({ baseUrl: this.#baseUrl, token: this.#token, ref });
    return { ok: true, ref };
  }
}

/** The one table that knows the address and the token behind an endpoint's ref. */
export class SidecarHandshakeBroker {
  readonly #probe: typeof loopbackProbe;
  readonly #endpoints = new Map<string, Endpoint>();

  constructor({ probe = loopbackProbe }: { readonly probe?: typeof loopbackProbe } = {}) {
    this.#probe = probe;
  }

  get size(): number {
    return this.#endpoints.size;
  }

  begin(spec: HandshakeSpec): LaunchHandshake {
    const register = (endpoint: Endpoint): unknown => this.#endpoints.set(endpoint.ref.id, endpoint);
    return new LaunchHandshake(spec, this.#probe, register, (ref) => this.release(ref));
  }

  resolve(ref: SidecarEndpointRef, path: string): SidecarTarget | null {
    // Null for an unknown or released id, for a bad path, and for a ref whose protocol or version
    // differs from the registered one.
    const entry = this.#endpoints.get(ref.id);
    if (!entry || !isProtocolPath(path)) return null;
    if (entry.ref.protocol !== ref.protocol || entry.ref.protocolVersion !== ref.protocolVersion) return null;
    const headers = Object.freeze({ authorization: `Bearer ${entry.token}` });
    return Object.freeze({ url: entry.baseUrl + path, headers });
  }

  release(ref: SidecarEndpointRef): boolean {
    return this.#endpoints.delete(ref.id);
  }

  /**
   * A later close of one of these handshakes merely releases an id that is already gone.
   */
  releaseAll(): void {
    this.#endpoints.clear();
  }
}

/**
 * Reports the failure before stopping the owner, so that the cause is on record even if the stop
 * fails. A rejected stop becomes a second report and doesn't reject this call. An inactive owner
 * gets neither report nor stop.
 */
export async function failServiceSidecarHandshake(
  { code, message }: SidecarFailure,
  owner: { readonly ownerId: string; active(): boolean; report(failure: FailureInput): void; stop(): Promise<void> },
): Promise<void> {
  if (!owner.active()) return;
  const { ownerId } = owner;
  owner.report({ ownerId, operationId: 'service.sidecar.handshake', code, message, error: new Error(code) });
  await owner.stop().catch((error: unknown) =>
    owner.report({
      ownerId,
      operationId: 'service.sidecar.handshake_cleanup',
      code: 'sidecar_handshake_cleanup_failed',
      message: 'Sidecar cleanup after a failed handshake failed',
      error,
    }),
  );
}
