/** One exchange with the service. */
import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import { codedError } from '#core/main/plugin-host/services/contract.ts';
import { rejected, settled } from '../native-services/outcomes.ts';
import type { CapturedProductHostContract } from './contract.ts';
import type { EnvelopeRule, ProductHostAdapter } from './descriptor.ts';
import type { DiscoverRemote, QuorvaneDiscovery, RemoteQuorvaneDiscovery } from './discovery.ts';
import { MAX_PROSE_CHARS, RESPONSE_MAX_BYTES } from './limits.ts';

export interface QuorvaneRequest {
  readonly method: string;
  /** With its query. */
  readonly path: string;
  /**
   * An upper limit only: the flight's remaining time shortens it when less is left.
   */
  readonly timeoutMs: number;
  readonly storage?: string | undefined;
  /** JSON. */
  readonly body?: string | undefined;
}

/**
 * The caller's side of the call: its signal to stop, and how much of its time budget is left when
 * asked.
 */
export interface QuorvaneFlight {
  readonly signal: AbortSignal;
  readonly remainingMs: () => number;
}

/** A secret that the person typed for this one call. */
export interface CredentialContext {
  /**
   * Its redact rule decides whether a successful answer is reduced too, or just a failed one.
   */
  readonly draft: NonNullable<ProductHostAdapter['credentialDrafts']>[number];
  readonly value: string;
}

/** The journal stores it, and a retry gets it again. */
export interface QuorvaneResult {
  readonly ok?: boolean;
  readonly status?: number;
  readonly data?: unknown;
  /** The data was too long for the journal. */
  readonly isCut?: boolean;
  readonly sourceRevision?: string;
  readonly offline?: boolean;
  readonly error?: unknown;
  readonly outcome?: 'outcome-unknown';
  readonly idempotencyKey?: string;
}

/**
 * Without fetch the global one is used. Without remote the revision is not compared after the
 * answer.
 */
export interface QuorvanePorts {
  readonly fetch?: typeof fetch | undefined;
  /** Set when the service is the one at the person's own address. */
  readonly remote?: DiscoverRemote | undefined;
}

/**
 * Sends one request and returns the status with the parsed data. A non-2xx answer is returned with
 * ok false. Timeouts, redirects, oversized bodies and lost currency throw instead, so the caller
 * has to treat both paths.
 */
export async function requestQuorvaneHost(
  discovery: QuorvaneDiscovery | RemoteQuorvaneDiscovery,
  recipe: Pick<CapturedProductHostContract, 'adapter' | 'contract' | 'assertCurrent'>,
  request: QuorvaneRequest,
  flight: QuorvaneFlight,
  ports: QuorvanePorts = {},
  credential?: CredentialContext,
): Promise<QuorvaneResult> {
  const { method, path, storage, body } = request;
  const { transport } = recipe.adapter;
  const late = new AbortController();
  // The shorter limit wins, but at least 1 ms: 5000 asked with 1200 left gives 1200, and a budget
  // already at -3 gives 1, so the timer still aborts with its coded error.
  const timeoutMs = Math.max(1, Math.min(request.timeoutMs, flight.remainingMs()));
  const timer = setTimeout(() => late.abort(codedError('deadline_exceeded')), timeoutMs);
  try {
    // The fatal decoder throws on token bytes that aren't valid UTF-8, before anything is sent.
    // Being inside the try, that failure still clears the timer.
    const headers = new Headers({
      Authorization: `Bearer ${new TextDecoder('utf-8', { fatal: true }).decode(discovery.token)}`,
      [transport.protocolHeader]: String(recipe.contract.discovery.protocol),
      Accept: 'application/json',
    });
    if (storage !== undefined) headers.set(transport.storageHeader, storage);
    if (body !== undefined) headers.set('Content-Type', 'application/json');
    // Nothing is awaited between this check and the fetch, so the request leaves under the state
    // just checked.
    recipe.assertCurrent();
    const origin = 'origin' in discovery ? discovery.origin : `http://127.0.0.1:${discovery.port}`;
    // A redirect rejects the fetch, so the bearer token isn't carried on to another address.
    // Either signal ends the exchange, the caller's or the timer's.
    const response = await (ports.fetch ?? fetch)(origin + path, {
      method,
      headers,
      redirect: 'error',
      signal: AbortSignal.any([flight.signal, late.signal]),
      ...(body !== undefined && { body }),
    }).finally(() => headers.delete('Authorization'));
    // The timer is still running here, so the limit covers reading the body as well as waiting for
    // the headers.
    const whole = await readQuorvaneResponse(response);
    recipe.assertCurrent();
    // The remote service is discovered again after the answer, and the answer counts only if the
    // source revision is unchanged. Just the revision is needed, so the second token is zeroed at
    // once.
    if (ports.remote) {
      const fresh = await ports.remote();
      fresh?.token.fill(0);
      if (fresh?.sourceRevision !== discovery.sourceRevision) throw codedError('host_service_revoked');
    }
    // With 'always' even a successful answer is reduced. Under another rule that happens to a
    // failed answer when the typed value isn't empty, since a failure may quote what was sent.
    const isHidden = credential && (credential.draft.redact === 'always' || (credential.value !== '' && !response.ok));
    const data = isHidden ? projectCredentialErrorProse(whole, credential) : whole;
    return { ok: response.ok, status: response.status, data, sourceRevision: discovery.sourceRevision };
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Gives null for a missing or empty body. Text that isn't JSON throws on a successful status but
 * gives null on a failed one, so a 502 with an HTML page still reaches the caller as a 502.
 */
export async function readQuorvaneResponse(response: Response): Promise<unknown> {
  if (!response.body) return null;
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop cancels the stream.
  for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
    // Counted before the chunk is kept, so the chunks held never add up to more than the limit.
    bytes += chunk.length;
    if (bytes > RESPONSE_MAX_BYTES) throw new Error('Quorvane response exceeded its byte limit');
    chunks.push(chunk);
  }
  if (bytes === 0) return null;
  let value: unknown;
  try {
    value = JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch (error) {
    if (response.ok) throw error;
    return null;
  }
  // Valid JSON isn't enough: the value must also pass the check for what may go to a plugin
  // worker.
  if (!isPluginWorkerRpcValue(value)) throw new Error('Quorvane returned an unsafe response value');
  return value;
}

/** What the service says of a failure, as far as it can't repeat the secret. */
export function projectCredentialErrorProse(data: unknown, { value }: Pick<CredentialContext, 'value'>): object | null {
  const error = isRecord(data) ? data['error'] : undefined;
  if (!isRecord(error)) return null;
  const forms = secretForms(value);
  // Just these three fields can survive, and each is dropped whole if it is empty, too long or
  // contains a form of the secret. Codes and details go too.
  const kept = ['message', 'message_ru', 'message_en'].flatMap((name) => {
    const text = error[name];
    const isProse = typeof text === 'string' && text !== '' && text.length <= MAX_PROSE_CHARS;
    return isProse && !forms.some((form) => text.includes(form)) ? [[name, text] as const] : [];
  });
  return kept.length === 0 ? null : { error: Object.fromEntries(kept) };
}

/**
 * Follows own properties only, and a missing step gives undefined. The path ['error', 'code'] on {
 * error: { code: 'exists' } } gives 'exists', and an empty path gives the data itself.
 */
function valueAt(data: unknown, path: readonly string[]): unknown {
  return path.reduce((value, name) => (isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined), data);
}

const RETRIABLE = [408, 429];
/**
 * One to 64 characters, starting with a lowercase letter. Other error text is not passed on as a
 * code.
 */
const ERROR_CODE = /^[a-z][a-z0-9_]{0,63}$/;

/** A refusal that the operation declares counts as an answer, also when the journal gives it again. */
export function withDeclaredRefusal(result: QuorvaneResult, rules: readonly EnvelopeRule[] = []): QuorvaneResult {
  const { ok, status, data } = result;
  // Comparing as JSON lets a rule name an object or array too, but the order of keys then matters.
  const isMet = (rule: EnvelopeRule): boolean =>
    rule.status === status && JSON.stringify(valueAt(data, rule.path)) === JSON.stringify(rule.equals);
  // The first matching rule wins. With { status: 409, path: ['error', 'code'], equals: 'exists',
  // envelope: 'conflict' }, a matching 409 becomes ok with data { conflict: { status: 409, data }
  // }.
  const rule = !ok && isRecord(data) ? rules.find(isMet) : undefined;
  return rule ? { ...result, ok: true, data: { [rule.envelope]: { status, data } } } : result;
}

/** What the plugin gets. */
export function projectHostServiceCallResult(
  given: QuorvaneResult,
  rules?: readonly EnvelopeRule[],
): HostServiceCallOutcome {
  const result = withDeclaredRefusal(given, rules);
  const { status = 0, data = null, sourceRevision, idempotencyKey } = result;
  // Tested before ok, so a write whose effect is unknown isn't reported as a plain failure. Both
  // the revision and the key must be present, or the result falls through to the cases below.
  if (result.outcome === 'outcome-unknown' && sourceRevision !== undefined && idempotencyKey !== undefined) {
    return Object.freeze({ outcome: 'outcome-unknown', sourceRevision, idempotencyKey });
  }
  // The call succeeded but its answer can't be given again, so it is refused with false for
  // retrying.
  if (result.ok && result.isCut) return rejected('host_service_answer_not_kept', false, sourceRevision);
  if (result.ok && sourceRevision !== undefined) return settled(sourceRevision, data);
  // Offline, 408, 429 and 5xx count as worth retrying. A result without a status has 0 here, so
  // unless it is offline it is final.
  return rejected(
    codeOf(result, status),
    result.offline === true || RETRIABLE.includes(status) || status >= 500,
    sourceRevision,
  );
}

/**
 * Offline comes first, then a well-formed error string, then the status: 503 without such an error
 * gives http_503, and a status below 400 gives the general code.
 */
function codeOf({ offline, error }: QuorvaneResult, status: number): string {
  if (offline) return 'service_offline';
  if (typeof error === 'string' && ERROR_CODE.test(error)) return error;
  return status >= 400 ? `http_${status}` : 'host_service_rejected';
}
