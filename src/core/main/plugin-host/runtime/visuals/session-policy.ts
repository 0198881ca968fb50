/** The rules of visual sessions: which may open, under what policy, and what of a page's events is let through. */
import { createHash } from 'node:crypto';
import { PLUGIN_VISUAL_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import {
  type CompiledPluginVisualContract,
  isCompiledPluginVisualContract,
} from '#contracts/plugin-api/views/visuals/contract.ts';
import { pluginVisualEventIssue } from '#contracts/plugin-api/views/visuals/events.ts';
import { PLUGIN_VISUAL_BRIDGE_FIELDS } from '#contracts/plugin-api/views/visuals/limits.ts';
import type { PluginVisualRefusal } from '#contracts/plugin-api/views/visuals/refusals.ts';
import type { PluginVisualEventEnvelope } from '#contracts/plugin-api/views/visuals/value-shape.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { VisualRefusal } from '#contracts/shared/channels/plugins/visuals.ts';
import { VISUAL_SESSION_LIMITS as LIMITS } from './limits.ts';
import { refused } from './refusal.ts';

export interface VisualIdentity {
  readonly pluginId: string;
  readonly visualId: string;
  readonly windowId: string;
  readonly viewId: string;
  readonly generation: number;
}

/**
 * The origin has no trailing slash and the endpoint must have one; `ORIGIN` and `ENDPOINT` below
 * hold them to that.
 */
export interface VisualOrigins {
  readonly assetOrigin: string;
  readonly resourceEndpoint: string;
}

export interface VisualSessionRequest extends VisualIdentity, VisualOrigins {
  readonly modelRevision: number;
  readonly contract: CompiledPluginVisualContract;
}

export interface VisualPageSetup {
  readonly partition: string;
  readonly documentUrl: string;
  readonly contentSecurityPolicy: string;
}

export interface VisualSessionRecord extends VisualIdentity, VisualPageSetup {
  readonly sessionId: string;
}

/**
 * The payload stays `unknown` until `PluginVisualSessionPolicy.envelope` has tested it and answers
 * the typed form.
 */
export interface VisualEnvelope<Payload = unknown> {
  readonly nonce: string;
  readonly sessionId: string;
  readonly generation: number;
  readonly viewId: string;
  readonly payload: Payload;
}

interface Closable {
  close(): void;
}

interface Entry {
  readonly record: VisualSessionRecord;
  readonly contract: CompiledPluginVisualContract;
  readonly surface: Closable;
  /**
   * The one field that changes while a session is open. `envelope` passes the whole entry to the
   * contract's test, which therefore sees the latest value set by `applyModelRevision`.
   */
  modelRevision: number;
}

/**
 * The host part admits word characters, dots and hyphens, so no space, quote or semicolon can get
 * through and start another source or directive in the policy.
 */
const HOST = String.raw`^${PLUGIN_VISUAL_SCHEME}://[\w.-]+`;
const ORIGIN = new RegExp(`${HOST}$`);
/**
 * Exactly one path segment and a closing slash: an address ending in `sample.charts/.slot/`
 * passes, one without the last slash does not.
 */
const ENDPOINT = new RegExp(String.raw`${HOST}/[\w.-]+/$`);
/** Beyond what "default-src" closes. */
const CLOSED_DIRECTIVES = ['object-src', 'frame-src', 'worker-src', 'base-uri', 'form-action'];

function isName(value: unknown): boolean {
  // With the `u` flag the limit counts code points, so an emoji outside the basic plane is one of
  // the 256. Control characters are excluded, NUL among them, which `visualPageSetup` relies on
  // for its separator.
  return typeof value === 'string' && /^\P{Cc}{1,256}$/u.test(value);
}

export function visualPartition(pluginId: string, visualId: string, generation: number): string {
  const parts = ['vorn.visual.session.v1', pluginId, visualId, String(generation)];
  // Each part is preceded by its length, so that shifted boundaries give different texts: `ab`,
  // `c` is written `2:ab|1:c`, but `a`, `bc` is `1:a|2:bc`. Changing the order, prefix or
  // separator renames every partition, and a test pins one result.
  const digest = createHash('sha256').update(parts.map((part) => `${part.length}:${part}`).join('|'));
  return `vorn-visual-${digest.digest('hex').slice(0, 32)}`;
}

/** What fails its grammar is never written into the policy. */
export function visualContentSecurityPolicy({ assetOrigin, resourceEndpoint }: VisualOrigins): string {
  const origin = ORIGIN.test(assetOrigin) ? [assetOrigin] : [];
  const endpoint = ENDPOINT.test(resourceEndpoint) ? [resourceEndpoint] : [];
  // An empty list has to become `'none'`, since a directive needs a source expression to state the
  // refusal openly.
  const sources = (...values: string[]): string => values.join(' ') || "'none'";
  // A refused asset origin also takes `blob:` out of `img-src`, because that source is added once
  // per accepted origin. A valid endpoint remains there by itself, so slots can still be shown as
  // images but not run as scripts.
  return [
    "default-src 'none'",
    ...['script-src', 'style-src', 'font-src'].map((name) => `${name} ${sources(...origin)}`),
    `img-src ${sources(...origin, ...endpoint, ...origin.map(() => 'blob:'))}`,
    ...CLOSED_DIRECTIVES.map((name) => `${name} 'none'`),
  ].join('; ');
}

/** Every page, also a second one of the same visual, has a partition of its own. */
export function visualPageSetup(
  {
    pluginId,
    generation,
    contract,
    ...origins
  }: Pick<VisualSessionRequest, 'pluginId' | 'generation' | 'contract'> & VisualOrigins,
  ownerId: string,
): VisualPageSetup {
  // The owner's id goes into the digest behind a NUL, which makes two pages of one visual differ.
  // Entry segments are encoded one by one so that slashes survive: `a b/c.html` becomes
  // `a%20b/c.html`, which `pluginVisualAssetPath` decodes again.
  return {
    partition: visualPartition(pluginId, `${contract.id}\0${ownerId}`, generation),
    documentUrl: `${origins.assetOrigin}/${contract.entry.split('/').map(encodeURIComponent).join('/')}`,
    contentSecurityPolicy: visualContentSecurityPolicy(origins),
  };
}

/**
 * Checks at run time what the types promise, and answers the first issue found or null. Names and
 * ordinals come before the contract, and the contract before its `id` is compared.
 */
function requestIssue(request: VisualSessionRequest): VisualRefusal | null {
  const { pluginId, visualId, windowId, viewId, generation, modelRevision, contract } = request;
  if (![pluginId, visualId, windowId, viewId].every(isName)) {
    return refused('visual_session_identity_invalid', 'a session is named by a package, visual, window and view');
  }
  if (!isWholeNumber(generation) || !isWholeNumber(modelRevision)) {
    return refused('visual_session_identity_invalid', 'a generation and a model revision are ordinals');
  }
  // Has to precede every use of the contract: the next check reads its `id`, and `#ceilingIssue`
  // its `maxInstances`.
  if (!isCompiledPluginVisualContract(contract)) {
    return refused('visual_session_contract_invalid', 'a session is opened against a compiled contract');
  }
  if (contract.id !== visualId)
    return refused('visual_session_contract_invalid', `the contract declares ${contract.id}`);
  // `visualContentSecurityPolicy` would merely leave out an origin that fails here; a session is
  // refused instead of opening with a policy under which its page can't load its own files.
  if (ORIGIN.test(request.assetOrigin) && ENDPOINT.test(request.resourceEndpoint)) return null;
  return refused('visual_session_origin_invalid', 'the asset origin and resource endpoint are host origins');
}

function jsonOf(value: unknown): string | undefined {
  try {
    // Throws for a cycle or a BigInt, and answers undefined for a value without a JSON form; the
    // caller treats both alike.
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/** Keeps the table of open sessions. It touches no page, file or window, and never closes a session by itself. */
export class PluginVisualSessionPolicy {
  readonly #sessions = new Map<string, Entry>();
  readonly #mintSessionId: () => string;

  constructor(mintSessionId: () => string) {
    this.#mintSessionId = mintSessionId;
  }

  /** From the first check to the entry in the table within one turn, so that no ceiling can be passed. */
  open<Surface extends Closable>(
    request: VisualSessionRequest,
    createSurface: (record: VisualSessionRecord) => Surface,
  ): { readonly ok: true; readonly session: VisualSessionRecord; readonly surface: Surface } | VisualRefusal {
    // The ceilings are counted for well-formed requests alone, so a malformed one gets its own
    // code even when the table is full.
    const refusal = requestIssue(request) ?? this.#ceilingIssue(request);
    if (refusal) return refusal;
    const { pluginId, visualId, windowId, viewId, generation, contract, modelRevision } = request;
    const sessionId = this.#mintSessionId();
    const identity = { sessionId, pluginId, visualId, windowId, viewId, generation };
    // The session's id doubles as the owner in the page setup, so the record holds a partition
    // that no session with another id shares.
    const record = Object.freeze({ ...identity, ...visualPageSetup(request, sessionId) });
    try {
      const surface = createSurface(record);
      // Stored after `createSurface` has returned. If that throws, the table is unchanged and no
      // place is taken, but whatever the callback had begun is its own to release.
      this.#sessions.set(sessionId, { record, contract, surface, modelRevision });
      return { ok: true, session: record, surface };
    } catch (error) {
      return refused('visual_session_start_failed', `the visual session could not be started: ${String(error)}`);
    }
  }

  /**
   * Turns a page's message into a frozen envelope or a refusal. The order matters: form first,
   * then the session, then generation and view, and only then the payload, whose contract comes
   * from the entry found. The nonce is checked for form and handed on, not compared with earlier
   * ones.
   */
  envelope(
    message: VisualEnvelope,
  ):
    | { readonly ok: true; readonly envelope: VisualEnvelope<PluginVisualEventEnvelope> }
    | (VisualRefusal & { readonly issue?: PluginVisualRefusal }) {
    const { nonce, sessionId, generation, viewId, payload } = message;
    if (![nonce, sessionId, viewId].every(isName) || !isWholeNumber(generation) || !isRecord(payload)) {
      return refused('visual_envelope_malformed', 'an envelope carries a nonce, a session, a generation and a view');
    }
    const entry = this.#sessions.get(sessionId);
    if (!entry) return refused('visual_session_unknown', `no visual session is open as ${sessionId}`);
    // A known session id is not enough: a message that names an earlier generation or another view
    // is refused too.
    if (entry.record.generation !== generation || entry.record.viewId !== viewId) {
      return refused('visual_envelope_foreign', `${sessionId} is not generation ${generation} of ${viewId}`);
    }
    const forged = PLUGIN_VISUAL_BRIDGE_FIELDS.find((field) => Object.hasOwn(payload, field));
    if (forged) return refused('visual_envelope_forged', `a message may not carry ${forged}`);
    // The contract's test comes first: it is bounded, whereas writing out a value whose parts are shared is not.
    const issue = pluginVisualEventIssue(entry.contract, payload, entry);
    if (issue) return Object.freeze({ ...refused('visual_event_rejected', `${issue.code}: ${issue.detail}`), issue });
    const text = jsonOf(payload);
    if (text === undefined) return refused('visual_event_rejected', 'an event payload is not plain data');
    // Counts UTF-8 bytes, not characters: `é` weighs two, so a text whose length is within the
    // limit can still exceed it.
    if (Buffer.byteLength(text) > LIMITS.modelBytes) {
      return refused('visual_event_rejected', `an event is at most ${LIMITS.modelBytes} bytes`);
    }
    // The copy and the freeze reach the top level only; nested values are still those of the
    // message.
    const event = Object.freeze({ ...payload }) as PluginVisualEventEnvelope;
    return { ok: true, envelope: Object.freeze({ nonce, sessionId, generation, viewId, payload: event }) };
  }

  applyModelRevision(sessionId: string, revision: number): void {
    const entry = this.#sessions.get(sessionId);
    // Takes the revision as it is, without comparing it with the old one; order is the caller's
    // concern. An unknown session is ignored.
    if (entry) entry.modelRevision = revision;
  }

  /** Forgets a session, and closes its surface. */
  close(sessionId: string): void {
    const entry = this.#sessions.get(sessionId);
    // The entry goes first, so a surface that calls back while closing finds the session gone, and
    // a second close does nothing.
    this.#sessions.delete(sessionId);
    entry?.surface.close();
  }

  /** From the narrowest to the widest: a window makes room and tries again on exactly these three codes. */
  #ceilingIssue({ pluginId, generation, visualId, windowId, contract }: VisualSessionRequest): VisualRefusal | null {
    const open = Array.from(this.#sessions.values(), ({ record }) => record);
    // Counted by package, generation and visual, so instances left from an earlier generation
    // don't use up places of the new one. The window and application ceilings further down count
    // them all the same.
    const instances = open.filter(
      (each) => each.pluginId === pluginId && each.generation === generation && each.visualId === visualId,
    ).length;
    // The contract can lower the limit but not raise it. With a contract of 2 and a host limit no
    // lower, the third opening finds 2 >= 2 and is refused.
    if (instances >= Math.min(contract.maxInstances, LIMITS.maxInstances)) {
      return refused('visual_session_instance_limit', `${visualId} already holds ${instances} instance(s)`);
    }
    if (open.filter((each) => each.windowId === windowId).length >= LIMITS.sessionsPerWindow) {
      return refused('visual_session_window_limit', `a window holds ${LIMITS.sessionsPerWindow} session(s)`);
    }
    if (open.length < LIMITS.sessionsPerApp) return null;
    return refused('visual_session_app_limit', `the application holds ${LIMITS.sessionsPerApp} session(s)`);
  }
}
