/** What the host writes into the two scripts that run before a page's own. */
export interface PageSetup {
  /** The name of the one event by which the two scripts find each other. */
  readonly meeting: string;
  readonly port: number;
  readonly bridgeArguments: readonly string[];
}

/** The same for a hidden page or a view. */
export interface IsolatedSetup extends Omit<PageSetup, 'port'> {
  /** That of the page that a session serves; null in a view of the network. */
  readonly origin: string | null;
  readonly isView: boolean;
}

export interface HiddenSetup extends IsolatedSetup {
  readonly port: number;
  readonly token: string;
}

/** Whether this is the document of a hidden page or of a view itself, and not a frame inside it. */
export function isOutermost({ isView }: IsolatedSetup): boolean {
  return isView ? window !== window.top && window.parent === window.top : window === window.top;
}

/** Whether this document is the one that gets ports and a bridge. */
export function isIsolatedDocument(setup: IsolatedSetup): boolean {
  return isOutermost(setup) && location.origin === setup.origin;
}

/**
 * The scripts also run in every frame and in a window's first empty document, and must do nothing there.
 * The host serves every document of a window's page itself, so any real address is one of its own.
 */
export function isOwnDocument(): boolean {
  return window === window.top && location.protocol === 'https:';
}
