/** What the codec does, apart from its process. */
export function quorvaneCodec(operation: string, text: string): { facts: Record<string, number>; text: string } {
  const value = JSON.parse(text);
  if (operation === 'discover') {
    return { facts: { port: value.port, tokenBytes: value.token.length }, text: value.token };
  }
  if (operation === 'bind') {
    // The references are JSON within the JSON, and none at all count as an empty list. A primary
    // "a" with '["a","b"]' leaves ["b"].
    const references = JSON.parse(value.references ?? '[]').filter((name: string) => name !== value.primary);
    return { facts: {}, text: JSON.stringify({ primary: value.primary, references }) };
  }
  // An input of { text: 'tide' } becomes "text=tide", and a missing one an empty text.
  if (operation === 'query') return { facts: {}, text: new URLSearchParams(value.input ?? {}).toString() };
  return { facts: {}, text: JSON.stringify(value) };
}
