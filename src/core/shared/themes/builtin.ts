/*
 * Holds the three built-in themes and the lookups around them. Each theme spreads the guide
 * defaults of its type into its colours, so bracket and indentation colours come from one place.
 * The ids of these themes and the older short ids form the reserved set, which themeInputIssue
 * consults before parseTheme builds a theme from outside. parseTheme then lays the colours it was
 * given over the base theme of that type, and ThemeCatalogue finds themes by id through findTheme.
 */
import type { GuideColors, Theme, ThemeType } from './theme.ts';

/**
 * Has to stand above the themes: they call editorGuideDefaults while the module loads, and reading
 * this constant before it is set would throw.
 */
const BRACKETS: Readonly<Record<ThemeType, readonly [string, string, string]>> = {
  dark: ['#d9b36c', '#b78fd6', '#6fa8dc'],
  light: ['#96600c', '#7d4aa8', '#1d5fae'],
};

/** The bracket and indentation colours of a theme that names none. */
export function editorGuideDefaults(type: ThemeType): GuideColors {
  const [first, second, third] = BRACKETS[type];
  // Three colours serve six roles by starting over: 4 takes the first again, 5 the second, 6 the
  // third. In a dark theme roles 1 and 4 are both #d9b36c.
  return {
    bracketHighlight1: first,
    bracketHighlight2: second,
    bracketHighlight3: third,
    bracketHighlight4: first,
    bracketHighlight5: second,
    bracketHighlight6: third,
    bracketHighlightUnexpected: '#FF1212CC',
    indentGuide: type === 'light' ? '#D3D3D3' : '#404040',
    indentGuideActive: type === 'light' ? '#939393' : '#707070',
  };
}

/** The default theme. `tokens.css` repeats its values, so that the first frame shows no foreign palette. */
export const VORN_DARK: Theme = {
  id: 'vorn-dark',
  name: 'Vorn Dark',
  type: 'dark',
  colors: {
    bg: '#1e1f22',
    bgAlt: '#191a1c',
    ground: '#0e0e0f',
    bgInactive: '#393b40',
    fg: '#dfe1e5',
    fgDim: '#868a91',
    border: '#393b40',
    accent: '#3574f0',
    hover: '#2e3033',
    codeBg: '#191a1c',
    editorBg: '#1e1f22',
    editorFg: '#bcbec4',
    selection: '#214283',
    cursor: '#cfd1d5',
    activeLine: '#26282e',
    gutterFg: '#606366',
    statusSuccess: '#5fad65',
    statusWarning: '#d9a343',
    statusError: '#f75464',
    statusInfo: '#3574f0',
    danger: '#c75450',
    focusBorder: '#3574f0',
    ...editorGuideDefaults('dark'),
  },
  syntax: {
    keyword: '#c77dbb',
    string: '#6aab73',
    number: '#e8bf6a',
    comment: '#7a7e85',
    heading: '#56a8f5',
    attr: '#d9a343',
    variable: '#bcbec4',
    function: '#56a8f5',
    type: '#62b8ad',
    tag: '#d3a06b',
    link: '#7ca6f7',
    operator: '#a9adb5',
    invalid: '#f75464',
  },
};

/** A neutral grey dark theme; the base of every dark theme that leaves roles out. */
export const DARK_MODERN: Theme = {
  id: 'dark-modern',
  name: 'Graphite',
  type: 'dark',
  colors: {
    bg: '#202020',
    bgAlt: '#1a1a1a',
    ground: '#121212',
    bgInactive: '#3a3a3a',
    fg: '#d8d8d8',
    fgDim: '#919191',
    border: '#3a3a3a',
    accent: '#2f78d0',
    hover: '#2c2c2c',
    codeBg: '#1a1a1a',
    editorBg: '#202020',
    editorFg: '#cccccc',
    selection: '#274a73',
    cursor: '#e0e0e0',
    activeLine: '#282828',
    gutterFg: '#6a6a6a',
    statusSuccess: '#63b06b',
    statusWarning: '#d6a64a',
    statusError: '#f2626b',
    statusInfo: '#2f78d0',
    danger: '#c2524f',
    focusBorder: '#2f78d0',
    ...editorGuideDefaults('dark'),
  },
  syntax: {
    keyword: '#c88bc2',
    string: '#86b878',
    number: '#dfb971',
    comment: '#84888c',
    heading: '#6cb0ee',
    attr: '#d6a64a',
    variable: '#cccccc',
    function: '#6cb0ee',
    type: '#6cbdb2',
    tag: '#d2a679',
    link: '#82abf2',
    operator: '#b0b0b0',
    invalid: '#f2626b',
  },
};

/** The light theme; the base of every light theme that leaves roles out. */
export const LIGHT_MODERN: Theme = {
  id: 'light-modern',
  name: 'Vorn Light',
  type: 'light',
  colors: {
    bg: '#ffffff',
    bgAlt: '#f6f7f9',
    ground: '#e6e8ec',
    bgInactive: '#dfe2e8',
    fg: '#3b3b3b',
    fgDim: '#5f636b',
    border: '#d5d8de',
    accent: '#005fb8',
    hover: '#eff1f4',
    codeBg: '#f4f5f7',
    editorBg: '#ffffff',
    editorFg: '#3b3b3b',
    selection: '#cfe2f7',
    cursor: '#1f2023',
    activeLine: '#f4f6f9',
    gutterFg: '#8b9098',
    statusSuccess: '#2a7a36',
    statusWarning: '#8a5a00',
    statusError: '#c4314b',
    statusInfo: '#005fb8',
    danger: '#c0392f',
    focusBorder: '#005fb8',
    ...editorGuideDefaults('light'),
  },
  syntax: {
    keyword: '#8a3a9e',
    string: '#2a7a36',
    number: '#96530c',
    comment: '#71757d',
    heading: '#005fb8',
    attr: '#8a5a00',
    variable: '#3b3b3b',
    function: '#1d5fae',
    type: '#0f6f73',
    tag: '#8f4a1b',
    link: '#005fb8',
    operator: '#5b5f67',
    invalid: '#c4314b',
  },
};

/**
 * ThemeCatalogue lists these before the user's and plugins' themes. Its sourceOf recognises them
 * by identity, so pass on these very objects, not copies.
 */
export const BUILTIN_THEMES: readonly Theme[] = [VORN_DARK, DARK_MODERN, LIGHT_MODERN];
export const DEFAULT_THEME_ID = VORN_DARK.id;

/** Ids that older settings files use for the two base themes. */
const LEGACY_IDS: Readonly<Record<string, string>> = { dark: DARK_MODERN.id, light: LIGHT_MODERN.id };

/** Ids that no user's or plugin's theme may take. */
export const RESERVED_THEME_IDS: ReadonlySet<string> = new Set([
  ...BUILTIN_THEMES.map((theme) => theme.id),
  ...Object.keys(LEGACY_IDS),
]);

/**
 * Translates an older id, then takes the first theme in the given list that has the result. Null
 * when none has it; ThemeCatalogue.get then falls back to VORN_DARK.
 */
export function findTheme(themes: readonly Theme[], id: string): Theme | null {
  // The own-property test keeps an id such as "constructor" from reaching what the table inherits
  // from Object.prototype. "dark" becomes "dark-modern", while "vorn-dark" passes through as it
  // is.
  const wanted = Object.hasOwn(LEGACY_IDS, id) ? LEGACY_IDS[id] : id;
  return themes.find((theme) => theme.id === wanted) ?? null;
}

/**
 * Dark themes build on DARK_MODERN, not on the default VORN_DARK, so a colour changed there also
 * changes in parsed dark themes that don't name it.
 */
export function baseThemeFor(type: ThemeType): Theme {
  return type === 'light' ? LIGHT_MODERN : DARK_MODERN;
}
