/**
 * The roles of a theme and the CSS variables that carry them into a page. Their order is the order in which
 * `themeCssVars` lists them. The style sheets mix further tones from these (see "Derived" in `tokens.css`).
 */
export const COLOR_VARIABLES = {
  bg: '--bg',
  bgAlt: '--bg-alt',
  ground: '--ground',
  bgInactive: '--bg-inactive',
  fg: '--fg',
  fgDim: '--fg-dim',
  border: '--border',
  accent: '--accent',
  hover: '--hover',
  codeBg: '--code-bg',
  editorBg: '--editor-bg',
  editorFg: '--editor-fg',
  selection: '--selection',
  cursor: '--cursor',
  activeLine: '--active-line',
  gutterFg: '--gutter-fg',
  statusSuccess: '--status-success',
  statusWarning: '--status-warning',
  statusError: '--status-error',
  statusInfo: '--status-info',
  danger: '--danger',
  focusBorder: '--focus-border',
} as const;

export const GUIDE_VARIABLES = {
  bracketHighlight1: '--bracket-highlight-1',
  bracketHighlight2: '--bracket-highlight-2',
  bracketHighlight3: '--bracket-highlight-3',
  bracketHighlight4: '--bracket-highlight-4',
  bracketHighlight5: '--bracket-highlight-5',
  bracketHighlight6: '--bracket-highlight-6',
  bracketHighlightUnexpected: '--bracket-highlight-unexpected',
  indentGuide: '--indent-guide',
  indentGuideActive: '--indent-guide-active',
} as const;

export const SYNTAX_VARIABLES = {
  keyword: '--hl-keyword',
  string: '--hl-string',
  number: '--hl-number',
  comment: '--hl-comment',
  heading: '--hl-title',
  attr: '--hl-attr',
  variable: '--hl-variable',
  function: '--hl-function',
  type: '--hl-type',
  tag: '--hl-tag',
  link: '--hl-link',
  operator: '--hl-operator',
  invalid: '--hl-invalid',
} as const;

export type ThemeType = 'dark' | 'light';
export type GuideColors = Readonly<Record<keyof typeof GUIDE_VARIABLES, string>>;
export type ThemeColors = Readonly<Record<keyof typeof COLOR_VARIABLES, string>> & GuideColors;
export type SyntaxColors = Readonly<Record<keyof typeof SYNTAX_VARIABLES, string>>;

/** Every colour of the workbench, its editors and its terminals. A theme always has every role. */
export interface Theme {
  readonly id: string;
  readonly name: string;
  readonly type: ThemeType;
  readonly author?: string;
  readonly colors: ThemeColors;
  readonly syntax: SyntaxColors;
}
