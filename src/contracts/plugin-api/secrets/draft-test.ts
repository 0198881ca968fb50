/** Trying a secret that the person has only typed so far against its service, without the plugin seeing it. */
import { secretForms } from '../../shared/boundary/secret-forms.ts';
import { SECRET_DRAFT_PLACEHOLDER, PLUGIN_SECRET_DRAFT_CAPTURE_LIMITS } from './drafts.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';

export type SecretDraftLeaf = null | boolean | number | string;

export type SecretDraftCapture =
  | { readonly ok: true; readonly captured: Readonly<Record<string, SecretDraftLeaf>> }
  | {
      readonly ok: false;
      readonly reason: 'capture_body_unreadable' | 'capture_leaf_unsupported' | 'capture_echoed_secret';
    };

/** A copy with the secret in place of each placeholder in the headers and the body. Never in the URL. */
export function fillSecretDraft<
  Request extends { readonly headers?: Readonly<Record<string, string>>; readonly body?: unknown },
>(request: Request, secret: string): Request {
  // A replacement text would have its "$&" expanded.
  const fill = (text: string) => text.replaceAll(SECRET_DRAFT_PLACEHOLDER, () => secret);
  const { headers, body } = request;
  return {
    ...request,
    ...(headers && { headers: Object.fromEntries(Object.entries(headers).map(([name, text]) => [name, fill(text)])) }),
    ...(typeof body === 'string' && { body: fill(body) }),
  };
}

/** Unlike a JSON pointer it has no escapes, and it reaches into lists. */
export function readSecretDraftPointer(root: unknown, pointer: string): unknown {
  return pointer
    .slice(1)
    .split('/')
    .reduce((value: unknown, segment) => {
      if (Array.isArray(value)) return /^\d+$/.test(segment) ? value[Number(segment)] : undefined;
      return isRecord(value) && Object.hasOwn(value, segment) ? value[segment] : undefined;
    }, root);
}

/** The declared leaves of the answer, which are all that the plugin learns of it. */
export function captureSecretDraftResponse(
  body: unknown,
  declaration: { readonly pointers: readonly string[] },
  secret: string,
): SecretDraftCapture {
  const root = parsedBody(body);
  if (root === undefined) return { ok: false, reason: 'capture_body_unreadable' };
  const captured: Record<string, SecretDraftLeaf> = {};
  const forms = secretForms(secret);
  for (const pointer of declaration.pointers) {
    const leaf = readSecretDraftPointer(root, pointer) ?? null;
    if (!isLeaf(leaf)) return { ok: false, reason: 'capture_leaf_unsupported' };
    const isEcho = typeof leaf === 'string' && [...forms, SECRET_DRAFT_PLACEHOLDER].some((text) => leaf.includes(text));
    if (isEcho) return { ok: false, reason: 'capture_echoed_secret' };
    captured[pointer] = leaf;
  }
  return { ok: true, captured };
}

function parsedBody(body: unknown): unknown {
  if (typeof body !== 'string' || body.length > PLUGIN_SECRET_DRAFT_CAPTURE_LIMITS.bodyLength) return undefined;
  try {
    return JSON.parse(body);
  } catch {
    return undefined;
  }
}

function isLeaf(value: unknown): value is SecretDraftLeaf {
  if (typeof value === 'string') return value.length <= PLUGIN_SECRET_DRAFT_CAPTURE_LIMITS.textLength;
  return value === null || typeof value === 'boolean' || Number.isFinite(value);
}
