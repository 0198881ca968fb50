import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { sharedVectors } from '#core/main/developer/intelligence/index-document.ts';
import { SemanticIndex } from '#core/main/developer/intelligence/semantic-index.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import type { Bench } from '../support/harness.ts';

const ROWS = 20_000;
const DIMENSIONS = 768;

/** A search by meaning among 20,000 symbols, beside a bare scan of their vectors. Embedding and confirming cost nothing. */
const bench: Bench = async (compare) => {
  const root = makeFolder();
  const vectors = sharedVectors(ROWS, DIMENSIONS);
  // One flat array holds all rows one after another, 20,000 × 768 = 15,360,000 numbers. The sine
  // gives varied values that are the same in each run.
  for (let index = 0; index < vectors.length; index += 1) vectors[index] = Math.sin(index * 12.9898) / DIMENSIONS;
  const query = Array.from({ length: DIMENSIONS }, (_, index) => Math.cos(index));
  const place = { line: 0, character: 0 };
  const symbols = Array.from({ length: ROWS }, (_, index) => ({
    filePath: join(root, `gone-${index}.ts`),
    name: `symbol${index}`,
    kind: 12,
    range: { start: place, end: place },
    revision: '',
  }));
  const index = new SemanticIndex({
    root,
    dataDirectory: makeFolder(),
    maxBytes: 1024,
    // Whatever text is searched for, the answer is the same query vector, which the bare scan uses
    // too.
    provider: () => ({ id: 'bench', dimensions: DIMENSIONS, location: 'local', embed: async () => [query] }),
    externalConsent: () => false,
    changed: () => undefined,
    authorize: (file) => file,
    listFiles: async () => [],
    symbols: { beginSymbols: () => undefined, symbols: async () => [] },
    confirm: async () => true,
    storage: { read: async () => null, write: async () => undefined },
  });
  // Rows, provider id and state are set directly, so no file is read and nothing is embedded
  // beforehand. Symbol n belongs to the row that starts at n × 768.
  index.rows = { files: new Map(), symbols, vectors };
  index.providerId = 'bench';
  index.state = { kind: 'ready', files: ROWS, symbols: ROWS, truncated: false };
  try {
    await compare({
      name: 'searching 20,000 symbols by meaning',
      async run() {
        await index.search('anything', new AbortController().signal);
      },
      peer: { name: 'a bare scan', run: () => void bareScan(vectors, Float32Array.from(query)) },
      atMost: { ratio: 3 },
    });
  } finally {
    await index.dispose();
    rmSync(root, { recursive: true, force: true });
  }
};
export default bench;

function bareScan(vectors: Float32Array, query: Float32Array): number {
  let best = -Infinity;
  // The inner loop moves the position on: row 0 leaves it at 768, where row 1 starts. The length
  // must be a multiple of DIMENSIONS.
  for (let at = 0; at < vectors.length;) {
    let score = 0;
    for (let position = 0; position < DIMENSIONS; position += 1, at += 1) score += vectors[at]! * query[position]!;
    if (score > best) best = score;
  }
  return best;
}
