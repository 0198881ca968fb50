/** What the host writes into the two scripts that run before a page's own. */
export interface PageSetup {
  /** The name of the one event by which the two scripts find each other. */
  readonly meeting: string;
  readonly port: number;
  readonly bridgeArguments: readonly string[];
}

/**
 * The scripts also run in every frame and in a window's first empty document, and must do nothing there.
 * The host serves every document of a window's page itself, so any real address is one of its own.
 */
export function isOwnDocument(): boolean {
  return window === window.top && location.protocol === 'https:';
}
