/*
 * One debug session is drawn as a toolbar, foldable sections and extra features, with a guide and
 * a footer in the compact form. Changes call `refresh`, which gathers them into one frame and
 * holds back while a button is pressed or a step is under way; `paint` then draws synchronously
 * from the controller, the breakpoint store and the ports. The variables are the exception: they
 * are drawn asynchronously, and only if their revision changed. Most parts are replaced at a
 * paint, so the keyboard's place is noted first and found again by its key.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock, type CancelTimer } from '#core/shared/lifecycle/clock.ts';
import type { BreakpointStore } from '../../../model/developer/debug/breakpoints/breakpoint-store.ts';
import type { DebugController } from '../../../model/developer/debug/debug-controller.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { isOnScreen } from '../../panels/on-screen.ts';
import { breakpointRows } from './breakpoint-rows.ts';
import type { CompactDebugPanel, DebugPanelPorts } from './contract.ts';
import { keepOneStop, listOfRows, withFocusKey } from './controls.ts';
import { DebugFeatureSections } from './feature-sections.ts';
import { STEP_HOLD_MS } from './limits.ts';
import { DebugPanelSections } from './panel-sections.ts';
import { renderDebugRecording } from './recording-section.ts';
import { renderDebugSessionFooter } from './session-status.ts';
import { stackRows } from './stack-rows.ts';
import { DebugToolbar } from './toolbar.ts';
import { VariableTree } from './variable-tree.ts';
import { WatchRows } from './watch-rows.ts';
import './debug.css';

const FRAME = '.debug-frame-row';
const BREAKPOINT = '.debug-breakpoint';

/** The presented session: below the editors in columns, or beside them in its compact form. */
export class DebugPanelView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #controller: DebugController;
  readonly #breakpoints: BreakpointStore;
  readonly #ports: DebugPanelPorts;
  readonly #compact: CompactDebugPanel | undefined;
  readonly #sections = new DebugPanelSections();
  readonly #toolbar: DebugToolbar;
  readonly #variables: VariableTree;
  readonly #watches: WatchRows;
  readonly #features: DebugFeatureSections;
  readonly #guide = element('div', { class: 'debug-guide' });
  readonly #recording = element('div', { class: 'debug-recording' });
  readonly #frames = listOfRows(FRAME);
  readonly #assistant = element('div', { class: 'debug-assistant' });
  readonly #breakpointList = listOfRows(BREAKPOINT);
  readonly #footer = element('div', { class: 'debug-footer' });
  /** What the variables were drawn for: a paint for another reason leaves them, and an edit in them, alone. */
  #drawnValues: string | undefined;
  /** The session whose frames are on screen. */
  #drawnStop: string | undefined;
  #frame = 0;
  #cancelHold: CancelTimer | undefined;
  #isDisposed = false;

  constructor(
    controller: DebugController,
    breakpoints: BreakpointStore,
    ports: DebugPanelPorts,
    compact?: CompactDebugPanel,
  ) {
    this.#controller = controller;
    this.#breakpoints = breakpoints;
    this.#ports = ports;
    this.#compact = compact;
    // The compact form brings its own way to start; otherwise a session is started for the root.
    this.#toolbar = new DebugToolbar(
      controller,
      ports.profiles,
      compact?.start ?? (() => void controller.startSessionForRoot()),
    );
    this.#variables = new VariableTree(controller, ports);
    this.#watches = new WatchRows(controller);
    this.#features = new DebugFeatureSections(controller, ports.openFile);
    const columns = [
      ['stack', 'debug.callStack', [this.#frames, this.#assistant]],
      ['variables', 'debug.variables', [this.#variables.el]],
      ['watch', 'debug.watch', [this.#watches.el]],
      ['breakpoints', 'debug.breakpoints', [this.#breakpointList]],
    ] as const;
    // The order of `columns` is the order on screen, and each kind also names the section for its
    // count in `paint`.
    const sections = columns.map(([kind, key, content]) => {
      const { el, body } = this.#sections.create(kind, key);
      body.append(...content);
      return el;
    });
    this.el = element(
      'div',
      { class: compact ? 'debug-panel compact' : 'debug-panel' },
      this.#toolbar.el,
      element(
        'div',
        { class: 'debug-content' },
        this.#guide,
        this.#recording,
        element('div', { class: 'debug-sections' }, ...sections),
        this.#features.el,
      ),
      compact && this.#footer,
    );
    // Comes last because a paint touches every part made above.
    this.paint();
  }

  /** Asks for a paint: one for each frame of the display, and none off screen. */
  refresh(): void {
    if (this.#isDisposed || this.#frame !== 0 || !isOnScreen(this.el)) return;
    this.#frame = requestAnimationFrame(() => {
      // Reset before anything else, or the call of `refresh` below would take this frame for one
      // still pending and ask for none.
      this.#frame = 0;
      // A button that is replaced while it is pressed loses its click.
      if (this.el.querySelector('button:active, label:active')) return this.refresh();
      const { state, isActive, callStack } = this.#controller;
      // During a step the same session runs on for a moment without frames. The old stack then
      // stays on screen instead of flashing empty.
      const isBetweenStops = isActive && state?.sessionId === this.#drawnStop && callStack.length === 0;
      // One timer serves the whole gap: further requests do not prolong it. If the program stops
      // in time, that paint cancels it; if not, the timer paints the running state.
      if (isBetweenStops) this.#cancelHold ??= systemClock.after(STEP_HOLD_MS, () => this.paint());
      else this.paint();
    });
  }

  paint(): void {
    if (this.#isDisposed) return;
    const controller = this.#controller;
    const { isStopped, callStack } = controller;
    this.#cancelHold?.();
    this.#cancelHold = undefined;
    // Without frames this becomes undefined, so once the running state is drawn, later changes in
    // the same run are painted without a hold.
    this.#drawnStop = callStack.length > 0 ? controller.state?.sessionId : undefined;
    // Noted before the rows are replaced, since removing an element takes the keyboard from it.
    const focused = this.el.contains(document.activeElement) ? (document.activeElement as HTMLElement) : undefined;

    this.renderToolbar();
    this.renderStack();
    // Not awaited: the rest of the paint goes on while values are read.
    void this.renderVariables();
    this.renderWatches();
    this.#breakpointList.replaceChildren(...breakpointRows(this.#breakpoints, this.#ports));
    // The rows are new, so the one stop of the Tab key has to be chosen again.
    keepOneStop(this.#breakpointList, BREAKPOINT);
    // The badge for breakpoints counts those that are switched off as well.
    this.#sections.update(isStopped, {
      stack: callStack.length,
      watch: controller.watchExpressions.length,
      breakpoints: this.#breakpoints.all().reduce((sum, { breakpoints }) => sum + breakpoints.length, 0),
    });
    this.#features.render();
    renderDebugRecording(this.#recording, this.#ports.additions().recording, (error) => controller.reportError(error));

    // An element that outlived the paint is left alone. One that was replaced hands the keyboard
    // to its successor with the same key, if both carry one.
    const key = focused?.isConnected ? undefined : focused?.dataset['debugFocus'];
    if (key !== undefined)
      this.el.querySelector<HTMLElement>(`[data-debug-focus="${CSS.escape(key)}"]`)?.focus({ preventScroll: true });
  }

  renderToolbar(): void {
    const compact = this.#compact;
    const { kind } = this.#toolbar.render();
    // Shown only in the compact form, while the toolbar answers `idle` and no session is active.
    this.#guide.hidden = !compact || kind !== 'idle' || this.#controller.isActive;
    if (!compact) return;
    const create = kitButton({ label: t('debug.createLaunch'), onClick: compact.createLaunchFile });
    // Built at each paint, which also brings the texts into the current language. The button
    // carries a key because it may hold the keyboard when it is replaced.
    this.#guide.replaceChildren(
      element('strong', {}, t('debug.readyTitle')),
      element('p', {}, t('debug.readyDetail')),
      withFocusKey(create, 'create-launch'),
    );
    const { displayPath } = this.#ports;
    renderDebugSessionFooter(this.#footer, this.#controller, this.#breakpoints, displayPath, compact.openConsole);
  }

  renderStack(): void {
    const controller = this.#controller;
    const { assistant, debugMemory } = this.#ports.additions();
    const { filePath, line = 0 } = controller.activeFrame ?? {};
    // The host is emptied first because `render` adds to it; without this each paint would leave
    // another copy.
    this.#assistant.replaceChildren();
    // An assistant that throws costs only its own part: the error is logged, and the frames below
    // are still drawn.
    try {
      assistant?.render(this.#assistant, {
        stopped: controller.isStopped,
        reportError: (error) => controller.reportError(error),
        location: filePath === undefined ? undefined : { filePath, line },
        memory: debugMemory,
      });
    } catch (error) {
      console.error('[debug] the assistant could not be drawn:', error);
    }
    this.#frames.replaceChildren(...stackRows(controller, this.#ports.displayPath));
  }

  /**
   * Draws the variables if the revision of the values or the switch for anomalies differs from the
   * last drawing. A paint for a new breakpoint, for instance, leaves both alike and returns early.
   */
  async renderVariables(): Promise<void> {
    const wanted = `${this.#controller.valuesRevision}:${this.#ports.additions().anomaliesEnabled?.()}`;
    if (wanted === this.#drawnValues) return;
    // Set before the wait, so a paint that comes while the values are still being read does not
    // begin the same drawing again.
    this.#drawnValues = wanted;
    await this.#variables.render();
  }

  renderWatches(): void {
    this.#watches.render();
  }

  refreshLabels(): void {
    this.#sections.refreshLabels();
    // New labels do not change the revision, so the variables must be made to look outdated.
    this.#drawnValues = undefined;
    this.paint();
  }

  /**
   * A paint that is called later does nothing. The frame and the hold are cancelled, so neither
   * reaches the removed panel.
   */
  dispose(): void {
    this.#isDisposed = true;
    cancelAnimationFrame(this.#frame);
    this.#cancelHold?.();
    this.#variables.dispose();
    this.el.remove();
  }
}
