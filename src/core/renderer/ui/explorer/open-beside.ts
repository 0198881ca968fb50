/** Opens something while the keyboard stays with an element, unless the person goes elsewhere meanwhile. */
export async function openBeside(element: HTMLElement, open: () => Promise<unknown>): Promise<void> {
  const listeners = new AbortController();
  const { signal } = listeners;
  const onInput = ({ target }: Event): void => {
    if (!(target instanceof Node && element.contains(target))) listeners.abort();
  };
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, onInput, { capture: true, signal });
  try {
    await open();
  } finally {
    if (!signal.aborted) element.focus({ preventScroll: true });
    listeners.abort();
  }
}
