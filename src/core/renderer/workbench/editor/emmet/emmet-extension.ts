/*
 * Puts Emmet into an editor: a completion source that previews an expansion, and a Tab key that
 * inserts it if the settings say so. Both ask `emmetAbbreviationAt` for the abbreviation,
 * `expandEmmet` for its template and `insertSnippet` to replace the text. The profile placed in
 * `emmetDocument` switches them on, and they find nothing until `loadEmmet` has finished.
 */
import {
  acceptCompletion,
  completionStatus,
  selectedCompletion,
  type CompletionContext,
  type CompletionResult,
} from '@codemirror/autocomplete';
import { indentUnit } from '@codemirror/language';
import { EditorState, Prec, type Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { insertSnippet } from '../base/text/insert-snippet.ts';
import type { EditorContext } from '../contract.ts';
import { emmetAbbreviationAt, isNoise } from './abbreviation.ts';
import { expandEmmet, loadedEmmet, loadEmmet } from './expander.ts';
import { emmetDocument, emmetDocumentFor, isEmmetExcluded } from './profile.ts';

/**
 * Also part of the class name `cm-completionIcon-emmet` in the theme below, so the two have to
 * change together.
 */
export const EMMET_COMPLETION_TYPE = 'emmet';

/** Offers what an abbreviation in markup or a style sheet stands for, and expands it with Tab if the person wants that. */
export function emmetExtensions({ largeFile, fileName, settings }: EditorContext): Extension {
  const profile = largeFile ? undefined : emmetDocumentFor(fileName);
  // Without the facet's value `emmetDocument` is null, which turns off the tag commands for this
  // editor as well.
  if (!profile || isEmmetExcluded(profile, settings.emmetExcludeLanguages)) return [];
  // Not awaited, so the editor opens without delay.
  loadEmmet().catch((error: unknown) => console.error('[editor] Emmet unavailable', error));
  return [emmetDocument.of(profile), suggestions, settings.emmetTriggerExpansionOnTab ? expandOnTab : []];
}

const completionData = [{ autocomplete: emmetSuggestion }];

const suggestions: Extension = [
  EditorState.languageData.of(() => completionData),
  EditorView.baseTheme({
    '.cm-emmet-preview': {
      maxWidth: '520px',
      maxHeight: '320px',
      overflow: 'auto',
      fontFamily: 'var(--editor-font-family)',
      fontSize: 'var(--font-size-sm)',
      whiteSpace: 'pre',
    },
    '.cm-completionIcon-emmet::after': { content: "'‹›'" },
  }),
];

/** Above indenting, and below the way through a snippet's fields. */
const expandOnTab = Prec.high(keymap.of([{ key: 'Tab', run: expandEmmetAbbreviationOnTab }]));

function emmetSuggestion({ state, pos }: CompletionContext): CompletionResult | null {
  const found = emmetAbbreviationAt(state, pos);
  const expansion = found && expandEmmet(found.abbreviation, found.scope);
  if (!found || !expansion || isNoise(found.abbreviation, found.scope, expansion)) return null;
  // Only the preview gets its tabs replaced; the template goes to `insertSnippet` as it is.
  const preview = expansion.preview.replaceAll('\t', state.facet(indentUnit));
  // With `filter` off, CodeMirror doesn't match the label against the typed text, and without
  // `validFor` it asks this source again after further typing.
  return {
    from: found.from,
    to: found.to,
    filter: false,
    options: [
      {
        label: found.abbreviation,
        detail: t('emmet.abbreviation'),
        type: EMMET_COMPLETION_TYPE,
        info: () => element('div', { class: 'cm-emmet-preview' }, preview),
        apply: (view, completion, from, to) => insertSnippet(view, expansion.template, completion, from, to),
      },
    ],
  };
}

/**
 * False hands Tab on to the next binding, such as indenting.
 */
function expandEmmetAbbreviationOnTab(view: EditorView): boolean {
  const { state } = view;
  if (!loadedEmmet() || state.readOnly) return false;
  if (completionStatus(state) === 'active') {
    // With another kind of completion selected, Tab must not expand the text behind the list's
    // back.
    if (selectedCompletion(state)?.type !== EMMET_COMPLETION_TYPE) return false;
    // A list that has only just opened accepts nothing.
    if (acceptCompletion(view)) return true;
  }
  const { ranges, main } = state.selection;
  // A cursor inside a word doesn't expand: in `ul|x` the `x` would be left stuck to the result. At
  // the end of the document the slice is empty and passes.
  if (ranges.length > 1 || !main.empty || /[\p{L}\p{N}_$-]/u.test(state.sliceDoc(main.head, main.head + 1))) {
    return false;
  }
  const found = emmetAbbreviationAt(state, main.head);
  const expansion = found && expandEmmet(found.abbreviation, found.scope);
  // `isNoise` isn't asked here, so `unknown` is never suggested but still becomes a tag with Tab.
  if (!found || !expansion) return false;
  insertSnippet(
    view,
    expansion.template,
    { label: found.abbreviation, type: EMMET_COMPLETION_TYPE },
    found.from,
    found.to,
  );
  return true;
}
