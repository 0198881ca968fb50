import { isRecord } from '#contracts/shared/records/members.ts';
import { baseThemeFor, RESERVED_THEME_IDS } from './builtin.ts';
import { isThemeColor } from './color.ts';
import type { GuideColors, Theme } from './theme.ts';

export type ThemeInputIssue = 'shape' | 'id' | 'reserved' | 'name' | 'type';

/** The names under which colour themes of a widespread format give the bracket and indentation colours. */
const FOREIGN_GUIDE_NAMES: Readonly<Record<string, keyof GuideColors>> = {
  'editorBracketHighlight.foreground1': 'bracketHighlight1',
  'editorBracketHighlight.foreground2': 'bracketHighlight2',
  'editorBracketHighlight.foreground3': 'bracketHighlight3',
  'editorBracketHighlight.foreground4': 'bracketHighlight4',
  'editorBracketHighlight.foreground5': 'bracketHighlight5',
  'editorBracketHighlight.foreground6': 'bracketHighlight6',
  'editorBracketHighlight.unexpectedBracket.foreground': 'bracketHighlightUnexpected',
  'editorIndentGuide.background1': 'indentGuide',
  'editorIndentGuide.activeBackground1': 'indentGuideActive',
};

/** The first reason why a value is no theme, null if it is one. */
export function themeInputIssue(value: unknown): ThemeInputIssue | null {
  if (!isRecord(value)) return 'shape';
  const { id, name, type } = value;
  if (!isFilledText(id)) return 'id';
  if (RESERVED_THEME_IDS.has(id.trim())) return 'reserved';
  if (!isFilledText(name)) return 'name';
  return type === 'dark' || type === 'light' ? null : 'type';
}

/**
 * A theme from a user's file or a plugin's manifest: the base theme of its type with the valid colours it names laid
 * over it. Null for a value that `themeInputIssue` refuses.
 */
export function parseTheme(raw: unknown, author?: string): Theme | null {
  if (!isRecord(raw) || themeInputIssue(raw)) return null;
  const type = raw['type'] === 'light' ? 'light' : 'dark';
  const base = baseThemeFor(type);
  const writtenAuthor = author ?? raw['author'];
  return {
    id: String(raw['id']).trim(),
    name: String(raw['name']).trim(),
    type,
    ...(typeof writtenAuthor === 'string' && { author: writtenAuthor }),
    colors: {
      ...base.colors,
      ...pickColors(base.colors, withOwnGuideNames(raw['colors'])),
      ...pickColors(base.colors, raw['colors']),
    },
    syntax: { ...base.syntax, ...pickColors(base.syntax, raw['syntax']) },
  };
}

/** The roles of `base` to which `raw` gives a valid colour. */
export function pickColors<Role extends string>(
  base: Readonly<Record<Role, string>>,
  raw: unknown,
): Partial<Record<Role, string>> {
  const picked: Partial<Record<Role, string>> = {};
  if (!isRecord(raw)) return picked;
  for (const role of Object.keys(base) as Role[]) {
    const color = Object.hasOwn(raw, role) ? raw[role] : undefined;
    if (isThemeColor(color)) picked[role] = color.trim();
  }
  return picked;
}

function withOwnGuideNames(colors: unknown): Record<string, unknown> {
  if (!isRecord(colors)) return {};
  const named = Object.entries(FOREIGN_GUIDE_NAMES).filter(([name]) => Object.hasOwn(colors, name));
  return Object.fromEntries(named.map(([name, role]) => [role, colors[name]]));
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
