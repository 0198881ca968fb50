import type { Text } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import type { GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import type { ComparedText, Comparisons } from './comparisons.ts';
import type { DocumentSessionStore } from './document-sessions.ts';
import { type DocumentRead, type DocumentReadOptions, isBinary } from './read-document.ts';

export interface DocumentComparisonPorts {
  readonly comparisons: Comparisons;
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  /** Answers whether the tab's document is in an editor. */
  readonly load: (tabId: string) => Promise<boolean>;
  readonly read: (path: string, options: DocumentReadOptions) => Promise<DocumentRead>;
  readonly notify: (message: string, isError?: boolean) => void;
}

interface FileText extends Pick<ComparedText, 'text' | 'filePath'> {
  isGone(): boolean;
  reload(): Promise<void>;
}

/** Compares documents and files with one another. Of a file that is open, the text in its editor counts. */
export class DocumentComparisons {
  readonly #ports: DocumentComparisonPorts;

  constructor(ports: DocumentComparisonPorts) {
    this.#ports = ports;
  }

  /** Each side is a document's tab or the path of a file. */
  async compare(left: Tab | string, right: Tab | string): Promise<void> {
    const [leftName, rightName] = [left, right].map((side) => (typeof side === 'string' ? baseName(side) : side.title));
    const hasOneName = leftName === rightName;
    const sides = await Promise.all([this.#side(left, hasOneName), this.#side(right, hasOneName)]);
    const [leftText, rightText] = sides;
    if (leftText && rightText) {
      this.#ports.comparisons.open(t('diff.title', { left: leftName!, right: rightName! }), leftText, rightText);
    }
  }

  /** Shows how a document's text differs from its file. */
  async compareWithDisk(tab: Tab): Promise<void> {
    const file = await this.#readFile(tab.filePath!, tab.title, { encoding: tab.encoding });
    if (!file) return;
    this.#ports.comparisons.open(
      t('saving.comparisonTitle', { name: tab.title }),
      { title: t('saving.onDisk'), ...file },
      { title: t('saving.inEditor'), text: () => this.#ports.sessions.getEditor(tab.id)?.getDoc() },
      tab.id,
    );
  }

  /** A file is followed wherever its text is: in its tab, in one that is opened later, or on disk. */
  async #side(side: Tab | string, namesPath: boolean): Promise<ComparedText | undefined> {
    const { groups, load, sessions } = this.#ports;
    const tab = typeof side === 'string' ? groups.findFileTab(side)?.tab : side;
    const path = typeof side === 'string' ? side : side.filePath;
    const name = tab?.title ?? baseName(path!);
    const title = namesPath ? (path ?? name) : name;
    const ofTab = (): string | undefined => tab && sessions.getEditor(tab.id)?.getDoc();
    const isOpen = tab !== undefined && (await load(tab.id));
    if (path === undefined) return isOpen ? { title, text: ofTab } : undefined;
    const file = isOpen ? this.#fileText(path, {}) : await this.#readFile(path, name, {});
    const inEditor = (): string | undefined => ofTab() ?? sessions.editorFiles.forFile(path)[0]?.getDoc();
    return (
      file && {
        title,
        filePath: path,
        text: () => inEditor() ?? file.text(),
        isGone: () => inEditor() === undefined && file.isGone(),
        reload: async () => (inEditor() === undefined ? file.reload() : undefined),
      }
    );
  }

  async #readFile(path: string, name: string, options: DocumentReadOptions): Promise<FileText | undefined> {
    const read = await this.#ports.read(path, options);
    if (read.status === 'read' && !isBinary(read.content)) return this.#fileText(path, options, read.content.text);
    this.#ports.notify(t(read.status === 'read' ? 'diff.notText' : 'editor.reloadFailed', { name }), true);
    return undefined;
  }

  /** A file's text on disk as it was last read. */
  #fileText(path: string, options: DocumentReadOptions, first?: Text): FileText {
    let text = first;
    let isGone = false;
    return {
      filePath: path,
      text: () => (isGone ? '' : text),
      isGone: () => isGone,
      reload: async () => {
        // Only a window that closes gives the reading up.
        const read = await this.#ports.read(path, options).catch(() => undefined);
        if (read?.status === 'read') ({ text } = read.content);
        if (read) isGone = read.status === 'missing';
      },
    };
  }
}
