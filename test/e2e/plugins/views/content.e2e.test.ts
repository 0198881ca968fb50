/** What the window draws for plugins in their views and in previews: visuals, images, documents and Markdown. */
import { execFile } from 'node:child_process';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Frame, Page } from 'playwright-core';
import { PNG } from 'pngjs';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { startLocalService } from '../../../driver/local-service.ts';
import { openPanel } from '../../../driver/plugins.ts';
import { commandLine } from '../../../driver/processes.ts';
import { endingWith, startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { BLINKING_GIF, chartPdf, noisePng } from '../../../plugins/gallery/files.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 60_000 };
const long = { timeout: 300_000 };

/**
 * The encoded file and the raw pixels belong together: the test compares what the view reads from
 * the one with the first pixel of the other.
 */
const large = noisePng(2200, 2000);
const BUOY =
  '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><circle cx="16" cy="16" r="14" fill="tomato"/></svg>';
/**
 * The broken PNG ends after 30 bytes. The signature and the header chunk alone take 33, so not
 * even its size can be read completely.
 */
const FILES = {
  'notes.txt': '',
  'loud.md': '# Notes\n\n```flag\nteal\n```\n\n```loud\nall hands\n```\n',
  'margin.md': '# Notes\n\n```margin\nnote\n```\n\n```flag\nnavy\n```\n',
  'blink.gif': BLINKING_GIF,
  'broken.png': large.file.subarray(0, 30),
  'large.png': large.file,
  'buoy.svg': BUOY,
  'locked.pdf': chartPdf({ password: 'anchor', ballast: 17_000_000 }),
  'broken.pdf': 'no document',
  'chart.pdf': chartPdf({ ballast: 17_000_000 }),
};

const running = startOnce(async () => {
  const names = ['charts', 'gallery', 'signals', 'logbook', 'margins'];
  // Each sample is bundled into a folder of its own, so the bundling can run side by side.
  const samples = await Promise.all(names.map((name) => bundleSamplePlugin(name, makeFolder())));
  const [folder, outside] = [makeFolder(), makeFolder()];
  for (const [name, content] of Object.entries(FILES)) writeFileSync(join(folder, name), content);
  const picture = new PNG({ width: 40, height: 30 });
  picture.data.fill(200);
  // The same picture lies in the project and outside it. What the preview makes of the two can
  // then differ only because of where they are.
  for (const parent of [folder, outside]) writeFileSync(join(parent, 'chart.png'), PNG.sync.write(picture));
  // By its name this file is in the project, but its content lies outside. The preview test below
  // expects it to be refused.
  symlinkSync(join(outside, 'chart.png'), join(folder, 'linked.png'));
  const application = await startApplication({
    folder,
    settings: { languageServers: [] },
    builtinPackages: samples.map((sample) => sample.folder),
  });
  // Hands both folders over along with the application, so that they end together with it.
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder, outside) };
});

/** Opens the only panel of a sample. */
async function openPanelOf(sample: string, { page }: Application) {
  const panel = page.locator(`[data-plugin-view="sample.${sample}"]`);
  // Several samples are open in the same window, so both the key and the view are addressed by the
  // sample's name.
  await openPanel(page.locator(`[data-panel-key="sample.${sample}:${sample}"]`), panel);
  return panel;
}

async function gallery() {
  const { application, folder } = await running();
  const panel = await openPanelOf('gallery', application);
  return {
    application,
    panel,
    // Gives back the poll and not a text, so that each caller adds its own matcher and the wait
    // lasts until that one holds.
    status: () => expect.poll(() => panel.getByRole('status').last().textContent(), patience),
    // The path is absolute. A folder other than the project can be passed, which is how a test
    // asks for a file beyond it.
    async show(name: string, within = folder): Promise<void> {
      await panel.getByRole('textbox', { name: 'File' }).fill(join(within, name), patience);
      await panel.getByRole('button', { name: 'Show' }).click();
    },
  };
}

test("a plugin's view shows the project's images, and no file beyond it", async () => {
  const { show, status, panel, application } = await gallery();
  await show('blink.gif');
  // Two frames show that the animation was read, and the four numbers are the red, green, blue and
  // alpha of a pixel.
  await status().toBe('image/gif 1x1, 2 frame(s), 255,0,0,255');
  await show('broken.png');
  await status().toContain('image could not be decoded');
  await show('large.png');
  // The first four bytes are the first pixel's channels. Noise makes it unlikely that a wrong
  // picture would match.
  await status().toBe(`image/png 2200x2000, 1 frame(s), ${large.pixels.subarray(0, 4).join()}`);
  // The same drawing as buoy.svg, which is shown further down, so the refusal is due to its place
  // and not its content.
  await show('private.svg', makeFolder({ 'private.svg': BUOY }));
  await status().toMatch(/EACCES|EPERM|not allowed/);
  await show('buoy.svg');
  // The drawing is reported in its own size of 32, while the picture in the view is 128 wide, four
  // times as much.
  await status().toContain('image/svg+xml 32x32');
  await expect
    .poll(() => panel.getByAltText('Picture').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(128);
  await application.takePicture('plugin-image');
});

test("a plugin's view is asked for a document's password, and reads another's outline and links", async () => {
  const { show, status, panel } = await gallery();
  // Goes through the three answers in order: no password, a wrong one, and the one that the
  // document was made with.
  await show('locked.pdf');
  await status().toContain('pdf_password_required');
  await panel.getByLabel('Password').fill('oar');
  await show('locked.pdf');
  await status().toContain('pdf_password_incorrect');
  await panel.getByLabel('Password').fill('anchor');
  await show('locked.pdf');
  await status().toBe('2 pages: Harbour chart');
  await show('broken.pdf');
  // Any code in lower case followed by a colon will do, as it matters only that the view gets a
  // named error.
  await status().toMatch(/^[a-z_]+: /);
  await show('chart.pdf');
  await status().toBe('2 pages: Harbour chart');
  await panel.getByRole('button', { name: 'Contents' }).click();
  // Waits for the new answer first. The line below reads the status just once and would otherwise
  // parse the number of pages.
  await status().toContain('outline');
  // Pages are counted from 0, so "Berths" with index 1 is on the second of the two pages, and its
  // depth of 1 puts it below "Approach".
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

  // The poll that follows presses Escape until the question about printing is gone. The key comes
  // from the driver's person and not from the page's keyboard, and the view still hears that
  // printing went through.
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

/**
 * The shortcut acts on the file in the editor, so the file has to be opened first.
 */
async function openPreview(application: Application, name: string): Promise<void> {
  await new Editing(application).open(name);
  await application.page.keyboard.press('Control+Shift+V');
}

test("a preview shows a plugin's fence, and a preview and a view its rule once the person chose it", async () => {
  const { application } = await running();
  const { page } = application;
  await openPreview(application, 'loud.md');
  // Previews opened by other tests may still be in the page, hence the restriction to the visible
  // one.
  const preview = page.locator('.markdown-preview:visible');
  // The fence is drawn before anyone has agreed to anything. The rule for "loud" needs the button
  // below first.
  await preview.locator('rect[fill=teal]').waitFor(patience);
  // The drawing's style rule reaches nothing outside it.
  expect(await preview.getByRole('heading', { name: 'Notes' }).isVisible()).toBe(true);
  await page.getByRole('button', { name: 'Enable for this project' }).click(patience);
  // The rule turns "all hands" into capitals, so this text cannot be the plain source showing
  // through.
  await preview.locator('strong', { hasText: 'ALL HANDS' }).waitFor(patience);

  const panel = await openPanelOf('logbook', application);
  // Choosing the rule for the preview did not choose it for the view, which has a button of its
  // own.
  await panel.getByRole('button', { name: 'Use this rule' }).click(patience);
  await panel.locator('strong', { hasText: 'LAND HO' }).waitFor(patience);
  await application.takePicture('plugin-markdown');
});

test("a plugin's rule draws, hears its task and fills a hover, also after a restart", long, async () => {
  const { application } = await running();

  // Runs once before and once after the restart. Page and locators are made inside, because those
  // of the first run belong to a window that is gone by the second.
  async function expectAllToWork(): Promise<void> {
    const { page } = application;
    const preview = page.locator('.markdown-preview:visible');
    const popup = page.locator('#md-hover-preview');
    const link = preview.getByText('The harbour');
    await preview.locator('[data-callout=note] math').waitFor(patience);
    await preview.locator('rect[fill=navy]').waitFor(patience);
    // The picture in the project is drawn, and the link that leads out of it is refused.
    await preview.locator('img[alt=Chart][data-md-image-state=drawn]').waitFor(patience);
    await preview.locator('img[alt=Linked][data-md-image-state=refused]').waitFor(patience);
    // The hover text further down ends in "Done: sails", so it shows that the plugin heard of this
    // click.
    await preview.getByRole('checkbox', { name: 'Mend the sails' }).click();

    async function hover(): Promise<void> {
      // An answer that comes late on a busy machine shows nothing.
      await expect
        .poll(async () => {
          // The pointer leaves first, so that each attempt enters the link anew. Resting on it
          // would not bring the hover again, and a popup that is missing gives null and so another
          // attempt.
          await page.mouse.move(5, 300);
          await link.hover();
          return await popup.textContent({ timeout: 5000 }).catch(() => null);
        }, patience)
        .toBe('About the harbour. Done: sails');
    }
    await hover();
    // Without a click the popup goes when the pointer leaves.
    await page.mouse.move(5, 300);
    await popup.waitFor({ state: 'detached' });
    await hover();
    // After a click it stays although the pointer is moved away, and goes only with Escape.
    await link.click();
    await page.mouse.move(5, 300);
    await application.takePicture('markdown-rule');
    expect(await popup.isVisible()).toBe(true);
    await page.keyboard.press('Escape');
    await popup.waitFor({ state: 'detached' });
  }

  await openPreview(application, 'margin.md');
  await application.page.getByRole('button', { name: 'Enable for this project' }).click(patience);
  await expectAllToWork();

  // Nobody presses the button again after this, so the choice for the project has to outlast the
  // restart.
  await application.restart();
  await openPreview(application, 'margin.md');
  await expectAllToWork();
});

test('a view copies a drawing, takes a paste and a drop without a path, and has rows to move', async () => {
  // Looked up first, so that a machine without it fails before any window is involved.
  const xclip = program('xclip');
  const outside = makeFolder({ 'note.txt': 'fair winds', 'charts/inside.txt': 'deep water' });
  const { application } = await running();
  const { page, person } = application;
  const panel = await openPanelOf('logbook', application);
  const received = () => panel.getByRole('status').last().textContent();

  await panel.getByRole('button', { name: 'Copy the buoy' }).click(patience);
  await expect.poll(received, patience).toBe('Copied');
  // Reads the clipboard as another program on the same display would, not through the page that
  // wrote it. A buffer is needed, since decoding a PNG as text would damage it.
  const { stdout: png } = await promisify(execFile)(xclip, ['-selection', 'clipboard', '-t', 'image/png', '-o'], {
    env: { ...process.env, DISPLAY: person.display },
    encoding: 'buffer',
  });
  // Behind the 8 bytes of signature and the 8 of chunk length and type, a PNG has its width at
  // byte 16 and its height at byte 20, each in four bytes with the highest first.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([48, 48]);

  const inbox = panel.getByRole('textbox', { name: 'Inbox' });
  await inbox.click();
  // The drawing copied above is still in the clipboard, and that is what arrives as an image.
  await page.keyboard.press('Control+v');
  await expect.poll(received, patience).toMatch(/^image: \{/);

  const box = (await inbox.boundingBox())!;
  // Files from outside the browser cannot be dragged with the page's mouse, so the events go in
  // through the DevTools protocol. It takes real paths, which makes the check for them below
  // meaningful.
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: ['note.txt', 'charts'].map((name) => join(outside, name)), dragOperationsMask: 1 };
  // The order is that of a real drag: without entering and moving over the target first, a drop
  // would not be accepted.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: box.x + 8, y: box.y + 8, data });
  }
  await expect.poll(received, patience).toMatch(/^note.txt: .*fair winds.*; charts: .*deep water/);
  await expect.poll(() => panel.locator('.last-event').textContent()).toContain('RootRef');
  // The plugin gets a reference to the dropped folder, and the folder's path must not appear in
  // it.
  expect(await panel.locator('.last-event').textContent()).not.toContain(outside);

  const crew = (name: string) => panel.getByRole('list', { name }).getByRole('listitem').allTextContents();
  await panel.getByText('Ann', { exact: true }).focus();
  // The same two moves that a mouse could make, by keyboard: down within the list, then right into
  // the other one.
  await page.keyboard.press('Alt+ArrowDown');
  await expect.poll(() => crew('Port'), patience).toEqual(['Bo', 'Ann']);
  await page.keyboard.press('Alt+ArrowRight');
  await expect.poll(() => crew('Starboard'), patience).toEqual(['Ann']);
  // Two pixels below the upper edge of Ann's row, so that Bo is dropped before her and not after.
  const target = { targetPosition: { x: 20, y: 2 } };
  await panel.getByText('Bo', { exact: true }).dragTo(panel.getByText('Ann', { exact: true }), target);
  await expect.poll(() => crew('Starboard'), patience).toEqual(['Bo', 'Ann']);
});

/** The sample "charts" with its visuals "Fuel" and "Water", whose gauges begin at level 1. */
async function visuals(started?: Application) {
  // A test that kills a process passes its own application, so that the shared one is not harmed.
  const application = started ?? (await running()).application;
  // The page is another after each joining.
  const panel = () => application.page.locator('[data-plugin-view="sample.charts"]');
  // Looks the frame up by the title of its element at each call, because a frame found earlier is
  // useless once its visual has been built anew. If there is none it throws, which within a poll
  // means another attempt.
  async function frameOf(name: string): Promise<Frame> {
    for (const frame of application.page.mainFrame().childFrames()) {
      if ((await (await frame.frameElement()).getAttribute('title')) === name) return frame;
    }
    throw new Error(`no visual is called ${name}`);
  }
  // Returns a function, as expect.poll calls it again and again. The short timeout lets an attempt
  // on a frame that does not answer end and be repeated.
  const level = (name: string) => async () => (await frameOf(name)).locator('output').textContent({ timeout: 2000 });
  // Waits until both gauges stand at 1, so that the tests can count from a known level.
  async function show(): Promise<void> {
    await openPanelOf('charts', application);
    for (const name of ['Fuel', 'Water']) await expect.poll(level(name), patience).toBe('Level 1');
  }
  await show();
  return { application, panel, frameOf, level, show, status: () => panel().locator('p[role=status]').textContent() };
}

test('visuals are walled off, tell a click from a script, and one that loops holds up nothing', long, async () => {
  const { application, panel, show, frameOf, level, status } = await visuals();
  const { page } = application;
  const [fuel, water] = [await frameOf('Fuel'), await frameOf('Water')];

  // This click comes from a script in the page and the next one from the browser's input. The
  // visual reports the first as not done by hand, and the copy is refused.
  await fuel.evaluate(`document.querySelector('#pick').click()`);
  await expect.poll(status, patience).toBe('Fuel picked by script, not copied');
  await expect.poll(level('Fuel'), patience).toBe('Level 2');
  await fuel.click('#pick');
  await expect.poll(status, patience).toBe('Fuel picked by hand, copied');
  await application.takePicture('plugin-visuals');

  const isShown = async () => (await fuel.frameElement()).isVisible();
  // Puts the focus into the window itself, as the shortcut would otherwise go to the visual that
  // was just clicked.
  await panel().locator('p[role=status]').click();
  await page.keyboard.press('Control+Shift+P');
  // The visual has to be hidden while the commands are open, and has to come back when they close.
  await expect.poll(isShown, patience).toBe(false);
  await page.keyboard.press('Escape');
  await expect.poll(isShown, patience).toBe(true);

  // Counts connections, so an attempt shows even where the visual itself learns nothing of it.
  const service = await startLocalService();
  // No policy governs the connections that a browser opens ahead of a request.
  await water.evaluate(`{
    const address = ${JSON.stringify(service.origin)};
    document.head.append(Object.assign(document.createElement('link'), { rel: 'preconnect', href: address }));
    document.body.append(Object.assign(document.createElement('iframe'), { src: address, hidden: true }));
  }`);
  // Stored in one visual and read in the other, where it has to be null: they share no storage.
  await fuel.evaluate(`localStorage.setItem('mine', 'fuel')`);
  const seen = await water.evaluate(`(async () => {
    const loads = (tag, src) => new Promise((answer) => document.body.append(
      Object.assign(document.createElement(tag), { src, onload: () => answer(true), onerror: () => answer(false) })));
    return [
      await fetch(${JSON.stringify(service.origin)}, { mode: 'no-cors' }).then(() => true, () => false),
      await loads('img', ${JSON.stringify(service.origin)}),
      await loads('script', 'main.js'),
      localStorage.getItem('mine'),
      Object.getOwnPropertyNames(window).filter((name) => /vorn|host/i.test(name)),
      [vornVisual.post([]), vornVisual.post({ text: "x".repeat(300000) }), vornVisual.emitUser('picked', {})],
      document.querySelector('#cscroll-layer') !== null,
      document.documentElement.style.getPropertyValue('--vorn-host-backdrop').length,
    ];
  })()`);
  // In the order of the list above: the fetch, the image and the script all fail, the other's
  // storage is unseen, and one name of the host is visible. The three messages are refused: an
  // array, a text of 300000 characters and an event of the person without a click. The last two
  // values show that the host's own parts are there.
  expect(seen).toEqual([false, false, false, null, ['vornVisual'], [false, false, false], true, 7]);

  // From here on Fuel loops. Typing in the editor and a click in Water have to work nonetheless.
  await fuel.click('#spin');
  const editing = new Editing(application);
  await panel().locator('p[role=status]').click();
  await editing.open('notes.txt');
  await editing.type('still here');
  expect(await editing.text.textContent()).toBe('still here');
  await water.click('#pick');
  await expect.poll(level('Water'), patience).toBe('Level 2');
  // Asked only now, after all the steps in between, so that a connection opened late would be
  // counted too.
  expect(service.connections()).toBe(0);

  // Both instances are free again, also that of the page that loops.
  await page.evaluate('void setTimeout(() => location.reload())');
  // Either sign means that the old page is gone. Joining before that could find the page that is
  // about to leave.
  await expect.poll(() => water.isDetached() || page.isClosed(), patience).toBe(true);
  await application.join();
  // Both visuals were moved to level 2, so finding them at 1 shows that they are new and that a
  // place was free for each.
  await show();
});

test('a visual renders to a picture that fills a slot, and to a drawing without its script', long, async () => {
  const { panel, status, frameOf } = await visuals();
  await panel().getByRole('button', { name: 'Render png' }).click(patience);
  await expect.poll(status, patience).toBe('image/png');
  // Asks inside the frame, where the picture is missing until the slot is filled. That throws, and
  // the poll tries again.
  const width = async () => (await frameOf('Water')).evaluate(`document.querySelector('img').naturalWidth`);
  await expect.poll(width, patience).toBe(40);
  await panel().getByRole('button', { name: 'Render svg' }).click();
  await expect.poll(status, patience).toContain('<rect');
  // What the visual's script would have brought along must not be in the drawing.
  expect(await status()).not.toContain('steal');
});

/** By the address of each frame of the page. Only a trace names them. */
async function processIdsOf(page: Page): Promise<Map<string, number>> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] });
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  // The last such event is taken, as there can be several. It lists the frames with their address
  // and process.
  const { frames } = traceEvents.findLast(({ name }: { name: string }) => name === 'TracingStartedInBrowser').args.data;
  // The address is the key, so two frames can be told apart only as long as their addresses
  // differ.
  return new Map(frames.map(({ url, processId }: { url: string; processId: number }) => [url, processId]));
}

test('the window and two visuals have three processes, and the death of one visual is its own', long, async () => {
  const sample = await bundleSamplePlugin('charts', makeFolder());
  // An application of its own, because one of its processes gets killed below.
  await using application = await startApplication({ folder: makeProject(), builtinPackages: [sample.folder] });
  const { level, frameOf } = await visuals(application);
  const [fuel, water] = [await frameOf('Fuel'), await frameOf('Water')];
  const byAddress = await processIdsOf(application.page);
  // The order matters further down: Fuel comes first and is killed, Water and the window follow.
  const processIds = [fuel, water, application.page].map((one) => byAddress.get(one.url())!);
  expect(new Set(processIds).size).toBe(3);
  // Makes sure that the numbers really belong to renderer processes before one of them gets a
  // signal.
  expect(processIds.map(commandLine)).toEqual(Array(3).fill(expect.stringContaining('--type=renderer')));
  // WebRTC would be a way to connect that fetch and images do not cover, so its constructors have
  // to be missing.
  expect(await water.evaluate('[typeof RTCPeerConnection, typeof webkitRTCPeerConnection]')).toEqual([
    'undefined',
    'undefined',
  ]);

  process.kill(processIds[0]!, 'SIGKILL');
  // The driver takes the death of a frame for that of its page, also one that it hears of after it has joined anew.
  await expect.poll(() => application.output, patience).toContain('visual_process_gone');
  await application.join();
  // The dead visual is taken out of the view, while the other one still counts from 1 to 2 when
  // clicked.
  await expect.poll(() => application.page.locator('iframe[title=Fuel]').count(), patience).toBe(0);
  await expect.poll(level('Water'), patience).toBe('Level 1');
  await (await frameOf('Water')).click('#pick');
  await expect.poll(level('Water'), patience).toBe('Level 2');
  await application.takePicture('plugin-visual-lost');
  // Leaves Fuel out and looks up the other two by their old numbers: both still have a command
  // line.
  expect(processIds.slice(1).map(commandLine)).not.toContain('');
});
