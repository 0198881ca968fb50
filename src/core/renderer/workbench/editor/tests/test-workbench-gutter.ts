/*
 * Joins the store of test marks to the open editors. `show` puts a discovery, and a result if
 * there is one, into the store; what the store announces comes back through `#push`, which reads
 * the snapshot and writes it to the editors of that path. After `dispose` the store still takes
 * changes, but they no longer reach an editor.
 */
import { type Extension, StateEffect } from '@codemirror/state';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { absolutePath } from '../../../model/developer/test/contract.ts';
import type { EditorHandle } from '../contract.ts';
import { type TestGutterDocument, TestGutterStore } from './test-gutter-store.ts';
import { hasTestGutter, pushTestGutter } from './test-gutter.ts';

export interface TestWorkbenchGutterPorts {
  readonly comparablePath: (path: string) => string;
  readonly editorsForPath: (filePath: string) => readonly { readonly tabId: string; readonly editor: EditorHandle }[];
  /** For an editor whose file was not known to hold tests when it was made. */
  readonly column: (tabId: string) => Extension;
}

/** Brings a document's marks into every editor that shows it. */
export class TestWorkbenchGutterController {
  readonly #ports: TestWorkbenchGutterPorts;
  readonly #store: TestGutterStore;
  readonly #unsubscribe: () => void;

  constructor(ports: TestWorkbenchGutterPorts) {
    this.#ports = ports;
    this.#store = new TestGutterStore(ports.comparablePath);
    this.#unsubscribe = this.#store.onChange((document) => this.#push(document));
  }

  show(document: TestGutterDocument, candidates: readonly { line: number }[], result: TestRunResult | null): void {
    // Has to come first: it stores the document without statuses and would wipe out a result
    // accepted before it.
    this.#store.setDiscovery(document, candidates);
    // With the result's own generation it can't count as too old; a different revision or path
    // still refuses it.
    if (result) this.#store.acceptResult({ ...document, generation: result.ref.generation }, result);
  }

  documentChanged(workspaceRoot: string, path: string): void {
    this.#store.documentChanged(workspaceRoot, path);
  }

  clearWorkspace(): void {
    this.#store.clearWorkspace();
  }

  dispose(): void {
    this.#unsubscribe();
  }

  #push({ workspaceRoot, path }: TestGutterDocument): void {
    const snapshot = this.#store.forDocument(workspaceRoot, path);
    for (const { tabId, editor } of this.#ports.editorsForPath(absolutePath(workspaceRoot, path))) {
      const { view } = editor;
      // An editor gets the column only once there is something to show; null never adds it.
      if (snapshot && !hasTestGutter(view))
        view.dispatch({ effects: StateEffect.appendConfig.of(this.#ports.column(tabId)) });
      // Asked again because the dispatch above may just have added the column.
      if (hasTestGutter(view)) pushTestGutter(view, snapshot);
    }
  }
}
