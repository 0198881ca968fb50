/** What a search by meaning tells of the code. */
import { having, shape, text, wholeNumber, type Tested } from '../records/shapes.ts';
import { isIntelligenceRange } from './code-facts.ts';

const MAX_PATH_LENGTH = 32_768;
const MAX_NAME_LENGTH = 512;
const MAX_REVISION_LENGTH = 256;

export const isIntelligenceSymbol = having(
  shape({
    /** Absolute. */
    filePath: text(1, MAX_PATH_LENGTH),
    name: text(1, MAX_NAME_LENGTH),
    /** The kind's number in the language server protocol. */
    kind: wholeNumber(1, 255),
    range: isIntelligenceRange,
    /** Of the text that the symbol was found in: in the index its digest, in a window the document's revision. */
    revision: text(1, MAX_REVISION_LENGTH),
  }),
  ({ name }) => name.trim() !== '',
);
export type IntelligenceSymbol = Tested<typeof isIntelligenceSymbol>;

export type SemanticIndexState =
  | { readonly kind: 'disabled' | 'failed'; readonly reason: string }
  /** How many files are done. */
  | { readonly kind: 'building'; readonly completed: number }
  | {
      readonly kind: 'ready';
      readonly files: number;
      readonly symbols: number;
      /** The project has more than its index may hold. */
      readonly truncated: boolean;
    };

/** The reasons that the index itself gives. A window shows them in its own words. */
export const SEMANTIC_INDEX_REASONS = Object.freeze({
  silent: 'The embeddings service does not answer',
  keyMissing: 'The key of the embeddings service is missing',
  otherSize: 'The embeddings service answers vectors of another size',
  unconfigured: 'No embedding provider configured',
  setUp: 'Configure a local embedding model to enable semantic navigation',
  consent: 'Project consent is required for external embeddings',
  disposed: 'Index disposed',
  unavailable: 'Index unavailable',
  insideProject: 'Semantic index must be outside project',
});

export interface SemanticMatch {
  readonly symbol: IntelligenceSymbol;
  /** From -1 to 1, the higher the closer. */
  readonly score: number;
  readonly explanation: string;
}

export interface SemanticSearchAnswer {
  readonly state: SemanticIndexState;
  readonly matches: readonly SemanticMatch[];
}
