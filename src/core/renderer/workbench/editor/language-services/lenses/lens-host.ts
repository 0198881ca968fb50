import type { EditorView } from '@codemirror/view';
import { isCurrentServerSnapshot, type SymbolTree } from '../../../../model/symbols/contract.ts';
import type { CodeContext, CodeFacts, CodeNavigation } from '../../code/contract.ts';
import type { NavigationMethod } from '../../contract.ts';
import type { CodeWorkbenchSymbols } from '../../symbols/code-symbols.ts';

/** What lenses show of the window, and do in it. An ability that the window lacks is undefined, and gets no item. */
export interface CodeLensHost extends Pick<CodeContext, 'clock' | 'settings' | 'notify'> {
  filePath(tabId: string): string | undefined;
  /** The server's symbols of the present text, if they are known. */
  symbols(tabId: string): SymbolTree | undefined;
  onSymbols(tabId: string, listener: () => void): () => void;
  navigate(tabId: string, method: NavigationMethod, offset: number): void;
  testGutterLines(view: EditorView): readonly { readonly line: number }[] | undefined;
  readonly facts: CodeFacts | undefined;
  readonly runTest: CodeContext['runTestAtCursor'];
  readonly debugTest: CodeContext['debugTestAtCursor'];
  readonly runFile: ((filePath: string, debug: boolean) => void) | undefined;
}

/** Asked for at each use: the hub makes them after the lenses. */
export interface CodeLensOwners {
  symbols(): Pick<CodeWorkbenchSymbols, 'cache' | 'onSymbols'>;
  navigation(): CodeNavigation;
}

export function createCodeLensHost(context: CodeContext, owners: CodeLensOwners): CodeLensHost {
  const runFile = (filePath: string, debug: boolean): void =>
    context.runBackground(debug ? 'code lens debug' : 'code lens run', async () => {
      await context.openFile(filePath);
      await context.runActiveFile?.(debug);
    });
  return {
    clock: context.clock,
    settings: context.settings,
    notify: context.notify,
    filePath: (tabId) => context.findTab(tabId)?.filePath,
    symbols(tabId) {
      const snapshot = owners.symbols().cache.snapshot(tabId);
      return isCurrentServerSnapshot(snapshot) ? snapshot.symbols : undefined;
    },
    onSymbols: (tabId, listener) => owners.symbols().onSymbols(tabId, listener),
    // Without the declaration, so that the list is as long as the count that opened it.
    navigate: (tabId, method, offset) =>
      void owners.navigation().peek(tabId, method, offset, { includeDeclaration: false }),
    testGutterLines: (view) => context.tests?.testGutterLines?.(view),
    // Neighbours join the window at any time.
    get facts() {
      return context.codeFacts;
    },
    get runTest() {
      return context.runTestAtCursor;
    },
    get debugTest() {
      return context.debugTestAtCursor;
    },
    get runFile() {
      return context.runActiveFile && runFile;
    },
  };
}
