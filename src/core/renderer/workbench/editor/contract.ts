import type { Extension, Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { TextPieces } from '#contracts/shared/channels/long-text.ts';
import type { LineEnding } from '#core/shared/text/line-endings.ts';
import type { DiagnosticRecord } from '../../model/diagnostics/file-entry.ts';
import type { ReplaceOptions } from './base/editor-document.ts';
import type { OddBreaks } from './base/text/line-breaks.ts';
import type { DiagnosticsCapture } from './diagnostics/editor-diagnostics.ts';

export type { LineEnding } from '#core/shared/text/line-endings.ts';
export { diagnosticRanges, type DiagnosticRanges, type DiagnosticSeverity } from './base/text/diagnostic-ranges.ts';
export {
  editorTextOf,
  readFileContent,
  readFilePreview,
  type FileContent,
  type FilePreviewResult,
  type FileReadHost,
  type ReadFileContentOptions,
} from './base/text/file-content.ts';
export { noOddBreaks, type OddBreaks } from './base/text/line-breaks.ts';
export { detectIndent } from './base/text/indentation.ts';
export { lineNow, offsetOf, positionAtOffset, wholeOffset } from './base/text/positions.ts';
export { movedSpans } from './base/text/moved-lines.ts';
export { revealRange } from './base/reveal-range.ts';
export { changeInPlaces, textChanges } from './base/text/text-changes.ts';
export { hasChanged, markText, rangeSince, type TextMark } from './base/text/text-marks.ts';
export { isMarkdownFile } from './base/markdown-file.ts';
export { codeLayersIn, pushCodeLayers, type CodeLayer, type CodeLayerKind } from './layers/code-layers.ts';
export { hidePeekBlock, showPeekBlock } from './base/peek-block.ts';
export {
  selectionRangeProvider,
  type SelectionChains,
  type SelectionRangeProvider,
  type Span,
} from './selection/smart-selection.ts';

/** The settings that an editor follows: part of the settings snapshot. */
export interface EditorSettings {
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly lineHeight: number;
  readonly fontLigatures: boolean;
  readonly cursorStyle: string;
  readonly cursorBlinking: boolean;
  readonly tabSize: number;
  readonly wordWrap: boolean;
  readonly lineNumbers: boolean;
  readonly minimap: boolean;
  readonly bracketPairColorization: boolean;
  readonly guidesBracketPairs: boolean;
  readonly guidesIndentation: boolean;
  readonly emmetTriggerExpansionOnTab: boolean;
  readonly emmetExcludeLanguages: readonly string[];
  readonly renderWhitespace: string;
  readonly autoClosingBrackets: boolean;
  readonly folding: boolean;
  readonly occurrencesHighlight: boolean;
  readonly renderLineHighlight: boolean;
  readonly rulers: readonly number[];
}

/** The theme's kind. Its colours reach the editor through the page's variables. */
export interface EditorTheme {
  readonly type: 'dark' | 'light';
}

/** How a file indents: one tab, or `size` spaces; `size` is also the width of a tab. */
export interface IndentRecord {
  readonly useTabs: boolean;
  readonly size: number;
}

/** What overrides the settings' indentation; without a size theirs holds. */
export type DetectedIndent = Pick<IndentRecord, 'useTabs'> & Partial<IndentRecord>;

export interface ChangeRecord {
  /** True when the editor's text was replaced from outside (a reload), false for every edit of a person or a command. */
  readonly external: boolean;
  /** The text that was changed. */
  readonly before: Text;
}

/** Where the main cursor stands, as shown to a person: line and column count from one. */
export interface CursorRecord {
  readonly line: number;
  readonly column: number;
  /** Selected characters over all selections. */
  readonly selected: number;
  readonly selections: number;
}

/** An occurrence of the symbol under the cursor; kinds as in the language server protocol: text, read, write. */
export interface DocumentHighlight {
  readonly from: number;
  readonly to: number;
  readonly kind: 1 | 2 | 3;
}

/** The language server requests that lead from a name to other places. */
export type NavigationMethod =
  `textDocument/${'definition' | 'declaration' | 'typeDefinition' | 'implementation' | 'references'}`;

export interface EditorOptions {
  readonly parent: HTMLElement;
  /** The initial text, with line feeds only. Of a file: `FileContent.text`. */
  readonly doc: string | Text;
  /** Of a file: `FileContent.oddBreaks`. */
  readonly oddBreaks?: OddBreaks | undefined;
  /** The document's path; absent for untitled documents, which are Markdown. */
  readonly fileName?: string | undefined;
  /** No grammar, folding, minimap or completion. */
  readonly largeFile: boolean;
  readonly readOnly?: boolean;
  readonly settings: EditorSettings;
  readonly theme: EditorTheme;
  readonly pluginExtensions?: readonly Extension[];
  readonly languageExtensions?: readonly Extension[];

  /** Called after every change of the text, within the keystroke: do little, and read no whole text. */
  onDocChanged(change: ChangeRecord): void;
  onCursor(cursor: CursorRecord): void;
  /** The language's name for the status bar, once known; `plain` when no grammar serves the file. */
  onLanguage?(name: string, plain: boolean): void;
  /** The vertical scroll position, from 0 at the top to 1 at the end. */
  onScroll?(ratio: number): void;
  /** The key that leads to a definition was pressed. */
  onNavigate?(method: NavigationMethod, offset: number): void;
  /** A click with the platform's command key held. */
  onHyperlinkNavigate?(offset: number): void;
  onNavigationMenu?(offset: number, x: number, y: number): void;
}

export interface EditorHandle {
  readonly view: EditorView;
  readonly largeFile: boolean;
  /** The language label last reported. */
  readonly languageName: string;
  /** The indentation in effect: the file's own when detected, else the setting's. */
  readonly indent: IndentRecord;

  /** The whole text of the current revision, built once per revision. Costs time in a large file: never per keystroke. */
  getDoc(): string;
  /**
   * The text as a file with this line ending holds it: line breaks that came with another ending, and that nobody
   * touched, keep it. Write it as it is.
   */
  getFileText(eol: LineEnding): string;
  /** The same, of the moment of the call, for a host that writes it: a long text comes in pieces and holds nobody. */
  packFileText(eol: LineEnding): Promise<string | TextPieces>;
  /**
   * Replaces the whole text and keeps selection and scroll position. An undoable replacement is one undo step. Text from
   * a file brings its odd line breaks along; other text leaves the endings of unchanged lines as they are.
   */
  setDoc(text: string | Text, options: ReplaceOptions): void;
  /** Gives every line break the ending that the person chose for the file. */
  unifyLineBreaks(): void;
  focus(): void;
  applySettings(settings: EditorSettings, theme: EditorTheme): void;
  /** Overrides the settings' indentation in this editor; null returns to the settings. */
  setDetectedIndent(indent: DetectedIndent | null): void;
  /** The document moved: its language and its features are chosen anew. */
  setFileName(fileName: string | undefined): void;
  /** Puts these in place of the `pluginExtensions`; text, selection and history stay. */
  setPluginExtensions(extensions: readonly Extension[]): void;
  setDocumentHighlights(highlights: readonly DocumentHighlight[]): void;
  /** Shows all that is known of the file. The capture tells which text its provider's findings are about. */
  setDiagnostics(records: readonly DiagnosticRecord[], capture?: DiagnosticsCapture): void;
  destroy(): void;
}

/** Makes the editor of one document. The page's composition binds `createEditor` to its services. */
export type EditorFactory = (options: EditorOptions) => EditorHandle;

/** A grammar that a plugin declares for a language without one of its own. */
export interface DeclaredGrammar {
  readonly keywords?: readonly string[];
  readonly types?: readonly string[];
  readonly lineComment?: string;
  readonly operators?: string;
  readonly strings?: boolean;
  readonly numbers?: boolean;
}

export interface DeclaredLanguage {
  readonly id: string;
  readonly name: string;
  readonly grammar?: DeclaredGrammar;
}

/** What every editor of a page shares. */
export interface EditorServices {
  /** The language that an active plugin declares for a file name. */
  declaredLanguage(fileName: string): DeclaredLanguage | undefined;
}

/** What a feature of the editor may look at when it is built, and again whenever the settings change. */
export interface EditorContext {
  readonly settings: EditorSettings;
  readonly theme: EditorTheme;
  readonly fileName: string | undefined;
  readonly largeFile: boolean;
  readonly indent: IndentRecord;
}

/** A feature that follows the settings: answers its extensions, none when it is off. */
export type EditorFeature = (context: EditorContext) => Extension;
