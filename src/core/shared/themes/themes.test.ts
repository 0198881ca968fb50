/*
 * Follows a theme from raw data to CSS variables: parsing against a base theme, colour arithmetic,
 * lookup by id, and the catalogue that joins user and plugin themes to the builtin ones. The
 * parser tests spread a builtin theme into what they expect, so a changed palette does not break
 * them. Each catalogue test makes its own `ThemeCatalogue`, so no test depends on another having
 * run.
 */
import { describe, expect, test, vi } from 'vitest';
import { BUILTIN_THEMES, DARK_MODERN, DEFAULT_THEME_ID, findTheme, LIGHT_MODERN, VORN_DARK } from './builtin.ts';
import { ThemeCatalogue } from './catalogue.ts';
import { desaturate, isThemeColor, luminance, onFillColor, rgbChannels } from './color.ts';
import { ansiPalette, themeCssVars } from './css-variables.ts';
import { parseTheme, themeInputIssue } from './parse-theme.ts';
import { createPluginThemeSync } from './plugin-themes.ts';

// Each row passes the check that stopped the row before it, which fixes the order of the checks.
// `' dark '` is reserved because the id is trimmed before it is compared, and it is reported
// although the name is missing too.
describe('a raw theme', () => {
  test.each([
    [[], 'shape'],
    [{ id: ' ' }, 'id'],
    [{ id: ' dark ' }, 'reserved'],
    [{ id: 'mine', name: 7 }, 'name'],
    [{ id: 'mine', name: 'Mine', type: 'Dark' }, 'type'],
    [{ id: 'mine', name: 'Mine', type: 'dark' }, null],
  ])('%j has the issue %s', (raw, issue) => {
    expect(themeInputIssue(raw)).toBe(issue);
    // The two functions must agree: a theme is parsed exactly when it has no issue.
    expect(parseTheme(raw) === null).toBe(issue !== null);
  });

  test('without colours is the base theme of its type', () => {
    // Id and name are trimmed, and the author given as the second argument replaces the one in the
    // data.
    expect(parseTheme({ id: ' paper ', name: ' Paper ', type: 'light', author: 'Ann' }, '')).toEqual({
      ...LIGHT_MODERN,
      id: 'paper',
      name: 'Paper',
      author: '',
    });
  });

  test('overrides roles by valid colours only, its own names before foreign ones', () => {
    const theme = parseTheme({
      id: 'mine',
      name: 'Mine',
      type: 'dark',
      colors: {
        bg: ' #123456 ',
        fg: 'url(https://example.org)',
        accent: 'var(--bg)',
        unknown: '#fff',
        indentGuide: '#111',
        'editorIndentGuide.background1': '#222',
        'editorIndentGuide.activeBackground1': '#333',
      },
      syntax: { keyword: 'hsl(120 50% 50%)' },
    });
    // The url and the `var()` leave `fg` and `accent` at their base values, and the unknown role
    // is dropped. `indentGuide` keeps its own `#111` over the foreign `#222`, while
    // `indentGuideActive` has no own entry and takes `#333`.
    expect(theme?.colors).toEqual({
      ...DARK_MODERN.colors,
      bg: '#123456',
      indentGuide: '#111',
      indentGuideActive: '#333',
    });
    expect(theme?.syntax.keyword).toBe('hsl(120 50% 50%)');
  });
});

describe('a colour', () => {
  // A short hex digit counts twice, so `a` is `aa`, 170. The last byte of an eight-digit colour is
  // alpha and is ignored. Percentages are shares of 255 and stay unrounded: 10% is 25.5.
  test.each([
    ['#abc', [170, 187, 204]],
    ['#1a2b3c4d', [26, 43, 60]],
    ['rgb(10%, 50%, 100%)', [25.5, 127.5, 255]],
    ['rgba(1 2 3 / 0.5)', [1, 2, 3]],
    ['#12345', null],
    ['red', null],
    ['rgb(1, 2)', null],
  ])('%s has the channels %j', (color, channels) => {
    expect(rgbChannels(color)).toEqual(channels);
  });

  // A value ends up in CSS text, where `rgb(0 0 0);x:y` would end its declaration and begin
  // another. Named colours such as `red` are refused as well.
  test.each(['#12345', 'red', 'rgb(1)', 'rgb(0 0 0);x:y', 'url(#a)', '', 7])('%s is none for a theme', (value) => {
    expect(isThemeColor(value)).toBe(false);
  });

  test('gets readable text on a fill, and a soft tone', () => {
    // By the WCAG formula `#c75450` contrasts slightly more with black (about 4.8) than with white
    // (about 4.4), yet white is expected. Simply picking the higher ratio would fail here.
    expect([onFillColor('#fff'), onFillColor('#000'), onFillColor('#c75450')]).toEqual([
      '#000000',
      '#ffffff',
      '#ffffff',
    ]);
    // The amount is the share of colour taken away. The middle of the largest and smallest
    // channel, 247 and 84, is 165.5, and 40% of each distance from it stays: 247 becomes 198, 84
    // becomes 133, 100 becomes 139.
    expect(desaturate('#f75464', 0.6)).toBe('#c6858b');
  });
});

test('older ids find the base themes', () => {
  expect(findTheme(BUILTIN_THEMES, 'dark')).toBe(DARK_MODERN);
  expect(findTheme(BUILTIN_THEMES, 'light')).toBe(LIGHT_MODERN);
  expect(findTheme(BUILTIN_THEMES, DEFAULT_THEME_ID)).toBe(VORN_DARK);
  // Every plain object inherits this name, so a lookup by bare property access would find
  // something.
  expect(findTheme(BUILTIN_THEMES, 'constructor')).toBeNull();
});

test('the css variables carry every role, the derived colours and the terminal palette', () => {
  const variables = themeCssVars(VORN_DARK);
  expect([...variables.keys()].slice(20, 27)).toEqual([
    '--danger',
    '--focus-border',
    '--status-error-soft',
    '--accent-fg',
    '--danger-fg',
    '--hl-keyword',
    '--hl-string',
  ]);
  // Colours, derived colours, syntax, guides and terminal palette: 63 in all. A new role in one of
  // the tables changes its summand here, and a new colour also shifts the slice above.
  expect(variables.size).toBe(22 + 3 + 13 + 9 + 16);
  expect(variables.get('--ansi-bright-black')).toBe(VORN_DARK.colors.fgDim);
  expect(ansiPalette(LIGHT_MODERN).black).toBe(LIGHT_MODERN.colors.fg);
});

describe.each(BUILTIN_THEMES)('$name', ({ colors, syntax }) => {
  test('keeps its texts readable', () => {
    const texts = { fg: colors.fg, editorFg: colors.editorFg, error: colors.statusError, ...syntax };
    // The page mixes comments and dim text with the text colour before it shows them.
    const { comment: _, ...shownAsTheyAre } = texts;
    // 4.5 is the WCAG AA minimum for normal text. Filtering first makes a failure list all faint
    // roles of the theme at once.
    const faint = Object.entries(shownAsTheyAre).filter(([, color]) => contrast(color, colors.bg) < 4.5);
    expect(faint).toEqual([]);
  });
});

/**
 * The WCAG contrast ratio, from 1 to 21: white on black is 1.05 / 0.05. Sorting puts the lighter
 * colour on top, so the order of the arguments does not matter.
 */
function contrast(one: string, other: string): number {
  const [light = 0, dark = 0] = [luminance(one), luminance(other)].toSorted((a, b) => b - a);
  return (light + 0.05) / (dark + 0.05);
}

test('the catalogue knows where a theme comes from and tells of every change', () => {
  const catalogue = new ThemeCatalogue();
  const changed = vi.fn();
  catalogue.onThemesChanged(changed);
  const own = parseTheme({ id: 'own', name: 'Own', type: 'dark' });
  catalogue.setUserThemes(own ? [own] : []);
  const registration = catalogue.registerTheme({ id: 'late', name: 'Late', type: 'light' }, 'Plugin');
  expect(['own', 'late', 'dark', 'gone'].map((id) => catalogue.sourceOf(id))).toEqual([
    'user',
    'plugin',
    'builtin',
    undefined,
  ]);
  expect(catalogue.get('late').author).toBe('Plugin');
  registration?.dispose();
  registration?.dispose();
  expect(catalogue.get('late')).toBe(VORN_DARK);
  // One call each for the user themes, the registration and the first dispose. The second dispose
  // changes nothing and stays silent.
  expect(changed).toHaveBeenCalledTimes(3);
});

test('plugin themes stay registered until their declaration changes or goes', () => {
  const catalogue = new ThemeCatalogue();
  const changed = vi.fn();
  const themes = createPluginThemeSync({ register: (raw, author) => catalogue.registerTheme(raw, author) });
  const night = { id: 'night', name: 'Night', type: 'dark' };
  // `{ id: 'night' }` lacks a name and is skipped, so plugin a adds only `raw`. Both plugins may
  // use the id `night`, and both themes are listed.
  const declared = (raw: unknown) => [
    { pluginId: 'a', pluginName: { en: 'A', ru: 'А' }, themes: [{ id: 'night' }, raw] },
    { pluginId: 'b', pluginName: '', themes: [night, { id: 'broken' }] },
  ];
  themes.sync(declared(night));
  expect(
    catalogue
      .listThemes()
      .slice(-2)
      .map(({ id, author }) => [id, author]),
  ).toEqual([
    ['night', 'А'],
    ['night', 'b'],
  ]);
  catalogue.onThemesChanged(changed);
  // A new object with equal content is no change, since declarations are compared by content.
  themes.sync(declared({ ...night }));
  expect(changed).not.toHaveBeenCalled();
  themes.sync(declared({ ...night, name: 'Late night' }));
  // One call for removing the old theme and one for adding the new. Plugin b's theme stays
  // untouched.
  expect(changed).toHaveBeenCalledTimes(2);
  themes.dispose();
  expect([themes.size, catalogue.listThemes()]).toEqual([0, BUILTIN_THEMES]);
});
