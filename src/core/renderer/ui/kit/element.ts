type Value = string | number | boolean | undefined;

type Handlers = {
  readonly [Type in keyof HTMLElementEventMap as `on${Type}`]?:
    | ((event: HTMLElementEventMap[Type]) => void)
    | undefined;
};

type Names =
  | 'accept'
  | 'alt'
  | 'autocomplete'
  | 'checked'
  | 'class'
  | 'cols'
  | 'colspan'
  | 'disabled'
  | 'draggable'
  | 'for'
  | 'hidden'
  | 'href'
  | 'id'
  | 'inert'
  | 'lang'
  | 'list'
  | 'max'
  | 'maxlength'
  | 'min'
  | 'multiple'
  | 'name'
  | 'open'
  | 'pattern'
  | 'placeholder'
  | 'readonly'
  | 'role'
  | 'rows'
  | 'selected'
  | 'spellcheck'
  | 'src'
  | 'step'
  | 'tabindex'
  | 'title'
  | 'type'
  | 'value'
  | 'wrap';

/**
 * Attributes as HTML writes them, CSS variables (`'--depth': 2`) and listeners (`onclick`). True stands for a bare
 * attribute, false and undefined for none; `aria-…`, `draggable` and `spellcheck` say "true" and "false" in words.
 */
export type ElementAttributes = Handlers & { readonly [Name in Names]?: Value } & {
  readonly [name: `aria-${string}` | `data-${string}` | `--${string}`]: Value;
};

/** Text is always text, never markup. Undefined, null and false stand for nothing, so that `condition && child` works. */
export type ElementChild = Node | string | number | false | null | undefined;

/**
 * Makes an element with its attributes, listeners and children:
 *
 *     element('button', { class: 'v-row', title: path, onclick: () => open(path) }, icon('file'), name)
 *
 * Every element of the page is made this way. Listeners live as long as the element; for one on the window or the
 * document use an `AbortSignal`.
 */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: ElementAttributes = {},
  ...children: readonly ElementChild[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.append(...children.filter(isPresent).map((child) => (typeof child === 'number' ? String(child) : child)));
  for (const [name, value] of Object.entries(attributes)) {
    if (typeof value === 'function') made.addEventListener(name.slice(2), value as EventListener);
    else setAttribute(made, name, value);
  }
  return made;
}

/** Sets one attribute by the rules of `ElementAttributes`. */
export function setAttribute(target: HTMLElement, name: string, value: Value): void {
  if (name.startsWith('--')) {
    if (value === undefined || value === false) target.style.removeProperty(name);
    else target.style.setProperty(name, String(value));
  } else if (name === 'value' || name === 'checked') {
    // The attribute only gives the default: a person's input would stay.
    if (value !== undefined) Object.assign(target, { [name]: value });
  } else if (value === undefined || (value === false && !saysFalse(name))) {
    target.removeAttribute(name);
  } else {
    target.setAttribute(name, value === true && !saysFalse(name) ? '' : String(value));
  }
}

function saysFalse(name: string): boolean {
  return name.startsWith('aria-') || name === 'draggable' || name === 'spellcheck';
}

function isPresent(child: ElementChild): child is Node | string | number {
  return child !== undefined && child !== null && child !== false && child !== '';
}
