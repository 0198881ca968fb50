import type { EditorView } from '@codemirror/view';
import type { LspDiagnosticsEvent } from '#contracts/shared/lsp/records.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { isServerProvider, providerKey } from '../../../model/diagnostics/file-entry.ts';
import { LANGUAGE_SLICE_STEPS } from '../../../model/diagnostics/limits.ts';
import type { EditorHandle } from '../contract.ts';
import { captureEditorDiagnostics, type DiagnosticsCapture } from '../diagnostics/editor-diagnostics.ts';
import type { CodeWorkbenchPorts } from './contract.ts';

/** The texts that a file's editors had when an event arrived. */
export class EditorDiagnosticContext {
  readonly captures = new Map<EditorView, DiagnosticsCapture>();

  constructor(editors: readonly EditorHandle[], event: LspDiagnosticsEvent) {
    for (const { view } of editors) {
      const capture = captureEditorDiagnostics(view, providerKey(event));
      if (capture) this.captures.set(view, capture);
    }
  }

  dispose(): void {
    this.captures.clear();
  }
}

/** Shows a file's findings in its editors and in the status bar. The Problems view follows the store by itself. */
export function projectEditorDiagnostics(
  ports: Pick<CodeWorkbenchPorts, 'editorsForFile' | 'updateStatus'>,
  store: DiagnosticsStore,
  filePath: string,
  context?: unknown,
): void {
  const captures = context instanceof EditorDiagnosticContext ? context.captures : undefined;
  // An editor takes its records in later, so none of them can move the store on before the next has its own.
  const records = store.recordsFor(filePath);
  for (const editor of ports.editorsForFile(filePath)) editor.setDiagnostics(records, captures?.get(editor.view));
  ports.updateStatus();
}

interface Publication {
  readonly event: LspDiagnosticsEvent;
  readonly context: EditorDiagnosticContext;
}

/** Findings on their way into the store, in slices. Of one file and provider only the newest waits, however many come. */
export class DiagnosticPublications {
  readonly #ports: Pick<CodeWorkbenchPorts, 'editorsForFile' | 'paths'>;
  readonly #store: DiagnosticsStore;
  /** The first is being applied; it is given up as soon as it no longer stands here. */
  readonly #queue = new Map<string, Publication>();
  #draining: Promise<void> | undefined;
  #isDisposed = false;

  constructor(ports: Pick<CodeWorkbenchPorts, 'editorsForFile' | 'paths'>, store: DiagnosticsStore) {
    this.#ports = ports;
    this.#store = store;
  }

  publish(event: LspDiagnosticsEvent): void {
    if (this.#isDisposed) return;
    const { editorsForFile, paths } = this.#ports;
    const key = `${paths.comparable(event.filePath)}\0${providerKey(event)}`;
    // Last in line, so that a provider which floods holds up no other.
    this.#queue.delete(key);
    this.#queue.set(key, { event, context: new EditorDiagnosticContext(editorsForFile(event.filePath), event) });
    this.#draining ??= this.#drain();
  }

  /** Drops what servers have said of the files that the matcher accepts. Plugins' findings stand whatever is open. */
  invalidate(matcher: (filePath: string) => boolean): void {
    for (const [key, { event }] of this.#queue) {
      if (isServerProvider(providerKey(event)) && matcher(event.filePath)) this.#queue.delete(key);
    }
  }

  retireAll(): void {
    this.#queue.clear();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.retireAll();
    await this.#draining;
  }

  async #drain(): Promise<void> {
    do {
      const task = new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel);
      await runSteps(this.#drainSteps(), task, () => !this.#isDisposed).catch((error: unknown) =>
        console.error('[diagnostics] publication failed:', error),
      );
    } while (this.#queue.size > 0);
    this.#draining = undefined;
  }

  *#drainSteps(): Steps {
    for (const [key, publication] of this.#queue) {
      try {
        for (const _ of this.#store.applySteps(publication.event, publication.context)) {
          yield;
          if (this.#queue.get(key) !== publication) break;
        }
      } finally {
        if (this.#queue.get(key) === publication) this.#queue.delete(key);
        publication.context.dispose();
      }
      yield;
    }
  }
}
