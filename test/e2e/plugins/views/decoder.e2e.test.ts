/*
 * Drives a sample plugin's view in the running application: a path goes into its File box, and
 * what the plugin made of the file comes back as a status text. The tests take their window and
 * helpers from one starter, which writes the sample files and bundles the plugin. A test asks for
 * a file and then polls the status, so an answer has to be awaited before the next file is asked
 * for.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { BLINKING_GIF, chartPdf, noisePng } from '../../../plugins/gallery/files.ts';

const patience = { timeout: 40_000 };

const large = noisePng(2200, 2000);
const BUOY =
  '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><circle cx="16" cy="16" r="14" fill="tomato"/></svg>';
/**
 * The first 30 bytes of a PNG hold its signature and its header with the size (8 + 4 + 4 + 13 =
 * 29) and one byte of the header's checksum. The broken picture therefore looks like a PNG but has
 * no pixels to decode.
 */
const FILES = {
  'blink.gif': BLINKING_GIF,
  'broken.png': large.file.subarray(0, 30),
  'large.png': large.file,
  'buoy.svg': BUOY,
  'locked.pdf': chartPdf({ password: 'anchor', ballast: 17_000_000 }),
  'broken.pdf': 'no document',
  'chart.pdf': chartPdf({ ballast: 17_000_000 }),
};

const gallery = startOnce(async () => {
  const folder = makeFolder({});
  for (const [name, content] of Object.entries(FILES)) writeFileSync(join(folder, name), content);
  const sample = await bundleSamplePlugin('gallery', makeFolder({}));
  const application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const panel = application.page.locator('[data-plugin-view="sample.gallery"]');
  const status = () => expect.poll(() => panel.getByRole('status').last().textContent(), patience);
  async function show(name: string, within = folder): Promise<void> {
    // The key is clicked only while the panel is hidden, so asking for a second file leaves an
    // open panel as it is.
    if (!(await panel.isVisible())) await application.page.locator('[data-panel-key="sample.gallery:gallery"]').click();
    await panel.getByRole('textbox', { name: 'File' }).fill(join(within, name), patience);
    await panel.getByRole('button', { name: 'Show' }).click();
  }
  return { application, panel, show, status, [Symbol.asyncDispose]: () => application[Symbol.asyncDispose]() };
});

test("a plugin's view shows the project's images, and no file beyond it", async () => {
  const { show, status, panel, application } = await gallery();
  await show('blink.gif');
  await status().toBe('image/gif 1x1, 2 frame(s), 255,0,0,255');
  await show('broken.png');
  await status().toContain('image could not be decoded');
  await show('large.png');
  await status().toBe(`image/png 2200x2000, 1 frame(s), ${large.pixels.subarray(0, 4).join()}`);
  // This is the same drawing as buoy.svg, named by its full path in a folder outside the project.
  // As buoy.svg is shown right after, the refusal can't come from the content.
  await show('private.svg', makeFolder({ 'private.svg': BUOY }));
  await status().toMatch(/EACCES|EPERM|not allowed/);
  await show('buoy.svg');
  await status().toContain('image/svg+xml 32x32');
  // The status gives the drawing's own 32 pixels, while the picture element holds one that is 128
  // wide.
  await expect
    .poll(() => panel.getByAltText('Picture').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(128);
  await application.takePicture('plugin-image');
});

test("a plugin's view is asked for a document's password, and reads another's outline and links", async () => {
  const { show, status, panel } = await gallery();
  await show('locked.pdf');
  await status().toContain('pdf_password_required');
  await panel.getByLabel('Password').fill('oar');
  // Showing fills in the path alone, so the password typed before is still in its field.
  await show('locked.pdf');
  await status().toContain('pdf_password_incorrect');
  await panel.getByLabel('Password').fill('anchor');
  await show('locked.pdf');
  await status().toBe('2 pages: Harbour chart');
  await show('broken.pdf');
  // The status before it starts with a digit and can't match, so this waits for the new file's
  // error code.
  await status().toMatch(/^[a-z_]+: /);
  await show('chart.pdf');
  await status().toBe('2 pages: Harbour chart');
  await panel.getByRole('button', { name: 'Contents' }).click();
  await status().toContain('outline');
  // Both arrays must agree in length and order, but an entry may carry more fields than are named
  // here.
  expect(JSON.parse((await panel.getByRole('status').last().textContent())!)).toMatchObject({
    outline: [
      { title: 'Approach', depth: 0, pageIndex: 0 },
      { title: 'Berths', depth: 1, pageIndex: 1 },
    ],
    links: [{ url: 'https://example.test/tides' }, { pageIndex: 1 }],
  });
}, 240_000);

test("a plugin's view shows a page of a PDF document, and the person is asked how to print it", async () => {
  const { show, status, panel, application } = await gallery();
  await show('chart.pdf');
  await status().toBe('2 pages: Harbour chart');
  await application.takePicture('plugin-pdf');

  await panel.getByRole('button', { name: 'Print' }).click();
  // The first ones come while the window still loads, and must not leave it empty.
  await expect
    .poll(
      async () => {
        await application.person.press('Escape');
        return panel.getByRole('status').last().textContent();
      },
      { ...patience, interval: 100 },
    )
    .toBe('Printed: true');
});
