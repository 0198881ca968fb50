/** What the host writes into the two scripts that run before a page's own. */
export interface PageSetup {
  /** Only documents of this origin get a connection to the host. */
  readonly origin: string;
  /** The name of the one event by which the two scripts find each other. */
  readonly meeting: string;
  readonly port: number;
  readonly bridgeArguments: readonly string[];
}

/** The scripts also run in every frame and in a window's first empty document, and must do nothing there. */
export function isOwnDocument(setup: PageSetup): boolean {
  return window === window.top && location.origin === setup.origin;
}
