import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { nextTabId, type GroupManager, type Tab } from '../../workbench/tabs/contract.ts';
import type { TerminalLaunch, TerminalLifecycle, TerminalWindow } from '../../workbench/terminal/contract.ts';
import { EarlyInput } from '../../workbench/terminal/early-input.ts';
import type { TerminalPane } from '../../workbench/terminal/pane/terminal-pane.ts';
import type { DocumentSessionStore } from '../documents/document-sessions.ts';
import { TERMINAL_RUNNING_CLOSE_REASON } from '../tabs/tab-close.ts';
import type { TabLifecycle } from '../tabs/tab-lifecycles.ts';

export interface TerminalTabsPorts {
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  readonly window: TerminalWindow;
  /** Whether the person wants to be asked before a program ends with its tab. */
  readonly confirmsClose: () => boolean;
}

export interface TerminalRequest extends TerminalLaunch {
  /** The name of the tab; without it that of the program. */
  readonly title?: string;
}

/** The window's terminals, each in a tab of its own. */
export class TerminalTabs {
  readonly #ports: TerminalTabsPorts;
  readonly #panes = new Map<string, TerminalPane>();
  /** Terminals that are asked about before they close. */
  readonly #busy = new Set<string>();

  constructor(ports: TerminalTabsPorts) {
    this.#ports = ports;
  }

  /** Opens a terminal in front. Resolves once its program runs or could not be started. */
  async open({ title, ...launch }: TerminalRequest = {}): Promise<void> {
    const { groups, sessions, window } = this.#ports;
    const { tabManager } = groups.active;
    const id = nextTabId();
    const early = new EarlyInput();
    const tab: Tab = {
      id,
      kind: 'terminal',
      title: title ?? t('terminal.title'),
      titleKey: title === undefined ? 'terminal.title' : undefined,
      dirty: false,
      renamable: true,
      pane: element('div', { class: 'terminal-tab' }, early.el),
      onActivate: () => (this.#panes.get(id) ?? early).focus(),
      onVisibilityChanged: (visible) => this.#panes.get(id)?.setVisible(visible),
    };
    tabManager.addTab(tab);
    // Windows that never open a terminal start without the emulator.
    const { TerminalPane } = await import('../../workbench/terminal/pane/terminal-pane.ts');
    const place = groups.findTab(id);
    if (!place) return;
    const pane = new TerminalPane({ window, launch, lifecycle: this.#lifecycleOf(tab, launch) });
    this.#panes.set(id, pane);
    sessions.setTerminal(id, pane);
    tab.pane.append(pane.el);
    const started = pane.start();
    if (place.group.tabManager.active === tab) {
      pane.setVisible(true);
      if (groups.active === place.group) pane.focus();
    }
    pane.type(early.take());
    await started;
  }

  /** Opens the search of the terminal in front. */
  find(): void {
    const { activeTab } = this.#ports.groups;
    if (activeTab) this.#panes.get(activeTab.id)?.find();
  }

  /** A sentence for each terminal whose program would be lost with the window, as far as the person wants to know. */
  async runningPrograms(): Promise<readonly string[]> {
    if (!this.#ports.confirmsClose()) return [];
    const titles = [...this.#panes].map(async ([tabId, pane]) => {
      const title = this.#ports.groups.findTab(tabId)?.tab.title ?? '';
      return (await pane.isBusy()) ? [t('terminal.running', { title })] : [];
    });
    return (await Promise.all(titles)).flat();
  }

  applySettings(): void {
    for (const pane of this.#panes.values()) pane.applySettings();
  }

  refreshLabels(): void {
    for (const pane of this.#panes.values()) pane.refreshLabels();
  }

  /** A terminal can't outlive its window, so no session keeps one. */
  lifecycle(): TabLifecycle {
    const { confirmsClose, groups } = this.#ports;
    return {
      kind: 'terminal',
      inputFor: () => undefined,
      restore: () => undefined,
      isDirty: () => false,
      save: async () => false,
      focus: (tab) => groups.activateTab(tab.id),
      prepareClose: async (tab) => {
        if (await this.#panes.get(tab.id)?.isBusy()) this.#busy.add(tab.id);
        else this.#busy.delete(tab.id);
      },
      closeGuard: (tab) => (confirmsClose() && this.#busy.has(tab.id) ? TERMINAL_RUNNING_CLOSE_REASON : undefined),
    };
  }

  /** The name, with a number when another terminal has it. */
  #freeTitle(name: string): string {
    const taken = new Set([...this.#panes.keys()].map((id) => this.#ports.groups.findTab(id)?.tab.title));
    let title = name;
    for (let number = 2; taken.has(title); number++) title = `${name} ${number}`;
    return title;
  }

  /** Names the tab after its program, until the person gives it a name. */
  #lifecycleOf(tab: Tab, { launch }: TerminalLaunch): TerminalLifecycle {
    let given = tab.title;
    const rename = (title: string): void => {
      tab.titleKey = undefined;
      given = title;
      this.#ports.groups.findTab(tab.id)?.group.tabManager.setTitle(tab.id, title);
    };
    const markIdle = (): void => void this.#busy.delete(tab.id);
    return {
      running: (program) => {
        this.#busy.add(tab.id);
        if (tab.titleKey !== undefined) rename(this.#freeTitle(program));
      },
      exited: markIdle,
      failed: markIdle,
      disposed: () => {
        markIdle();
        this.#panes.delete(tab.id);
      },
      // What a shell says of itself changes with every folder; a prepared program tells what it is about.
      ...(launch && {
        sessionTitle: (title, source) => {
          if (source === 'user-rename' || tab.title === given) rename(title);
        },
      }),
    };
  }
}
