import { Facet } from '@codemirror/state';
import { baseName } from '#core/shared/files/base-name.ts';

/** What an abbreviation stands for at some place: tags or declarations, in the expander's name for the syntax. */
export interface EmmetScope {
  readonly type: 'markup' | 'stylesheet';
  readonly syntax: string;
}

/** The scope of a whole document, with the ids by which the settings may exclude its language. */
export interface EmmetProfile extends EmmetScope {
  readonly languages: readonly string[];
}

/** The editor's profile; null where Emmet is off. */
export const emmetDocument = Facet.define<EmmetProfile, EmmetProfile | null>({
  combine: (profiles) => profiles[0] ?? null,
});

const profiles: ReadonlyArray<readonly [extensions: string, profile: EmmetProfile]> = [
  ['html htm shtml ejs hbs handlebars', markup('html', 'html')],
  ['xhtml', markup('xhtml', 'html', 'xhtml')],
  ['vue', markup('html', 'vue')],
  ['svelte', markup('html', 'svelte')],
  ['astro', markup('html', 'astro')],
  ['php phtml', markup('html', 'php')],
  ['md markdown', markup('html', 'markdown')],
  ['xml svg', markup('xml', 'xml')],
  ['xsl xslt', markup('xsl', 'xml', 'xsl')],
  ['jsx', markup('jsx', 'jsx', 'javascriptreact')],
  ['tsx', markup('jsx', 'jsx', 'tsx', 'typescriptreact')],
  ...['css', 'scss', 'sass', 'less'].map(
    (syntax) => [syntax, { type: 'stylesheet', syntax, languages: [syntax] }] as const,
  ),
];

export function emmetDocumentFor(fileName: string | undefined): EmmetProfile | undefined {
  const extension = /\.([^.]+)$/.exec(baseName(fileName ?? ''))?.[1]?.toLowerCase();
  return profiles.find(([extensions]) => extension !== undefined && extensions.split(' ').includes(extension))?.[1];
}

export function isEmmetExcluded({ languages }: EmmetProfile, excluded: readonly string[]): boolean {
  return excluded.some((language) => languages.includes(language.toLowerCase()));
}

function markup(syntax: string, ...languages: string[]): EmmetProfile {
  return { type: 'markup', syntax, languages };
}
