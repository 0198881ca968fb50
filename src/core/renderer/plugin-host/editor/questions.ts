/** The hovers and completions that the workbench's editors ask one plugin for. */
import {
  pickedCompletion,
  type Completion,
  type CompletionContext,
  type CompletionResult,
} from '@codemirror/autocomplete';
import { hoverTooltip } from '@codemirror/view';
import { EditorState, type Extension } from '@codemirror/state';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { element } from '../../ui/kit/element.ts';
import { PendingAnswers } from '../workers/pending-answers.ts';
import type { WorkerLink } from '../workers/worker-link.ts';
import { withLineFeeds } from './write-target.ts';

export const WORKBENCH_HOVER_TIMEOUT_MS = 2000;
/** An inline completion may come from a model. */
export const WORKBENCH_COMPLETION_TIMEOUT_MS = 5000;
export const WORKBENCH_HOVER_TEXT_LIMIT = 4000;

export type HoverAnswer = NonNullable<PluginMethodArguments<'editor.hoverResult'>[1]>;
export type CompletionAnswer = NonNullable<PluginMethodArguments<'editor.completeResult'>[1]>;
export type CompletionQuestion = Pick<CompletionContext, 'state' | 'pos' | 'explicit'>;

export interface EditorQuestionPorts extends Pick<WorkerLink, 'post'> {
  readonly clock: Clock;
  beginCompletionGesture(): void;
  /** The plugin had something to say: a sign that it works. */
  onWorkSucceeded(): void;
}

export class EditorQuestions {
  /**
   * Each kind of question has its own pending set and id prefix, so a hover's answer isn't looked
   * up among the completions.
   */
  readonly hovers: PendingAnswers<HoverAnswer>;
  readonly completions: PendingAnswers<CompletionAnswer>;
  readonly #ports: EditorQuestionPorts;

  constructor(ports: EditorQuestionPorts) {
    this.#ports = ports;
    this.hovers = new PendingAnswers('workbench-hover:', ports.clock);
    this.completions = new PendingAnswers('workbench-complete:', ports.clock);
  }

  /**
   * Resolves to null for no answer, an empty text or a reversed range. Whether the range still
   * fits the document is left to hoverExtension, which has the view.
   */
  async hoverWorkbench(path: string, pos: number): Promise<HoverAnswer | null> {
    const answer = await this.hovers.ask(WORKBENCH_HOVER_TIMEOUT_MS, (requestId) =>
      this.#ports.post({ type: 'editor-hover-workbench', requestId, path, pos }),
    );
    if (!answer || answer.text === '' || answer.to < answer.from) return null;
    // Reached only with an answer worth showing, so an empty or malformed one doesn't count as a
    // sign of work.
    this.#ports.onWorkSucceeded();
    return answer;
  }

  /** Null also for an answer that starts after the caret, on which the editor's next change would fail. */
  async askCompletions(path: string, { state, pos, explicit }: CompletionQuestion): Promise<CompletionAnswer | null> {
    // The slice stops at the document's end, so a shorter document goes out whole.
    const text = state.sliceDoc(0, PLUGIN_WORKER_EDITOR_LIMITS.documentLength);
    const answer = await this.completions.ask(WORKBENCH_COMPLETION_TIMEOUT_MS, (requestId) =>
      this.#ports.post({ type: 'editor-complete-workbench', requestId, path, text, pos, explicit }),
    );
    if (!answer || answer.options.length === 0 || answer.from > pos) return null;
    this.#ports.onWorkSucceeded();
    return answer;
  }

  /**
   * Null passes through, which tells CodeMirror that this source has nothing. Otherwise every
   * option shares the answer's one start.
   */
  async completeWorkbench(path: string, question: CompletionQuestion): Promise<CompletionResult | null> {
    const answer = await this.askCompletions(path, question);
    return answer && { from: answer.from, options: answer.options.map((option) => this.#completionOf(option)) };
  }

  hoverExtension(path: string): Extension {
    return hoverTooltip(async (view, pos) => {
      const answer = await this.hoverWorkbench(path, pos);
      // The document may have become shorter while the plugin was thinking, so the end is compared
      // with the view's present state, not with the one that was asked about.
      if (!answer || answer.to > view.state.doc.length) return null;
      const dom = element(
        'div',
        { class: 'cm-tooltip-plugin-hover' },
        answer.text.slice(0, WORKBENCH_HOVER_TEXT_LIMIT),
      );
      return { pos: answer.from, end: answer.to, above: true, create: () => ({ dom }) };
    });
  }

  completionExtension(path: string): Extension {
    // Built once for the extension and not inside the callback: CodeMirror matches a running query
    // to its source by identity, and a new closure at each lookup would look like another source.
    const data = [{ autocomplete: (context: CompletionContext) => this.completeWorkbench(path, context) }];
    return EditorState.languageData.of(() => data);
  }

  /**
   * An option without its own apply text inserts its label. One with an action inserts nothing:
   * the typed range is removed and the plugin gets the action instead.
   */
  #completionOf({ label, type, detail, apply = label, action }: CompletionAnswer['options'][number]): Completion {
    return {
      label,
      ...(type !== undefined && { type }),
      ...(detail !== undefined && { detail }),
      apply: (view, completion, from, to) => {
        // Line endings are unified before the marker is located, so its index counts characters as
        // the document will hold them.
        const marked = action === undefined ? withLineFeeds(apply) : '';
        // Only the first "|" marks the caret; later ones stay as text. With from 10, "log(|)"
        // inserts "log()" and puts the caret at 14. Without a marker the caret goes behind the
        // inserted text.
        const insert = marked.replace('|', '');
        view.dispatch({
          changes: { from, to, insert },
          selection: { anchor: from + (marked.includes('|') ? marked.indexOf('|') : insert.length) },
          annotations: pickedCompletion.of(completion),
          userEvent: 'input.complete',
        });
        // The action goes out after the edit has been dispatched, and the gesture is begun just
        // before the post, so that it is there when the plugin's work for the action starts.
        if (action === undefined) return;
        this.#ports.beginCompletionGesture();
        this.#ports.post({ type: 'editor-completion-action', action });
      },
    };
  }
}
