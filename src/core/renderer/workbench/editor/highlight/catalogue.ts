/*
 * Loads the library's list of languages on demand and finds the one for a file name. The loader of
 * each description is replaced as soon as the list arrives, so a grammar is bounded before a
 * caller gets it. File names go to the library's own patterns first, then to two tables of names
 * and extensions, which are turned into maps when the module loads.
 */
import { LanguageDescription } from '@codemirror/language';
import { baseName } from '#core/shared/files/base-name.ts';
import { boundGrammar } from './bounded-grammar.ts';

/** The languages that editors and previews know, each with a loader of its grammar. */
export interface LanguageCatalogue {
  readonly languages: readonly LanguageDescription[];
}

/**
 * Shared by callers that come while the import is still running.
 */
let pending: Promise<LanguageCatalogue> | undefined;

/** Loads the catalogue once; after a failure the next call tries again. */
export function loadEditorLanguages(): Promise<LanguageCatalogue> {
  pending ??= import('@codemirror/language-data').then(
    ({ languages }) => {
      for (const language of languages) boundWhenLoaded(language);
      return { languages };
    },
    (error: unknown) => {
      // Those already waiting still get the error, as it is thrown again.
      pending = undefined;
      throw error;
    },
  );
  return pending;
}

function boundWhenLoaded(language: LanguageDescription): void {
  // Taken before the replacement below, which would otherwise call itself.
  const load = language.load.bind(language);
  language.load = async () => {
    const support = await load();
    boundGrammar(support.language);
    return support;
  };
}

/** The language that a file's name tells, or undefined when the catalogue has none for it. */
export function matchEditorLanguageFile(
  languages: readonly LanguageDescription[],
  fileName: string,
): LanguageDescription | undefined {
  const written = baseName(fileName);
  const declared = LanguageDescription.matchFilename(languages, written);
  if (declared) return declared;
  const name = written.toLowerCase();
  const extension = /\.([^.]+)$/.exec(name)?.[1] ?? '';
  // The whole name goes before the extension: Cargo.lock is looked up as cargo.lock and gives
  // TOML, though lock alone is in neither table.
  const alias = fileNameAliases.get(name) ?? extensionAliases.get(extension);
  return alias === undefined
    ? undefined
    : languages.find((language) => language.name === alias || language.alias.includes(alias));
}

/**
 * Names must be in lower case here, since a file's name is lowered before the look-up.
 */
const fileNameAliases = aliases({
  JSON: '.babelrc .eslintrc .jshintrc .prettierrc .stylelintrc .swcrc composer.lock flake.lock',
  YAML: '.clang-format .clang-tidy .clangd .yarnrc.yml pubspec.lock',
  TOML: 'cargo.lock pipfile poetry.lock uv.lock',
  Shell: '.bash_aliases .bash_logout .bash_profile .bashrc .kshrc .profile .zprofile .zshenv .zshrc apkbuild',
  Ruby: '.irbrc brewfile dangerfile fastfile gemfile guardfile podfile rakefile vagrantfile',
  Python: 'sconscript sconstruct snakefile workspace',
  Dockerfile: 'containerfile dockerfile',
  Groovy: 'jenkinsfile',
  CMake: 'cmakelists.txt',
  'Properties files': '.editorconfig .env .gitconfig .gitmodules .npmrc .pylintrc .yarnrc',
});

/**
 * Extensions stand without their dot, and in lower case too.
 */
const extensionAliases = aliases({
  JSON: 'code-workspace geojson har ipynb json5 jsonc jsonl ndjson topojson webmanifest',
  JavaScript: 'es6 jsm',
  Markdown: 'mdown mdx mkdn',
  HTML: 'astro ejs shtml svelte xhtml',
  XML: 'atom csproj fsproj gpx kml nuspec plist props resx rss storyboard targets vbproj vcxproj wsdl xaml xib xslt',
  Shell: 'command fish zsh',
  Python: 'pyi pyt smk',
  Ruby: 'gemspec podspec rake ru',
  PHP: 'php8 phps',
  Perl: 'psgi t',
  C: 'inl pch',
  'C++': 'cppm cu cuh ipp ixx tpp',
  'C#': 'csx',
  'F#': 'fsi fsx',
  Scala: 'sbt sc',
  Erlang: 'hrl',
  Scheme: 'rkt sld',
  'Common Lisp': 'lsp',
  LaTeX: 'bib cls latex sty',
  Gas: 'asm',
  Pascal: 'dpr lpr pp',
  Dockerfile: 'dockerfile',
  'Properties files': 'cfg conf desktop env inf service',
});

/** Turns "names per language" into "language per name". */
function aliases(names: Readonly<Record<string, string>>): ReadonlyMap<string, string> {
  // The entry JavaScript with "es6 jsm" becomes two pairs, es6 to JavaScript and jsm to
  // JavaScript. A name listed under two languages would go to the later one.
  return new Map(Object.entries(names).flatMap(([language, list]) => list.split(' ').map((name) => [name, language])));
}
