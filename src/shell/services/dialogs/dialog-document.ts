import { currentLanguage } from '#contracts/shared/i18n/translation.ts';
import type { Appearance } from '#contracts/shared/shell/index.ts';

/** The built files of the dialogs' pages, as texts. */
export interface DialogSources {
  /** The application's style sheet, whose colours, measures and controls the dialogs wear. */
  styles(): string;
  /** The application's sign: an SVG file in base64. */
  icon(): string;
  /** A built file of the shell's pages, such as "message-box.js". */
  page(file: string): string;
}

const BACKGROUNDS = { dark: '#1e1f22', light: '#ffffff' } as const;
const VARIABLE_NAME = /^--[\w-]+$/;
/** Theme colours may come from a plugin; nothing in them may end the rule. */
const VARIABLE_VALUE = /^[\w#(),.%/ +-]+$/;

export function dialogBackground({ scheme, variables }: Appearance): string {
  return variables?.get('--bg') ?? BACKGROUNDS[scheme];
}

export interface DialogPage {
  /** Of the built script and its styles. */
  readonly name: string;
  /** Shown in the window's frame. */
  readonly title: string;
  readonly data: unknown;
}

/** A whole document with styles, script and data inside, for a page that can load nothing. */
export function dialogDocument(page: DialogPage, appearance: Appearance, sources: DialogSources): string {
  const { name, title, data } = page;
  const variables = [...(appearance.variables ?? [])]
    .filter(([variable, value]) => VARIABLE_NAME.test(variable) && VARIABLE_VALUE.test(value))
    .map(([variable, value]) => `${variable}:${value};`);
  const styles = [sources.styles(), sources.page(`${name}.css`), `:root:root{${variables.join('')}}`];
  return [
    '<!doctype html>',
    `<html lang="${currentLanguage()}" data-theme="${appearance.scheme}"><head><meta charset="utf-8">`,
    `<title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>`,
    `<link rel="icon" href="data:image/svg+xml;base64,${sources.icon()}">`,
    ...styles.map((text) => `<style>${text.replaceAll('</', '<\\/')}</style>`),
    `</head><body><script type="application/json" id="data">${JSON.stringify(data).replaceAll('<', '\\u003c')}</script>`,
    `<script>${sources.page(`${name}.js`).replaceAll('</script', '<\\/script')}</script></body></html>`,
  ].join('\n');
}
