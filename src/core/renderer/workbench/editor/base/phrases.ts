import { EditorState, type Extension, type StateEffect } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';

/** Given other phrases, even equal ones, the editor is drawn anew and all its view plugins start over. */
const byLanguage = new Map<string, Extension>();

/** The texts of the editor component itself, mostly for screen readers, in the person's language. */
export function phrases(): Extension {
  const known = byLanguage.get(currentLanguage()) ?? translatedPhrases();
  byLanguage.set(currentLanguage(), known);
  return known;
}

/**
 * Applies changed features and keeps the place of reading. Drawn anew for other phrases, the view only guesses the
 * heights of its lines at first, and scrolls once it has measured them.
 */
export function updateFeatures(view: EditorView, effects: readonly StateEffect<unknown>[]): void {
  const update = view.state.update({ effects });
  const drawnAnew = update.state.facet(EditorState.phrases) !== view.state.facet(EditorState.phrases);
  // A hidden editor reads as scrolled to the top. The browser brings its position back by itself.
  const place = drawnAnew && view.scrollDOM.clientHeight > 0 ? view.scrollSnapshot() : null;
  view.dispatch(update);
  if (place) view.dispatch({ effects: place });
}

function translatedPhrases(): Extension {
  return [
    EditorView.contentAttributes.of({ 'aria-label': t('editor.content'), tabindex: '0' }),
    EditorState.phrases.of({
      Completions: t('editor.phrases.completions'),
      'Control character': t('editor.phrases.controlCharacter'),
      'Fold line': t('editor.phrases.foldLine'),
      'Unfold line': t('editor.phrases.unfoldLine'),
      'Folded lines': t('editor.phrases.foldedLines'),
      'Unfolded lines': t('editor.phrases.unfoldedLines'),
      to: t('editor.phrases.to'),
      'Selection deleted': t('editor.phrases.selectionDeleted'),
      'current match': t('editor.phrases.currentMatch'),
      'on line': t('editor.phrases.onLine'),
      'replaced match on line $': t('editor.phrases.replacedMatch'),
      'replaced $ matches': t('editor.phrases.replacedMatches'),
    }),
  ];
}
