import type { Text } from '@codemirror/state';
import type { Tab } from '../../workbench/tabs/contract.ts';

interface SavedText extends Pick<Tab, 'encoding' | 'eol'> {
  readonly text: Text;
  /** Of the file that holds the text; null for a document without one. */
  readonly revision: string | null;
}

/** What the files of edited documents hold, so that undoing all edits leaves nothing to save. */
export class SavedTexts {
  readonly #baseRevision: (tabId: string) => string | null;
  readonly #texts = new WeakMap<Tab, SavedText>();

  constructor(baseRevision: (tabId: string) => string | null) {
    this.#baseRevision = baseRevision;
  }

  /** Whether an edit brought back what the file holds. Wants to know of every edit before the tab is marked. */
  isBack(tab: Tab, before: Text, now: Text): boolean {
    const { diskState = 'in-sync', encoding, eol, filePath } = tab;
    const revision = this.#baseRevision(tab.id);
    if (!tab.dirty) this.#texts.set(tab, { text: before, revision, encoding, eol });
    const saved = this.#texts.get(tab);
    if (!saved || diskState !== 'in-sync' || (filePath !== undefined && revision === null)) return false;
    if (saved.revision !== revision || saved.encoding !== encoding || saved.eol !== eol) return false;
    return saved.text.eq(now);
  }

  /** The file is about to hold another text. */
  forget(tab: Tab): void {
    this.#texts.delete(tab);
  }
}
