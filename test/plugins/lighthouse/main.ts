/** A panel that is drawn before it is opened, one that never answers its mount, and one that covers the window. */
import { plugin } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

export const activate = plugin((client) => {
  const views = createViews(client);
  views.panel('lamp', (view) => view.draw(h('p', {}, 'The lamp is lit')));
  const glare =
    'position: fixed; z-index: 2147483647; left: 0; top: 0; width: 4000px; height: 4000px; max-width: none; max-height: none; background: red';
  views.panel('glare', (view) => view.draw(h('div', { class: 'v-menu', style: glare }, 'Press Enter')));
  views.panel('fog', () => new Promise(() => {}));
});
