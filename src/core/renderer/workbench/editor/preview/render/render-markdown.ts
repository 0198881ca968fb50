import type { MarkdownIt } from 'markdown-it';
import { highlightCodeReady, loadCodeLanguage } from '../../highlight/code-highlight.ts';
import type { ParserExtension } from '../contract.ts';
import { createMarkdownParser, fenceLanguage, loadMarkdownEngine, type MarkdownEngine } from './markdown-parser.ts';
import { prepareMath } from './math.ts';
import { fences, pluginFns } from '../registries.ts';
import { deferMarkdownFences, deferRemoteImages } from './render-policy.ts';
import { markdownRenderPool, type MarkdownRenderPool } from './render-pool.ts';
import type { MarkdownSegment, MarkdownSource } from './render-request.ts';
import { packDocument, type RenderedDocument } from '../rendered-document.ts';

/** The window's own parser and the extensions that it was built with. */
let built: { readonly extensions: readonly ParserExtension[]; readonly parser: MarkdownIt } | undefined;

/** The markup of a whole document, not sanitised yet. Only plugins' parser extensions bring the work into the window. */
export async function renderMarkdown(
  source: string,
  signal: AbortSignal,
  pool: Pick<MarkdownRenderPool, 'render'> = markdownRenderPool,
): Promise<string> {
  const markup = await renderWithExtensions(source, signal);
  if (markup !== undefined) return markup;
  const [rendered] = await pool.render({ source, plain: false, claimed: [...fences.keys()] }, signal);
  return rendered!;
}

/** The markup of each stretch of a document, which all know its link definitions. Not sanitised yet. */
export async function renderMarkdownSegments(
  source: string,
  segments: readonly MarkdownSegment[],
  signal: AbortSignal,
): Promise<readonly string[]> {
  if (pluginFns.length === 0)
    return markdownRenderPool.render({ source, plain: false, claimed: [...fences.keys()], segments }, signal);
  await prepareCodeFences(source);
  const parser = await markdownRenderer();
  signal.throwIfAborted();
  const env = {};
  parser.parse(source, env);
  return segments.map(({ from, to }) => parser.render(source.slice(from, to), env));
}

/** The markup of a short text that is no document, such as a hover's; no plugin takes part. Not sanitised yet. */
export async function renderPlainMarkdown(source: string, signal = new AbortController().signal): Promise<string> {
  const [rendered] = await markdownRenderPool.render({ source, plain: true, claimed: [] }, signal);
  return rendered!;
}

/** A whole document in blocks, for a preview that draws only those that changed. */
export async function renderMarkdownDocument(
  source: MarkdownSource,
  signal: AbortSignal,
  isDraft = false,
  pool: Pick<MarkdownRenderPool, 'renderDocument'> = markdownRenderPool,
): Promise<RenderedDocument> {
  const markup = await renderWithExtensions(source, signal, true);
  if (markup !== undefined) return packDocument(markup);
  return pool.renderDocument({ source, plain: false, claimed: [...fences.keys()] }, signal, isDraft);
}

/** Undefined when no plugin changes the parser. */
async function renderWithExtensions(
  source: MarkdownSource,
  signal: AbortSignal,
  marksLines = false,
): Promise<string | undefined> {
  while (pluginFns.length > 0) {
    const extensions = pluginFns;
    const parser = await markdownRenderer();
    const text = String(source);
    await prepareCodeFences(text);
    signal.throwIfAborted();
    if (extensions === pluginFns) return parser.render(text, { marksLines });
  }
  return undefined;
}

/** The parser of the window with the rules that plugins added; made anew when they change. */
async function markdownRenderer(): Promise<MarkdownIt> {
  const Engine = await loadMarkdownEngine();
  if (built?.extensions !== pluginFns) built = { extensions: pluginFns, parser: buildMarkdownParser(Engine) };
  return built.parser;
}

function buildMarkdownParser(Engine: MarkdownEngine): MarkdownIt {
  const parser = createMarkdownParser(Engine, (code, language) => highlightCodeReady(code, language) ?? '');
  for (const { pluginId, fn } of pluginFns) {
    try {
      fn(parser);
    } catch (error) {
      console.error(`[markdown] extension of ${pluginId} failed to install`, error);
    }
  }
  // Last, so that no extension draws what is deferred.
  deferMarkdownFences(parser, fences);
  deferRemoteImages(parser);
  return parser;
}

/** Loads what the window's parser needs to draw the code and the formulas of a document. */
async function prepareCodeFences(source: string): Promise<void> {
  const env = {};
  const tokens = (await markdownRenderer()).parse(source, env);
  const languages = new Set(tokens.filter(({ type }) => type === 'fence').map(({ info }) => fenceLanguage(info)));
  languages.delete('');
  const load = (language: string): Promise<void> =>
    loadCodeLanguage(language).catch((error: unknown) => console.error('[markdown] grammar unavailable', error));
  await Promise.all([prepareMath(env), ...[...languages].map(load)]);
}
