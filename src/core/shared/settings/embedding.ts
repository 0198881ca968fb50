import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import type { EmbeddingConfiguration } from '#contracts/shared/settings/snapshot.ts';
import { MAX_NAME_LENGTH } from './limits.ts';
import { wholeWithin } from './value-checks.ts';

const FIELDS: ReadonlySet<string> = new Set(['endpoint', 'model', 'dimensions', 'maxIndexBytes', 'secretKey']);
const LOCAL_HOSTS: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]']);
const SECRET_NAME = /^[A-Za-z0-9._:-]{1,256}$/;
const MODEL = /^[^\u0000-\u001f\u007f]{1,256}$/;
const MAX_ENDPOINT_LENGTH = 2048;
const MIN_INDEX_BYTES = 1024;

export interface EmbeddingEndpoint {
  /** The address to call. */
  readonly url: string;
  readonly location: 'local' | 'external';
}

/**
 * The embedding service behind a configured base address ending in "/v1". Outside this computer only
 * an encrypted connection will do.
 */
export function embeddingEndpoint(text: string): EmbeddingEndpoint | null {
  const url = URL.parse(text);
  if (!url || url.username || url.password || url.search || url.hash || /[?#]/.test(text)) return null;
  if (url.pathname.replace(/\/$/, '') !== '/v1') return null;
  const location = LOCAL_HOSTS.has(url.hostname) ? 'local' : 'external';
  const encrypted = url.protocol === 'https:';
  if (!encrypted && !(location === 'local' && url.protocol === 'http:')) return null;
  url.pathname = '/v1/embeddings';
  return { url: url.href, location };
}

/**
 * Names what turns texts into vectors, for the index and for the person's consent. It holds the service's origin, so
 * that a consent never passes to another host. Null for an address that can't be used.
 */
export function embeddingProviderId(
  configuration: Pick<EmbeddingConfiguration, 'endpoint' | 'model' | 'dimensions'>,
): string | null {
  const endpoint = embeddingEndpoint(configuration.endpoint);
  if (!endpoint) return null;
  const { model, dimensions } = configuration;
  const id = `${new URL(endpoint.url).origin} ${model} ${dimensions}`;
  return id.length <= MAX_NAME_LENGTH ? id : `sha256:${sha256Hex(id)}`;
}

/** The value of "ai.semanticIndex" where one is set. */
export function isEmbeddingConfiguration(value: unknown): value is EmbeddingConfiguration {
  if (!isPlainRecord(value)) return false;
  const fields = Object.entries(Object.getOwnPropertyDescriptors(value));
  if (!fields.every(([name, field]) => FIELDS.has(name) && 'value' in field)) return false;
  const { endpoint, model, dimensions, maxIndexBytes, secretKey } = value;
  return (
    typeof endpoint === 'string' &&
    endpoint.length <= MAX_ENDPOINT_LENGTH &&
    embeddingEndpoint(endpoint) !== null &&
    typeof model === 'string' &&
    MODEL.test(model) &&
    wholeWithin({ min: 1, max: IDE_INTELLIGENCE_LIMITS.dimensions })(dimensions) &&
    wholeWithin({ min: MIN_INDEX_BYTES, max: IDE_INTELLIGENCE_LIMITS.maximumIndexBytes })(maxIndexBytes) &&
    (secretKey === undefined || (typeof secretKey === 'string' && SECRET_NAME.test(secretKey)))
  );
}
