/*
 * Runs the real decoder, a utility process and a hidden page of the shared desktop, on files made
 * for each case. Tests reach it in two ways: run() hands bytes straight to the lanes, while the
 * service takes an actor and a file path and adds ownership, tokens and handles. The pages created
 * and the prints ordered are collected in module arrays, so a test can look inside the newest page
 * or at what the shell was given. These arrays and the open documents outlast a single test. The
 * scripts come from the built dist folder, so a source change shows only after a build.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PNG } from 'pngjs';
import { beforeEach, expect, test } from 'vitest';
import type { UtilityOptions } from '#contracts/plugin-api/utility/protocol.ts';
import type { HiddenPage, PrintOptions } from '#contracts/shared/shell/index.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { sharedDesktop } from '#shell/testing/shared-desktop.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { BLINKING_GIF, chartPdf, noisePng, type PdfParts } from '#test/plugins/gallery/files.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import type { PluginFileActor } from '../../resources/contract.ts';
import { forkUtilityWorker } from '../workers/pools.ts';
import { PluginDecoderContainers } from './container.ts';
import { PluginDecoderLanes } from './lanes.ts';
import { PluginDecoderService } from './service.ts';

const built = (file: string) => fileURLToPath(new URL(`../../../../../../dist/runtime/${file}`, import.meta.url));
/**
 * Owner and installation are what the tests vary to pose as someone else. The plugin id is the
 * same for all of them, and assertCurrent never objects.
 */
const actorOf = (ownerId: string, installationId: string): PluginFileActor => ({
  ownerId,
  installationId,
  pluginId: 'sample',
  signal: new AbortController().signal,
  assertCurrent() {},
});
const actor = actorOf('window', 'first');
const prints: PrintOptions[] = [];
/**
 * The newest page is last. Tests take it with at(-1) to run script in it or to kill its process.
 */
const pages: HiddenPage[] = [];
let lanes: PluginDecoderLanes;
let decoder: PluginDecoderService;

const decoding = startOnce(async () => {
  const { desktop, services } = (await sharedDesktop()).application;
  const containers = new PluginDecoderContainers({
    session: (partition) => desktop.sessions.get(partition),
    // push answers the new length, so the index one below it is the page just created.
    createPage: (options) => pages[pages.push(desktop.createPage(options)) - 1]!,
    channel: createChannel,
    // The length after a push is at least 1, so each print counts as carried out.
    print: async (job) => prints.push(job) > 0,
  });
  const utility = { script: built('utility-worker.mjs'), spawn: forkUtilityWorker(services) };
  const container = {
    script: built('decoder.js'),
    spawn: (script: string) => containers.spawnPluginDecoderContainer(script),
  };
  const started = new PluginDecoderLanes({ utility, container }, () => {});
  // Lets through any path unchanged; file access rules are not under test here.
  const access = { assert: (path: string) => path } as FileAccess;
  const service = new PluginDecoderService({ access, lanes: started, containers });
  return { lanes: started, decoder: service, [Symbol.asyncDispose]: async () => started.stop() };
});
beforeEach(async () => {
  ({ lanes, decoder } = await decoding());
});

/**
 * Goes past the service, so there is no file, no owner and no token, only the operation's own
 * answer.
 */
function run(operation: string, bytes: Uint8Array | string, options: UtilityOptions = {}) {
  return lanes.run({ operation, bytes: Buffer.from(bytes), options });
}

function sound<Answer extends { readonly ok: boolean }>(answer: Answer): Extract<Answer, { ok: true }> {
  // Throws the whole refusal as text, so a failing test shows its code and message.
  if (!answer.ok) throw new Error(JSON.stringify(answer));
  return answer as Extract<Answer, { ok: true }>;
}

function fileOf(bytes: Uint8Array): string {
  // Each file gets its own folder but the same name, which the print test expects as the title.
  const path = join(makeFolder({}), 'chart.pdf');
  writeFileSync(path, bytes);
  return path;
}

const svg = (attributes: string, content = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`;
const openChart = async (parts?: PdfParts) => sound(await decoder.openPdf(actor, fileOf(chartPdf(parts)), null)).handle;

test('an animation comes frame after frame, with a delay for each', async () => {
  const { facts, bytes } = sound(await run('image.render', BLINKING_GIF));
  expect(facts).toMatchObject({ frames: 2, delays: [500, 100], durationMs: 600, plays: 0, color: 'indexed', parts: 1 });
  // Two frames of one pixel at four bytes each, red and then blue. The delays of 500 and 100 add
  // up to the 600 above.
  expect([...bytes]).toEqual([255, 0, 0, 255, 0, 0, 255, 255]);
  expect((await run('image.decode', BLINKING_GIF, { maxDurationMs: 600 })).ok).toBe(true);
  // Each limit is just below what the file needs: 599 of 600 ms, 1 of 2 frames, 7 of 8 bytes. The
  // exact duration was accepted above.
  for (const narrowed of [{ maxDurationMs: 599 }, { maxFrames: 1 }, { maxOutputBytes: 7 }]) {
    expect(await run('image.decode', BLINKING_GIF, narrowed)).toMatchObject({ code: 'resource_decode_limit' });
  }
});

test('a GIF of one frame is a still', async () => {
  // The first 61 bytes end after the first frame, and the last byte is the trailer that closes a
  // GIF.
  const single = Buffer.concat([BLINKING_GIF.subarray(0, 61), BLINKING_GIF.subarray(-1)]);
  const { facts } = sound(await run('image.decode', single));
  expect([facts['frames'], facts['durationMs'], facts['delays']]).toEqual([1, 0, undefined]);
});

test('a still that is larger than a task and than a reply arrives exactly, and only to its plugin', async () => {
  // At four bytes a pixel this makes 2200 × 2000 × 4 = 17,600,000 bytes, which come in two parts:
  // the first with the answer, the second asked for by token.
  const { file, pixels } = noisePng(2200, 2000);
  const [path, request] = [fileOf(file), { maxBytes: file.length, maxPixels: 1e9 }];
  const image = sound(await decoder.renderImage(actor, path, request));
  expect(image).toMatchObject({ parts: 2, delays: [0], alpha: true, color: 'RGBA', bytes: file.length });
  // The same window but another installation: a token alone doesn't open the picture.
  expect(await decoder.imagePart(actorOf('window', 'other'), image.token, 1)).toMatchObject({
    code: 'decoder_token_unknown',
  });
  const rest = (await decoder.imagePart(actor, image.token, 1)) as Uint8Array;
  // Part numbers start at 0, and part 0 is the one in image.first. Joined in order, the two must
  // equal the source byte for byte.
  expect(Buffer.concat([image.first, rest]).equals(pixels)).toBe(true);
  expect(await decoder.renderImage(actor, path, { ...request, maxBytes: file.length - 1 })).toMatchObject({
    message: expect.stringContaining('size limit'),
  });
  expect(sound(await run('image.probe', file)).facts).toEqual({ mediaType: 'image/png', width: 2200, height: 2000 });
});

test("the pixels of a PNG come as they are stored, whatever the file's profile would make of them on a screen", async () => {
  // Makes sure that a page is running before the newest one is asked for.
  await run('image.decode', BLINKING_GIF);
  // The page itself paints the sample, a single pixel in Display P3, so that the PNG carries a
  // colour profile.
  const made = await pages.at(-1)!.run(`(async () => {
    const canvas = new OffscreenCanvas(1, 1);
    const context = canvas.getContext('2d', { colorSpace: 'display-p3' });
    context.fillStyle = 'color(display-p3 0.8 0.4 0.2)';
    context.fillRect(0, 0, 1, 1);
    return (await (await canvas.convertToBlob()).bytes()).toBase64();
  })()`);
  const file = Buffer.from(String(made), 'base64');
  // Without an embedded profile the comparison below would hold even if colours were converted.
  expect(file.includes('iCCP')).toBe(true);
  const { bytes } = sound(await run('image.render', file));
  // The expected values are those that pngjs reads from the same file.
  expect([...bytes]).toEqual([...PNG.sync.read(file).data]);
});

test('a huge image is refused by its stated size, a broken one as unreadable', async () => {
  // A PNG's signature takes 8 bytes and its header chunk 25, so these 33 hold the stated size and
  // no image data. Width stands at byte 16 and height at 20; together they now claim 256 million
  // pixels.
  const header = noisePng(1, 1).file.subarray(0, 33);
  for (const at of [16, 20]) header.writeUInt32BE(16_000, at);
  expect(await run('image.render', header)).toMatchObject({ code: 'decode_pixels_exceeded' });
  // A copy, since the other tests share the GIF. Its width stands at byte 6, low byte first.
  const wide = Buffer.from(BLINKING_GIF);
  wide.writeUInt16LE(20_000, 6);
  expect(await run('image.render', wide)).toMatchObject({ message: 'A side of 20000 is over the 16384-pixel limit' });
  // In turn: a PNG cut off just after its header, a PDF, a drawing inside HTML, and a drawing
  // whose tag has no valid end. All of them fail as a task, not by a limit.
  for (const broken of [noisePng(4, 4).file.subarray(0, 35), chartPdf(), '<html><svg></svg></html>', '<svg >']) {
    expect(await run('image.render', broken)).toMatchObject({ code: 'utility_task_failed' });
  }
});

// Without a width in plain units the stated width is 0 and the longer side of the raster is 1024,
// shaped by the viewBox: 200 to 100 gives 1024 by 512. A width of 30 with a 3 to 1 viewBox gives a
// height of 10 and a raster width of 120, four times as much. A width of 4096 comes down to 2048.
test.each([
  ['viewBox="0 0 200 100"', { width: 0, rasterWidth: 1024, rasterHeight: 512 }],
  ['width="100%" height="100%" viewBox="0 0 1 4"', { width: 0, rasterWidth: 256, rasterHeight: 1024 }],
  ['width="30" viewBox="0 0 3 1"', { width: 30, height: 10, rasterWidth: 120 }],
  ['width="4096" height="4096"', { width: 4096, rasterWidth: 2048 }],
])('a drawing with %s fills its raster', async (attributes, expected) => {
  const { facts, bytes } = sound(
    await run('image.render', svg(attributes, '<rect width="100%" height="100%" style="fill: red"/>')),
  );
  expect(facts).toMatchObject(expected);
  // The last pixel is opaque red only if the rectangle reaches the far corner of the raster.
  expect([...bytes.subarray(-4)]).toEqual([255, 0, 0, 255]);
});

test('a sanitised drawing keeps its own references and no others', async () => {
  // Each piece that has to go bears the word "evil", so one search of the result covers scripts,
  // handlers, imports, foreign markup and outside references alike. In CSS \75 is an escaped "u",
  // so that rule is a url() in another spelling.
  const content = `<script>evil()</script><foreignObject>evil</foreignObject><a x:href="javascript:evil()" onclick="evil()"/>
    <style>@import "https://evil/"; .kept { fill: url(#own); stroke: url(https://evil/) }</style>
    <style>a { fill: \\75rl(https://evil/) }</style><style>a { background: image-set("//evil" 1x) }</style>
    <set attributeName="href" to="evil"/><img xmlns="http://www.w3.org/1999/xhtml" srcset="evil"/><?inner evil?>
    <rect filter="url( 'evil.svg#f')" style="mask: url(evil); color: teal"/><image href="evil.png"/><use href="#own"/>`;
  const document = `<?xml-stylesheet href="evil.css"?>${svg('xmlns:x="http://www.w3.org/1999/xlink" width="8" height="8"', content)}`;
  const text = Buffer.from(sound(await run('svg.sanitize', document)).bytes).toString();
  expect(text).not.toContain('evil');
  // These stand right beside removed pieces: the fill shares a rule with an outside stroke, the
  // colour a style attribute with an outside mask. Sanitising has to work by declaration, not by
  // block.
  for (const kept of ['fill: url(#own)', 'color: teal', 'href="#own"']) expect(text).toContain(kept);
  expect(await run('svg.sanitize', BLINKING_GIF)).toMatchObject({ message: 'Not an SVG document' });
});

test('a document that is larger than a task gives its pages, text, links, outline and pixels', async () => {
  // The ballast makes the file bigger than what goes over in one task, so the answers below also
  // show that it was put together correctly.
  const handle = await openChart({ ballast: 17_000_000 });
  const ask = async (...call: [verb: Parameters<typeof decoder.callPdf>[2], options?: UtilityOptions]) =>
    sound(await decoder.callPdf(actor, handle, ...call));
  // The box is given as stored, 200 by 100, with the turn of 90 degrees stated beside it and not
  // applied.
  expect((await ask('page', { page: 2 })).facts).toEqual({ x0: 0, y0: 0, x1: 200, y1: 100, rotate: 90, userUnit: 1 });
  expect((await ask('text', { page: 1 })).data).toEqual([{ str: 'Harbour chart', transform: [24, 0, 0, 24, 20, 65] }]);
  const rect = [0, 0, 10, 10];
  // Requests count pages from 1, but a pageIndex in the answers counts from 0: this link leads to
  // page 2.
  expect((await ask('links', { page: 1 })).data).toEqual([
    { rect, url: 'https://example.test/tides' },
    { rect, pageIndex: 1 },
  ]);
  expect((await ask('outline')).data).toEqual([
    { title: 'Approach', pageIndex: 0, items: [{ title: 'Berths', pageIndex: 1, items: [] }] },
  ]);
  expect((await ask('meta')).facts).toEqual({ Title: 'Harbour', permissions: -1 });

  // The page is 200 by 100, so a ratio of 2 makes it 400 by 200 pixels. Tiles of 100 rows cover it
  // with tops at 0 and 100.
  const tile = { page: 1, scale: 1, rotation: 0, ratio: 2, width: 400, height: 200, rows: 100 };
  // Both tiles are asked for at once, so two renderings of one document must not disturb each
  // other.
  const [upper, lower] = await Promise.all([0, 100].map(async (top) => (await ask('render', { ...tile, top })).bytes!));
  // The first pixel of each tile: white at the top of the page, teal where the lower half begins.
  // Swapped tiles would show here.
  expect([...upper!.subarray(0, 4), ...lower!.subarray(0, 4)]).toEqual([255, 255, 255, 255, 0, 128, 128, 255]);
  // The letters, in a font that the document only names.
  expect(upper!.filter((value) => value < 64).length).toBeGreaterThan(3000);
  // 101 and 100 rows reach row 201 of 200.
  expect(await decoder.callPdf(actor, handle, 'render', { ...tile, top: 101 })).toMatchObject({ message: 'Bad tile' });
  expect(await decoder.callPdf(actor, handle, 'text', { page: 3 })).toMatchObject({ message: 'No such page' });
});

const FORM = '/AcroForm << /Fields [11 0 R] >>';
// The first document has both a script and a form and is refused for the script, which fixes which
// of the two codes wins.
test.each([
  [`/OpenAction << /S /JavaScript /JS (app.alert) >> ${FORM}`, 'pdf_javascript_refused'],
  [FORM, 'pdf_forms_refused'],
  [
    '/Names << /EmbeddedFiles << /Names [(a) << /Type /Filespec /F (a) /EF << /F 10 0 R >> >>] >> >>',
    'pdf_attachments_refused',
  ],
])('a document with %s is refused', async (catalogue, code) => {
  // Probing and opening must refuse alike, so a document that passes the probe isn't turned away
  // for these reasons later.
  for (const operation of ['pdf.probe', 'pdf.open'])
    expect(await run(operation, chartPdf({ catalogue }))).toMatchObject({ code });
});

test('a password is asked for and checked; a broken document is no PDF', async () => {
  const locked = chartPdf({ password: 'ahoy' });
  const open = (password: string | null) => decoder.openPdf(actor, fileOf(locked), password);
  // No password and a wrong one give different codes, so that a caller can tell asking from asking
  // again.
  expect(await open(null)).toMatchObject({ code: 'pdf_password_required' });
  expect(await open('x'.repeat(1000))).toMatchObject({ code: 'pdf_password_incorrect' });
  expect(await open('ahoy')).toMatchObject({ ok: true, pages: 2 });
  expect(await run('pdf.probe', locked)).toMatchObject({ message: 'The bytes are not a complete safe PDF' });
  expect(await run('pdf.open', '%PDF-1.7 and no more')).toMatchObject({ code: 'utility_task_failed' });
  expect(sound(await run('pdf.probe', chartPdf())).facts).toEqual({ pages: 2 });
});

test('a document is unknown to others, and once it has been pushed out, given up or lost with the page', async () => {
  const isKnown = async (handle: string, asker = actor) => {
    const answer = await decoder.callPdf(asker, handle, 'meta');
    // A refusal for any other reason fails the test here and isn't counted as "unknown".
    if (!answer.ok) expect(answer.code).toBe('pdf_document_unknown');
    return answer.ok;
  };
  const [used, unused] = [await openChart(), await openChart()];
  // First another window with the same installation, then the same window with another
  // installation. Both parts of the owner have to match.
  expect([await isKnown(used, actorOf('other', 'first')), await isKnown(used, actorOf('window', 'other'))]).toEqual([
    false,
    false,
  ]);
  // Using the first document makes the second the one left alone the longest. Seven more then push
  // that one out, while the used one and the seven new ones, eight in all, stay.
  await isKnown(used);
  for (let count = 0; count < 7; count++) await openChart();
  expect([await isKnown(used), await isKnown(unused)]).toEqual([true, false]);
  // Gives up all that this installation opened in this window, not a single handle.
  await decoder.forget('window', 'first');
  expect(await isKnown(used)).toBe(false);

  const lost = await openChart();
  // The listener is in place before the kill, or the event could pass unseen and the wait would
  // never end.
  const destroyed = new Promise<void>((resolve) => pages.at(-1)!.on('destroyed', resolve));
  process.kill((await pages.at(-1)!.processId())!, 'SIGKILL');
  await destroyed;
  // The old handle died with its process, yet the next open works again, in a page started anew.
  expect([await isKnown(lost), await isKnown(await openChart())]).toEqual([false, true]);
});

test('a print hands the shell a picture of each page, and leaves none behind', async () => {
  expect(await decoder.printPdf(actor, await openChart(), undefined)).toEqual({ ok: true });
  // The shell gets finished PNG files, so reading them back gives the printed sizes: twice the 200
  // by 100 of the page, with the second page turned upright by its rotation.
  const sizes = prints[0]!.pages
    .map((png) => PNG.sync.read(Buffer.from(png)))
    .map(({ width, height }) => [width, height]);
  expect([prints[0]!.title, sizes]).toEqual([
    'chart.pdf',
    [
      [400, 200],
      [200, 400],
    ],
  ]);
  // The prepared pictures were images in the page's document and have to be removed after the
  // print.
  expect(await pages.at(-1)!.run('document.images.length')).toBe(0);
});

test('the page reaches no network', async () => {
  await run('image.decode', BLINKING_GIF);
  // The failed fetch is ignored and the page's own policy event is awaited, which names the rule
  // that stopped the request. An ordinary connection failure raises no such event, so it couldn't
  // pass for a refusal.
  const attempt =
    "fetch('http://127.0.0.1:9/').catch(() => null); new Promise((resolve) => addEventListener('securitypolicyviolation', (event) => resolve(event.violatedDirective)))";
  expect(await pages.at(-1)!.run(attempt)).toBe('connect-src');
});
