/*
 * Shows one web page of the host inside a pane: the toolbar sends commands, and each snapshot that
 * comes back is drawn by `update`. The host draws the page itself, so the pane keeps reporting
 * where its viewport lies and whether the page may be seen there. Captures are laid over the
 * viewport in a fixed order: capture, hide the page, then draw. One generation counter ties the
 * flows together, and a newer command, capture or dismissal makes the older flow stop at its next
 * check.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  WEB_PREVIEW_LIMITS,
  type WebPreviewCapture,
  type WebPreviewCommand,
  type WebPreviewContext,
  type WebPreviewSnapshot,
} from '#contracts/shared/web-preview.ts';
import { element } from '../kit/element.ts';
import type { IconName } from '../kit/icon.ts';
import { kitButton, setKitButtonContent } from '../kit/kit-button.ts';
import { contextReview, elementPicker } from './context-review.ts';
import { LoginBar } from './login-bar.ts';
import { webPreviewFailureText } from './failure-text.ts';
import './web-preview.css';

export interface WebPreviewPanePorts {
  readonly api: Pick<HostApi['webPreview'], 'command' | 'layout' | 'capture'>;
  /** Puts a reviewed capture into the agent's reply field. */
  stage(context: WebPreviewContext): Promise<void>;
}

/**
 * The names double as translation keys under `webPreview.`, so a new control needs a text of the
 * same name.
 */
const CONTROLS = {
  back: { icon: 'back' },
  forward: { icon: 'forward' },
  reload: { icon: 'refresh' },
  open: { icon: 'go' },
  screenshot: { icon: 'camera', showLabel: true },
  console: { icon: 'console', showLabel: true },
  element: { icon: 'target', showLabel: true },
} satisfies Record<string, { readonly icon: IconName; readonly showLabel?: true }>;
type Control = keyof typeof CONTROLS;

/**
 * A toolbar above an empty viewport, over which the host lays the page. Whatever the pane itself draws there is shown
 * only after the host has taken the page out of sight.
 */
export class WebPreviewPane {
  readonly el: HTMLElement;
  readonly #ports: WebPreviewPanePorts;
  readonly #address = element('input', { class: 'v-input', type: 'text', spellcheck: false, autocomplete: 'off' });
  readonly #status = element('div', { class: 'web-preview-status', role: 'status', hidden: true });
  /**
   * Commands of the login bar take the same way as the buttons, so the switch and the failure line
   * hold for them too.
   */
  readonly #login = new LoginBar((command) => this.#act(() => this.#command(command)));
  readonly #viewport = element('div', { class: 'web-preview-viewport' });
  readonly #buttons = new Map<Control, HTMLButtonElement>();
  /**
   * Aborted once, in `dispose`: it removes the window listeners and also serves as the mark that
   * the pane is done.
   */
  readonly #life = new AbortController();
  readonly #sizes = new ResizeObserver(() => this.#measure());
  #state: WebPreviewSnapshot;
  #visible = false;
  #enabled = true;
  #obscured = false;
  /** Makes the late answers of an earlier flow void. */
  #generation = 0;
  #layoutPending = false;
  /**
   * The last layout sent, as JSON, for comparing with the next.
   */
  #sentLayout = '';
  #isAddressEdited = false;

  constructor(snapshot: WebPreviewSnapshot, ports: WebPreviewPanePorts) {
    this.#state = snapshot;
    this.#ports = ports;
    const navigate = async (): Promise<void> => {
      // Remembered untrimmed, so that the comparison after the wait notices any further typing.
      const entered = this.#address.value;
      await this.#command({ type: 'navigate', url: entered.trim() });
      // A later one may have taken its place.
      if (this.#address.value !== entered || this.#state.status === 'loading') return;
      // The load is over and the field was not touched since, so the page's own address may take
      // its place even while the field has the focus.
      this.#isAddressEdited = false;
      this.#showAddress();
    };
    const onsubmit = (event: Event): void => {
      event.preventDefault();
      this.#act(navigate);
    };
    const toolbar = element(
      'form',
      { class: 'web-preview-toolbar', onsubmit },
      ...(['back', 'forward', 'reload'] as const).map((type) => this.#button(type, () => this.#command({ type }))),
      this.#address,
      this.#button('open', navigate),
      element('span', { class: 'web-preview-separator' }),
      ...(['screenshot', 'console'] as const).map((kind) => this.#button(kind, () => this.#capture({ kind }))),
      this.#button('element', () => this.#pickElement()),
    );
    const attributes = { class: 'pane web-preview', 'data-web-preview-id': snapshot.id };
    this.el = element('div', attributes, toolbar, this.#status, this.#login.el, this.#viewport);

    const { signal } = this.#life;
    this.#address.addEventListener('input', () => (this.#isAddressEdited = true));
    // The observer below reports a change of size but not of place, so these two listeners catch
    // moves. Scroll events do not bubble, hence `capture` for inner scroll areas.
    window.addEventListener('resize', () => this.#measure(), { signal });
    window.addEventListener('scroll', () => this.#measure(), { signal, capture: true, passive: true });
    this.#sizes.observe(this.#viewport);
    // Last, because it fills the empty labels of the buttons and draws the first snapshot, for
    // which every element must exist.
    this.refreshLabels();
  }

  update(snapshot: WebPreviewSnapshot): void {
    // A late snapshot for a pane that is done, or for another page, is dropped.
    if (this.#isDisposed || snapshot.id !== this.#state.id) return;
    this.#state = snapshot;
    this.#showAddress();
    const possible: Partial<Record<Control, boolean>> = { back: snapshot.canGoBack, forward: snapshot.canGoForward };
    // Only back and forward can be ruled out by the snapshot; for the others `possible` gives
    // undefined, and the switch alone decides.
    for (const [control, button] of this.#buttons) button.disabled = !this.#enabled || possible[control] === false;
    this.#address.disabled = !this.#enabled;
    this.#status.dataset['status'] = snapshot.status;
    // Asked before `show`, since a form that gets hidden loses the focus and the answer with it.
    const isSigningIn = this.#login.el.contains(document.activeElement);
    this.#login.show(this.#enabled ? snapshot.login : undefined);
    // Otherwise the keyboard would be left nowhere after a finished login.
    if (isSigningIn && this.#login.el.hidden) this.focus();
    this.#say(statusLine(snapshot));
    if (snapshot.status === 'closed') this.#visible = false;
  }

  setVisible(visible: boolean): void {
    this.#visible = visible;
    this.#measure();
  }

  setEnabled(enabled: boolean): void {
    if (enabled === this.#enabled) return;
    this.#enabled = enabled;
    // Done in both directions: it ends a running flow, and its `#measure` tells the host that the
    // page may or may not be seen now.
    this.#dismissReview();
    this.update(this.#state);
  }

  focus(): void {
    this.#address.focus();
  }

  refreshLabels(): void {
    this.#address.ariaLabel = t('webPreview.address');
    for (const [control, button] of this.#buttons) {
      setKitButtonContent(button, { ...CONTROLS[control], label: t(`webPreview.${control}`) });
    }
    // Draws the present snapshot once more, which also puts the status line and the login bar into
    // the new language.
    this.update(this.#state);
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before `#dismissReview`, whose `#measure` still sends one last layout. With this flag
    // down, that layout tells the host to hide the page.
    this.#visible = false;
    this.#life.abort();
    this.#sizes.disconnect();
    this.#dismissReview();
  }

  get #isDisposed(): boolean {
    return this.#life.signal.aborted;
  }

  /** What a person entered stays while they type, and while it loads: until then the page's address is the old one. */
  #showAddress(): void {
    const { url, status } = this.#state;
    const isKept = this.#isAddressEdited && (document.activeElement === this.#address || status === 'loading');
    // An empty address in the snapshot leaves the field as it is.
    if (!isKept && url !== '') this.#address.value = url;
  }

  #button(control: Control, action: () => Promise<void>): HTMLButtonElement {
    const button = kitButton({ ...CONTROLS[control], label: '', variant: 'ghost', onClick: () => this.#act(action) });
    // `refreshLabels` and `update` reach the buttons through this map, so one missing here would
    // have no label and would not be disabled.
    this.#buttons.set(control, button);
    return button;
  }

  #act(action: () => Promise<void>): void {
    // Every action of the person passes here: nothing starts while the pane is off, and a
    // rejection ends as a line in the status.
    if (this.#enabled) action().catch((error: unknown) => this.#fail(error));
  }

  #fail(error: unknown): void {
    if (!this.#isDisposed) this.#say(webPreviewFailureText(error, 'webPreview.failed'));
  }

  #say(line: string): void {
    this.#status.textContent = line;
    this.#status.hidden = line === '';
  }

  /** All requests of one turn make one layout. */
  #measure(): void {
    // A request is already waiting, and it measures only when it runs, so it will see this change
    // as well.
    if (this.#layoutPending) return;
    this.#layoutPending = true;
    queueMicrotask(() => {
      this.#layoutPending = false;
      this.#sendLayout().catch((error: unknown) => this.#fail(error));
    });
  }

  async #sendLayout(): Promise<void> {
    // The host gets no more layouts for a page that is closed.
    if (this.#state.status === 'closed') return;
    const { left, top, width, height } = this.#viewport.getBoundingClientRect();
    // Whole numbers from 0 to the limit: 10.4 becomes 10, and -3.2 becomes 0.
    const whole = (value: number): number =>
      Math.min(Math.max(0, Math.round(value)), WEB_PREVIEW_LIMITS.viewportDimension);
    const visible = this.#enabled && this.#visible && !this.#obscured;
    const layout = { x: whole(left), y: whole(top), width: whole(width), height: whole(height), visible };
    // Scrolling asks for many layouts that turn out equal; those stop here.
    if (this.#sentLayout === JSON.stringify(layout)) return;
    // Noted before the wait, so an equal request made meanwhile sends nothing.
    this.#sentLayout = JSON.stringify(layout);
    await this.#ports.api.layout(this.#state.id, layout);
  }

  /** Begins a flow in the place of any other. Answers whether it is still the latest. */
  #begin(): () => boolean {
    // Example: a capture begins as 5, then a dismissal makes it 6. The check of the capture
    // compares 5 with 6 and gives false.
    const generation = ++this.#generation;
    return () => generation === this.#generation;
  }

  async #command(command: WebPreviewCommand): Promise<void> {
    // The review belongs to the page as it was, and the page must come back into sight for the
    // command.
    this.#dismissReview();
    const isCurrent = this.#begin();
    try {
      // The answer is drawn even when a newer flow has begun; only failures are dropped for being
      // late.
      this.update(await this.#ports.api.command(this.#state.id, command));
    } catch (error) {
      // The browser's own words for a load that failed or was stopped say less than the line that is there.
      const isOfBrowser = !String((error as Error | null)?.message).startsWith('web_preview_');
      // Codes of the preview itself are always passed on while the flow is the latest. Other
      // messages give way to a status line that already says something, such as the one for a
      // failed load.
      if (isCurrent() && !(isOfBrowser && statusLine(this.#state) !== '')) throw error;
    }
  }

  /** Takes a capture, and shows what is made of it over the viewport. */
  async #overlay(request: WebPreviewCapture, draw: (context: WebPreviewContext) => HTMLElement): Promise<void> {
    if (request.kind === 'screenshot') {
      // A picture shows what is in sight.
      this.#dismissReview();
      // Waits until the host has the layout with the page in view. `#dismissReview` has also
      // queued a measurement, which then finds nothing new to send.
      await this.#sendLayout();
    }
    // Begins after the dismissal above, which raises the counter itself and would make this flow
    // void at once.
    const isCurrent = this.#begin();
    const context = await this.#ports.api.capture(this.#state.id, request).catch((error: unknown) => {
      // A late failure is swallowed and leaves `context` undefined, which ends the flow below.
      if (isCurrent()) throw error;
    });
    if (!context || !isCurrent()) return;
    await this.#hideSurface();
    // Asked again, since a dismissal during the wait has already put the page back into view, and
    // a drawing now would lie under it.
    if (!isCurrent()) return;
    const drawn = draw(context);
    this.#viewport.replaceChildren(drawn);
    drawn.focus();
  }

  async #hideSurface(): Promise<void> {
    // Stays set until `#dismissReview`, so layouts sent meanwhile for a resize or scroll keep the
    // page hidden.
    this.#obscured = true;
    await this.#sendLayout();
  }

  #capture(request: WebPreviewCapture): Promise<void> {
    return this.#overlay(request, (context) => {
      // Read while drawing, so it is the number of the flow that made this review.
      const generation = this.#generation;
      const dismiss = (): void => this.#dismissReview();
      const staged = (): void => {
        // Staging takes time, and by its end another review may be open, which must not be closed
        // for this one.
        if (generation === this.#generation) dismiss();
      };
      // The failure is turned into a status line here, which keeps the promise from rejecting as
      // `contextReview` requires. The review stays open for another try.
      const stage = () => this.#ports.stage(context).then(staged, (error: unknown) => this.#fail(error));
      return contextReview(context, stage, dismiss);
    });
  }

  #pickElement(): Promise<void> {
    const pick = (across: number, down: number): void => {
      const { width, height } = this.#viewport.getBoundingClientRect();
      // Turns shares back into places in the viewport: 0.25 and 0.5 in one of 800 by 600 give x
      // 200 and y 300. The picker stays up until the review of the element replaces it.
      this.#act(() => this.#capture({ kind: 'element', x: Math.round(across * width), y: Math.round(down * height) }));
    };
    const draw = ({ imageDataUrl = '' }: WebPreviewContext) =>
      elementPicker(imageDataUrl, pick, () => this.#dismissReview());
    // Picking works on a still picture, as the page itself is out of sight while the pane draws
    // over its place.
    return this.#overlay({ kind: 'screenshot' }, draw);
  }

  #dismissReview(): void {
    // Raised even when no review is open, so a capture still on its way will not show up after
    // this.
    this.#generation += 1;
    // Must come before the children are removed, since the focus is lost with them.
    if (this.#viewport.contains(document.activeElement)) this.focus();
    this.#viewport.replaceChildren();
    this.#obscured = false;
    // Puts back the line for the present state, which also clears an earlier failure.
    this.#say(statusLine(this.#state));
    this.#measure();
  }
}

function statusLine({ status, blockedUrl }: WebPreviewSnapshot): string {
  if (blockedUrl !== undefined) return t('webPreview.blocked', { url: blockedUrl });
  if (status === 'failed') return t('webPreview.loadFailed');
  return status === 'loading' ? t('webPreview.loading') : '';
}
