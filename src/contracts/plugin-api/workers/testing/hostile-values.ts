/** What a careless check throws on or never comes back from. */
export function hostileValues(): unknown[] {
  const cycle: Record<string, unknown> = {};
  cycle['self'] = cycle;
  let deepList: unknown = [];
  let deepRecord: unknown = {};
  let doubling: unknown = [];
  for (let level = 0; level < 100_000; level += 1) {
    deepList = [deepList];
    deepRecord = { a: deepRecord };
    if (level < 50) doubling = [doubling, doubling];
  }
  const holes = [Object.assign([], { length: 2 }), Object.assign([], { length: 2 ** 32 - 1 })];
  const noText = [JSON.parse('{"toString":1,"valueOf":1}'), Object.create(null), Symbol('s')];
  const names = ['constructor', '__proto__', JSON.parse('{"__proto__":{"ok":true}}')];
  return [
    undefined,
    null,
    NaN,
    1n,
    () => {},
    [null],
    cycle,
    deepList,
    deepRecord,
    doubling,
    ...holes,
    ...noText,
    ...names,
  ];
}

/** The value with each hostile one in its own place, and in that of each member down to the given depth. */
export function* withHostileMembers(value: unknown, hostile: readonly unknown[], depth = 3): Generator {
  yield* hostile;
  if (depth === 0 || typeof value !== 'object' || value === null) return;
  for (const [key, member] of Object.entries(value).slice(0, Array.isArray(value) ? 2 : undefined)) {
    for (const changed of withHostileMembers(member, hostile, depth - 1)) {
      yield Array.isArray(value) ? value.with(Number(key), changed) : { ...value, [key]: changed };
    }
  }
}
