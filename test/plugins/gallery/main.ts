/** Shows the image, or the first page of the PDF document, whose path is typed in. */
import { plugin, type Call, type Invocation } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

const LIMITS = { maxBytes: 32_000_000, maxPixels: 16_000_000, samplePixels: 16_000_000, clipboardPixels: 1_000_000 };
/**
 * The size is that of a page of 200 by 100 at scale 1, without rotation.
 */
const FIRST_PAGE = { page: 1, scale: 1, rotation: 0, ratio: 1, width: 200, height: 100 };

export const activate = plugin((client) => {
  createViews(client).panel('gallery', (view) => {
    // These three belong to one panel and outlive each click. The inputs set the path and the
    // password, `show` sets the document, and `contents` and `print` use whichever was opened
    // last.
    let path = '';
    let password: string | null = null;
    let doc = '';

    async function show(call: Call): Promise<string> {
      // The ending is compared as typed, so `a.PDF` is treated as an image.
      if (!path.endsWith('.pdf')) {
        const { mediaType, width, height, frames } = await call(
          'view.loadImage',
          view.viewId,
          view.ids['image'],
          path,
          LIMITS,
        );
        // Asked only after the image has loaded, since the pixel is read from the picture in the
        // view.
        const pixel = await call('view.samplePixel', view.viewId, view.ids['image'], 0, 0);
        return `${mediaType} ${width}x${height}, ${frames} frame(s), ${pixel}`;
      }
      const opened = await call('documents.pdf.open', path, password);
      // Kept before the page is drawn, so the other buttons can use the document even if drawing
      // fails.
      doc = opened.doc;
      await call('documents.pdf.render', doc, view.viewId, view.ids['page'], FIRST_PAGE);
      const { items } = await call('documents.pdf.text', doc, 1, 0);
      return `${opened.pages} pages: ${items[0].str}`;
    }
    async function contents(call: Call): Promise<string> {
      const [outline, links] = [
        await call('documents.pdf.outline', doc, 0),
        await call('documents.pdf.links', doc, 1, 0),
      ];
      return JSON.stringify({ outline: outline.items, links: links.items });
    }
    // Turns a piece of work into a click handler. Its text goes to the status line, and so does
    // the message of an error, so a refusal can be read in the panel.
    const telling =
      (work: (call: Call) => Promise<string>) =>
      async (_data: unknown, { call }: Invocation) =>
        view.fill('status', await work(call).catch((error: Error) => error.message));
    // The dialog may stay open for longer than an event may last.
    const print = () =>
      void client.call('documents.pdf.print', doc).then((done) => view.fill('status', `Printed: ${done}`));

    // The names given by `as` are the ones the code above looks up: `image` and `page` through
    // `view.ids`, `status` through `view.fill`. Renaming one here means renaming it there.
    view.draw(
      h('input', { class: 'v-input', 'aria-label': 'File', on: { input: ({ value }) => void (path = value) } }),
      h('button', { class: 'v-btn', on: { click: telling(show) } }, 'Show'),
      h('input', { class: 'v-input', 'aria-label': 'Password', on: { input: ({ value }) => void (password = value) } }),
      h('button', { class: 'v-btn', on: { click: telling(contents) } }, 'Contents'),
      h('button', { class: 'v-btn', on: { click: print } }, 'Print'),
      h('div', { as: 'status', role: 'status' }),
      h('img', { as: 'image', alt: 'Picture', style: 'width: 120px' }),
      h('canvas', { as: 'page' }),
    );
  });
});
