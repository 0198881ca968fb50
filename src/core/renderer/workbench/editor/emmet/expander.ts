import type * as Expander from 'emmet';
import { escapeSnippetText } from '../base/text/insert-snippet.ts';
import { MAX_LOREM_WORDS, MAX_REPEATS, MAX_TOTAL_LOREM_WORDS } from './limits.ts';
import type { EmmetScope } from './profile.ts';

type Emmet = typeof Expander;

export interface Expansion {
  /** For `insertSnippet`. */
  readonly template: string;
  /** The text that it inserts, each field as its placeholder. */
  readonly preview: string;
}

let pending: Promise<Emmet> | undefined;
let loaded: Emmet | undefined;

/** Loads the expander once; after a failure the next call tries again. */
export function loadEmmet(): Promise<Emmet> {
  pending ??= import('emmet').then(
    (emmet) => (loaded = emmet),
    (error: unknown) => {
      pending = undefined;
      throw error;
    },
  );
  return pending;
}

export function loadedEmmet(): Emmet | undefined {
  return loaded;
}

/** What an abbreviation stands for, around `text` if given. Null when it stands for nothing, or the expander is not loaded. */
export function expandEmmet(
  abbreviation: string,
  { type, syntax }: EmmetScope,
  text?: string | readonly string[],
): Expansion | null {
  if (!loaded) return null;
  const lines = text === undefined ? [] : [text].flat();
  const maxRepeat = MAX_REPEATS + lines.length;
  let output: string;
  try {
    if (type === 'markup' && asksTooMuchFiller(loaded, abbreviation, maxRepeat, lines)) return null;
    output = loaded.default(abbreviation, {
      type,
      syntax,
      maxRepeat,
      ...(text !== undefined && { text: typeof text === 'string' ? text : lines }),
      options: { 'output.field': markField, ...(syntax === 'jsx' && { 'output.selfClosingStyle': 'xhtml' }) },
    });
  } catch {
    // Most of what a person types is no abbreviation.
    return null;
  }
  return output.trim() === '' || !holdsAll(output, lines) ? null : snippetTemplate(output);
}

/** Characters that Unicode keeps out of all texts. */
const FIELD_MARKER = /\uFDD0(\d+)\uFDD1([^\uFDD2]*)\uFDD2/g;

function markField(index: number, placeholder: string): string {
  return `\uFDD0${index}\uFDD1${placeholder}\uFDD2`;
}

function snippetTemplate(output: string): Expansion {
  let template = '';
  let end = 0;
  for (const mark of output.matchAll(FIELD_MARKER)) {
    const placeholder = mark[2]!.replaceAll(/[{}]/g, '');
    template += `${escapeSnippetText(output.slice(end, mark.index))}\${${mark[1]}${placeholder && `:${placeholder}`}}`;
    end = mark.index + mark[0].length;
  }
  return { template: template + escapeSnippetText(output.slice(end)), preview: output.replaceAll(FIELD_MARKER, '$2') };
}

/** The limit on repeats, or a filler text, would otherwise drop wrapped lines without a word. */
function holdsAll(output: string, lines: readonly string[]): boolean {
  let position = 0;
  return lines.every((line) => {
    const found = output.indexOf(line.trim(), position);
    position = found + line.trim().length;
    return found >= 0;
  });
}

/** Counted in the parsed abbreviation, where repeats and "$" have become names. */
function asksTooMuchFiller(emmet: Emmet, abbreviation: string, maxRepeat: number, text: string[]): boolean {
  if (!/lorem/i.test(abbreviation)) return false;
  const nodes = [...emmet.markupAbbreviation(abbreviation, { maxRepeat, ...(text.length > 0 && { text }) }).children];
  let total = 0;
  for (const { name = '', children } of nodes) {
    nodes.push(...children);
    const [, least = 0, most = 0] = /^lorem[a-z]*(\d*)-?(\d*)$/i.exec(name)?.map(Number) ?? [];
    total += Math.max(least, most);
    if (Math.max(least, most) > MAX_LOREM_WORDS || total > MAX_TOTAL_LOREM_WORDS) return true;
  }
  return false;
}
