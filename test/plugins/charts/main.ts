/** A panel with two visuals. A pick raises its gauge, and tries the clipboard, which only a person's click unlocks. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

export const activate = plugin((client) => {
  createViews(client).panel('charts', (view) => {
    // Shared by the gauges' handlers for as long as the panel lives. Each number serves as both
    // the level shown and the model's revision, so raising it changes the two together.
    const levels: Record<string, number> = { Fuel: 1, Water: 1 };
    const visual = (name: string, resources?: object) => {
      const level = levels[name]!;
      const props = { visualId: 'gauge', model: { level }, modelRevision: level, accessibleLabel: name };
      // `resources` is left out altogether when none are given, as in the redraw after a pick.
      return { op: 'visual', props: { ...props, ...(resources && { resources }) } };
    };
    const gauge = (name: string) => {
      async function picked(data: { visual: { payload: { how: string } } }, { call }: Invocation) {
        // A refused clipboard becomes a text instead of an error, so the pick still raises the
        // level.
        const copied = await call('clipboard.writeText', name).then(
          () => 'copied',
          () => 'not copied',
        );
        view.fill('status', `${name} picked ${data.visual.payload.how}, ${copied}`);
        // Raised before the visual is built again: the first pick of Fuel sends level 2 with
        // revision 2.
        levels[name]! += 1;
        view.change(name, visual(name));
      }
      const on = { visual: [picked, { actionSlots: ['clipboard'] }] } as const;
      return h('div', { as: name, style: 'height: 80px', on, ops: [visual(name)] });
    };
    const render = (operationId: string) => {
      async function click(_data: unknown, { call }: Invocation) {
        try {
          // The 40 reaches the gauge's render handler as its level, and so becomes the width of
          // the bar.
          const { resource, mediaType } = await call('visual.render', 'gauge', operationId, 40);
          // The rendered PNG becomes the badge of Water only. An SVG is read back as text for the
          // status instead.
          if (operationId === 'png') view.change('Water', visual('Water', { badge: resource }));
          view.fill('status', operationId === 'svg' ? await call('resource.readText', resource) : mediaType);
        } catch (error) {
          view.fill('status', (error as Error).message);
        }
      }
      return h('button', { class: 'v-btn', on: { click } }, `Render ${operationId}`);
    };
    view.draw(gauge('Fuel'), gauge('Water'), render('png'), render('svg'), h('p', { as: 'status', role: 'status' }));
  });
});
