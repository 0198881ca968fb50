import { baseName } from '../files/base-name.ts';

/** The protocol's language ids, each with the extensions that stand for it. */
const EXTENSIONS_BY_LANGUAGE = {
  bat: 'bat cmd',
  c: 'c h',
  clojure: 'clj cljs cljc',
  cpp: 'cc cpp cxx c++ hh hpp hxx',
  csharp: 'cs',
  css: 'css',
  dart: 'dart',
  diff: 'diff patch',
  elixir: 'ex exs',
  erlang: 'erl hrl',
  fsharp: 'fs fsi fsx',
  go: 'go',
  groovy: 'groovy gradle',
  haskell: 'hs',
  html: 'html htm',
  ini: 'ini',
  java: 'java',
  javascript: 'js mjs cjs',
  javascriptreact: 'jsx',
  json: 'json',
  jsonc: 'jsonc',
  kotlin: 'kt kts',
  latex: 'tex',
  less: 'less',
  lua: 'lua',
  markdown: 'md markdown',
  'objective-c': 'm',
  'objective-cpp': 'mm',
  perl: 'pl pm',
  php: 'php',
  plaintext: 'txt',
  powershell: 'ps1 psm1',
  python: 'py pyi',
  r: 'r',
  ruby: 'rb',
  rust: 'rs',
  scala: 'scala',
  scss: 'scss',
  shellscript: 'sh bash zsh',
  sql: 'sql',
  svelte: 'svelte',
  swift: 'swift',
  toml: 'toml',
  typescript: 'ts mts cts',
  typescriptreact: 'tsx',
  vue: 'vue',
  xml: 'xml',
  yaml: 'yaml yml',
};

const LANGUAGE_BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
);

/** Files that end in ".json" and may hold comments; as plain JSON each comment would be an error. */
const JSON_WITH_COMMENTS = /^(?:[tj]sconfig(?:\..+)?|\.?devcontainer|\.eslintrc|\.oxlintrc|\.babelrc)\.json$/i;

/** The extension of a path in lower case, without its dot; empty when it has none. */
export function extensionOf(filePath: string): string {
  const name = baseName(filePath);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
}

/**
 * The language id that servers are told for a file: the configured one, else the standard one, else
 * its extension. Null for a file without an extension.
 */
export function standardLanguageId(filePath: string, configured?: string): string | null {
  if (configured) return configured;
  if (JSON_WITH_COMMENTS.test(baseName(filePath))) return 'jsonc';
  const extension = extensionOf(filePath);
  return LANGUAGE_BY_EXTENSION.get(extension) ?? (extension || null);
}
