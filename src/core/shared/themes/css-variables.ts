/*
 * Turns a theme into the CSS variables of a page. themeCssVars joins the theme's own colours,
 * named by the role tables, with three colours derived from them and with the terminal palette,
 * which ansiPalette fills from roles the theme already has.
 */
import { desaturate, onFillColor } from './color.ts';
import { COLOR_VARIABLES, GUIDE_VARIABLES, SYNTAX_VARIABLES, type Theme } from './theme.ts';

/** The sixteen colours of a terminal, under the names that its emulator uses. */
export interface AnsiPalette {
  readonly black: string;
  readonly red: string;
  readonly green: string;
  readonly yellow: string;
  readonly blue: string;
  readonly magenta: string;
  readonly cyan: string;
  readonly white: string;
  readonly brightBlack: string;
  readonly brightRed: string;
  readonly brightGreen: string;
  readonly brightYellow: string;
  readonly brightBlue: string;
  readonly brightMagenta: string;
  readonly brightCyan: string;
  readonly brightWhite: string;
}

export function ansiPalette({ type, colors, syntax }: Theme): AnsiPalette {
  // Only black depends on the type: a dark theme takes its inactive background for it, a light one
  // its text colour.
  return {
    black: type === 'dark' ? colors.bgInactive : colors.fg,
    red: syntax.invalid,
    green: syntax.string,
    yellow: syntax.attr,
    blue: syntax.function,
    magenta: syntax.keyword,
    cyan: syntax.type,
    white: colors.fg,
    brightBlack: colors.fgDim,
    brightRed: syntax.invalid,
    brightGreen: syntax.string,
    brightYellow: syntax.number,
    brightBlue: syntax.link,
    brightMagenta: syntax.keyword,
    brightCyan: syntax.type,
    brightWhite: colors.fg,
  };
}

/** Everything that a page needs to wear the theme: set each on its root element. */
export function themeCssVars(theme: Theme): ReadonlyMap<string, string> {
  const { colors, syntax } = theme;
  return new Map([
    ...variablesOf(COLOR_VARIABLES, colors),
    ['--status-error-soft', desaturate(colors.statusError, 0.6)],
    ['--accent-fg', onFillColor(colors.accent)],
    ['--danger-fg', onFillColor(colors.danger)],
    ...variablesOf(SYNTAX_VARIABLES, syntax),
    ...variablesOf(GUIDE_VARIABLES, colors),
    ...Object.entries(ansiPalette(theme)).map(([name, color]): [string, string] => [ansiVariable(name), color]),
  ]);
}

/**
 * Goes by the keys of the variable table, so a colour without a variable there is left out.
 * NoInfer takes Role from that table alone, which makes a role missing from the colours a type
 * error.
 */
function variablesOf<Role extends string>(
  variables: Readonly<Record<Role, string>>,
  colors: Readonly<Record<NoInfer<Role>, string>>,
): [string, string][] {
  return (Object.keys(variables) as Role[]).map((role) => [variables[role], colors[role]]);
}

function ansiVariable(name: string): string {
  // Each capital becomes a hyphen and its small letter: brightBlack gives --ansi-bright-black.
  return `--ansi-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
}
