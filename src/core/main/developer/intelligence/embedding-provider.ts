/*
 * Posts batches of texts to an embeddings endpoint and gives back one slot for each text. The
 * factory settles the address and the id once. Each request then reads the key, sends the texts,
 * takes in the answer under a byte limit that grows with the batch, and puts the vectors into the
 * order of the texts. What a slot holds is passed on unchecked.
 */
import { SEMANTIC_INDEX_REASONS } from '#contracts/shared/intelligence/semantic-index.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { EmbeddingConfiguration } from '#contracts/shared/settings/snapshot.ts';
import { embeddingEndpoint, embeddingProviderId } from '#core/shared/settings/embedding.ts';
import { EMBEDDING_BYTES_PER_NUMBER, EMBEDDING_OVERHEAD_BYTES, EMBEDDING_TIMEOUT_MS } from './limits.ts';

/** Turns texts into vectors, of which similar texts have similar ones. */
export interface EmbeddingProvider {
  readonly id: string;
  readonly dimensions: number;
  readonly location: 'local' | 'external';
  /** One vector for each text. Whoever asks checks them. */
  embed(texts: readonly string[], signal: AbortSignal): Promise<readonly unknown[]>;
}

export interface EmbeddingPorts {
  /** Read anew for every request. */
  readonly secret: (key: string) => string | null;
  readonly fetch: typeof fetch;
}

/** Null for an address that can't be used. */
export function createEmbeddingProvider(
  configuration: EmbeddingConfiguration,
  { secret, fetch }: EmbeddingPorts,
): EmbeddingProvider | null {
  const endpoint = embeddingEndpoint(configuration.endpoint);
  const id = embeddingProviderId(configuration);
  if (!endpoint || id === null) return null;
  const { model, dimensions, secretKey } = configuration;
  return {
    id,
    dimensions,
    location: endpoint.location,
    async embed(texts, signal) {
      const token = secretKey === undefined ? null : secret(secretKey);
      // An empty key counts as missing, and nothing is sent then. A configuration that names no
      // key sends no authorization header.
      if (secretKey !== undefined && !token) throw new Error(SEMANTIC_INDEX_REASONS.keyMissing);
      const response = await fetch(endpoint.url, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
        body: JSON.stringify({ model, input: texts }),
        // It would carry the code, and the key, to a host that nobody agreed to.
        redirect: 'error',
        signal: AbortSignal.any([signal, AbortSignal.timeout(EMBEDDING_TIMEOUT_MS)]),
      }).catch((error: unknown) => {
        // The caller's own abort keeps its reason. The timeout, a refused redirect and network
        // errors all become the `silent` error, with the cause attached.
        signal.throwIfAborted();
        throw new Error(SEMANTIC_INDEX_REASONS.silent, { cause: error });
      });
      if (!response.ok) {
        await response.body?.cancel();
        throw new Error(`The embeddings service answers ${response.status}`);
      }
      // For 64 texts of 1000 dimensions: 64 * 1000 * 32 + 1,048,576 = 3,096,576 bytes.
      const limit = texts.length * dimensions * EMBEDDING_BYTES_PER_NUMBER + EMBEDDING_OVERHEAD_BYTES;
      return vectorsOf(await boundedJson(response, limit), texts.length);
    },
  };
}

async function boundedJson(response: Response, limit: number): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop ends the connection.
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    // Counted as the bytes arrive, so an answer over the limit is given up before the rest of it
    // is held in memory.
    size += chunk.length;
    if (size > limit) throw new Error('The embeddings service answers too much');
    chunks.push(chunk);
  }
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch {
    throw new Error('The embeddings service answers no JSON');
  }
}

function vectorsOf(answer: unknown, count: number): readonly unknown[] {
  const rows = isRecord(answer) ? answer['data'] : undefined;
  if (!Array.isArray(rows) || rows.length !== count) throw new Error('The embeddings service answers something else');
  const vectors: unknown[] = Array.from({ length: count });
  for (const [position, row] of rows.entries()) {
    // Rows may come in any order: one with `index` 1 fills slot 1 even when it comes first.
    // Without an `index` its position counts. An index out of range is passed over, and a slot
    // that no row fills stays undefined.
    const { index = position, embedding } = isRecord(row) ? row : {};
    if (Number.isInteger(index) && (index as number) >= 0 && (index as number) < count) {
      vectors[index as number] = embedding;
    }
  }
  return vectors;
}
