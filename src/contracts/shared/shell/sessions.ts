export interface SchemeRequest {
  /** In the scheme's own form, such as "vorn-plugin-container://host/path". */
  readonly url: string;
  readonly method: string;
}

export interface SchemeResponse {
  readonly status: number;
  /** They reach the page as written, but for the addresses of own schemes in a policy, which are translated. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: Uint8Array;
}

/**
 * What the isolated pages of one partition may ask for: nothing but what a handler here serves. They are always refused
 * every permission and download, have no spell checker and no cache, and share no storage, not even with one another.
 */
export interface Session {
  readonly partition: string;
  /** The one handler of a registered scheme. One that fails counts as having answered 404. */
  serve(scheme: string, handler: (request: SchemeRequest) => Promise<SchemeResponse>): void;
  /** Asked first about every address that a page or its workers ask for; false ends the request with a network error. */
  filter(allows: (url: string, pageId: number) => boolean): void;
  /** What a page would get, for probes. Rejects where the page would get a network error. */
  fetch(url: string): Promise<SchemeResponse>;
  /** Serves nothing from now on; the partition's name answers a new session. */
  release(): void;
}
