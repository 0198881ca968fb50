/*
 * Drives the PDF port against a small fake host that counts its opens, knows which handles are
 * alive and records what it was asked. The tests forget handles, change the file time or start
 * calls together, then check what reached the host and what the plugin was given. They cover the
 * document limit and disposal, list windows, reopening, and competing renders.
 */
import { expect, test } from 'vitest';
import { PLUGIN_WORKER_PDF_LIMITS as LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { createWorkerPdfPort } from './pdf-port.ts';
import { flattenOutline, windowOf } from './pdf-windows.ts';
import { createTestGeneration } from './testing.ts';

/**
 * At this width the port works in bands of 256 rows, so 300 rows need two.
 */
const RENDER = { page: 1, scale: 1, rotation: 0, ratio: 1, width: 4096, height: 300 } as const;
const UNKNOWN = { ok: false, code: 'pdf_document_unknown', message: 'gone' };

function setUp() {
  const host = { held: new Set<string>(), opens: 0, mtime: 1, asked: [] as string[], drawn: [] as unknown[] };
  const { api } = createTestGeneration({
    async openDecodedPdf() {
      const handle = `main${++host.opens}`;
      host.held.add(handle);
      return { ok: true, handle, pages: 1, bytes: 9, mtime: host.mtime };
    },
    closeDecodedPdf: async (handle: string) => host.held.delete(handle),
    printDecodedPdf: async (handle: string) =>
      host.held.has(handle) ? { ok: false, code: 'pdf_print_not_done' } : UNKNOWN,
    async callDecodedPdf(handle: string, verb: string, { width = 0, rows = 0, top = 0 }) {
      if (!host.held.has(handle)) return UNKNOWN;
      host.asked.push(verb);
      // One item more than a window holds, so that a second window is needed. `font` stands for a
      // field that must not reach the plugin.
      const data = Array.from({ length: LIMITS.chunkItems + 1 }, () => ({ str: 'a', transform: [], font: 'private' }));
      // One answer serves all verbs: the size facts echo the request for `render`, while the
      // negative permissions and the empty title are what `meta` has to drop.
      return {
        ok: true,
        data,
        facts: { width, rows, top, permissions: -1, Title: '' },
        bytes: new Uint8Array(width * rows * 4),
      };
    },
  });
  // Only node 1 is a canvas; other ids give null.
  const canvas = async (_view: string, nodeId: number) =>
    nodeId === 1 ? { alive: () => true, draw: (bitmap: unknown) => void host.drawn.push(bitmap) } : null;
  const port = createWorkerPdfPort(api, 'bearer', { canvas }, () => {
    const bands: number[][] = [];
    return { put: (top, rows) => void bands.push([top, rows]), finish: () => bands as never, discard() {} };
  });
  return { host, port, open: async () => (await port.open('/a.pdf', null)).doc };
}

test('opens made together keep to the limit, and the end closes all, also what is on its way', async () => {
  const { host, port, open } = setUp();
  // One open more than the limit, all before any has finished, so the opens under way must be
  // counted too.
  const opened = await Promise.allSettled(Array.from({ length: LIMITS.documents + 1 }, open));
  expect(opened.filter(({ status }) => status === 'rejected')).toMatchObject([
    { reason: { message: expect.stringMatching(/^pdf_document_capacity/) } },
  ]);
  const [first, second] = opened.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
  // Makes room, as the late open would otherwise fail on capacity and not on the disposal.
  await port.close(first!);
  const late = [open(), port.meta(second!), port.meta(second!), port.meta(second!)];
  port.dispose();
  await Promise.all(late.map((call) => expect(call).rejects.toThrow(/pdf_document_unknown: the viewer/)));
  // The late open had already reached the host, so its handle must have been closed after the
  // disposal.
  expect([host.held.size, port.capacityHolds()]).toEqual([0, []]);
});

test('a list is asked for once while it is read to its end', async () => {
  const { host, port, open } = setUp();
  const doc = await open();
  const { next } = await port.text(doc, 1, 0);
  expect(await port.text(doc, 1, next!)).toEqual({ items: [{ str: 'a', transform: [] }], next: null });
  expect(host.asked).toHaveLength(1);
  // A cursor exactly at the end gives an empty window; one further, as below, is refused.
  expect(await port.text(doc, 1, LIMITS.chunkItems + 1)).toEqual({ items: [], next: null });
  await expect(port.text(doc, 1, LIMITS.chunkItems + 2)).rejects.toThrow('pdf_cursor_invalid');
  // Both items exceed the character budget alone, yet the first is still taken.
  expect(windowOf([{}, {}], 0, () => LIMITS.chunkCharacters + 1).next).toBe(1);
  expect(flattenOutline([{ title: 'a', items: [{ title: 'b', pageIndex: 0 }] }])).toEqual([
    { title: 'a', depth: 0 },
    { title: 'b', depth: 1, pageIndex: 0 },
  ]);
});

test('a document that the host forgot is opened again once, unless its file has changed', async () => {
  const { host, port, open } = setUp();
  const doc = await open();
  host.held.clear();
  const meta = { info: {}, permissions: null };
  expect(await Promise.all([port.meta(doc), port.meta(doc), port.meta(doc), port.print(doc)])).toEqual([
    meta,
    meta,
    meta,
    false,
  ]);
  // One first open and one reopening, shared by the four calls that met the forgotten handle.
  expect(host.opens).toBe(2);
  await expect(port.page(doc, 1)).rejects.toThrow('a page box');
  host.held.clear();
  host.mtime = 2;
  await expect(port.meta(doc)).rejects.toThrow('pdf_document_changed');
  // The handle of the changed file was closed again, not kept.
  expect(host.held.size).toBe(0);
});

test('of two renders into one canvas the later is drawn, in bands', async () => {
  const { host, port, open } = setUp();
  const doc = await open();
  await expect(port.render(doc, 'view', 2, RENDER)).rejects.toThrow('pdf_render_target');
  const answers = await Promise.all([port.render(doc, 'view', 1, RENDER), port.render(doc, 'view', 1, RENDER)]);
  // Both share the key of one canvas, so the second start makes the first give up with null.
  expect(answers).toEqual([null, { width: 4096, height: 300 }]);
  expect(host.drawn).toEqual([
    [
      [0, 256],
      [256, 44],
    ],
  ]);
});
