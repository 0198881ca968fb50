/** Reading what came from outside, where "constructor" is a name like any other and a value may refuse to be text. */

/** The row of a table under a key that may be anything; nothing for a name that the table only inherits. */
export function ownRow<Row>(table: Readonly<Record<string, Row>>, key: unknown): Row | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}

const MAX_SHOWN_ELEMENTS = 256;

/** A value as text for a message. `String` throws for `{"toString": 1}`, and may never end for a list of lists. */
export function asText(value: unknown): string {
  if (Array.isArray(value) && (value.length > MAX_SHOWN_ELEMENTS || value.some(Array.isArray))) return '[list]';
  try {
    return String(value);
  } catch {
    return Array.isArray(value) ? '[list]' : '[record]';
  }
}

/** Joins the families of a table, each a record of rows. A name that two of them have is a fault of the program. */
export function joinFamilies<Row>(
  families: Readonly<Record<string, Readonly<Record<string, Row>>>>,
): Readonly<Record<string, Row>> {
  const table: Record<string, Row> = Object.create(null);
  for (const [name, row] of Object.values(families).flatMap((family) => Object.entries(family))) {
    if (name in table) throw new Error(`Two families have a row for ${name}`);
    table[name] = row;
  }
  return Object.freeze(table);
}

/** A frozen table with the keys of another and nothing inherited; a row mapped to nothing is left out. */
export function mapRows<Row, Mapped>(
  table: Readonly<Record<string, Row>>,
  map: (row: Row, name: string) => Mapped | undefined,
): Readonly<Record<string, Mapped>> {
  const mapped: Record<string, Mapped> = Object.create(null);
  for (const [name, row] of Object.entries(table)) {
    const value = map(row, name);
    if (value !== undefined) mapped[name] = value;
  }
  return Object.freeze(mapped);
}

/** The type of the table that `joinFamilies` makes of these families. */
export type JoinedFamilies<Families> = {
  [Name in keyof Families]: (family: Families[Name]) => void;
}[keyof Families] extends (all: infer Joined) => void
  ? Joined
  : never;
