import { createHash, randomBytes } from 'node:crypto';
import type { ViewLogin } from '#contracts/shared/shell/index.ts';

/** How a server wants a login to be sent, from its `WWW-Authenticate`. */
export interface Challenge {
  /** In small letters. */
  readonly scheme: string;
  /** By their names in small letters. */
  readonly parameters: ReadonlyMap<string, string>;
}

/** No server says more than this; what comes later is left unread. */
const CHALLENGE_LENGTH = 4_096;
const PART = /([\w-]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]+))|([\w-]+)/g;
const STRENGTHS = ['basic', 'md5', 'sha256'];
const HASHES: Readonly<Record<string, string>> = { MD5: 'md5', 'SHA-256': 'sha256' };

/** The safest of the ways that a server offers and that are known here; null when there is none. */
export function readChallenge(header: string): Challenge | null {
  const challenges: Challenge[] = [];
  let parameters = new Map<string, string>();
  for (const [, name, quoted, plain, scheme] of header.slice(0, CHALLENGE_LENGTH).matchAll(PART)) {
    if (scheme === undefined) parameters.set(name!.toLowerCase(), plain ?? quoted!.replaceAll(/\\(.)/g, '$1'));
    else challenges.push({ scheme: scheme.toLowerCase(), parameters: (parameters = new Map()) });
  }
  const strength = (challenge: Challenge): number => STRENGTHS.indexOf(hashOf(challenge) ?? challenge.scheme);
  const [best] = challenges.sort((left, right) => strength(right) - strength(left));
  return best && strength(best) >= 0 ? best : null;
}

/** The value of `Authorization` for one request. `count` is that of the requests with this challenge, from 1. */
export function answerChallenge(
  challenge: Challenge,
  { name, password }: ViewLogin,
  request: { readonly method: string; readonly url: string },
  count: number,
  clientNonce = randomBytes(8).toString('hex'),
): string {
  const { scheme, parameters } = challenge;
  if (scheme === 'basic') return `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`;
  const hash = (...parts: readonly string[]): string =>
    createHash(hashOf(challenge)!).update(parts.join(':')).digest('hex');
  const { pathname, search } = new URL(request.url);
  const [realm = '', nonce = ''] = [parameters.get('realm'), parameters.get('nonce')];
  const algorithm = parameters.get('algorithm');
  const uri = pathname + search;
  const secret = hash(name, realm, password);
  const key = algorithm?.toLowerCase().endsWith('-sess') ? hash(secret, nonce, clientNonce) : secret;
  const counted = count.toString(16).padStart(8, '0');
  const isCounted = parameters.has('qop');
  const proof = isCounted
    ? hash(key, nonce, counted, clientNonce, 'auth', hash(request.method, uri))
    : hash(key, nonce, hash(request.method, uri));
  const quoted = { username: name, realm, nonce, uri, response: proof, opaque: parameters.get('opaque') };
  const fields = Object.entries(quoted).flatMap(([field, value]) =>
    value === undefined ? [] : `${field}="${value.replaceAll(/["\\]/g, '\\$&')}"`,
  );
  if (algorithm !== undefined) fields.push(`algorithm=${algorithm}`);
  if (isCounted) fields.push('qop=auth', `nc=${counted}`, `cnonce="${clientNonce}"`);
  return `Digest ${fields.join(', ')}`;
}

/** Undefined for an algorithm that is not known here, and where the server wants a proof of the body too. */
function hashOf({ scheme, parameters }: Challenge): string | undefined {
  const proofs = parameters.get('qop')?.split(/\s*,\s*/) ?? ['auth'];
  if (scheme !== 'digest' || !proofs.includes('auth')) return undefined;
  return HASHES[(parameters.get('algorithm') ?? 'MD5').toUpperCase().replace(/-SESS$/, '')];
}
