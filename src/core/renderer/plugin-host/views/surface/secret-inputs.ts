import type { SecretDraftNormalization, SecretDraftRef } from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginViewSurfacePorts, SurfaceWidget, ViewSurface } from './contract.ts';
import { isFormKey } from './event-data.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Binding {
  readonly handle: string;
  readonly normalize: SecretDraftNormalization | undefined;
  /** What events have told of the draft last. */
  told?: string;
}

/**
 * Nothing outside a field may depend on its text: not its size, nor the place, the size or the progress of anything
 * else. Inline and important, these win over every style that a plugin can give the field.
 */
const MASK: Readonly<Record<string, string>> = {
  '-webkit-text-security': 'disc',
  'field-sizing': 'fixed',
  contain: 'layout paint style',
  direction: 'inherit',
  transition: 'none',
  animation: 'none',
  'anchor-name': 'none',
  'scroll-timeline': 'none',
  'view-timeline': 'none',
};
const SILENT_EVENTS: readonly string[] = ['scroll', 'selectionchange'];

function isAt({ scrollLeft, scrollTop }: Element, { left, top }: ScrollToOptions): boolean {
  return scrollLeft === left && scrollTop === top;
}

/** The fields of a view whose text goes to a secret draft, and never to the plugin. One that was bound stays secret. */
export class SecretInputs implements SurfaceWidget {
  readonly ops: NonNullable<SurfaceWidget['ops']> = {
    secret: ({ id, handle, normalize }) => this.#bindPluginSecretInput(this.#surface.element(id), handle, normalize),
  };
  readonly #surface: ViewSurface;
  readonly #store: PluginViewSurfacePorts['secretDrafts'];
  readonly #fields = new WeakSet<EventTarget>();
  /** By field. */
  readonly #bindings = new Map<EventTarget | null, Binding>();
  /** How far everything around a field was scrolled when its caret was about to move. */
  readonly #frames = new Map<Element, ScrollToOptions>();
  /** Where those are that have followed a caret and were put back. */
  readonly #putBack = new WeakMap<EventTarget, ScrollToOptions>();
  /** Several nodes may listen to one event. */
  readonly #judged = new WeakMap<Event, boolean>();

  constructor(surface: ViewSurface) {
    this.#surface = surface;
    this.#store = surface.ports.secretDrafts;
  }

  has(target: EventTarget | null): boolean {
    return target !== null && this.#fields.has(target);
  }

  /** Reading it also records what was typed. */
  draftOf(target: EventTarget | null): SecretDraftRef | null {
    const binding = this.#bindings.get(target);
    return binding ? (this.#store?.ref(binding.handle) ?? null) : null;
  }

  /** The browser scrolls whatever is around a field after its caret, whose place tells the length of the text. */
  keepStill(): void {
    for (const [frame, place] of this.#frames) {
      if (!isAt(frame, place)) this.#putBack.set(frame, place);
      frame.scrollTo({ ...place, behavior: 'instant' });
    }
    this.#frames.clear();
  }

  /** Whether the plugin may hear of the event at all: even its time could tell a key. */
  tells(event: Event): boolean {
    if (event.type === 'scroll' && event.target instanceof Element) {
      this.keepStill();
      const place = this.#putBack.get(event.target);
      if (place && isAt(event.target, place)) return false;
      this.#putBack.delete(event.target);
    }
    if (!this.has(event.target)) return true;
    const isTold = this.#judged.get(event) ?? this.#judge(event);
    this.#judged.set(event, isTold);
    return isTold;
  }

  /** Call it before an attribute of the node is set. */
  admitAttribute(element: HTMLElement, name: string, value: string | null): void {
    if (name === 'type' && value !== 'password' && this.has(element)) {
      throw new Error('a secret field stays a password input');
    }
  }

  /** Call it when the node's style may be another. */
  mask(element: HTMLElement): void {
    if (!this.has(element)) return;
    element.spellcheck = false;
    for (const [name, value] of Object.entries(MASK)) element.style.setProperty(name, value, 'important');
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
      field.value = '';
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
    if (!this.#fields.has(element)) for (const type of ['keydown', 'beforeinput']) this.#holdAt(element, type);
    this.#fields.add(element);
    this.mask(element);
    const binding = { handle, normalize };
    this.#bindings.set(element, binding);
    this.#attach(element, binding);
  }

  #holdAt(field: Field, type: string): void {
    field.addEventListener(type, () => {
      this.keepStill();
      // All of the field comes into sight in place of its caret.
      if (type === 'beforeinput') field.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
      for (let frame = field.parentElement; frame; frame = frame.parentElement) {
        this.#frames.set(frame, { left: frame.scrollLeft, top: frame.scrollTop });
      }
      setTimeout(() => this.keepStill());
    });
  }

  #attach(field: Field, { handle, normalize }: Binding): void {
    this.#store?.attach(handle, field, normalize);
  }

  #judge(event: Event): boolean {
    const { type, target } = event;
    if (event instanceof KeyboardEvent) {
      const isText = event.key === 'Enter' && target instanceof HTMLTextAreaElement && !event.ctrlKey && !event.metaKey;
      return isFormKey(event.key) && !isText;
    }
    if (type !== 'input') return !SILENT_EVENTS.includes(type);
    const binding = this.#bindings.get(target);
    const draft = JSON.stringify(this.draftOf(target));
    if (!binding || binding.told === draft) return false;
    binding.told = draft;
    return true;
  }
}
