/** The gateway sidecar of one attempt of an agent task lives only while that attempt does. */
import type { GatewayAttemptBinding } from '#contracts/plugin-api/agents/gateway-attempt.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ServiceRecord } from './contract.ts';

export type AttemptIdentity = Omit<GatewayAttemptBinding, 'admission'>;

/** Of one window: far more attempts than anybody runs at once. */
const MAX_BOUND_ATTEMPTS = 256;

function isSameAttempt(one: AttemptIdentity | undefined, other: AttemptIdentity): boolean {
  return one?.taskId === other.taskId && one.attemptId === other.attemptId && one.generation === other.generation;
}

interface BoundAttempt extends AttemptIdentity {
  readonly pluginId: string;
  deadline: number;
  /** What ends with the attempt. */
  readonly endings: Set<() => unknown>;
  timer: NodeJS.Timeout | undefined;
}

/** A timer can't wait for longer than this. */
const MAX_TIMER_MS = 2 ** 31 - 1;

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
    for (const [key, attempt] of bound) if (attempt.deadline <= this.#now()) this.#end(window, key);
    const key = `${pluginId}\0${admission}`;
    const identity = { taskId, attemptId, generation };
    const known = bound.get(key);
    const fits = known ? isSameAttempt(known, identity) : bound.size < MAX_BOUND_ATTEMPTS;
    if (!fits || !(deadline > this.#now())) return false;
    if (known) {
      known.deadline = deadline;
      // It may be an earlier one.
      if (known.timer) this.#watch(window, key, known);
    } else bound.set(key, { ...identity, pluginId, deadline, endings: new Set(), timer: undefined });
    return true;
  }

  revoke(window: Page, pluginId: string, admission: string): boolean {
    return this.#end(window, `${pluginId}\0${admission}`);
  }

  live(window: Page, pluginId: string, binding: GatewayAttemptBinding | undefined): boolean {
    const attempt = binding && this.#windows.get(window)?.get(`${pluginId}\0${binding.admission}`);
    return attempt !== undefined && attempt.deadline > this.#now() && isSameAttempt(binding, attempt);
  }

  /** The live attempt behind an admission. */
  admitted(window: Page, pluginId: string, admission: string): AttemptIdentity | null {
    const attempt = this.#windows.get(window)?.get(`${pluginId}\0${admission}`);
    if (!attempt || attempt.deadline <= this.#now()) return null;
    const { taskId, attemptId, generation } = attempt;
    return { taskId, attemptId, generation };
  }

  /** Whether the attempt lives and was admitted in this very window, for this plugin. */
  ownsTask(window: Page, pluginId: string, taskId: string, attemptId: string, generation: number): boolean {
    return this.#find(window, pluginId, { taskId, attemptId, generation }) !== undefined;
  }

  /** Calls `end` once when the attempt ends, unless the answered function is called first. Null when it has ended. */
  own(window: Page, pluginId: string, binding: AttemptIdentity, end: () => unknown): (() => void) | null {
    const found = this.#find(window, pluginId, binding);
    if (!found) return null;
    const [key, attempt] = found;
    attempt.endings.add(end);
    this.#watch(window, key, attempt);
    return () => void attempt.endings.delete(end);
  }

  /** Those of one plugin, or all of the window. */
  forget(window: Page, pluginId?: string): void {
    for (const [key, attempt] of this.#windows.get(window) ?? [])
      if (attempt.pluginId === (pluginId ?? attempt.pluginId)) this.#end(window, key);
  }

  #find(window: Page, pluginId: string, binding: AttemptIdentity): [string, BoundAttempt] | undefined {
    return [...(this.#windows.get(window) ?? [])].find(
      ([, attempt]) =>
        attempt.pluginId === pluginId && attempt.deadline > this.#now() && isSameAttempt(attempt, binding),
    );
  }

  /** Somebody waits for the end, which may come by the deadline alone. */
  #watch(window: Page, key: string, attempt: BoundAttempt): void {
    clearTimeout(attempt.timer);
    const left = attempt.deadline - this.#now();
    const look = (): unknown =>
      attempt.deadline > this.#now() ? this.#watch(window, key, attempt) : this.#end(window, key);
    attempt.timer = setTimeout(look, Math.min(left, MAX_TIMER_MS)).unref();
  }

  #end(window: Page, key: string): boolean {
    const bound = this.#windows.get(window);
    const attempt = bound?.get(key);
    if (!bound || !attempt) return false;
    bound.delete(key);
    clearTimeout(attempt.timer);
    for (const end of attempt.endings) {
      try {
        end();
      } catch (error) {
        console.error('[agents] what belonged to an attempt could not be ended', error);
      }
    }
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
