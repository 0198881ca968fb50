import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { textLike, type Members, type Shaped } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';

export const CATALOGUE_ID = /^[a-z][a-z0-9-]{0,63}$/;
export const isCatalogueId = textLike(CATALOGUE_ID, 64);

const NO_ROWS = Object.freeze([]);

export interface CatalogueForm<Row extends Members> {
  /** Begins the message of every refusal. */
  readonly code: string;
  /** The whole message for a row that is no record, where it is not the code and "row". */
  readonly notRecord?: string;
  /** The members to keep, checked in this order. */
  readonly members: (row: Readonly<Record<string, unknown>>) => Row;
  /** Those that no two rows have in common. */
  readonly key: readonly (keyof Row & string)[];
}

/** Frozen copies of the product's rows. One bad row throws, and so refuses the composition and never a single launch. */
export function admitCatalogue<Row extends Members>(
  rows: readonly unknown[] | undefined,
  form: CatalogueForm<Row>,
): readonly Shaped<Row>[] {
  if (rows === undefined) return NO_ROWS;
  const keys = new Set<string>();
  const admitted = Array.from(rows, (row) => {
    if (!isRecord(row)) throw new Error(form.notRecord ?? `${form.code}: row`);
    const members = Object.entries(form.members(row)).map(([name, test]) => {
      if (!test(row[name])) throw new Error(`${form.code}: ${name}`);
      return [name, row[name]];
    });
    const key = form.key.map((name) => row[name]).join('\0');
    if (keys.has(key)) throw new Error(`${form.code}: duplicate`);
    keys.add(key);
    return Object.freeze(Object.fromEntries(members) as Shaped<Row>);
  });
  return Object.freeze(admitted);
}
