/**
 * Opens the menu of whatever has the keyboard with Shift+F10, as the menu key does: the browser leaves that to the
 * system, and not every system does it. Answers how to stop.
 */
export function installContextMenuKey(): () => void {
  const listeners = new AbortController();
  document.addEventListener(
    'keydown',
    (event) => {
      const { altKey, ctrlKey, key, metaKey, shiftKey, target } = event;
      if (key !== 'F10' || !shiftKey || altKey || ctrlKey || metaKey) return;
      if (event.defaultPrevented || !(target instanceof Element)) return;
      event.preventDefault();
      const { left: clientX, bottom: clientY } = target.getBoundingClientRect();
      target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }));
    },
    { signal: listeners.signal },
  );
  return () => listeners.abort();
}
