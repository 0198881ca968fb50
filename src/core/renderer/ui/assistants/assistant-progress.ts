/*
 * Lists running tasks with buttons to open or cancel each and to connect or disconnect an outside
 * agent. `add` and `remove` change the map and redraw everything from it. Nothing here watches the
 * outside connection, so whoever changes it has to call `refresh`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { assistantEntry } from './assistant-entry.ts';

export interface AssistantProgressPorts {
  open(taskId: string): void;
  cancel(taskId: string): void;
  /** Undefined while nothing connects agents from outside. */
  readonly external: {
    available(): boolean;
    routed(taskId: string): boolean;
    connect(taskId: string): void;
    disconnect(taskId: string): void;
  };
}

/** A row for each task that an agent does for the window's assistants. */
export class AssistantProgress {
  readonly el = element('div', { class: 'ide-assistant-progress', role: 'status' });
  readonly #ports: AssistantProgressPorts;
  /**
   * Titles by task id. Adding a known id replaces its title and keeps its place in the list.
   */
  readonly #running = new Map<string, string>();

  constructor(ports: AssistantProgressPorts) {
    this.#ports = ports;
  }

  add(taskId: string, title: string): void {
    this.#running.set(taskId, title);
    this.refresh();
  }

  remove(taskId: string): void {
    if (this.#running.delete(taskId)) this.refresh();
  }

  refresh(): void {
    const { open, cancel, external } = this.#ports;
    this.el.replaceChildren(
      ...[...this.#running].map(([taskId, title]) => {
        // Read once for both label and action, so the button does what it says even if the routing
        // changes before the next drawing.
        const isRouted = external.routed(taskId);
        const label = t(isRouted ? 'ai.externalAgent.disconnect' : 'ai.externalAgent.connect');
        const toggle = (): void => (isRouted ? external.disconnect(taskId) : external.connect(taskId));
        return element(
          'div',
          {},
          element('span', { title }, t('ideAssist.running', { task: title })),
          assistantEntry(t('ai.task.open'), true, () => open(taskId)),
          assistantEntry(label, external.available(), toggle),
          assistantEntry(t('ai.task.cancel'), true, () => cancel(taskId)),
        );
      }),
    );
  }
}
