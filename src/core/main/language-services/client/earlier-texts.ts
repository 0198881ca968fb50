import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import { MAX_EARLIER_TEXTS, MAX_EARLIER_UNITS } from '../limits.ts';
import { memberOf } from '../member-of.ts';

/** Brings back the texts that a server had of a document, for edits that it makes for one of them. */
export class EarlierTexts {
  readonly #steps: { readonly version: number; readonly back: DocumentEdit }[] = [];
  #units = 0;

  /** Notes how the text of a version comes back from the next one. */
  add(version: number, back: DocumentEdit): void {
    this.#steps.push({ version, back });
    this.#units += back.text.length;
    while (this.#steps.length > MAX_EARLIER_TEXTS || this.#units > MAX_EARLIER_UNITS) {
      this.#units -= this.#steps.shift()!.back.text.length;
    }
  }

  /** Null for a version that is too old, or never was. */
  textOf(version: number, now: { readonly version: number; readonly text: string }): string | null {
    if (version === now.version) return now.text;
    let { text } = now;
    for (const { version: earlier, back } of this.#steps.toReversed()) {
      text = text.slice(0, back.start) + back.text + text.slice(back.end);
      if (earlier === version) return text;
    }
    return null;
  }
}

/** The documents whose text a workspace edit changes, each with the version that it names. */
export function documentsOfEdit(edit: unknown): readonly { readonly uri: string; readonly version: number | null }[] {
  const changes = memberOf(edit, 'changes');
  const documentChanges = memberOf(edit, 'documentChanges');
  const named = Array.isArray(documentChanges)
    ? documentChanges.map((change) => memberOf(change, 'textDocument'))
    : Object.keys(isPlainRecord(changes) ? changes : {}).map((uri) => ({ uri }));
  return named.flatMap((document) => {
    const [uri, version] = [memberOf(document, 'uri'), memberOf(document, 'version')];
    return typeof uri === 'string' ? [{ uri, version: typeof version === 'number' ? version : null }] : [];
  });
}
