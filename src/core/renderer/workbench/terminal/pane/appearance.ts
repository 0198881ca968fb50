import type { ITerminalOptions, ITheme } from '@xterm/xterm';
import { ansiPalette } from '#core/shared/themes/css-variables.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import type { TerminalSettings } from '../contract.ts';

export type TerminalAppearance = Required<
  Pick<ITerminalOptions, 'fontFamily' | 'fontSize' | 'cursorStyle' | 'cursorBlink' | 'scrollback'>
>;

/** What the settings say of a terminal's look. A blank font and a size of 0 stand for those of the editor. */
export function terminalAppearance(settings: TerminalSettings): TerminalAppearance {
  return {
    fontFamily: settings.terminalFontFamily.trim() || settings.fontFamily,
    fontSize: settings.terminalFontSize > 0 ? settings.terminalFontSize : settings.fontSize,
    cursorStyle: settings.terminalCursorStyle,
    cursorBlink: settings.terminalCursorBlink,
    scrollback: settings.terminalScrollback,
  };
}

/** The theme as the emulator takes it. */
export function terminalTheme(theme: Theme): ITheme {
  const { colors } = theme;
  return {
    ...ansiPalette(theme),
    background: colors.editorBg,
    foreground: colors.fg,
    cursor: colors.cursor,
    cursorAccent: colors.editorBg,
    selectionBackground: colors.selection,
    scrollbarSliderBackground: withOpacity(colors.fg, 0.22),
    scrollbarSliderHoverBackground: withOpacity(colors.fg, 0.38),
    scrollbarSliderActiveBackground: withOpacity(colors.accent, 0.7),
  };
}

/** The colour without its own opacity: "#rrggbb". */
export function opaque(color: string): string {
  return color.slice(0, 7);
}

function withOpacity(color: string, opacity: number): string {
  return (
    opaque(color) +
    Math.round(opacity * 255)
      .toString(16)
      .padStart(2, '0')
  );
}
