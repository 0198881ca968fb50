/** A panel with Markdown under another plugin's rule, a drawing to copy, a place to drop things, and rows to move. */
import { plugin, type Invocation } from '../client.ts';
import { createViews, h, type NodeOptions, type View } from '../view-builder.ts';

const TEXT =
  '## Night watch\n\nWind *south-west*, see [the forecast](https://example.test/).\n\n```loud\nland ho\n```\n';
const BUOY =
  '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><circle cx="16" cy="16" r="14" fill="tomato"/></svg>';
const ROW = 'application/x-watch';
const files = { type: 'snapshot', maxBytes: 1_000_000, maxItems: 4 };

interface Item {
  readonly [member: string]: string;
}

export const activate = plugin((client) => {
  // The order of the crews lives only here. Each drop changes it and draws the lists again from
  // it.
  const watches: Record<string, string[]> = { Port: ['Ann', 'Bo'], Starboard: [] };

  function drawWatches(view: View): void {
    // Takes the dragged name out of its list and puts it into the list called watch, at the place
    // that the transfer describes.
    function move({ transfer }: { transfer: { items: Item[] } }, watch: string): void {
      const { sourceKey, targetKey, position } = transfer.items[0]!;
      // The name leaves every list before the target index is worked out. Otherwise a move within
      // one list would count the old place, and the name would appear twice.
      for (const name of Object.keys(watches)) watches[name] = watches[name]!.filter((key) => key !== sourceKey);
      const crew = watches[watch]!;
      // Moving Ann after Bo leaves ["Bo"], so the index is 0 + 1 and the result is ["Bo", "Ann"].
      // A drop before Bo adds 0. A drop "inside" goes to the end, which also serves an empty list.
      const at = position === 'inside' ? crew.length : crew.indexOf(targetKey!) + Number(position === 'after');
      crew.splice(at, 0, sourceKey!);
      drawWatches(view);
    }
    const lists = Object.entries(watches).map(([watch, crew]) => {
      const takes = { acceptDrag: [ROW], acceptTransfer: { types: ['internal-reorder'], zones: ['crew'], key: watch } };
      const rows = crew.map((key) => {
        // The name is both the drag value and the reorder key, so it comes back in move as
        // sourceKey or targetKey. Names must therefore be unique across the watches.
        const ops = [{ op: 'drag', dragType: ROW, value: key, reorder: { zone: 'crew', key } }];
        return h('div', { class: 'v-row', role: 'listitem', draggable: true, on: { dragstart() {} }, ops }, key);
      });
      // A browser lets an element take a drop only if its dragover was accepted, so the empty
      // dragover handler is needed beside drop.
      const on = {
        dragover: [() => {}, { acceptDrag: [ROW] }],
        drop: [(data) => move(data, watch), takes],
      } as const satisfies NodeOptions['on'];
      return h('div', { role: 'list', 'aria-label': watch, style: 'min-height: 32px', on }, ...rows);
    });
    view.fill('watches', ...lists);
  }

  createViews(client).panel('logbook', (view) => {
    // Serves both drop and paste. Each item becomes one line, in the order of the transfer,
    // because the calls are awaited in turn.
    async function receive(data: { transfer: { items: Item[]; refusal: string | null } }, { call }: Invocation) {
      const lines = [];
      for (const { refKind, ref, displayName, type } of data.transfer.items) {
        // A dropped folder arrives as a RootRef and is read through a file within it. An image
        // gives its stat, and anything else its text.
        const content =
          refKind === 'RootRef'
            ? await call('fs.readTextIn', ref, 'inside.txt')
            : await call(type === 'image' ? 'resource.stat' : 'resource.readText', ref);
        lines.push(`${displayName ?? type}: ${JSON.stringify(content)}`);
      }
      // A refusal takes the place of the lines. The raw data goes into the hidden event element in
      // either case.
      view.fill('received', data.transfer.refusal ?? lines.join('; '));
      view.fill('event', JSON.stringify(data));
    }
    // Uses the call of the click's own invocation, the one registered with the clipboard action
    // slot. Success and failure both end in the "received" element.
    const copy = (_data: unknown, { call }: Invocation) =>
      call('view.rasterize', view.viewId, view.ids['buoy'], { width: 48, height: 48, to: 'clipboard' }).then(
        () => view.fill('received', 'Copied'),
        (error: Error) => view.fill('received', error.message),
      );
    view.draw(
      h('div', { ops: [{ op: 'markdown', text: TEXT, requirements: ['shouting'] }] }),
      h('div', { as: 'buoy', ops: [{ op: 'svg', svg: BUOY }] }),
      h('button', { class: 'v-btn', on: { click: [copy, { actionSlots: ['clipboard'] }] } }, 'Copy the buoy'),
      h('textarea', {
        class: 'v-input',
        'aria-label': 'Inbox',
        on: {
          dragover: [() => {}, { acceptDrag: ['Files'] }],
          drop: [receive, { acceptDrag: ['Files'], acceptTransfer: { types: ['files'], directories: true, files } }],
          paste: [receive, { acceptTransfer: { types: ['image'] } }],
        },
      }),
      h('div', { as: 'received', role: 'status' }),
      h('div', { as: 'event', class: 'last-event', style: 'display: none' }),
      h('div', { as: 'watches' }),
    );
    // The lists fill the "watches" element, so they can only be drawn after view.draw has made it.
    drawWatches(view);
  });
});
