const CONTROLS = 'button, input, select';

/**
 * Draws the lines of an element anew and leaves the focus where it was: in the same line, on the control that stands at
 * the same place from its end. When that line has gone, the next one gets it.
 */
export function redraw(root: HTMLElement, lines: string, draw: () => void): void {
  const focused = document.activeElement;
  const line = focused && root.contains(focused) ? focused.closest<HTMLElement>(lines) : null;
  if (!focused || !line || !root.contains(line)) {
    draw();
    return;
  }
  const place = linesOf(root, lines).indexOf(line);
  const before = controlsOf(line);
  const fromEnd = before.length - before.indexOf(focused as HTMLElement);
  draw();
  const now = linesOf(root, lines);
  const controls = controlsOf(now[place] ?? now.at(-1));
  controls[Math.max(0, controls.length - fromEnd)]?.focus({ preventScroll: true });
}

function linesOf(root: HTMLElement, lines: string): readonly HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(lines)];
}

function controlsOf(line: HTMLElement | undefined): readonly HTMLElement[] {
  if (!line) return [];
  return line.matches(CONTROLS) ? [line] : [...line.querySelectorAll<HTMLElement>(CONTROLS)];
}
