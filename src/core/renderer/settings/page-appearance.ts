import { themeCssVars } from '#core/shared/themes/css-variables.ts';
import type { Theme } from '#core/shared/themes/theme.ts';

/** How the settings show on the page itself: its theme and its layout. */
export interface PageAppearance {
  isThemeApplied(theme: Theme): boolean;
  applyTheme(theme: Theme): void;
  /** The first layout makes the page visible. */
  applyLayout(islands: boolean): void;
}

export function createPageAppearance(root: HTMLElement): PageAppearance {
  let applied: Theme | null = null;
  return {
    // By identity: a plugin can register another theme under the same id.
    isThemeApplied: (theme) => applied === theme && root.dataset['themeId'] === theme.id,
    applyTheme(theme) {
      root.dataset['theme'] = theme.type;
      root.dataset['themeId'] = theme.id;
      for (const [name, value] of themeCssVars(theme)) root.style.setProperty(name, value);
      applied = theme;
    },
    applyLayout(islands) {
      root.dataset['islands'] = islands ? 'on' : 'off';
      root.removeAttribute('data-startup-pending');
    },
  };
}
