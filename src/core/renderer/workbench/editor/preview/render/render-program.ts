/*
 * Turns a checked request into markup in three steps: it parses the whole source, loads the
 * grammars and the typesetter that the tokens call for, then renders. The parse leaves link
 * definitions and the mark for formulas in `env`, so the same object has to reach `prepareMath`
 * and each rendering.
 */
import type { Env, Token } from 'markdown-it';
import type { highlightCodeReady } from '../../highlight/code-highlight.ts';
import { HIGHLIGHTS_MS, MARKDOWN_RENDER_BUDGET } from '../limits.ts';
import { createMarkdownParser, fenceLanguage, loadMarkdownEngine } from './markdown-parser.ts';
import { prepareMath } from './math.ts';
import { deferMarkdownFences, deferRemoteImages } from './render-policy.ts';
import { checkMarkdownRequest } from './render-request.ts';

/**
 * Renders for the worker: one markup text for each segment, or one for the whole source. None is safe to show yet. A draft
 * comes sooner, with its code uncoloured. `packDocument` takes out the lines that headings may be marked with.
 */
export async function renderMarkdownProgram(
  input: unknown,
  { isDraft = false, marksLines = false } = {},
): Promise<string[]> {
  const { source, plain, claimed, segments } = checkMarkdownRequest(input);
  const owners = new Set(plain ? [] : claimed.map((language) => language.toLowerCase()));
  // Set only after the parse has shown which languages occur. The parser's callback reads both
  // variables at render time; in a draft they keep these values, and each fence gets an empty
  // string, which leaves it uncoloured.
  let highlight: typeof highlightCodeReady | undefined;
  let deadline = 0;
  const parser = createMarkdownParser(await loadMarkdownEngine(), (code, language) => {
    try {
      return performance.now() < deadline ? (highlight?.(code, language, deadline) ?? '') : '';
    } catch {
      // A highlighter that throws costs one fence its colours, not the document its markup.
      return '';
    }
  });
  deferRemoteImages(parser);
  if (!plain) deferMarkdownFences(parser, owners);

  const env: Env = { marksLines };
  const tokens = parser.parse(source, env);
  const languages = codeLanguages(tokens, owners);
  if (languages.size > 0 && !isDraft) {
    const core = await import('../../highlight/code-highlight.ts');
    await core.prepareCodeLanguages(languages);
    highlight = core.highlightCodeReady;
    // Counted from here, so that loading grammars uses up none of the time for highlighting.
    deadline = performance.now() + HIGHLIGHTS_MS;
  }
  await prepareMath(env);

  let units = 0;
  const admit = (markup: string): string => {
    // The sum runs over all segments, at two bytes for each UTF-16 unit.
    units += markup.length;
    if (2 * units > MARKDOWN_RENDER_BUDGET) throw new Error('Markdown preview exceeds its markup limit');
    return markup;
  };
  if (!segments) return [admit(parser.renderer.render(tokens, parser.options, env))];
  return segments.map(({ from, to }) => admit(parser.render(source.slice(from, to), env)));
}

function codeLanguages(tokens: readonly Token[], owners: ReadonlySet<string>): ReadonlySet<string> {
  const languages = new Set<string>();
  for (const { type, info } of tokens) {
    const language = type === 'fence' ? fenceLanguage(info) : '';
    // Owners are in lower case, while the set keeps the language as written.
    if (language !== '' && !owners.has(language.toLowerCase())) languages.add(language);
  }
  return languages;
}
