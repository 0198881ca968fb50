import type { VisualPageMessage, VisualPresentationRequest } from '#contracts/plugin-api/views/visuals/port.ts';

/** A page that is out of sight gets no frames. */
const FRAME_FALLBACK_MS = 250;

function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    const done = (): void => {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
      resolve();
    };
    const [timer, frame] = [setTimeout(done, FRAME_FALLBACK_MS), requestAnimationFrame(done)];
  });
}

/** Waits until what the page drew is painted. Answers what to tell the host; null once the attempt is overtaken. */
export async function awaitPainted(
  request: VisualPresentationRequest,
  rendering: Promise<unknown>,
  isCurrent: () => boolean,
): Promise<VisualPageMessage | null> {
  try {
    for (const wait of [() => rendering, nextFrame, () => document.fonts.ready, nextFrame]) {
      await wait();
      if (!isCurrent()) return null;
    }
    return { type: 'presented', ...request };
  } catch {
    return isCurrent() ? { type: 'presentation-failed', ...request } : null;
  }
}
