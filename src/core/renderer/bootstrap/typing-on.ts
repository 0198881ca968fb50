/** Stays in the tab's storage only when its page is lost: one that is left in order takes it away. */
const RUNNING = 'running';

/**
 * Holds what a person types on while a lost page comes back, for the editor that gets the keyboard. Only the letters typed
 * before this runs are missing. `tell` runs when there were any others.
 */
export function keepTypingOn(tell: () => void): void {
  const wasLost = sessionStorage.getItem(RUNNING) !== null;
  sessionStorage.setItem(RUNNING, '');
  addEventListener('pagehide', () => sessionStorage.removeItem(RUNNING));
  if (!wasLost) return;

  const component = import('@codemirror/view');
  const lifetime = new AbortController();
  const listening = { capture: true, signal: lifetime.signal };
  let held = '';
  const hold = (event: KeyboardEvent): void => {
    const { key, ctrlKey, altKey, metaKey } = event;
    if (ctrlKey || altKey || metaKey) return;
    if (key === 'Backspace') held = held.slice(0, -1);
    else if (key === 'Enter') held += '\n';
    else if (key.length === 1) held += key;
    else return;
    // The editor may have the keyboard already: nothing may pass what waits.
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const give = async ({ target }: FocusEvent): Promise<void> => {
    if (!(target instanceof HTMLElement) || !target.matches('input, textarea, [contenteditable=true]')) return;
    const { EditorView } = await component;
    const view = EditorView.findFromDOM(target);
    if (lifetime.signal.aborted) return;
    lifetime.abort();
    if (held === '' || !view || view.state.readOnly) return;
    view.dispatch(view.state.replaceSelection(held), { userEvent: 'input.type', scrollIntoView: true });
    tell();
  };
  addEventListener('keydown', hold, listening);
  addEventListener('focusin', (event) => void give(event), listening);
  // Whoever clicks looks at the window, and types anew.
  addEventListener('pointerdown', () => lifetime.abort(), listening);
}
