/*
 * Opens and closes a plugin's overlays on `document.body` and passes document key events to the
 * plugin while one is open. Worker messages come in through `messages`; each overlay gets a minted
 * view id and its own root element, which the host mounts into. The key listener runs in the
 * capture phase, filters out what is typed in private fields, and posts the rest as
 * `document-key`. Closing the last overlay also ends the listening.
 */
import { MAX_VIEW_KEY_NAME_LENGTH } from '#contracts/plugin-api/workers/messages/view-lifecycle.ts';
import { element } from '../../../ui/kit/element.ts';
import { cutText, isFormKey } from '../surface/event-data.ts';
import type { ViewHost, ViewHostFacet } from './contract.ts';

const KEY_EVENTS = ['keydown', 'keyup'] as const;
type KeyEventName = (typeof KEY_EVENTS)[number];

/** Where a person types text. Editors and terminals take their keys in such an element too. */
const FIELDS = 'input, textarea, [contenteditable]';

/** A plugin's views that lie over the whole window, and the keys that it hears while one is open. */
export class ViewOverlays implements ViewHostFacet {
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'overlay-open': ({ localId }) => this.#open(localId),
    'overlay-close': ({ localId }) => this.closeOverlay(localId),
    'document-keys': ({ events, stopPropagationKeys }) => this.watchDocumentKeys(events, stopPropagationKeys),
  };
  readonly #host: ViewHost;
  readonly #overlays = new Map<string, { readonly viewId: string; readonly root: HTMLElement }>();
  #stopPropagationKeys: ReadonlySet<string> = new Set();

  constructor(host: ViewHost) {
    this.#host = host;
  }

  closeOverlay(localId: string): void {
    const overlay = this.#overlays.get(localId);
    if (!overlay) return;
    // The entry goes before the unmount, so a call that comes back here for the same id finds
    // nothing to do.
    this.#overlays.delete(localId);
    this.#host.unmount(overlay.viewId);
    overlay.root.remove();
    if (this.#overlays.size === 0) this.watchDocumentKeys([], []);
  }

  /**
   * Each call replaces the whole setting: `['keydown']` adds that listener and takes `keyup` away.
   * Repeating it is harmless, since the same function with the same capture flag is registered
   * only once.
   */
  watchDocumentKeys(events: readonly KeyEventName[], stopPropagationKeys: readonly string[]): void {
    this.#stopPropagationKeys = new Set(stopPropagationKeys);
    for (const type of KEY_EVENTS) {
      if (events.includes(type)) document.addEventListener(type, this.#onKey, true);
      else document.removeEventListener(type, this.#onKey, true);
    }
  }

  /** A banner over the whole window could not be closed by anybody. */
  failed(viewId: string): void {
    for (const [localId, overlay] of this.#overlays) {
      if (overlay.viewId !== viewId) continue;
      // The text has to be read before closing, which unmounts the view and removes the root.
      this.#host.ports.reportBlocked(overlay.root.textContent);
      this.closeOverlay(localId);
    }
  }

  dispose(): void {
    this.watchDocumentKeys([], []);
    for (const { root } of this.#overlays.values()) root.remove();
    this.#overlays.clear();
  }

  #open(localId: string): void {
    if (this.#overlays.has(localId)) return;
    const viewId = this.#host.names.mint('overlay');
    const root = document.body.appendChild(element('div', { class: 'plugin-overlay' }));
    // Entered before the mount, so that `closeOverlay` and `failed` can find the overlay if
    // mounting goes wrong.
    this.#overlays.set(localId, { viewId, root });
    try {
      this.#host.mount(viewId, root, { kind: 'overlay', key: localId });
    } catch (error) {
      this.closeOverlay(localId);
      throw error;
    }
  }

  /**
   * A field and not a method, so adding and removing the listener use the same bound function.
   */
  readonly #onKey = (event: KeyboardEvent): void => {
    if (this.#host.disposed || this.#overlays.size === 0) return;
    // While one of the app's own modal overlays is open, the plugin hears no keys.
    if (document.querySelector('body > .app-modal-overlay')) return;
    if (!isFormKey(event.key) && this.#isPrivate(event.target)) return;
    // Comes after the private check, so a key withheld from the plugin still reaches its field.
    // The browser's default action is not prevented.
    if (this.#stopPropagationKeys.has(event.key)) event.stopPropagation();
    const { ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
    const key = cutText(event.key, MAX_VIEW_KEY_NAME_LENGTH);
    const code = cutText(event.code, MAX_VIEW_KEY_NAME_LENGTH);
    const data = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat };
    this.#host.ports.post({ type: 'document-key', event: event.type, data });
  };

  /** What is typed there is not for this plugin to hear. */
  #isPrivate(target: EventTarget | null): boolean {
    if (!(target instanceof Element) || !target.closest(FIELDS)) return false;
    // A field outside the plugin's own surfaces is private; one inside them is private only if its
    // surface calls it secret.
    const own = this.#host.surfaces.values().find(({ root }) => root.contains(target));
    return !own || own.isSecret(target);
  }
}
