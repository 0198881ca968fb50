/*
 * Takes declared credentials out of a JSON answer and gives the plugin refs in their place. Before
 * the request is sent, reserveCaptures plans what may be captured and returns a reservation with a
 * publish function. Once the answer is read, settleScopedHttpCaptures parses it, removes the
 * credentials, searches what is left for secrets and publishes last. Until publish runs nothing is
 * retained, so a failure on the way leaves no ref behind.
 */
import type { PluginHttpCapture, ScopedHttpResult } from '#contracts/plugin-api/http/answers.ts';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import {
  capturePluginSecrets,
  type PlannedCapture,
  planPluginSecretCapture,
} from '#contracts/plugin-api/secrets/captures.ts';
import { parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import { parseStrictJson } from '#contracts/shared/json/index.ts';
import type { PluginSecretHolder } from '../../../secrets/contract.ts';
import { PluginSecretError, pluginSecretEchoError } from '../../../secrets/errors.ts';
import type { PluginCapturedSecrets } from '../../../secrets/captured.ts';
import { type SecretPatterns, secretPatterns } from '../../../secrets/leases.ts';
import { CAPTURED_JSON_DEPTH, MAX_HTTP_BODY } from '../limits.ts';

/**
 * Adds the captured text to the id and ref. It is for the host alone: publish drops the text again
 * from what it answers.
 */
export interface CapturedLeaf extends PluginHttpCapture {
  readonly text: string;
}

/** Room for the credentials that a request asks the host to take out of its answer. */
export interface CaptureReservation {
  readonly captures: readonly PlannedCapture[];
  /** Keeps the texts under their refs, and answers the refs. */
  publish(leaves: readonly CapturedLeaf[]): readonly PluginHttpCapture[];
}

/**
 * Fails before anything is sent if the plan is refused, for instance because the method is not one
 * that the declaration names. What the plugin already holds is part of the judgement.
 */
export function reserveCaptures(
  held: PluginCapturedSecrets,
  holder: PluginSecretHolder,
  request: { readonly requestedIds: readonly string[]; readonly declarations: unknown; readonly method: string },
): CaptureReservation {
  const planned = planPluginSecretCapture({ ...request, redirectScopeIds: [] }, held.held(holder.pluginId));
  if (!planned.ok) throw new PluginSecretError(planned.refusal, 'that answer cannot be captured');
  const { captures } = planned;
  return {
    captures,
    publish: (leaves) =>
      leaves.map(({ id, ref, text }) => {
        // The text is retained together with its declaration, which later decides where the ref
        // may be used.
        held.retain(holder, ref, text, captures.find((capture) => capture.id === id)?.declaration);
        return { id, ref };
      }),
  };
}

/** Strictly read, and then with every number as the server wrote it. */
function parsedAnswer(text: string): unknown {
  // Neither count can exceed the length of the text, so the byte limit is the one that bites,
  // together with the depth.
  const most = { maxTokens: MAX_HTTP_BODY, maxValues: MAX_HTTP_BODY };
  // The result is not used; this pass is here to throw on a text that the strict reader refuses.
  // The second parser then supplies the value, so that 1.10 is still 1.10 when it is written out
  // again.
  parseStrictJson(text, { maxBytes: MAX_HTTP_BODY, maxDepth: CAPTURED_JSON_DEPTH, ...most });
  return parseJsonKeepingNumbers(text);
}

/** The answer without the declared credentials, which the plugin gets refs to. All are captured, or none. */
export function settleScopedHttpCaptures(
  { captures, publish }: CaptureReservation,
  { status, ok, headers: answerHeaders, redirected }: Pick<Response, 'status' | 'ok' | 'headers' | 'redirected'>,
  text: string,
  truncated: boolean,
  headers: Readonly<Record<string, string>>,
  patterns: SecretPatterns,
  assertCurrent: () => void,
): ScopedHttpResult {
  // A refusal by the server is returned, not thrown, so the plugin learns the status. The body is
  // left out, as it has not been searched for the credentials that were to be captured.
  if (status < 200 || status > 299) {
    return {
      status,
      ok: false,
      body: '',
      headers,
      error: 'the answer was a refusal; nothing was captured (effect: dispatched-response-rejected)',
      errorCode: 'response_secret_capture_invalid',
    };
  }
  // One error serves a cut, unreadable or unfitting answer, so the plugin is not told which of
  // them it was.
  const refusal = (): PluginSecretError =>
    new PluginSecretError(
      'response_secret_capture_invalid',
      'the answer did not carry the declared credential; nothing was captured (effect: dispatched-response-rejected)',
    );
  let body: unknown;
  try {
    // A cut body cannot be judged whole: a second copy of the credential could stand in the
    // missing part.
    if (truncated) throw refusal();
    body = parsedAnswer(text);
  } catch {
    throw refusal();
  }
  // Filled by the retain callback below while the credentials are taken out, and read again for
  // the echo check and for the leaves.
  const texts = new Map<string, string>();
  const taken = capturePluginSecrets({
    plan: { captures },
    redirected,
    status,
    contentType: (answerHeaders.get('content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase(),
    body,
    handles: Object.fromEntries(captures.map(({ id }) => [id, mintPluginRefHandle()])),
    revision: mintPluginRefHandle(),
    retain: (id, leaf) => texts.set(id, leaf),
  });
  if (!taken.ok) throw refusal();
  // Searched and returned as the same text, so nothing can differ between what was checked and
  // what the plugin gets.
  const rest = JSON.stringify(taken.body);
  const reported = Object.values(headers).join('\n');
  // Two sets are searched for: the credentials just captured and the secrets that the request
  // sent. An answer of {"token":"x1","again":"x1"} fails here, because "x1" is still in the rest
  // once the token is out.
  const isEcho = [secretPatterns([...texts.values()]), patterns].some(
    (secrets) => secrets.inText(rest) || secrets.inText(reported),
  );
  if (isEcho) throw pluginSecretEchoError();
  // The last check before anything is retained. No await follows it, so the call cannot end
  // between this line and publish.
  assertCurrent();
  const leaves = taken.captures.map((capture) => ({ ...capture, text: texts.get(capture.id) ?? '' }));
  return { status, ok, body: rest, headers, captures: publish(leaves) };
}
