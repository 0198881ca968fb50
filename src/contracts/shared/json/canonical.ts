/**
 * JSON data as one deterministic line: members sorted by key in UTF-16 order, no blanks, every
 * member kept. Equal data gives equal text, so digests of it can be compared.
 */
export function canonicalJson2(value: unknown): string {
  if (typeof value !== 'object' || value === null || JSON.isRawJSON(value)) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(canonicalJson2).join(',')}]`;
  const record = value as Readonly<Record<string, unknown>>;
  const members = Object.keys(record)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson2(record[key])}`);
  return `{${members.join(',')}}`;
}
