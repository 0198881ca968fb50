import type { SecretDraftNormalization, SecretDraftRef } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginViewSurfacePorts, SurfaceWidget, ViewSurface } from './contract.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Binding {
  readonly handle: string;
  readonly normalize: SecretDraftNormalization | undefined;
}

/** The fields of a view whose text goes to a secret draft, and never to the plugin. */
export class SecretInputs implements SurfaceWidget {
  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    secret: ({ id, handle, normalize }) => this.#bindPluginSecretInput(this.#surface.element(id), handle, normalize),
  };
  readonly #surface: ViewSurface;
  readonly #store: PluginViewSurfacePorts['secretDrafts'];
  /** By field. */
  readonly #bindings = new Map<EventTarget | null, Binding>();

  constructor(surface: ViewSurface) {
    this.#surface = surface;
    this.#store = surface.ports.secretDrafts;
  }

  has(target: EventTarget | null): boolean {
    return this.#bindings.has(target);
  }

  /** Reading it also records what was typed. */
  draftOf(target: EventTarget | null): SecretDraftRef | null {
    const binding = this.#bindings.get(target);
    return binding ? (this.#store?.ref(binding.handle) ?? null) : null;
  }

  localInput(nodeId: number): void {
    const element = this.#surface.element(nodeId);
    const binding = this.#bindings.get(element);
    // A stored secret takes its draft with it. What is typed then is the next one.
    if (binding && !this.draftOf(element)) this.#attach(element as Field, binding);
  }

  release(_nodeId: number, element: HTMLElement): void {
    if (!this.#bindings.delete(element)) return;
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
    const binding = { handle, normalize };
    this.#bindings.set(element, binding);
    this.#attach(element, binding);
  }

  #attach(field: Field, { handle, normalize }: Binding): void {
    this.#store?.attach(handle, field, normalize);
  }
}
