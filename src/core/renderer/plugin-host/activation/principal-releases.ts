/** More than a window admits between two releases of one principal. */
export const MAX_TRACKED_PRINCIPAL_RELEASES = 1024;

/** Releases each principal once, however many paths of an activation ask for it. A failed release may be tried again. */
export class PluginPrincipalReleases<Result = void> {
  readonly #release: (principal: string) => Promise<Result>;
  readonly #results = new Map<string, Promise<Result>>();

  constructor(release: (principal: string) => Promise<Result>) {
    this.#release = release;
  }

  once(principal: string): () => Promise<Result> {
    return () => this.#results.get(principal) ?? this.#start(principal);
  }

  #start(principal: string): Promise<Result> {
    const results = this.#results;
    const result = Promise.try(this.#release, principal);
    results.set(principal, result);
    result.catch(() => results.get(principal) === result && results.delete(principal));
    if (results.size > MAX_TRACKED_PRINCIPAL_RELEASES) results.delete(results.keys().next().value as string);
    return result;
  }
}
