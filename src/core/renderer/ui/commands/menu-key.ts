/** Calls back when Alt is pressed and released with nothing in between: the old way to a window's menu. */
export function onMenuKey(open: () => void, signal: AbortSignal): void {
  let isArmed = false;
  const disarm = (): void => void (isArmed = false);
  const options = { capture: true, signal };
  window.addEventListener(
    'keydown',
    (event) => {
      isArmed = event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey;
    },
    options,
  );
  window.addEventListener(
    'keyup',
    (event) => {
      if (isArmed && event.key === 'Alt') {
        event.preventDefault();
        open();
      }
      disarm();
    },
    options,
  );
  for (const type of ['pointerdown', 'wheel', 'blur']) window.addEventListener(type, disarm, options);
}
