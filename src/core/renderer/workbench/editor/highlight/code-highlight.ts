import { LanguageDescription, type LanguageSupport } from '@codemirror/language';
import { classHighlighter, highlightTree, tagHighlighter, tags, type Highlighter } from '@lezer/highlight';
import { loadEditorLanguages } from './catalogue.ts';

/** Gives a styled range of a code text: its offsets and its class names, separated by blanks. */
export type HighlightVisitor = (from: number, to: number, classes: string) => void;

/** The class names of code, the same in editors, previews and compared texts. */
export const codeHighlighters: readonly Highlighter[] = [
  classHighlighter,
  tagHighlighter([
    { tag: tags.function(tags.variableName), class: 'tok-function' },
    { tag: tags.function(tags.propertyName), class: 'tok-function' },
    { tag: tags.tagName, class: 'tok-tagName' },
    { tag: tags.attributeName, class: 'tok-attributeName' },
    { tag: tags.monospace, class: 'tok-monospace' },
    { tag: tags.strikethrough, class: 'tok-strikethrough' },
  ]),
];

let catalogue: readonly LanguageDescription[] = [];
const ready = new WeakMap<LanguageDescription, LanguageSupport>();

/** Escapes text for the content of an element; not for attributes. */
function escapeCodeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

/** Makes a language ready, if the catalogue knows it. Rejects when its grammar can't be loaded. */
export async function loadCodeLanguage(language: string): Promise<void> {
  if (!language) return;
  const description = await findLanguage(language);
  if (description && !ready.has(description)) await loadSupport(description);
}

/** Makes all named languages ready that can be; one that can't is logged and its code stays plain. */
export async function prepareCodeLanguages(languages: Iterable<string>): Promise<void> {
  const wanted = new Set<LanguageDescription>();
  for (const language of languages) {
    const description = language ? await findLanguage(language) : null;
    if (description && !ready.has(description)) wanted.add(description);
  }
  for (const description of wanted) {
    try {
      await loadSupport(description);
    } catch (error) {
      console.error('[markdown] grammar unavailable', error);
    }
  }
}

/**
 * Visits the styled ranges of a code text in order. Answers false, without a visit, for a language that is not ready and
 * for code that can't be read until `deadline`, a time of the page's clock.
 */
export function visitCodeHighlightsReady(
  code: string,
  language: string,
  visit: HighlightVisitor,
  deadline = Number.POSITIVE_INFINITY,
): boolean {
  const description = LanguageDescription.matchLanguageName(catalogue, language, true);
  const support = description && ready.get(description);
  if (!support) return false;
  const reading = support.language.parser.startParse(code);
  let tree = reading.advance();
  while (!tree) {
    if (performance.now() > deadline) return false;
    tree = reading.advance();
  }
  highlightTree(tree, codeHighlighters, visit);
  return true;
}

/** The code text as markup of classed spans, or undefined as above. */
export function highlightCodeReady(code: string, language: string, deadline?: number): string | undefined {
  const parts: string[] = [];
  let end = 0;
  const visit: HighlightVisitor = (from, to, classes) => {
    parts.push(escapeCodeHtml(code.slice(end, from)));
    parts.push(`<span class="${classes}">${escapeCodeHtml(code.slice(from, to))}</span>`);
    end = to;
  };
  const visited = visitCodeHighlightsReady(code, language, visit, deadline);
  return visited ? parts.join('') + escapeCodeHtml(code.slice(end)) : undefined;
}

async function findLanguage(language: string): Promise<LanguageDescription | null> {
  catalogue = (await loadEditorLanguages()).languages;
  return LanguageDescription.matchLanguageName(catalogue, language, true);
}

async function loadSupport(description: LanguageDescription): Promise<void> {
  ready.set(description, await description.load());
}
