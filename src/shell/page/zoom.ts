/**
 * Keeps the browser from zooming the page with Control and the wheel. A listener that may refuse the
 * wheel slows all scrolling down, so it is there only while the key is held.
 */
export function guardZoom(): void {
  const refuse = (event: WheelEvent): void => {
    if (event.ctrlKey) event.preventDefault();
  };
  const watch = (isHeld: boolean): void => {
    if (isHeld) window.addEventListener('wheel', refuse, { passive: false, capture: true });
    else window.removeEventListener('wheel', refuse, { capture: true });
  };
  window.addEventListener('keydown', (event) => watch(event.ctrlKey), { capture: true });
  window.addEventListener('keyup', (event) => watch(event.ctrlKey), { capture: true });
  // The key may have gone down in another window.
  window.addEventListener('pointermove', (event) => watch(event.ctrlKey), { capture: true });
  window.addEventListener('blur', () => watch(false));
}
