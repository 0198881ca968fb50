/**
 * The text over which every digest of a plugin declaration is taken (RFC 8785). A member without a value is dropped,
 * so that an optional member added later changes no older digest; `canonicalJson2` keeps such members.
 * It sets no depth limit: pass only values that a validator has bounded.
 */
export function canonicalJson(value: unknown): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  const record = value as Readonly<Record<string, unknown>>;
  const members = Object.keys(record)
    .filter((key) => record[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(record[key])}`);
  return `{${members.join(',')}}`;
}
