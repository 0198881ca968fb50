/*
 * Connects one running plugin to the workbench's editors: it installs editor extensions on the
 * plugin's request and turns what happens in them into posted messages. Simple listeners go
 * through `#watch`, which keeps one registration per kind, while gutters, decoration sets and
 * inline completion have owners of their own. They all share the guarded hooks built in the
 * constructor, so `#disposed` cuts off messages and gestures in one place. Questions to the plugin
 * run through `questions`, which disposal settles last.
 */
import './editor.css';
import type { EditorState, Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { DecorationSpec, GutterSpec } from '#contracts/plugin-api/workers/argument-primitives/editor.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { DIALOG_CONTINUATION_SLOTS } from '../api/dialog-continuation.ts';
import { PLUGIN_NOT_RUNNING, type WorkerLink } from '../workers/worker-link.ts';
import type { EditorHooks, PluginEditorInternals } from './contract.ts';
import { createPluginDecorations, type BindLabel } from './decorations.ts';
import { Drawings } from './drawing.ts';
import { createPluginGutter } from './gutters.ts';
import { WorkerInlineCompletion, type InlineCompletionOptions } from './inline-completion.ts';
import { pasteExtension, postPaste, type MintPaste } from './paste.ts';
import { EditorQuestions } from './questions.ts';

export interface WorkerEditorBridgeOptions extends WorkerLink {
  readonly pluginId: string;
  readonly internals: Pick<
    PluginEditorInternals,
    'registerEditorExtension' | 'writeTarget' | 'bindMarkdownPreviewAnchor'
  >;
  readonly platform: string;
  readonly clock: Clock;
  /** The plugin's Markdown rules that have a provider of hover previews. */
  readonly previewRules: readonly string[];
  readonly mintPaste: MintPaste;
  onWorkSucceeded(): void;
}

type Watch = 'caret' | 'revisions' | 'hover' | 'completions' | 'paste';

/** Both count from 0. */
export function cursorOf({ doc, selection: { main } }: EditorState): { line: number; col: number } {
  const line = doc.lineAt(main.head);
  return { line: line.number - 1, col: main.head - line.from };
}

/** The one way by which a running plugin reaches the workbench's editors. It gets plain messages, never an element. */
export class WorkerEditorBridge {
  readonly questions: EditorQuestions;
  readonly gutters = new Drawings<ReturnType<typeof createPluginGutter>>('Gutter');
  readonly decorations = new Drawings<ReturnType<typeof createPluginDecorations>>('Decoration set');
  readonly #options: WorkerEditorBridgeOptions;
  readonly #hooks: EditorHooks;
  /**
   * A kind is on exactly while it has an entry here.
   */
  readonly #watches = new Map<Watch, Subscription>();
  readonly #revisions = new Map<string, number>();
  readonly #selectionRevisions = new Map<string, number>();
  #inline: WorkerInlineCompletion | undefined;
  #disposed = false;

  constructor(options: WorkerEditorBridgeOptions) {
    const { pluginId, internals, platform } = options;
    this.#options = options;
    this.#hooks = {
      platform,
      // After disposal, messages and gestures are dropped silently because views may still report
      // while they are torn down. `register` throws instead, since a registration then would have
      // no owner to end it.
      post: (message) => {
        if (!this.#disposed) options.post(message);
      },
      beginGesture: (slots) => {
        if (!this.#disposed) options.beginGesture(slots);
      },
      register: (extensionFor) => {
        if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
        // An editor without a file path gets no extension, because everything here is keyed by
        // path.
        return internals.registerEditorExtension(pluginId, ({ filePath }) =>
          filePath === undefined ? null : extensionFor(filePath),
        );
      },
    };
    // The guarded `post` must come after the spread, or the raw one from the options would stay in
    // use after disposal.
    this.questions = new EditorQuestions({
      ...options,
      post: this.#hooks.post,
      beginCompletionGesture: () => this.#hooks.beginGesture(DIALOG_CONTINUATION_SLOTS),
    });
  }

  /**
   * Names the kinds of resource that are in use now, each at most once however many there are. One
   * gutter yields 'provider' and 'handle', and an open hover question adds 'call'. After `dispose`
   * the list is empty.
   */
  capacityHolds(): readonly string[] {
    const { hovers, completions } = this.questions;
    return [
      ...(this.#inline || this.gutters.size + this.decorations.size > 0 ? ['provider', 'handle'] : []),
      ...(this.#watches.size > 0 ? ['subscription'] : []),
      ...(hovers.size + completions.size > 0 ? ['call'] : []),
    ];
  }

  watchCaret(on: boolean): void {
    this.#watch('caret', on, (path) =>
      EditorView.updateListener.of(({ selectionSet, docChanged, state }) => {
        // Typing moves the caret as well, but such an update has `docChanged` set and is not
        // posted here.
        if (selectionSet && !docChanged) this.#hooks.post({ type: 'editor-caret', path, cursor: cursorOf(state) });
      }),
    );
  }

  /** It stays on, so that the counts cover every edit since the first call. */
  watchRevisions(): void {
    this.#watch('revisions', true, (path) =>
      EditorView.updateListener.of(({ selectionSet, docChanged }) => {
        // An edit raises both counts and a mere caret move raises the second alone, so an
        // unchanged selection revision also means unchanged text.
        if (docChanged) this.#revisions.set(path, this.revisionOf(path) + 1);
        if (docChanged || selectionSet) this.#selectionRevisions.set(path, this.selectionRevisionOf(path) + 1);
      }),
    );
  }

  revisionOf(path: string): number {
    return this.#revisions.get(path) ?? 0;
  }

  selectionRevisionOf(path: string): number {
    return this.#selectionRevisions.get(path) ?? 0;
  }

  /**
   * Null means there is no write target for the path; an empty document gives an empty string.
   */
  readAt(path: string): string | null {
    return this.#options.internals.writeTarget(path)?.getText() ?? null;
  }

  watchHover(on: boolean): void {
    this.#watch('hover', on, (path) => this.questions.hoverExtension(path));
  }

  /** Without `inline`, they are offered in the editor's list. */
  watchCompletions(on: boolean, inline?: Pick<InlineCompletionOptions, 'acceptWordKey' | 'manualKey'>): void {
    const { questions } = this;
    // The old one goes even if `on` is still true, so that a repeated call takes over new keys.
    this.#inline?.dispose();
    this.#inline = undefined;
    // Passing false when `inline` is given also removes an earlier list source, so the two ways of
    // offering are never on together.
    this.#watch('completions', on && !inline, (path) => questions.completionExtension(path));
    // The disposal check matters because the constructor below registers at once, which throws for
    // a stopped plugin.
    if (!on || !inline || this.#disposed) return;
    this.#inline = new WorkerInlineCompletion({ ...inline, hooks: this.#hooks, questions, clock: this.#options.clock });
  }

  watchPaste(spec: { readonly types: readonly string[] } | null): void {
    const { pluginId, mintPaste } = this.#options;
    const types = spec?.types.map((type) => type.toLowerCase()) ?? [];
    const extensionFor = (path: string): Extension =>
      pasteExtension(types, (files) => {
        postPaste(path, files, mintPaste, this.#hooks.post).catch((error: unknown) =>
          console.warn(`[plugin ${pluginId}] a paste was dropped:`, error),
        );
      });
    // `#watch` ignores a request to turn on what is already on, so the old listener would keep its
    // old types. Turning it off first makes the new ones count.
    this.#watch('paste', false, extensionFor);
    this.#watch('paste', spec !== null, extensionFor);
  }

  /** Never writes a closed file. */
  replaceRangeAt(path: string, from: number, to: number, text: string): boolean {
    // False covers a disposed bridge, a path without a target and a range that the target refuses.
    return !this.#disposed && (this.#options.internals.writeTarget(path)?.replaceRange(from, to, text) ?? false);
  }

  registerGutter(spec: GutterSpec): void {
    this.gutters.register(spec.id, () => createPluginGutter(spec, this.#hooks));
  }

  registerDecorations(spec: DecorationSpec): void {
    // The binding is worked out inside the callback, so an undeclared preview rule throws before
    // the set is registered and its id stays free.
    this.decorations.register(spec.id, () => createPluginDecorations(spec, this.#hooks, this.#previewBinding(spec)));
  }

  dispose(): void {
    // Set first, so that anything the following steps set off, such as a gutter's report that its
    // view closed, no longer reaches the plugin.
    this.#disposed = true;
    this.#inline?.dispose();
    this.#inline = undefined;
    // Clearing a Map drops its entries without disposing them, so the subscriptions must end
    // before the shared loop below. `Drawings.clear` disposes its own.
    for (const watch of this.#watches.values()) watch.dispose();
    for (const table of [this.#watches, this.#revisions, this.#selectionRevisions, this.gutters, this.decorations])
      table.clear();
    this.questions.completions.settleAll();
    this.questions.hovers.settleAll();
  }

  /**
   * Repeating a request is harmless: turning off what is off does nothing, and turning on what is
   * on keeps the first extension.
   */
  #watch(watch: Watch, on: boolean, extensionFor: (path: string) => Extension): void {
    if (!on) {
      this.#watches.get(watch)?.dispose();
      this.#watches.delete(watch);
    } else if (!this.#disposed && !this.#watches.has(watch)) {
      this.#watches.set(watch, this.#hooks.register(extensionFor));
    }
  }

  #previewBinding({ hoverPreview: ruleId }: DecorationSpec): BindLabel | undefined {
    const { pluginId, internals, previewRules } = this.#options;
    if (ruleId === undefined) return undefined;
    if (!previewRules.includes(ruleId)) throw new Error(`markdown rule "${ruleId}" declares no hoverPreview provider`);
    return (label, { from, to, data }, sourceRevision) => {
      // Only decorations whose data has a `previewKey` become anchors for a hover preview.
      if (data?.['previewKey'] === undefined) return;
      internals.bindMarkdownPreviewAnchor(label, { pluginId, ruleId, from, to, sourceRevision });
    };
  }
}
