/*
 * Keeps one session for each partition and answers requests for the registered schemes. The scheme
 * names go into one set that the sessions share, and registration ends once it is fixed. A request
 * passes the session's filter first and then goes to the one handler of its scheme; the host's own
 * fetches take the same road.
 */
import type { SchemeRequest, SchemeResponse, Session } from '#contracts/shared/shell/index.ts';

type Handler = (request: SchemeRequest) => Promise<SchemeResponse>;

/**
 * Lower case only, because handlers are looked up by exact text: «app-2» passes, «App» and «2app»
 * don't.
 */
const SCHEME_NAME = /^[a-z][a-z\d-]*$/;
const NOT_FOUND: SchemeResponse = { status: 404, headers: {} };
/** Stands for the host itself where a filter is told who asks. */
const NO_PAGE = 0;

/** The own schemes, and the sessions by their partitions. */
export class Sessions {
  /**
   * Handed to the sessions by reference, so a name registered later counts in sessions that exist
   * already.
   */
  readonly #schemes = new Set<string>();
  readonly #sessions = new Map<string, ShellSession>();
  #isFixed = false;

  register(names: readonly string[]): void {
    if (this.#isFixed) throw new Error('Schemes can be registered only before the shell is ready');
    for (const name of names) {
      if (!SCHEME_NAME.test(name)) throw new TypeError(`«${name}» can't name a scheme`);
      this.#schemes.add(name);
    }
  }

  /** No further scheme can be registered. */
  fix(): void {
    this.#isFixed = true;
  }

  get(partition: string): ShellSession {
    const known = this.#sessions.get(partition);
    if (known) return known;
    const session: ShellSession = new ShellSession(partition, this.#schemes, () => {
      // A second release of an old session must not remove the newer one that has taken its
      // partition.
      if (this.#sessions.get(partition) === session) this.#sessions.delete(partition);
    });
    this.#sessions.set(partition, session);
    return session;
  }
}

export class ShellSession implements Session {
  readonly partition: string;
  readonly #schemes: ReadonlySet<string>;
  readonly #released: () => void;
  readonly #handlers = new Map<string, Handler>();
  /**
   * Until a filter is set, every address is allowed; a later filter replaces the earlier one.
   */
  #allows: (url: string, pageId: number) => boolean = () => true;

  constructor(partition: string, schemes: ReadonlySet<string>, released: () => void) {
    this.partition = partition;
    this.#schemes = schemes;
    this.#released = released;
  }

  serve(scheme: string, handler: Handler): void {
    if (!this.#schemes.has(scheme)) throw new Error(`The scheme «${scheme}» is not registered`);
    if (this.#handlers.has(scheme)) throw new Error(`The scheme «${scheme}» has a handler already`);
    this.#handlers.set(scheme, handler);
  }

  filter(allows: (url: string, pageId: number) => boolean): void {
    this.#allows = allows;
  }

  async fetch(url: string): Promise<SchemeResponse> {
    // A failing handler gives a 404 here too; only a refusal, which is null, makes this throw.
    const response = await this.answer({ url, method: 'GET' }, NO_PAGE);
    if (!response) throw new Error(`${url} is refused`);
    return response;
  }

  release(): void {
    this.#handlers.clear();
    this.#released();
  }

  /** The answer to a page's request, or null for one that is refused. */
  async answer(request: SchemeRequest, pageId: number): Promise<SchemeResponse | null> {
    try {
      if (!this.#allows(request.url, pageId)) return null;
      const handler = this.#handlers.get(request.url.slice(0, request.url.indexOf(':')));
      // Without this await, a handler's rejection would escape the catch below.
      return handler ? await handler(request) : null;
    } catch (error) {
      console.error(`[shell] a request of «${this.partition}» failed:`, error);
      return NOT_FOUND;
    }
  }
}
