import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { nextTabId, type GroupManager, type Tab } from '../../workbench/tabs/contract.ts';
import type {
  TerminalLaunch,
  TerminalLaunchHandle,
  TerminalLifecycle,
  TerminalWindow,
} from '../../workbench/terminal/contract.ts';
import { EarlyInput } from '../../workbench/terminal/early-input.ts';
import { TerminalLaunchLifecycle } from '../../workbench/terminal/launch-lifecycle.ts';
import type { TerminalPane } from '../../workbench/terminal/pane/terminal-pane.ts';
import type { DocumentSessionStore } from '../documents/document-sessions.ts';
import { TERMINAL_RUNNING_CLOSE_REASON } from '../tabs/tab-close.ts';
import type { TabLifecycle } from '../tabs/tab-lifecycles.ts';

export interface TerminalTabsPorts {
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  readonly window: TerminalWindow;
  /** Closes a tab without a question. */
  readonly closeTab: (tabId: string) => void;
  /** Whether the person wants to be asked before a program ends with its tab. */
  readonly confirmsClose: () => boolean;
}

export interface TerminalRequest extends TerminalLaunch {
  /** The name of the tab; without it that of the program. */
  readonly title?: string;
  /** A command line to type into the shell, with Enter. Only one that the person asked for. */
  readonly run?: string;
  /** For runs that come in numbers: opens behind the tab in front, in place of the last such one that has ended. */
  readonly quiet?: boolean;
  /** False: the person has not asked for this very terminal, which gets no keyboard, nor the place of what has it. */
  readonly isAsked?: boolean;
  /** The program goes on when its tab is closed; `reveal` of the handle brings the tab back. */
  readonly backgroundOnClose?: boolean;
  /** Told the id of the tab as soon as it exists. */
  readonly created?: (tabId: string) => void;
}

interface OpenTerminal {
  readonly tab: Tab;
  readonly request: TerminalRequest;
  readonly life: TerminalLaunchLifecycle;
  pane?: TerminalPane;
  /** It is asked about before it closes. */
  isBusy: boolean;
}

/** The window's terminals, each in a tab of its own. */
export class TerminalTabs {
  readonly #ports: TerminalTabsPorts;
  /** By the id of the tab, also while that is parked and its program goes on. */
  readonly #terminals = new Map<string, OpenTerminal>();

  constructor(ports: TerminalTabsPorts) {
    this.#ports = ports;
  }

  /** Opens a terminal. Its handle is "starting": whoever subscribes at once misses nothing. */
  open(request: TerminalRequest = {}): TerminalLaunchHandle {
    const { title, quiet = false, isAsked = !quiet } = request;
    const early = new EarlyInput();
    const tab: Tab = {
      id: nextTabId(),
      kind: 'terminal',
      title: title ?? t('terminal.title'),
      titleKey: title === undefined ? 'terminal.title' : undefined,
      dirty: false,
      renamable: true,
      pane: element('div', { class: 'terminal-tab' }, early.el),
      onActivate(takesFocus) {
        if (takesFocus) (terminal.pane ?? early).focus();
      },
      onVisibilityChanged: (visible) => terminal.pane?.setVisible(visible),
    };
    const life = new TerminalLaunchLifecycle({
      reveal: (isAsked) => this.#reveal(terminal, isAsked),
      stop: async () => await (terminal.pane ? terminal.pane.stop() : this.#ports.closeTab(tab.id)),
    });
    const terminal: OpenTerminal = { tab, request, life, isBusy: false };
    const replaced = quiet ? this.#all().findLast((other) => other.request.quiet && other.life.hasEnded) : undefined;
    this.#terminals.set(tab.id, terminal);
    this.#addTab(terminal, isAsked, replaced?.tab);
    if (!quiet && !isAsked) this.#offer(tab);
    request.created?.(tab.id);
    this.#start(terminal, early).catch((error: unknown) => {
      console.error('[terminal] the terminal could not be shown:', error);
      tab.pane.replaceChildren(t('terminal.startFailed', { error: String(error) }));
      life.failed();
    });
    return life.handle;
  }

  /** Opens the terminal that the host has prepared for a need of its own. */
  openHostTerminal(runToken: string, title: string): TerminalLaunchHandle {
    return this.open({ launch: { runToken }, title });
  }

  /** Opens the search of the terminal in front. */
  find(): void {
    const { activeTab } = this.#ports.groups;
    if (activeTab) this.#terminals.get(activeTab.id)?.pane?.find();
  }

  /** A sentence for each terminal whose program would be lost with the window, as far as the person wants to know. */
  async runningPrograms(): Promise<readonly string[]> {
    if (!this.#ports.confirmsClose()) return [];
    const titles = this.#all().map(async ({ tab: { title }, pane }) =>
      (await pane?.isBusy()) ? [t('terminal.running', { title })] : [],
    );
    return (await Promise.all(titles)).flat();
  }

  applySettings(): void {
    for (const { pane } of this.#all()) pane?.applySettings();
  }

  refreshLabels(): void {
    for (const { pane } of this.#all()) pane?.refreshLabels();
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
        const terminal = this.#terminals.get(tab.id);
        if (terminal?.pane) terminal.isBusy = await terminal.pane.isBusy();
      },
      closeGuard: (tab) => {
        const terminal = this.#terminals.get(tab.id);
        const losesProgram = terminal?.isBusy && !terminal.request.backgroundOnClose;
        return losesProgram && confirmsClose() ? TERMINAL_RUNNING_CLOSE_REASON : undefined;
      },
    };
  }

  #all(): OpenTerminal[] {
    return [...this.#terminals.values()];
  }

  async #start(terminal: OpenTerminal, early: EarlyInput): Promise<void> {
    const { groups, window } = this.#ports;
    const { tab, request } = terminal;
    const { title: _title, quiet, isAsked = !quiet, backgroundOnClose: _background, ...more } = request;
    const { created: _created, run, ...launch } = more;
    // Windows that never open a terminal start without the emulator.
    const { TerminalPane } = await import('../../workbench/terminal/pane/terminal-pane.ts');
    const place = groups.findTab(tab.id);
    if (!place) return;
    const pane = new TerminalPane({ window, launch, lifecycle: this.#lifecycleOf(terminal) });
    terminal.pane = pane;
    if (request.backgroundOnClose) tab.closeBehavior = 'background';
    tab.pane.append(pane.el);
    const started = pane.start();
    const hadKeyboard = document.activeElement === early.el;
    const typed = early.take();
    if (place.group.tabManager.active === tab) {
      pane.setVisible(true);
      if (hadKeyboard || (groups.active === place.group && isAsked)) pane.focus();
    }
    if (run !== undefined) pane.run(run);
    pane.type(typed);
    await started;
  }

  #addTab(terminal: OpenTerminal, isAsked: boolean, replaced?: Tab): void {
    const { groups, sessions, closeTab } = this.#ports;
    const { tab } = terminal;
    const { tabManager } = (replaced && groups.findTab(replaced.id)?.group) ?? groups.active;
    sessions.setTerminal(tab.id, { dispose: () => this.#dispose(terminal) });
    tabManager.attachTab(tab, replaced?.id, isAsked);
    if (replaced && tabManager.active === replaced) tabManager.activate(tab.id, false);
    if (replaced) closeTab(replaced.id);
  }

  /** The ended terminal of the same program gives its place to the next. */
  #offer({ id, title }: Tab): void {
    const { groups } = this.#ports;
    const front = groups.activeTab && this.#terminals.get(groups.activeTab.id);
    if (front?.life.hasEnded && front.tab.title === title) groups.activateTab(id, false);
    else groups.offerTab(id);
  }

  #dispose({ tab, pane, life }: OpenTerminal): Promise<void> | undefined {
    this.#terminals.delete(tab.id);
    life.disposed();
    return pane?.dispose();
  }

  #reveal({ tab: { id } }: OpenTerminal, isAsked: boolean): boolean {
    const { groups } = this.#ports;
    if (!this.#terminals.has(id)) return false;
    return (!isAsked && groups.offerTab(id)) || groups.restoreBackgroundTab(id);
  }

  /** The name, with a number when another terminal has it. */
  #freeTitle(name: string): string {
    const taken = new Set(this.#all().map(({ tab }) => tab.title));
    let title = name;
    for (let number = 2; taken.has(title); number++) title = `${name} ${number}`;
    return title;
  }

  /** Tells the handle what happens, and names the tab after its program until the person gives it a name. */
  #lifecycleOf(terminal: OpenTerminal): TerminalLifecycle {
    const { groups, sessions } = this.#ports;
    const { tab, request, life } = terminal;
    let given = tab.title;
    const rename = (title: string): void => {
      tab.titleKey = undefined;
      given = title;
      const place = groups.findTab(tab.id);
      if (place) place.group.tabManager.setTitle(tab.id, title);
      else tab.title = title;
    };
    const ended = (): void => {
      terminal.isBusy = false;
      tab.closeBehavior = undefined;
      if (groups.dropBackgroundTab(tab.id)) sessions.disposeTab(tab.id);
    };
    return {
      running: (program) => {
        terminal.isBusy = true;
        if (tab.titleKey !== undefined) rename(this.#freeTitle(program));
        life.running();
      },
      output: (data) => life.output(data),
      exited(exitCode) {
        life.exited(exitCode);
        ended();
      },
      failed() {
        life.failed();
        ended();
      },
      // What a shell says of itself changes with every folder; a prepared program tells what it is about.
      ...(request.launch && {
        sessionTitle: (title, source) => {
          if (source === 'user-rename' || tab.title === given) rename(title);
          life.sessionTitle(title, source);
        },
      }),
    };
  }
}
