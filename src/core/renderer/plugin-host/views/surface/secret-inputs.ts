import type { SecretDraftNormalization, SecretDraftRef } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginViewSurfacePorts, SurfaceWidget, ViewSurface } from './contract.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** The fields of a view whose text goes to a secret draft, and never to the plugin. */
export class SecretInputs implements SurfaceWidget {
  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    secret: ({ id, handle, normalize }) => this.#bindPluginSecretInput(this.#surface.element(id), handle, normalize),
  };
  readonly #surface: ViewSurface;
  readonly #store: PluginViewSurfacePorts['secretDrafts'];
  /** The handle of each bound field. */
  readonly #drafts = new Map<EventTarget | null, string>();

  constructor(surface: ViewSurface) {
    this.#surface = surface;
    this.#store = surface.ports.secretDrafts;
  }

  has(target: EventTarget | null): boolean {
    return this.#drafts.has(target);
  }

  /** Reading it also records what was typed. */
  draftOf(target: EventTarget | null): SecretDraftRef | null {
    const handle = this.#drafts.get(target);
    return handle === undefined ? null : (this.#store?.ref(handle) ?? null);
  }

  localInput(nodeId: number): void {
    this.draftOf(this.#surface.element(nodeId));
  }

  release(_nodeId: number, element: HTMLElement): void {
    if (!this.#drafts.delete(element)) return;
    const field = element as Field;
    try {
      this.#store?.detach(field);
    } finally {
      // The next event of the field would carry it.
      field.value = '';
      delete field.dataset['viewMasked'];
    }
  }

  #bindPluginSecretInput(element: HTMLElement, handle: string | null, normalize?: SecretDraftNormalization): void {
    this.release(0, element);
    if (handle === null) return;
    if (!this.#store) throw new Error('this plugin holds no secret drafts');
    if (!(
      element instanceof HTMLTextAreaElement ||
      (element instanceof HTMLInputElement && element.type === 'password')
    )) {
      throw new Error('a secret draft binds to a password input or a masked textarea only');
    }
    element.dataset['viewMasked'] = '';
    element.spellcheck = false;
    this.#drafts.set(element, handle);
    this.#store.attach(handle, element, normalize);
  }
}
