import type { CompletionContext, CompletionResult } from '@codemirror/autocomplete';
import type { LanguageDescription } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { styleTags, tags } from '@lezer/highlight';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { EditorServices } from '../contract.ts';
import { boundGrammar } from '../highlight/bounded-grammar.ts';
import { loadEditorLanguages, matchEditorLanguageFile, type LanguageCatalogue } from '../highlight/catalogue.ts';
import { declaredLanguage } from './declared-language.ts';
import { isMarkdownFile } from './markdown-file.ts';

export interface LanguagePorts {
  readonly services: EditorServices;
  readonly largeFile: boolean;
  /** Whether the editor that owns the controller is alive. */
  current(): boolean;
  /** Tells the language's name; `plain` when no grammar serves the file. */
  label(name: string, plain: boolean): void;
  /** Installs the language in place of the earlier one. */
  publish(extensions: Extension): void;
}

/** Chooses and loads the language of one document. Only the latest request is ever published. */
export class EditorLanguageController {
  readonly #ports: LanguagePorts;
  readonly #loadCatalogue: () => Promise<LanguageCatalogue>;
  #revision = 0;

  constructor(ports: LanguagePorts, loadCatalogue: () => Promise<LanguageCatalogue> = loadEditorLanguages) {
    this.#ports = ports;
    this.#loadCatalogue = loadCatalogue;
  }

  /** Chooses the language anew. Failures end in plain text and a log line. */
  async request(fileName: string | undefined): Promise<void> {
    const revision = ++this.#revision;
    const isCurrent = () => revision === this.#revision && this.#ports.current();
    if (this.#ports.largeFile || !isCurrent()) return;
    try {
      const extensions = await (fileName === undefined || isMarkdownFile(fileName)
        ? this.#loadMarkdown()
        : this.#loadForFile(fileName, isCurrent));
      if (isCurrent()) this.#ports.publish(extensions);
    } catch (error) {
      if (!isCurrent()) return;
      this.#labelPlain();
      this.#ports.publish([]);
      console.error('[editor] grammar unavailable', error);
    }
  }

  async #loadMarkdown(): Promise<Extension> {
    this.#ports.label('Markdown', false);
    const [{ markdown, markdownLanguage }, { languages }] = await Promise.all([
      import('@codemirror/lang-markdown'),
      this.#loadCatalogue(),
    ]);
    const extensions = { props: [quietMarkdown] };
    const support = markdown({ base: markdownLanguage, codeLanguages: languages, extensions });
    boundGrammar(support.language);
    return [support, markdownLanguage.data.of({ autocomplete: completeFenceLanguage(languages) })];
  }

  async #loadForFile(fileName: string, isCurrent: () => boolean): Promise<Extension> {
    const { languages } = await this.#loadCatalogue();
    if (!isCurrent()) return [];
    const language = matchEditorLanguageFile(languages, fileName);
    if (language) {
      this.#ports.label(language.name, false);
      return language.load();
    }
    const declared = this.#ports.services.declaredLanguage(fileName);
    if (declared) this.#ports.label(declared.name, false);
    else this.#labelPlain();
    if (!declared?.grammar) return [];
    const grammar = declaredLanguage(declared.grammar);
    boundGrammar(grammar);
    return grammar;
  }

  #labelPlain(): void {
    this.#ports.label(t('editor.plainText'), true);
  }
}

/** What only marks or quotes steps back behind a document's own text, and a table's header is text like its cells. */
const quietMarkdown = styleTags({
  'TableHeader/...': tags.content,
  'CodeInfo TaskMarker': tags.processingInstruction,
  'Blockquote/...': tags.comment,
});

/** Offers the catalogue's languages after the fence of a code block. */
function completeFenceLanguage(
  languages: readonly LanguageDescription[],
): (context: CompletionContext) => CompletionResult | null {
  const options = languages.map(({ name, alias }) => ({
    label: alias.find((each) => /^[\w+#-]+$/.test(each)) ?? name.toLowerCase(),
    detail: name,
  }));
  return (context) => {
    const fence = context.matchBefore(/^\s*(?:`{3,}|~{3,})[\w+#-]*$/);
    if (!fence) return null;
    return { from: fence.from + /^\s*[`~]+/.exec(fence.text)![0].length, options, validFor: /^[\w+#-]*$/ };
  };
}
