/** A visual that shows a level, tells of clicks, can be made to loop for ever, and renders a bar. */
import type { VisualPageApi } from '../../../src/runtime/visual-bridge/page/bridge.ts';

declare const vornVisual: VisualPageApi;

vornVisual.onModel((model, _revision, { badge }) => {
  document.querySelector('output')!.textContent = `Level ${(model as { level: number }).level}`;
  if (badge) document.querySelector('img')!.src = badge;
});

// Falls back to `emit` when `emitUser` returns a falsy value, so the payload's `how` tells which
// of the two ways was taken.
document.querySelector('#pick')!.addEventListener('click', () => {
  if (!vornVisual.emitUser('picked', { how: 'by hand' })) vornVisual.emit('picked', { how: 'by script' });
});

// The delay lets the click's own handling finish before the loop blocks the page's thread for
// good.
document.querySelector('#spin')!.addEventListener('click', () =>
  setTimeout(() => {
    for (;;);
  }, 200),
);

// The level is the width in pixels: 40 gives a bar of 40 by 8. Only `svg` answers with text; other
// ids answer with the bytes of a PNG, the default of `convertToBlob`.
vornVisual.onRender(async (level, { operationId }) => {
  const width = Number(level);
  if (operationId === 'svg') {
    const bar = `<rect width="${width}" height="8" onclick="steal()"/><script>steal()</script>`;
    return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="8">${bar}</svg>`;
  }
  const canvas = new OffscreenCanvas(width, 8);
  canvas.getContext('2d')!.fillRect(0, 0, width, 8);
  return (await canvas.convertToBlob()).arrayBuffer();
});
