/** The gateway sidecar of one attempt of an agent task lives only while that attempt does. */
import type { GatewayAttemptBinding } from '#contracts/plugin-api/agents/gateway-attempt.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ServiceRecord } from './contract.ts';

export type AttemptIdentity = Omit<GatewayAttemptBinding, 'admission'>;

interface BoundAttempt extends AttemptIdentity {
  readonly pluginId: string;
  readonly deadline: number;
  /** Told once the attempt has ended. They outlast a new deadline. */
  readonly ends: Set<() => void>;
}

/** Something that lives as long as an attempt. */
export interface AttemptGrant extends AttemptIdentity {
  /** Its end isn't waited for any more. */
  release(): void;
}

/** Of one window: far more attempts than anybody runs at once. */
const MAX_BOUND_ATTEMPTS = 256;

/** A longer wait would be over at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

function isSameAttempt(one: AttemptIdentity | undefined, other: AttemptIdentity): boolean {
  return one?.taskId === other.taskId && one.attemptId === other.attemptId && one.generation === other.generation;
}

export class GatewayAttempts {
  readonly #now: () => number;
  readonly #windows = new WeakMap<Page, Map<string, BoundAttempt>>();

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** An admission names one attempt for as long as it lives; binding it again only moves its deadline. */
  bind(
    window: Page,
    pluginId: string,
    admission: string,
    taskId: string,
    attemptId: string,
    generation: number,
    deadline: number,
  ): boolean {
    const bound = this.#windows.get(window) ?? new Map<string, BoundAttempt>();
    this.#windows.set(window, bound);
    for (const [key, attempt] of bound) if (attempt.deadline <= this.#now()) this.#end(bound, key);
    const key = `${pluginId}\0${admission}`;
    const ends = bound.get(key)?.ends ?? new Set();
    const attempt = { pluginId, taskId, attemptId, generation, deadline, ends };
    const fits = bound.has(key) ? isSameAttempt(bound.get(key), attempt) : bound.size < MAX_BOUND_ATTEMPTS;
    if (!fits || !(deadline > this.#now())) return false;
    bound.set(key, attempt);
    return true;
  }

  revoke(window: Page, pluginId: string, admission: string): boolean {
    return this.#end(this.#windows.get(window), `${pluginId}\0${admission}`);
  }

  /** Binds something to the attempt behind an admission. `end` runs once, when that ends. Null when it has already. */
  own(window: Page, pluginId: string, admission: string, end: () => void): AttemptGrant | null {
    const bound = this.#windows.get(window);
    const key = `${pluginId}\0${admission}`;
    const attempt = bound?.get(key);
    if (!attempt || attempt.deadline <= this.#now()) return null;
    let timer: NodeJS.Timeout;
    const release = (): void => {
      clearTimeout(timer);
      attempt.ends.delete(ended);
    };
    const ended = (): void => {
      release();
      end();
    };
    const watch = (): void => {
      const left = (bound?.get(key)?.deadline ?? 0) - this.#now();
      if (left <= 0) this.#end(bound, key);
      else timer = setTimeout(watch, Math.min(left, MAX_TIMER_MS)).unref();
    };
    attempt.ends.add(ended);
    watch();
    const { taskId, attemptId, generation } = attempt;
    return { taskId, attemptId, generation, release };
  }

  live(window: Page, pluginId: string, binding: GatewayAttemptBinding | undefined): boolean {
    const attempt = binding && this.#windows.get(window)?.get(`${pluginId}\0${binding.admission}`);
    return attempt !== undefined && attempt.deadline > this.#now() && isSameAttempt(binding, attempt);
  }

  /** Those of one plugin, or all of the window. */
  forget(window: Page, pluginId?: string): void {
    const bound = this.#windows.get(window);
    for (const [key, attempt] of bound ?? [])
      if (attempt.pluginId === (pluginId ?? attempt.pluginId)) this.#end(bound, key);
  }

  #end(bound: Map<string, BoundAttempt> | undefined, key: string): boolean {
    const attempt = bound?.get(key);
    if (!attempt) return false;
    bound?.delete(key);
    for (const end of attempt.ends) end();
    return true;
  }
}

export interface SessionGateway {
  readonly url: string;
  assertCurrent(): void;
  /** A copy, for the caller to overwrite after use. */
  readToken(): Buffer;
  onRetired(listener: () => unknown): void;
}

/** The one gateway of an attempt, for the agent session that is to talk to it. */
export async function captureServiceSessionGateway(input: {
  readonly records: ReadonlyMap<string, ServiceRecord>;
  readonly window: Page;
  readonly pluginId: string;
  readonly identity: AttemptIdentity;
  readonly attempts: Pick<GatewayAttempts, 'live'>;
}): Promise<SessionGateway> {
  const { records, window, pluginId, identity, attempts } = input;
  const [record, ...others] = [...records.values()].filter(
    (one) => one.owner.sender === window && one.pluginId === pluginId && isSameAttempt(one.gatewayAttempt, identity),
  );
  if (!record || others.length > 0) throw new Error('agent_session_gateway_ambiguous');
  const currentToken = (): Buffer => {
    const { id, owner, scope, gatewayToken, gatewayAttempt } = record;
    const stands = !window.destroyed && records.get(id) === record && !owner.scope.disposed && !scope.disposed;
    if (stands && gatewayToken?.length && attempts.live(window, pluginId, gatewayAttempt)) return gatewayToken;
    throw new Error('agent_session_gateway_retired');
  };
  currentToken();
  const outcome = await record.sidecarReady;
  currentToken();
  const url = outcome?.ok ? record.sidecar?.target('/mcp')?.url : undefined;
  if (url === undefined) throw new Error('agent_session_gateway_not_ready');
  return Object.freeze({
    url,
    assertCurrent: () => void currentToken(),
    readToken: () => Buffer.from(currentToken()),
    onRetired(listener: () => unknown) {
      currentToken();
      record.scope.own(() => listener());
    },
  });
}
