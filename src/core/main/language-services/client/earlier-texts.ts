import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { lspRange, type LspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import type { TextEdit } from '#core/shared/text/text-edits.ts';
import { MAX_EARLIER_TEXTS, MAX_EARLIER_UNITS } from '../limits.ts';
import { memberOf } from '../member-of.ts';

interface Version {
  readonly version: number;
  readonly text: string;
}

/** What turned a version into the next one. */
interface Step {
  readonly version: number;
  readonly change: TextEdit;
  readonly back: DocumentEdit;
}

/** Knows the texts that a server had of a document, for what it says about one of them. */
export class EarlierTexts {
  readonly #steps: Step[] = [];
  #units = 0;

  add(step: Step): void {
    this.#steps.push(step);
    this.#units += unitsOf(step);
    while (this.#steps.length > MAX_EARLIER_TEXTS || this.#units > MAX_EARLIER_UNITS) {
      this.#units -= unitsOf(this.#steps.shift()!);
    }
  }

  /** Null for a version that is too old, or never was. */
  textOf(version: number, now: Version): string | null {
    if (version === now.version) return now.text;
    let { text } = now;
    for (const { version: earlier, back } of this.#steps.toReversed()) {
      text = text.slice(0, back.start) + back.text + text.slice(back.end);
      if (earlier === version) return text;
    }
    return null;
  }

  /** Findings about a version, with their ranges in the present text. */
  carried(version: number, diagnostics: readonly unknown[]): readonly unknown[] {
    const first = this.#steps.findIndex((step) => step.version === version);
    if (first < 0) return diagnostics;
    const changes = this.#steps.slice(first).map(({ change }) => change);
    return diagnostics.map((diagnostic) => {
      const range = lspRange(memberOf(diagnostic, 'range'));
      return range ? { ...(diagnostic as object), range: changes.reduce(movedRange, range) } : diagnostic;
    });
  }
}

function unitsOf({ change, back }: Step): number {
  return change.newText.length + back.text.length;
}

/** Where a range of an earlier text is in the next one. */
function movedRange({ start, end }: LspRange, change: TextEdit): LspRange {
  const from = movedPosition(start, change, true);
  const to = movedPosition(end, change, false);
  return { start: from, end: isBefore(to, from) ? from : to };
}

/** What is typed right at a place stands before it if `follows`, and behind it otherwise. */
function movedPosition(
  place: LspPosition,
  { range: { start, end }, newText }: TextEdit,
  follows: boolean,
): LspPosition {
  if (isBefore(place, start) || (!follows && !isBefore(start, place))) return place;
  const lines = newText.split('\n');
  const last = { line: start.line + lines.length - 1, character: lines.at(-1)!.length };
  if (lines.length === 1) last.character += start.character;
  if (isBefore(place, end)) return follows && isBefore(start, place) ? last : start;
  return place.line === end.line
    ? { line: last.line, character: last.character + place.character - end.character }
    : { line: last.line + place.line - end.line, character: place.character };
}

function isBefore(one: LspPosition, other: LspPosition): boolean {
  return one.line < other.line || (one.line === other.line && one.character < other.character);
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
