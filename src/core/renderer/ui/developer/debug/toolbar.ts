/*
 * Builds the debug toolbar once and afterwards only brings it up to date from the controller and
 * the live profiles. While building, the constructor collects update functions that set labels,
 * availability and visibility; render runs them in the order they were added, then refreshes the
 * session switcher and the status. The main button has no label until the first render, so that
 * must come before the toolbar is shown. Clicks go straight to the controller, and nothing here
 * redraws after them: the owner has to call render again.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import type { LiveProfiles } from '../../../model/developer/debug/features/live-profiles.ts';
import { element } from '../../kit/element.ts';
import type { IconName } from '../../kit/icon.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import { showContextMenu, type MenuCommand } from '../../menus/context-menu.ts';
import { debugSessionStatus, renderSessionSwitcher, type DebugStatus } from './session-status.ts';

/** The controls of the presented session, the choice among sessions, and what it is doing. */
export class DebugToolbar {
  readonly el: HTMLElement;
  readonly #controller: DebugController;
  readonly #profiles: LiveProfiles;
  /** The buttons stay and only change, so that a second click or the keyboard never meets one that is gone. */
  readonly #updates: (() => void)[] = [];
  readonly #switcher: HTMLSelectElement;
  readonly #status = element('span', { class: 'debug-status', role: 'status' });
  /**
   * The sessions and language the switcher was last filled for, as JSON, to tell whether it must
   * be filled again.
   */
  #shownSessions = '';

  constructor(controller: DebugController, profiles: LiveProfiles, start: () => void) {
    this.#controller = controller;
    this.#profiles = profiles;
    this.#switcher = element('select', {
      class: 'v-select',
      onchange: () => void controller.selectSession(this.#switcher.value),
    });
    // Decided at the click, not at the last render: a stopped session continues, and in any other
    // state a start is asked for.
    const onMain = (): void => (controller.isStopped ? void controller.continueExecution() : start());
    const main = kitButton({ label: '', variant: 'primary', className: 'debug-main', onClick: onMain });
    this.#updates.push(() => {
      // A running session that leaves no room for another start shows Continue, disabled until it
      // stops. If another can be started meanwhile, the button reads Start and stays enabled.
      const continues = controller.isStopped || (controller.isActive && !controller.canStart);
      const label = t(continues ? 'debug.continue' : 'debug.start');
      if (main.ariaLabel !== label) setKitButtonContent(main, { label, icon: 'play', showLabel: true });
      main.disabled = !controller.isStopped && !controller.canStart;
    });
    const isStopped = (): boolean => controller.isStopped;
    const finish = this.#control(
      'check',
      'commands.debug-profile-finish',
      () => profiles.canFinish,
      () => this.#report(profiles.finish()),
    );
    // Added after the update inside #control, which only disables the button; this one also takes
    // it out of sight.
    this.#updates.push(() => (finish.hidden = !profiles.canFinish));
    const hasMore = (): boolean => this.#moreCommands().length > 0;
    // The menu is put together again at the click, so it fits the state of that moment, and opens
    // at the lower left corner of the button.
    const more = this.#control('more', 'debug.moreActions', hasMore, () => {
      const { left, bottom } = more.getBoundingClientRect();
      showContextMenu(left, bottom, this.#moreCommands());
    });
    this.#updates.push(() => (more.hidden = !hasMore()));
    this.el = element(
      'div',
      { class: 'debug-toolbar', role: 'toolbar' },
      main,
      this.#control(
        'pause',
        'commands.debug-pause',
        () => controller.isActive && !isStopped(),
        () => controller.pause(),
      ),
      this.#control('step-over', 'commands.debug-step-over', isStopped, () => controller.stepOver()),
      this.#control('step-into', 'commands.debug-step-into', isStopped, () => controller.stepInto()),
      this.#control('step-out', 'commands.debug-step-out', isStopped, () => controller.stepOut()),
      element('span', { class: 'v-sep' }),
      this.#control(
        'restart',
        'commands.debug-restart',
        () => controller.canRestart,
        () => controller.restartSession(),
      ),
      this.#control(
        'stop',
        'commands.debug-stop',
        () => controller.isActive || controller.isStarting,
        () => controller.stopSession(),
      ),
      finish,
      more,
      this.#switcher,
      this.#status,
    );
  }

  /**
   * Returns the status it has shown, so that the caller need not work it out again.
   */
  render(): DebugStatus {
    const { sessions } = this.#controller;
    for (const update of this.#updates) update();
    this.el.classList.toggle('active', this.#controller.isActive);
    this.el.ariaLabel = t('debug.controls');
    // The translated label is part of the key, so a change of language refills the switcher even
    // if the sessions are the same.
    const shown = JSON.stringify([sessions, this.el.ariaLabel]);
    if (shown !== this.#shownSessions) renderSessionSwitcher(this.#switcher, sessions);
    this.#shownSessions = shown;
    const status = debugSessionStatus(this.#controller);
    // The element is a live region, so its text is replaced only when it differs; otherwise a
    // screen reader could repeat it at each render.
    if (this.#status.title !== status.text) this.#status.replaceChildren(element('span', {}, status.text));
    this.#status.title = status.text;
    this.#status.dataset['state'] = status.kind;
    return status;
  }

  /**
   * Makes a button and adds the update that keeps its label and availability right. What run
   * returns is dropped, so a caller that wants a rejection shown wraps its promise in #report.
   */
  #control(icon: IconName, key: MessageKey, isEnabled: () => boolean, run: () => unknown): HTMLButtonElement {
    const made = kitButton({ label: t(key), icon, onClick: () => void run() });
    this.#updates.push(() => {
      if (made.ariaLabel !== t(key)) setKitButtonContent(made, { label: t(key), icon });
      made.disabled = !isEnabled();
    });
    return made;
  }

  /**
   * Stepping into a target and going to one need a stopped session and an adapter that supports
   * them; the two profiles need only canStart. An empty result hides the button that opens this
   * menu.
   */
  #moreCommands(): readonly MenuCommand[] {
    const { features, isStopped } = this.#controller;
    const targets = [
      ['stepIn', 'debug.stepIntoTarget'],
      ['goto', 'debug.gotoTarget'],
    ] as const;
    const profiles = [
      ['cpu', 'commands.debug-profile-cpu'],
      ['heap', 'commands.debug-profile-heap'],
    ] as const;
    return [
      ...targets
        .filter(([kind]) => isStopped && features.supports(kind))
        .map(([kind, key]) => ({ label: t(key), action: () => this.#report(features.steer(kind)) })),
      ...profiles
        .filter(() => this.#profiles.canStart)
        .map(([kind, key]) => ({ label: t(key), action: () => this.#report(this.#profiles.start(kind)) })),
    ];
  }

  #report(work: Promise<unknown>): void {
    void work.catch((error: unknown) => this.#controller.reportError(error));
  }
}
