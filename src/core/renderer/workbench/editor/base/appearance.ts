/*
 * Turns the settings and the theme of an `EditorContext` into CodeMirror extensions for the look
 * of the editor: colours, font, gutter, wrapping, whitespace, cursor and current line. The
 * exported functions keep no state and build their extension from the context they are given, so a
 * changed setting shows only once its function is called again and the result installed.
 * `editorTheme` itself is fixed: what varies reaches it through the style variables and the
 * classes that the functions put on the editor's outer element.
 */
import type { Extension } from '@codemirror/state';
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightTrailingWhitespace,
  highlightWhitespace,
  lineNumbers,
} from '@codemirror/view';
import type { EditorContext, EditorSettings } from '../contract.ts';
import { blinkingCursor } from './blinking-cursor.ts';
import { selectLines } from './text/line-selection.ts';

/** The usual proportion of line and type size: 20 px lines at 13 px. */
const USUAL_LINE_HEIGHT = 20 / 13;

/** Colours come from the page's variables; font and line height from the editor's own, set by `typography`. */
export const editorTheme = EditorView.theme({
  '&': { height: '100%', backgroundColor: 'var(--editor-bg)', color: 'var(--editor-fg)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': {
    fontFamily: 'var(--editor-font-family)',
    fontSize: 'var(--editor-font-size)',
    lineHeight: 'var(--editor-line-height)',
    fontVariantLigatures: 'var(--editor-ligatures)',
  },
  // The browser's own cursor is never seen, but would have the window drawn anew with each blink.
  '.cm-content': { padding: '0', caretColor: 'var(--cursor)', caretAnimation: 'manual' },
  '.cm-line': { padding: '0 12px 0 4px' },
  '.cm-gutters': { border: 'none !important', backgroundColor: 'var(--editor-bg)', color: 'var(--gutter-text)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '40px', padding: '0 4px 0 12px', fontSize: '0.92em' },
  '.cm-activeLine': { backgroundColor: 'var(--active-line)' },
  // The selection is drawn below the lines: an opaque line would hide it.
  '&.cm-selecting .cm-activeLine': { backgroundColor: 'transparent' },
  '.cm-activeLineGutter': { backgroundColor: 'var(--active-line)', color: 'var(--fg)' },
  '&.cm-focused > .cm-scroller > .cm-cursorLayer': { animation: 'none !important' },
  '.cm-cursor, .cm-dropCursor': { borderLeft: '2px solid var(--cursor)', marginLeft: '-1px' },
  '&.cm-cursor-block .cm-cursor': { borderLeftWidth: '0.55em', marginLeft: '0', opacity: '0.6' },
  '&.cm-cursor-underline .cm-cursor': {
    width: '0.55em',
    marginLeft: '0',
    borderLeft: 'none',
    borderBottom: '2px solid var(--cursor)',
  },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    background: 'var(--selection)',
  },
  '.cm-selectionMatch': {
    borderRadius: '2px',
    backgroundColor: 'color-mix(in srgb, var(--selection) 60%, transparent)',
  },
  '.cm-searchMatch': {
    borderRadius: '2px',
    backgroundColor: 'color-mix(in srgb, var(--status-warning) 28%, transparent)',
  },
  '.cm-searchMatch-selected': { backgroundColor: 'color-mix(in srgb, var(--status-warning) 44%, transparent)' },
  // Code colours are made for the editor's own ground.
  '.cm-searchMatch, .cm-searchMatch span': { color: 'var(--fg)' },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: 'var(--bg-inactive)' },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: 'transparent', color: 'var(--hl-invalid)' },
  '.cm-specialChar': { color: 'var(--status-error)' },
  '.cm-trailingSpace': { backgroundColor: 'color-mix(in srgb, var(--status-error) 20%, transparent)' },
  '.cm-panels': { border: 'none', backgroundColor: 'var(--bg)', color: 'var(--fg)' },
  '.cm-panels-top': { borderBottom: '1px solid var(--line)' },
  '.cm-tooltip': {
    border: '1px solid var(--border)',
    borderRadius: 'var(--radius, 6px)',
    backgroundColor: 'var(--bg)',
    color: 'var(--fg)',
    boxShadow: 'var(--shadow-popup)',
  },
  '.cm-tooltip.cm-tooltip-autocomplete > ul': {
    padding: '4px',
    fontFamily: 'var(--editor-font-family)',
    fontSize: 'var(--font-size-sm, 12px)',
  },
  '.cm-tooltip.cm-tooltip-autocomplete > ul > li': { padding: '2px 8px', borderRadius: 'var(--radius-sm, 4px)' },
  '.cm-tooltip.cm-tooltip-autocomplete > ul > li[aria-selected]': {
    backgroundColor: 'var(--selection)',
    color: 'inherit',
  },
  '.cm-completionMatchedText': { color: 'var(--accent-text)', textDecoration: 'none', fontWeight: '600' },
  '.cm-completionDetail': { color: 'var(--fg-dim)', fontStyle: 'normal' },
  '.cm-lsp-highlight, .cm-lsp-highlight-read': {
    borderRadius: '2px',
    // A frame, since a tint that is strong enough to see would take the contrast from coloured text.
    boxShadow: 'inset 0 0 0 1px color-mix(in srgb, var(--fg) 16%, transparent)',
    backgroundColor: 'color-mix(in srgb, var(--fg) 3%, transparent)',
  },
  '.cm-lsp-highlight-write': {
    borderRadius: '2px',
    boxShadow: 'inset 0 0 0 1px color-mix(in srgb, var(--accent) 70%, transparent)',
  },
  '.cm-lsp-hyperlink': { color: 'var(--accent-text)', textDecoration: 'underline', cursor: 'pointer' },
});

/** Colours, font and line height. */
export function appearance({ settings, theme }: EditorContext): Extension {
  // `typography` ends up as the outer element's style, from which `.cm-scroller` inherits the
  // variables, so a new font size needs no new theme. `darkTheme` tells CodeMirror which of its
  // own light or dark base rules apply below these.
  return [
    editorTheme,
    EditorView.darkTheme.of(theme.type === 'dark'),
    EditorView.editorAttributes.of({ style: typography(settings) }),
  ];
}

export function wrapping({ settings }: EditorContext): Extension {
  // An empty array is a valid extension that adds nothing; long lines then run on and scroll
  // sideways.
  return settings.wordWrap ? EditorView.lineWrapping : [];
}

export function lineNumberGutter({ settings }: EditorContext): Extension {
  // `selectLines` gets the mouse presses on the line numbers, so it works only while the gutter is
  // shown.
  return settings.lineNumbers ? lineNumbers({ domEventHandlers: { mousedown: selectLines } }) : [];
}

/** Shows blanks as signs: "all", only those at the end of a line ("trailing"), or none. */
export function whitespace({ settings }: EditorContext): Extension {
  if (settings.renderWhitespace === 'all') return highlightWhitespace();
  return settings.renderWhitespace === 'trailing' ? highlightTrailingWhitespace() : [];
}

/**
 * Three parts work together: CodeMirror draws the cursor as an element of its own,
 * `blinkingCursor` makes it blink if the settings ask for it, and a class on the editor selects
 * its shape in `editorTheme`.
 */
export function cursor({ settings }: EditorContext): Extension {
  // Only these two styles have rules of their own. "block" gives `cm-cursor-block`, whose border
  // is 0.55em wide; any other value gives no class and leaves the 2px bar of `.cm-cursor`.
  const shape = ['block', 'underline'].includes(settings.cursorStyle) ? `cm-cursor-${settings.cursorStyle}` : '';
  // A rate of 0 turns off the blinking that `drawSelection` brings along. Otherwise the cursor
  // would blink with the setting off, and in two rhythms with it on.
  return [
    drawSelection({ cursorBlinkRate: 0 }),
    settings.cursorBlinking ? blinkingCursor() : [],
    EditorView.editorAttributes.of({ class: shape }),
  ];
}

/**
 * Marks the current line in text and gutter, and tells the theme when something is selected, so
 * that the line's background gives way to the selection beneath it.
 */
export function lineHighlight({ settings }: EditorContext): Extension {
  if (!settings.renderLineHighlight) return [];
  // The class is worked out anew only when the selection changes. One range with text in it is
  // enough: a bare cursor at 5 next to a range from 8 to 12 gives `cm-selecting`. CodeMirror joins
  // the classes of several `editorAttributes`, so this one and the cursor's shape stand side by
  // side.
  return [
    highlightActiveLineGutter(),
    highlightActiveLine(),
    EditorView.editorAttributes.compute(['selection'], ({ selection }) =>
      selection.ranges.every((range) => range.empty) ? notSelecting : selecting,
    ),
  ];
}

/**
 * Both values are constants because CodeMirror compares the computed attributes by identity: a
 * cursor that moves without selecting anything yields the same object, and the attributes count as
 * unchanged.
 */
const selecting = { class: 'cm-selecting' };
const notSelecting = {};

/**
 * Writes the variables that `editorTheme` reads as one inline style. The names have to match those
 * in the theme.
 */
function typography({ fontFamily, fontSize, lineHeight, fontLigatures }: EditorSettings): string {
  // `lineHeight` is a factor of the type size; 0 or less means the usual proportion. Size 14 with
  // factor 1.5 gives 21 px, size 16 with factor 0 gives 24.6, rounded to 25. Rounding keeps lines
  // at whole pixels.
  const height = Math.round(fontSize * (lineHeight > 0 ? lineHeight : USUAL_LINE_HEIGHT));
  // A blank font family falls back to the page's `--mono`, and to `monospace` where that is not
  // set.
  return [
    `--editor-font-family: ${fontFamily.trim() || 'var(--mono, monospace)'}`,
    `--editor-font-size: ${fontSize}px`,
    `--editor-line-height: ${height}px`,
    `--editor-ligatures: ${fontLigatures ? 'normal' : 'none'}`,
  ].join('; ');
}
