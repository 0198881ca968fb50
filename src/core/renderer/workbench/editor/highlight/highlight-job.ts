/*
 * Takes a message of unknown shape and answers in one of two modes: `html` gives markup for a
 * named language, `preview` gives a model of lines and coloured ranges. Sizes are checked before a
 * grammar is loaded, so an oversized text fails without any parsing.
 */
import { highlightCodeReady, loadCodeLanguage } from './code-highlight.ts';
import { FIND_PREVIEW_SOURCE_UNITS, MARKUP_SOURCE_UNITS, MARKUP_UNITS, MAX_NAME_UNITS } from './limits.ts';
import { buildCodePreview, type CodePreviewModel } from './preview-model.ts';

/** Highlights for the worker. Fails with a message that tells which limit the input passed. */
export async function runCodeHighlight(input: unknown): Promise<string | undefined | CodePreviewModel> {
  const { mode, source, language, fileName } = (input ?? {}) as Record<string, unknown>;
  if (typeof source !== 'string') throw new Error('Invalid code highlighting input');
  if (mode === 'html') {
    if (!isName(language) || source.length > MARKUP_SOURCE_UNITS) {
      throw new Error('Code highlighting exceeds its source limit');
    }
    // The call below is synchronous and cannot wait for a grammar, so the language has to be
    // loaded by then.
    await loadCodeLanguage(language);
    const markup = highlightCodeReady(source, language);
    if (markup !== undefined && markup.length > MARKUP_UNITS) {
      throw new Error('Code highlighting exceeds its markup limit');
    }
    return markup;
  }
  if (mode !== 'preview' || source.length > FIND_PREVIEW_SOURCE_UNITS || !isName(fileName)) {
    throw new Error('Invalid code preview input');
  }
  return buildCodePreview(source, fileName);
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_NAME_UNITS;
}
