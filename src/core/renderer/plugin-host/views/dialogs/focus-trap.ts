import { hasFloatingSurface } from '../surface/floating-surfaces.ts';

export const FOCUSABLE = 'button, input, select, textarea, summary, a[href], [contenteditable="true"], [tabindex]';

export interface FocusTrapPorts {
  /** Ends the dialog when it answers true. */
  expired(): boolean;
  dismiss(): void;
}

export function focusableFields(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (field) =>
      field === document.activeElement ||
      ((field.tabIndex >= 0 || field.isContentEditable) &&
        !field.matches(':disabled') &&
        field.checkVisibility({ visibilityProperty: true })),
  );
}

/** Keeps Tab inside a dialog and ends it at Escape, while nothing lies above it. Answers how to stop. */
export function trapFocus(container: HTMLElement, ports: FocusTrapPorts): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const isTopmost = (): boolean => !hasFloatingSurface(document, container);
  /** Decided on the way down: what lay above may have closed by the time the key comes back up. */
  let ownEscape: Event | undefined;

  function onKeyDown(event: KeyboardEvent): void {
    const isOurs = isTopmost();
    if (ports.expired()) return isOurs ? swallow(event) : undefined;
    if (!isOurs) return;
    if (event.key === 'Escape' && !event.isComposing) ownEscape = event;
    if (event.key !== 'Tab') return;
    const fields = focusableFields(container);
    const [entry, exit] = event.shiftKey ? [fields.at(-1), fields[0]] : [fields[0], fields.at(-1)];
    const active = document.activeElement;
    if (entry && active !== exit && active !== container && container.contains(active)) return;
    event.preventDefault();
    entry?.focus();
  }

  /** A list of suggestions or completions that takes the key stops it before it is here. A plugin can't. */
  function onEscapeUnclaimed(event: KeyboardEvent): void {
    if (event !== ownEscape) return;
    swallow(event);
    ports.dismiss();
  }

  document.addEventListener('keydown', onKeyDown, { capture: true, signal });
  document.addEventListener('keydown', onEscapeUnclaimed, { signal });
  return () => listeners.abort();
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
