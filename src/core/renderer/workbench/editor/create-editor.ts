/*
 * Builds the CodeMirror view of one document and returns the handle by which its owner drives it.
 * Settings, theme, file name and detected indentation are variables shared by the functions inside
 * `createEditor`: a setter assigns its variable first, then dispatches an effect that rebuilds the
 * extensions made from it. The language arrives separately, through a controller that fills a
 * compartment left empty at the start. Text changes go out through update listeners, marked as
 * external or not. A large file gets the same frame without completion, colouring and parsing.
 */
import './highlight/code.css';
import { acceptCompletion, autocompletion, completionKeymap } from '@codemirror/autocomplete';
import { defaultKeymap, history, historyKeymap, indentWithTab, redo } from '@codemirror/commands';
import { indentOnInput } from '@codemirror/language';
import { Compartment, EditorState, Prec, Transaction, type Extension } from '@codemirror/state';
import {
  crosshairCursor,
  dropCursor,
  EditorView,
  highlightSpecialChars,
  keymap,
  rectangularSelection,
} from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type {
  DetectedIndent,
  EditorContext,
  EditorFeature,
  EditorHandle,
  EditorOptions,
  EditorServices,
  EditorSettings,
  EditorTheme,
} from './contract.ts';
import { completeAtOnceKeys } from './base/complete-at-once.ts';
import { appearance, cursor, lineHighlight, lineNumberGutter, whitespace, wrapping } from './base/appearance.ts';
import { documentHighlightField, setDocumentHighlights } from './base/document-highlights.ts';
import { EditorDocument, externalRevision } from './base/editor-document.ts';
import {
  autoClosingBrackets,
  FeatureSlots,
  indentation,
  matchingBrackets,
  occurrences,
  tabWidth,
} from './base/features.ts';
import { indentInEffect } from './base/text/indentation.ts';
import { hiddenScroll } from './base/hidden-scroll.ts';
import { EditorLanguageController } from './base/language-controller.ts';
import { COMPLETE_WHILE_TYPING_UNITS } from './base/limits.ts';
import { lineBreaks, noOddBreaks, setOddBreaks } from './base/text/line-breaks.ts';
import { typeAtManyCursors } from './base/text/many-cursors.ts';
import { pastedText } from './base/pasted-text.ts';
import { typeAboveBlocks } from './base/typing-above-blocks.ts';
import { navigation } from './base/navigation.ts';
import { phrases, updateFeatures } from './base/phrases.ts';
import { reportCursor, reportScroll } from './base/reports.ts';
import { rulers } from './base/rulers.ts';
import { textRevisions } from './base/text/text-marks.ts';
import { EditorDiagnostics, editorDiagnosticsField } from './diagnostics/editor-diagnostics.ts';
import { emmetExtensions } from './emmet/emmet-extension.ts';
import { folding } from './folding/folding-extension.ts';
import { bracketPairsInCode } from './guides/bracket-pairs.ts';
import { indentGuides } from './guides/indent-guides.ts';
import { codeColours } from './highlight/colour-view.ts';
import { parseToView } from './highlight/parse-to-view.ts';
import { minimap, refreshMinimapColors } from './minimap/minimap.ts';
import { searchExtension } from './search/search-extension.ts';
import { smartSelectionExtension } from './selection/smart-selection.ts';

/**
 * The features that follow the settings, in the order in which their keys and marks take precedence.
 * A new feature of the editor gets its line here.
 */
const features: readonly EditorFeature[] = [
  autoClosingBrackets,
  appearance,
  wrapping,
  lineNumberGutter,
  folding,
  whitespace,
  cursor,
  lineHighlight,
  occurrences,
  matchingBrackets,
  bracketPairsInCode,
  indentGuides,
  rulers,
  minimap,
  emmetExtensions,
  phrases,
  tabWidth,
  indentation,
];

/** Makes the code editor of one document. */
export function createEditor(options: EditorOptions, services: EditorServices): EditorHandle {
  const { largeFile } = options;
  const slots = new FeatureSlots(features);
  // Language and plugin extensions each have a compartment, so either can be replaced while the
  // text, selection and undo history of the state stay.
  const language = new Compartment();
  const plugins = new Compartment();
  let { settings, theme, fileName } = options;
  // Null until `setDetectedIndent` is called; `indentInEffect` weighs it against the settings.
  let detected: DetectedIndent | null = null;
  let languageName = '';
  let alive = true;

  // A function, not a value: it reads the variables afresh, so a setter must assign before calling
  // it.
  const context = (): EditorContext => ({
    settings,
    theme,
    fileName,
    largeFile,
    indent: indentInEffect(settings, detected),
  });
  // Takes a getter because `view` is declared only in the next statement, and reading it any
  // earlier would throw. The view's first update listener, at the highest precedence, calls
  // `invalidate` before `onDocChanged` runs, so a callback that reads the document at once comes
  // after it.
  const document = new EditorDocument(() => view);
  const view: EditorView = new EditorView({
    parent: options.parent,
    state: EditorState.create({
      doc: options.doc,
      extensions: [
        Prec.highest(EditorView.updateListener.of((update) => document.invalidate(update.state.doc))),
        textRevisions,
        options.languageExtensions ?? [],
        plugins.of(options.pluginExtensions ?? []),
        navigation(options),
        searchExtension(),
        smartSelectionExtension(),
        slots.install(context()),
        language.of([]),
        editing(options),
        lineBreaks(options.oddBreaks),
        documentHighlightField,
        editorDiagnosticsField,
        hiddenScroll,
        reportChanges(options),
        reportCursor(options.onCursor),
        options.onScroll ? reportScroll(options.onScroll) : [],
      ],
    }),
  });

  const diagnostics = new EditorDiagnostics(view);
  // Stores the name before calling out, so a callback that reads `languageName` from the handle
  // finds the new one.
  const reportLanguage = (name: string, plain: boolean): void => {
    languageName = name;
    options.onLanguage?.(name, plain);
  };
  const languages = new EditorLanguageController({
    services,
    largeFile,
    // Turns false with `destroy`, so an answer that comes late can be told from one still wanted.
    current: () => alive,
    label: reportLanguage,
    // Replaces the whole content of the language compartment; nothing is added to what an earlier
    // language left there.
    publish: (extensions) => view.dispatch({ effects: language.reconfigure(extensions) }),
  });
  // Runs before the handle is returned, so `onLanguage` must not rely on the caller having it yet.
  if (largeFile) reportLanguage(t('editor.plainText'), true);
  // Not awaited: the editor shows its text and can be used before the language is there.
  void languages.request(fileName);

  return {
    view,
    largeFile,
    // A getter, since a plain property would keep the empty name from the time of creation.
    get languageName() {
      return languageName;
    },
    get indent() {
      return context().indent;
    },
    getDoc: () => document.read(),
    getFileText: (eol) => document.readForFile(eol),
    packFileText: (eol) => document.packForFile(eol),
    setDoc: (text, replacement) => document.replace(text, replacement),
    // Changes no text, only the record of odd breaks, and stays out of the undo history.
    unifyLineBreaks: () =>
      view.dispatch({ effects: setOddBreaks.of(noOddBreaks), annotations: Transaction.addToHistory.of(false) }),
    focus: () => view.focus(),
    applySettings(nextSettings: EditorSettings, nextTheme: EditorTheme) {
      settings = nextSettings;
      theme = nextTheme;
      if (!alive) return;
      // Has to follow the two assignments above, because `context()` reads them. The minimap
      // colours are refreshed last, when the new theme is in place.
      updateFeatures(view, slots.reconfigure(context()));
      refreshMinimapColors(view);
    },
    setDetectedIndent(indent) {
      detected = indent;
      // Names only the tab width and indentation as slots to renew. A feature that comes to depend
      // on the detected indentation has to join this list.
      if (alive) view.dispatch({ effects: slots.reconfigure(context(), [tabWidth, indentation]) });
    },
    setFileName(next) {
      fileName = next;
      // The file name is part of the context, so here no slots are singled out, and a language for
      // the new name is requested as well.
      if (alive) view.dispatch({ effects: slots.reconfigure(context()) });
      void languages.request(next);
    },
    setPluginExtensions(extensions) {
      if (alive) view.dispatch({ effects: plugins.reconfigure(extensions) });
    },
    setDocumentHighlights: (highlights) => view.dispatch({ effects: setDocumentHighlights.of(highlights) }),
    setDiagnostics(records, capture) {
      if (alive) diagnostics.set(records, capture);
    },
    destroy() {
      // Comes first, so that whatever the next calls set off already finds the editor gone. The
      // view goes last, as diagnostics and document both refer to it.
      alive = false;
      diagnostics.dispose();
      document.dispose();
      view.destroy();
    },
  };
}

/** What every editor can do, whatever its settings. */
function editing({ doc, largeFile, readOnly = false }: EditorOptions): Extension {
  // Order decides among the key bindings: Tab first tries to accept an open completion, and only
  // if there is none does it reach `indentWithTab` in the later keymap. The two mouse filters
  // exclude each other: Alt alone adds a cursor, Alt with Shift selects a rectangle.
  return [
    // Text has line feeds only. Without this, a stray carriage return would be taken for a line break and lost.
    EditorState.lineSeparator.of('\n'),
    pastedText,
    EditorState.readOnly.of(readOnly),
    EditorState.allowMultipleSelections.of(true),
    EditorView.clickAddsSelectionRange.of((event) => event.altKey && !event.shiftKey),
    rectangularSelection({ eventFilter: (event) => event.altKey && event.shiftKey }),
    crosshairCursor({ key: 'Alt' }),
    typeAboveBlocks,
    typeAtManyCursors,
    dropCursor(),
    highlightSpecialChars(),
    history(),
    largeFile ? [] : [indentOnInput(), completion(doc.length), codeColours, parseToView],
    keymap.of(largeFile ? [] : [...completionKeymap, { key: 'Tab', run: acceptCompletion }]),
    // The menus name this key for it on every system.
    keymap.of([...historyKeymap, { key: 'Mod-Shift-z', run: redo }, ...defaultKeymap, indentWithTab]),
  ];
}

/** Offers to complete names: by itself only as long as the search for them does not hold the typing. */
function completion(length: number): Extension {
  // The length is taken once, when the editor is made. A document exactly at the limit still
  // completes while typing; a longer one waits for the completion key, and shrinking it later
  // doesn't change that.
  return [completeAtOnceKeys, autocompletion({ activateOnTyping: length <= COMPLETE_WHILE_TYPING_UNITS })];
}

function reportChanges({ onDocChanged }: EditorOptions): Extension {
  return EditorView.updateListener.of((update) => {
    // Updates also come for selections, scrolling and reconfigured extensions, which are no change
    // of the text.
    if (!update.docChanged) return;
    // One external transaction marks the whole update as external. A transaction without the
    // annotation gives undefined, hence the comparison with true.
    const external = update.transactions.some((each) => each.annotation(externalRevision) === true);
    onDocChanged({ external, before: update.startState.doc });
  });
}
