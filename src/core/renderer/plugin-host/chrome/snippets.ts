/*
 * Offers the plugins' snippets as completions and inserts the chosen one with its fields.
 * `snippetSource` asks for the list at each request; on a choice, `applyTemplate` takes the
 * visiting order from `expandSnippetTemplate`, writes the fields in the editor's grammar and
 * passes along the function that restores the masked characters.
 */
import type { Completion, CompletionSource } from '@codemirror/autocomplete';
import type { SnippetTemplate } from '#contracts/plugin-api/packages/contributions/snippet-template.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { characterAbsentFrom, insertMaskedSnippet } from '../../workbench/editor/base/text/insert-snippet.ts';
import type { DeclaredSnippet } from './projections.ts';

export interface SnippetExpansion {
  readonly text: string;
  /** In the order in which the person visits them. */
  readonly selections: readonly { readonly anchor: number; readonly head: number }[];
}

export function expandSnippetTemplate({ text, stops }: SnippetTemplate, offset: number): SnippetExpansion {
  // `filter` makes a new array, so the sort leaves the template's own stops alone.
  const numbered = stops.filter(({ number }) => number !== 0).sort((first, second) => first.number - second.number);
  // Stop 0 is visited last wherever it stands; without one the caret ends behind the text.
  const last = stops.find(({ number }) => number === 0) ?? { from: text.length, to: text.length };
  return {
    text,
    selections: [...numbered, last].map(({ from, to }) => ({ anchor: offset + from, head: offset + to })),
  };
}

/** The editor has a grammar of its own, in which braces mean something and no field holds a line break. */
function applyTemplate(template: SnippetTemplate): Exclude<Completion['apply'], string | undefined> {
  return (view, completion, from, to) => {
    const { text, selections } = expandSnippetTemplate(template, 0);
    const opener = characterAbsentFrom(text);
    const closer = characterAbsentFrom(text + opener);
    const lineBreak = characterAbsentFrom(text + opener + closer);
    const plain = text.replaceAll('{', opener).replaceAll('}', closer);
    // Numbers follow the visiting order, but the text is written from left to right, hence the
    // sort after the numbering.
    const fields = selections
      .map((selection, index) => ({ ...selection, number: index + 1 }))
      .sort((first, second) => first.anchor - second.anchor || first.head - second.head);
    let masked = '';
    let at = 0;
    for (const { anchor, head, number } of fields) {
      // The text "for x in y" with stop 1 on "x" and stop 2 on "y" becomes "for ${1:x} in
      // ${2:y}${3:}".
      masked += `${plain.slice(at, anchor)}\${${number}:${plain.slice(anchor, head).replaceAll('\n', lineBreak)}}`;
      at = head;
    }
    const unmask = (part: string): string =>
      part.replaceAll(opener, '{').replaceAll(closer, '}').replaceAll(lineBreak, '\n');
    insertMaskedSnippet(view, masked + plain.slice(at), unmask, completion, from, to);
  };
}

/** Offers the snippets whose prefix begins like what stands before the caret. */
export function snippetSource(snippets: () => readonly DeclaredSnippet[]): CompletionSource {
  return (context) => {
    const offered = snippets();
    if (offered.length === 0) return null;
    // A prefix may hold signs, as "#if" does.
    const run = context.matchBefore(/\S+/);
    // If no prefix begins with the whole run, only its last word counts: after "(fo" the
    // completion replaces "fo" and leaves the bracket.
    const typed =
      run && offered.some(({ prefix }) => prefix.startsWith(run.text)) ? run : context.matchBefore(/[\p{L}\p{N}_]+/u);
    if (!typed && !context.explicit) return null;
    return {
      from: typed?.from ?? context.pos,
      options: offered.map(({ prefix, description = '', template }) => ({
        label: prefix,
        type: 'snippet',
        detail: resolveLocalizedText(description),
        apply: applyTemplate(template),
      })),
    };
  };
}
