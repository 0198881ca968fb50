/*
 * Holds the peek that is open and replaces it when another is shown. Locations are grouped by file
 * first; if no group results, a notice appears and no session is made. A session reports its own
 * end through a callback, which clears the reference here.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CodeContext } from '../../code/contract.ts';
import { groupLocations } from '../locations.ts';
import type { PeekDocuments } from './peek-documents.ts';
import { PeekSession, type PeekRequest } from './peek-session.ts';

/** A window has at most one peek open. */
export class PeekController {
  readonly #context: CodeContext;
  readonly #documents: PeekDocuments;
  #session: PeekSession | null = null;

  constructor(context: CodeContext, documents: PeekDocuments) {
    this.#context = context;
    this.#documents = documents;
  }

  get current(): Pick<PeekSession, 'root' | 'preview'> | null {
    return this.#session;
  }

  show(request: PeekRequest): void {
    this.close();
    const groups = groupLocations(request.locations, this.#context.host.platform);
    if (groups.length === 0) return this.#context.notify(t('navigation.nonFileLocation'), true);
    // The callback compares identities, so that an old session ending late can't clear the one
    // that replaced it.
    const session: PeekSession = new PeekSession(this.#context, this.#documents, request, groups, () => {
      if (this.#session === session) this.#session = null;
    });
    this.#session = session;
  }

  /** Leaves the focus alone. Answers whether a peek was open. */
  close(): boolean {
    // Read before ending, because the end callback may set the field to null and the answer would
    // be lost.
    const session = this.#session;
    session?.end(false);
    return session !== null;
  }

  closeFor(filePath: string): void {
    if (this.#session && this.#context.paths.isSame(this.#session.request.sourcePath, filePath)) this.close();
  }

  refreshLabels(): void {
    this.#session?.refreshLabels();
  }
}
