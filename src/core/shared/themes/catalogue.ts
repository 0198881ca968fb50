import { BUILTIN_THEMES, findTheme, VORN_DARK } from './builtin.ts';
import { parseTheme } from './parse-theme.ts';
import type { Theme } from './theme.ts';

export type ThemeSource = 'builtin' | 'user' | 'plugin';

export interface ThemeRegistration {
  dispose(): void;
}

/** The themes a window can wear: the built-in ones, the person's own, and those of running plugins. */
export class ThemeCatalogue {
  #userThemes: readonly Theme[] = [];
  readonly #pluginThemes = new Set<Theme>();
  readonly #listeners = new Set<() => void>();

  /** Always a theme: the default one stands in for an id that names none. */
  get(id: string): Theme {
    return findTheme(this.listThemes(), id) ?? VORN_DARK;
  }

  /** Undefined for an id that names no theme. */
  sourceOf(id: string): ThemeSource | undefined {
    const theme = findTheme(this.listThemes(), id);
    if (!theme) return undefined;
    if (BUILTIN_THEMES.includes(theme)) return 'builtin';
    return this.#pluginThemes.has(theme) ? 'plugin' : 'user';
  }

  /** In the order in which a list shows them. Where two have one id, the first is meant. */
  listThemes(): readonly Theme[] {
    return [...BUILTIN_THEMES, ...this.#userThemes, ...this.#pluginThemes];
  }

  setUserThemes(themes: readonly Theme[]): void {
    this.#userThemes = [...themes];
    this.#announce();
  }

  /** Undefined for a raw theme that `themeInputIssue` refuses. */
  registerTheme(raw: unknown, author: string): ThemeRegistration | undefined {
    const theme = parseTheme(raw, author);
    if (!theme) return undefined;
    this.#pluginThemes.add(theme);
    this.#announce();
    return {
      dispose: () => {
        if (this.#pluginThemes.delete(theme)) this.#announce();
      },
    };
  }

  /** Answers the function that ends the subscription. */
  onThemesChanged(listener: () => void): () => void {
    const subscription = (): void => listener();
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  #announce(): void {
    for (const listener of this.#listeners) listener();
  }
}
