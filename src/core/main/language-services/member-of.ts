/** The member of a value from a server, some levels down; nothing where the way leads through anything but objects. */
export function memberOf(value: unknown, ...names: readonly string[]): unknown {
  let member = value;
  for (const name of names)
    member = typeof member === 'object' && member !== null ? (member as Record<string, unknown>)[name] : undefined;
  return member;
}
