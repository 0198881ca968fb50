/**
 * The rows that packages declare, admitted one by one: a faulty row blocks only what it declares. During an update two
 * generations of a package are held side by side.
 */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export const LIMIT_KEY = '#limit';

/** What a declaration gives as its name; the empty text for anything but a text. */
export function declaredText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export interface LoadSummary<Rejection> {
  readonly pluginId: string;
  readonly generation: number;
  readonly admitted: number;
  readonly duplicates: number;
  readonly rejected: readonly Rejection[];
}

export class GenerationTable<Row, Rejection extends { readonly code: string }> {
  readonly generation: number;
  readonly admitted = new Map<string, Row>();
  readonly rejected = new Map<string, Rejection>();
  duplicates = 0;
  readonly #codes: readonly string[];

  /** A key keeps the rejection that comes first in `codes`, whose first is that of an ambiguous key. */
  constructor(generation: unknown, codes: readonly string[]) {
    this.generation = isWholeNumber(generation) ? generation : 0;
    this.#codes = codes;
  }

  /** It never removes a row that was admitted under the key. */
  reject(key: string, rejection: Rejection): void {
    const held = this.rejected.get(key);
    if (!held || this.#rejectionRank(rejection) < this.#rejectionRank(held)) {
      this.rejected.set(key, Object.freeze(rejection));
    }
  }

  /** `conflict` answers the rejection of a key that two different rows claim, and null for a mere repeat. */
  admit(key: string, row: Row, conflict: (held: Row) => Rejection | null): void {
    const rejection = this.rejected.get(key);
    if (rejection && this.#rejectionRank(rejection) === 0) return;
    const held = this.admitted.get(key);
    const ambiguity = held && conflict(held);
    if (!held) this.admitted.set(key, row);
    else if (!ambiguity) this.duplicates += 1;
    else {
      this.admitted.delete(key);
      this.reject(key, ambiguity);
    }
  }

  summary(pluginId: string): LoadSummary<Rejection> {
    const { generation, admitted, duplicates, rejected } = this;
    return Object.freeze({ pluginId, generation, admitted: admitted.size, duplicates, rejected: listOfRows(rejected) });
  }

  #rejectionRank({ code }: Rejection): number {
    return this.#codes.indexOf(code);
  }
}

export function listOfRows<Row>(rows: ReadonlyMap<string, Row> | undefined): readonly Row[] {
  return Object.freeze([...(rows?.values() ?? [])]);
}

export class PackageGenerations<Table extends { readonly generation: number; readonly admitted: { size: number } }> {
  readonly packages = new Map<string, Map<number, Table>>();
  readonly #retained: number;

  constructor(retained: number) {
    this.#retained = retained;
  }

  /** The highest generations stay, which need not include this one. */
  hold(pluginId: string, table: Table): void {
    const tables = this.packages.get(pluginId) ?? new Map<number, Table>();
    this.packages.set(pluginId, tables.set(table.generation, table));
    if (tables.size > this.#retained) tables.delete(Math.min(...tables.keys()));
  }

  liveGeneration(pluginId: string): number | null {
    const tables = this.packages.get(pluginId);
    return tables ? Math.max(...tables.keys()) : null;
  }

  /** The newest, unless one is asked for. */
  tableOf(pluginId: string, generation?: number): Table | undefined {
    return this.packages.get(pluginId)?.get(generation ?? this.liveGeneration(pluginId) ?? 0);
  }

  /** One generation, or all. Answers how many admitted rows went. */
  revoke(pluginId: string, generation?: number): number {
    const tables = this.packages.get(pluginId);
    let dropped = 0;
    for (const table of tables?.values() ?? []) {
      if (generation !== undefined && generation !== table.generation) continue;
      dropped += table.admitted.size;
      tables?.delete(table.generation);
    }
    if (tables?.size === 0) this.packages.delete(pluginId);
    return dropped;
  }
}
