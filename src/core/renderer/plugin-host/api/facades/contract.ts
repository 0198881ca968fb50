/** Fails with the text that a facade's maker chose for a package that is not the product's. */
export type Refuse = () => never;

export function refusing(text: string): Refuse {
  return () => {
    throw new Error(text);
  };
}

/** For a request that ends something: it mostly fails because that has ended already, and nobody waits for it. */
export function endQuietly(end: () => unknown): Promise<void> {
  return Promise.try(end).then(
    () => undefined,
    () => undefined,
  );
}

type Present<Members> = { [Name in keyof Members]?: Exclude<Members[Name], undefined> };

/** A deep copy of those of the named members that are there. The wire keeps absent apart from undefined. */
export function presentMembers<Members extends object, Name extends keyof Members>(
  members: Members,
  names: readonly Name[],
): Present<Pick<Members, Name>> {
  const present = names.filter((name) => members[name] !== undefined);
  return structuredClone(Object.fromEntries(present.map((name) => [name, members[name]]))) as Present<
    Pick<Members, Name>
  >;
}
