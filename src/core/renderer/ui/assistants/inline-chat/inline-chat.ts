import { Facet, type Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isAssistantDeclined, type AssistantRequest, type AssistantTask } from '../../../model/assistants/contract.ts';
import { isProviderLoss, plainAssistantFailure } from '../../../model/assistants/failure-text.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { chatBlockField, hideChatBlock, holdsChatBlock, showChatBlock } from './chat-block.ts';
import {
  isIdeInlineChatReport,
  matchesInlinePreparedEdit,
  type IdeInlineChatReport,
  type PreparedInlineEdit,
} from './inline-chat-report.ts';
import './inline-chat.css';

interface ReviewVerification {
  readonly status: 'passed' | 'failed' | 'unverified';
  readonly summary: string;
}

/** Of one editor. */
export interface InlineChatPorts<Edit extends PreparedInlineEdit = PreparedInlineEdit> {
  supported(): boolean;
  /** Null where the chat can't work; whoever refuses tells the person why. */
  capture(view: EditorView): AssistantRequest | null;
  launch(request: AssistantRequest): Promise<AssistantTask>;
  verification(taskId: string): Promise<ReviewVerification>;
  preparedEdit(taskId: string): Promise<Edit>;
  review(edit: Edit, verification: ReviewVerification): Promise<unknown>;
  fileUri(): string;
  openTask(taskId: string): Promise<unknown>;
  notify(message: string, error?: boolean): void;
}

const inlineChatPorts = Facet.define<InlineChatPorts, InlineChatPorts | null>({
  combine: ([first = null]) => first,
});

/** Lets a person ask an agent about the selected text, in the editor itself. */
export function inlineChatExtension<Edit extends PreparedInlineEdit>(ports: InlineChatPorts<Edit>): Extension {
  return [inlineChatPorts.of(ports as unknown as InlineChatPorts), chatBlockField];
}

/** Opens the chat on what is selected. Another one that is open gives way. */
export function openInlineChat(view: EditorView): boolean {
  const ports = view.state.facet(inlineChatPorts);
  const request = ports?.supported() ? ports.capture(view) : null;
  if (!ports || !request) return false;
  new InlineChat(view, ports, request).show();
  return true;
}

class InlineChat {
  readonly #view: EditorView;
  readonly #ports: InlineChatPorts;
  readonly #request: AssistantRequest;
  /** What the agent is asked about. */
  readonly #text: string;
  readonly #from: number;
  readonly #to: number;
  readonly #instruction = element('textarea', {
    class: 'v-textarea v-prose',
    rows: 2,
    'aria-label': t('ai.inline.instruction'),
    placeholder: t('ai.inline.instruction'),
  });
  readonly #answer = element('div', { class: 'inline-chat-answer', role: 'status' });
  readonly #actions = element('div', { class: 'inline-chat-actions' });
  readonly #dom: HTMLElement;
  #task: AssistantTask | undefined;
  #isOpen = true;

  constructor(view: EditorView, ports: InlineChatPorts, request: AssistantRequest) {
    const { doc, selection } = view.state;
    this.#view = view;
    this.#ports = ports;
    this.#request = request;
    this.#text = doc.toString();
    ({ from: this.#from, to: this.#to } = selection.main);
    const onkeydown = (event: KeyboardEvent): void => {
      if (event.key === 'Escape') this.#close();
      else if (event.key === 'Enter' && !event.shiftKey && !event.isComposing && event.target === this.#instruction) {
        void this.#ask();
      } else return;
      event.preventDefault();
      event.stopPropagation();
    };
    this.#dom = element(
      'section',
      { class: 'line-block inline-chat', 'aria-label': t('ai.inline.title'), onkeydown },
      this.#instruction,
      this.#answer,
      this.#actions,
    );
  }

  show(): void {
    this.#offer(this.#button('ai.inline.ask', () => this.#ask(), true));
    this.#view.dispatch({ effects: showChatBlock.of({ offset: this.#from, dom: this.#dom }) });
    this.#instruction.focus();
  }

  #close(): void {
    this.#hide();
    this.#view.focus();
    this.#task?.cancel().catch((error: unknown) => this.#ports.notify(failureText(error), true));
    this.#task = undefined;
  }

  #hide(): void {
    this.#isOpen = false;
    // Another chat may stand in its place.
    if (holdsChatBlock(this.#view.state, this.#dom)) this.#view.dispatch({ effects: hideChatBlock.of(null) });
  }

  async #ask(): Promise<void> {
    const instruction = this.#instruction.value.trim();
    if (instruction === '' || this.#task || this.#instruction.readOnly) return;
    // Disabled it would lose the keyboard, and Escape would no longer reach the chat.
    this.#instruction.readOnly = true;
    this.#answer.textContent = t('ai.inline.working');
    this.#offer();
    try {
      const task = await this.#ports.launch({ ...this.#request, instruction });
      if (!this.#isOpen) return await task.cancel();
      this.#task = task;
      this.#offer(this.#openButton(task));
      const report = await task.result;
      if (!this.#isOpen) return;
      if (!isIdeInlineChatReport(report) || report.revision !== this.#request.origin.revision) {
        throw new Error('ide_action_report_invalid');
      }
      await this.#present(task, report);
    } catch (error) {
      if (!this.#isOpen) return;
      const message = failureText(error);
      if (isProviderLoss(message)) {
        // The editor loses its chats as well, before or after this, and the person may be looking at something else.
        const hadKeyboard = this.#dom.contains(document.activeElement);
        this.#hide();
        if (hadKeyboard) this.#view.focus();
        return this.#ports.notify(message, true);
      }
      this.#answer.textContent = isAssistantDeclined(error) ? '' : plainAssistantFailure(message);
      this.#offer(this.#button('ai.inline.ask', () => this.#ask(), true));
    }
    this.#task = undefined;
    this.#instruction.readOnly = false;
  }

  async #present(task: AssistantTask, { explanation, replacement }: IdeInlineChatReport): Promise<void> {
    const [from, to] = [this.#from, this.#to];
    const lines: HTMLElement[] = [element('p', {}, explanation)];
    const buttons = [this.#openButton(task)];
    if (replacement !== this.#text.slice(from, to)) {
      const verification = await this.#ports.verification(task.taskId);
      const edit = await this.#ports.preparedEdit(task.taskId);
      if (this.#view.state.doc.toString() !== this.#text) lines.push(element('p', {}, t('ai.inline.fileChanged')));
      else if (!matchesInlinePreparedEdit(edit, this.#ports.fileUri(), this.#text, from, to, replacement)) {
        lines.push(element('p', {}, t('ai.inline.otherChange')));
      } else {
        const review = async (): Promise<void> => {
          this.#close();
          await this.#ports.review(edit, verification);
        };
        buttons.unshift(this.#button('ai.inline.review', review, true));
        lines.push(element('pre', {}, replacement));
      }
    }
    if (!this.#isOpen) return;
    this.#answer.replaceChildren(...lines);
    this.#offer(...buttons);
  }

  #openButton({ taskId }: AssistantTask): HTMLElement {
    return this.#button('ai.inline.openTask', () => this.#ports.openTask(taskId));
  }

  #offer(...buttons: readonly HTMLElement[]): void {
    const hadKeyboard = this.#actions.contains(document.activeElement);
    this.#actions.replaceChildren(
      ...buttons,
      this.#button('ai.inline.close', async () => this.#close()),
    );
    if (hadKeyboard) this.#instruction.focus();
  }

  #button(key: Parameters<typeof t>[0], run: () => Promise<unknown>, primary = false): HTMLElement {
    const onClick = (): void => void run().catch((error: unknown) => this.#ports.notify(failureText(error), true));
    return kitButton({ label: t(key), showLabel: true, variant: primary ? 'primary' : 'ghost', onClick });
  }
}
