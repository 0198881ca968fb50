import { EXTENSIONS_BY_LANGUAGE } from '#contracts/shared/lsp/standard-languages.ts';
import { baseName } from '../files/base-name.ts';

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

/** Whether the file is known as text or code by its extension, or by having none. */
export function isCommonText(filePath: string): boolean {
  const extension = extensionOf(filePath);
  return extension === '' || LANGUAGE_BY_EXTENSION.has(extension);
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
