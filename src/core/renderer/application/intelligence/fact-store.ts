import { CODE_FACT_KINDS, type CodeFact } from '#contracts/shared/intelligence/code-facts.ts';
import { CHURN_DAYS } from '#contracts/shared/intelligence/limits.ts';
import type { CodeLayer, CodeLayerKind } from '../../workbench/editor/contract.ts';

const NO_FACTS: readonly CodeFact[] = Object.freeze([]);
const NO_LAYERS: readonly CodeLayer<CodeFact['source']>[] = Object.freeze([]);

interface FileFacts {
  readonly byKind: ReadonlyMap<CodeLayerKind, readonly CodeFact[]>;
  readonly all: readonly CodeFact[];
}

const NOTHING_KNOWN: FileFacts = { byKind: new Map(), all: NO_FACTS };

/**
 * The facts of each file, and which kinds of them are painted. A file's lists stay the same objects until something of
 * them changes, so that whoever follows them sees at once that there is nothing to do.
 */
export class CodeFactStore {
  readonly #keyOf: (file: string) => string;
  readonly #files = new Map<string, FileFacts>();
  readonly #listeners = new Set<(file: string | null) => void>();
  #enabled: ReadonlySet<CodeLayerKind> = new Set();
  #layers = new WeakMap<FileFacts, readonly CodeLayer<CodeFact['source']>[]>();

  /** `keyOf` answers the same for every spelling of one path. */
  constructor(keyOf: (file: string) => string) {
    this.#keyOf = keyOf;
  }

  get enabled(): ReadonlySet<CodeLayerKind> {
    return this.#enabled;
  }

  /** Told of the file whose facts are others now, or null when the painted kinds are. */
  onChange(listener: (file: string | null) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  facts(file: string): readonly CodeFact[] {
    return this.#files.get(this.#keyOf(file))?.all ?? NO_FACTS;
  }

  /** Makes a file's facts of one kind exactly the given ones. */
  replace(file: string, kind: CodeLayerKind, facts: readonly CodeFact[]): void {
    const key = this.#keyOf(file);
    const known = this.#files.get(key);
    if (JSON.stringify(known?.byKind.get(kind) ?? []) === JSON.stringify(facts)) return;
    const byKind = new Map(known?.byKind).set(kind, facts);
    this.#files.set(key, { byKind, all: CODE_FACT_KINDS.flatMap((each) => byKind.get(each) ?? []) });
    this.#tell(file);
  }

  /** What an editor of the file paints now. A painted kind without facts has a layer too, so that the person is told. */
  layers(file: string): readonly CodeLayer<CodeFact['source']>[] {
    if (this.#enabled.size === 0) return NO_LAYERS;
    const facts = this.#files.get(this.#keyOf(file)) ?? NOTHING_KNOWN;
    const known = this.#layers.get(facts);
    if (known) return known;
    const painted = CODE_FACT_KINDS.filter((kind) => this.#enabled.has(kind));
    const layers = painted.map((kind) => layerOf(kind, facts.byKind.get(kind) ?? []));
    this.#layers.set(facts, layers);
    return layers;
  }

  toggle(kind: CodeLayerKind): void {
    const enabled = new Set(this.#enabled);
    if (!enabled.delete(kind)) enabled.add(kind);
    this.#paint(enabled);
  }

  disableLayers(): void {
    if (this.#enabled.size > 0) this.#paint(new Set());
  }

  /** Keeps the facts of these files alone. */
  retain(files: readonly string[]): void {
    const keys = new Set(files.map(this.#keyOf));
    for (const key of this.#files.keys()) {
      if (keys.has(key)) continue;
      this.#files.delete(key);
      this.#tell(key);
    }
  }

  dispose(): void {
    this.#listeners.clear();
    this.#files.clear();
  }

  #paint(enabled: ReadonlySet<CodeLayerKind>): void {
    this.#enabled = enabled;
    this.#layers = new WeakMap();
    this.#tell(null);
  }

  #tell(file: string | null): void {
    for (const listener of this.#listeners) listener(file);
  }
}

/** Old changes are faint, and so are small shares. What has no measure is painted evenly. */
function layerOf(kind: CodeLayerKind, facts: readonly CodeFact[]): CodeLayer<CodeFact['source']> {
  const counted = kind === 'failure' || kind === 'owner' ? facts.length : 100;
  const maximum = kind === 'churn' ? CHURN_DAYS : counted;
  return {
    kind,
    legend: { label: kind, minimum: 0, maximum },
    lines: facts.map(({ range, value, label, source }) => ({
      from: range.start.line + 1,
      to: range.end.line + 1,
      intensity: value === undefined ? 0.6 : value / 100,
      label,
      source,
    })),
  };
}
