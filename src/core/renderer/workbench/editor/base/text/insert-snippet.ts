import { pickedCompletion, snippet, type Completion } from '@codemirror/autocomplete';
import type { ChangeSpec, Transaction } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** A numbered field, which is passed whole, or a brace behind a backslash. */
const FIELD_OR_ESCAPE = /[#$]\{\d+(?::[^{}]*)?\}|\\([{}])/g;
const FIRST_PRIVATE_CHARACTER = 0xe000;

/** A text as the part of a template that inserts just this text. */
export function escapeSnippetText(text: string): string {
  return text.replaceAll(/[{}]/g, '\\$&');
}

/**
 * Puts a template in the editor component's snippet syntax in the place of a stretch. Use it instead of the component's
 * `snippet`, which misplaces a field that follows several escaped braces on its line, or throws: here the braces pass
 * through it as other characters.
 */
export function insertSnippet(
  view: EditorView,
  template: string,
  completion: Completion | null,
  from: number,
  to: number,
): void {
  const opener = characterAbsentFrom(template);
  const closer = characterAbsentFrom(template + opener);
  const masked = template.replaceAll(FIELD_OR_ESCAPE, (whole, brace: string | undefined) => {
    if (brace === undefined) return whole;
    return brace === '{' ? opener : closer;
  });
  const unmask = (text: string): string => text.replaceAll(opener, '{').replaceAll(closer, '}');
  insertMaskedSnippet(view, masked, unmask, completion, from, to);
}

/** For a template in which single characters stand in for those that the component can't take; `unmask` puts them back. */
export function insertMaskedSnippet(
  view: EditorView,
  masked: string,
  unmask: (text: string) => string,
  completion: Completion | null,
  from: number,
  to: number,
): void {
  const dispatch = ({ changes: made, selection, effects }: Transaction): void => {
    const changes: ChangeSpec[] = [];
    made.iterChanges((start, end, _newStart, _newEnd, text) => {
      changes.push({ from: start, to: end, insert: unmask(text.toString()) });
    });
    view.dispatch({
      changes,
      effects,
      selection: selection ?? { anchor: made.mapPos(to, 1) },
      annotations: completion ? [pickedCompletion.of(completion)] : [],
      userEvent: 'input.complete',
      scrollIntoView: true,
    });
  };
  snippet(masked)({ state: view.state, dispatch }, completion, from, to);
}

export function characterAbsentFrom(text: string): string {
  let code = FIRST_PRIVATE_CHARACTER;
  while (text.includes(String.fromCharCode(code))) code++;
  return String.fromCharCode(code);
}
