import { loadEditorLanguages, matchEditorLanguageFile } from './catalogue.ts';
import { loadCodeLanguage, visitCodeHighlightsReady } from './code-highlight.ts';
import { FIND_HIGHLIGHT_UNITS } from './limits.ts';

/** A file as its preview draws it: where lines start, and which ranges have which classes. */
export interface CodePreviewModel {
  /** The offset where each line starts. */
  readonly starts: Uint32Array<ArrayBuffer>;
  /** Triples of start, end and class number, in text order. */
  readonly spans: Uint32Array<ArrayBuffer>;
  /** Class names by number. */
  readonly classes: readonly string[];
  /** Code units of the longest line. */
  readonly maxLine: number;
  /** How much wider than a plain letter one code unit may be drawn. */
  readonly unitWidth: 1 | 2 | 8;
}

const TAB = 9;
const LINE_FEED = 10;
const LAST_ASCII = 127;

/** Builds the preview of a file. A grammar that is missing or fails leaves it plain. */
export async function buildCodePreview(source: string, fileName: string): Promise<CodePreviewModel> {
  const measured = measureLines(source);
  const colours =
    source.length <= FIND_HIGHLIGHT_UNITS ? await colourSource(source, fileName).catch(() => plain()) : plain();
  return { ...measured, ...colours };
}

function measureLines(source: string): Pick<CodePreviewModel, 'starts' | 'maxLine' | 'unitWidth'> {
  const starts = [0];
  let maxLine = 0;
  let hasTab = false;
  let hasWide = false;
  for (let index = 0; index < source.length; index++) {
    const unit = source.charCodeAt(index);
    if (unit === LINE_FEED) {
      maxLine = Math.max(maxLine, index - starts.at(-1)!);
      starts.push(index + 1);
    } else if (unit === TAB) hasTab = true;
    else if (unit > LAST_ASCII) hasWide = true;
  }
  maxLine = Math.max(maxLine, source.length - starts.at(-1)!);
  return { starts: Uint32Array.from(starts), maxLine, unitWidth: hasTab ? 8 : hasWide ? 2 : 1 };
}

async function colourSource(source: string, fileName: string): Promise<Pick<CodePreviewModel, 'spans' | 'classes'>> {
  const { languages } = await loadEditorLanguages();
  const language = matchEditorLanguageFile(languages, fileName)?.name;
  if (language === undefined) return plain();
  await loadCodeLanguage(language);
  const spans: number[] = [];
  const ids = new Map<string, number>();
  visitCodeHighlightsReady(source, language, (from, to, classes) => {
    let id = ids.get(classes);
    if (id === undefined) ids.set(classes, (id = ids.size));
    spans.push(from, to, id);
  });
  return { spans: Uint32Array.from(spans), classes: [...ids.keys()] };
}

function plain(): Pick<CodePreviewModel, 'spans' | 'classes'> {
  return { spans: new Uint32Array(), classes: [] };
}
