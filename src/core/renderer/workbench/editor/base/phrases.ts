import { EditorState, type Extension } from '@codemirror/state';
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
