/*
 * Drives transfers with dispatched clipboard, drag, key and pointer events on mounted test views,
 * and checks what the plugin is told and what the host still holds. The io keeps contents in a
 * map, so a test can look up what stands behind a ref and sees a leak as an entry left over.
 * Minting is asynchronous, so tests that need refs wait for the next event, while row moves are
 * posted during the dispatch and can be read at once. The drag in progress is shared between
 * hosts, which lets a view of one be the source for a view of another.
 */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginViewTransferAcceptance as Acceptance } from '#contracts/plugin-api/transfers/acceptance.ts';
import { PLUGIN_VIEW_DOCUMENT_DRAG_TYPE as DOCUMENT } from '#contracts/plugin-api/transfers/vocabulary.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { describe, expect, test, vi } from 'vitest';
import { child, createTestViewHost } from '../host/testing.ts';
import type { TransferIo } from './contract.ts';
import { planPluginTransferRevocation } from './minting.ts';
import { createViewTransfers } from './view-transfers.ts';

/**
 * Sizes in the tests are chosen around maxBytes: a file of 200 bytes is left out, while the 4
 * bytes of "note" pass.
 */
const FILES: Acceptance = { types: ['files'], files: { type: 'snapshot', maxBytes: 100, maxItems: 4 } };

/**
 * The changes are spread last into the io, so a test can replace one operation, for instance to
 * make it fail.
 */
function start(pluginId = 'sample', changes: Partial<TransferIo> = {}) {
  const sample = createTestViewHost({ pluginId });
  /** What the host holds for the plugin, by handle. */
  const held = new Map<string, string>();
  // Each call makes a new handle, so holding equal content twice gives two entries.
  function hold(content: string): PluginRef {
    const handle = mintPluginRefHandle();
    held.set(handle, content);
    return { handle, revision: mintPluginRefHandle() };
  }
  const close = ({ handle }: PluginRef): void => void held.delete(handle);
  const io: TransferIo = {
    adoptFile: async ({ name }) => hold(`picked ${name}`),
    adoptRoot: async ({ name }) => hold(`root ${name}`),
    snapshotFiles: (files) => Promise.all(files.map(async (file) => hold(await file.text()))),
    async reserveBytes() {
      const room = hold('room');
      // The room is itself an entry until it is sealed or aborted. Sealing closes it before
      // holding the content, so one reservation never counts twice.
      return { seal: async (bytes) => (close(room), hold(new TextDecoder().decode(bytes))), abort: () => close(room) };
    },
    closeFile: close,
    closeRoot: close,
    closeResource: close,
    ...changes,
  };
  // Must come before a view is mounted, since the mounted hook is what gives a surface its
  // transfer events.
  sample.host.join('transfers', createViewTransfers(sample.host, io));

  async function receiver(type: 'drop' | 'paste', acceptDrag: string[], acceptTransfer?: Acceptance) {
    const options = { acceptDrag, ...(acceptTransfer && { acceptTransfer }) };
    const view = await sample.mount(...child(1, 'textarea'), { op: 'listen', id: 1, type, options });
    const field = view.surface.element(1);
    // Whether the focus lies inside the view is part of what a transfer is judged by.
    field.focus();
    async function receive(transfer: DataTransfer) {
      // Counted before the dispatch, because an event may be posted during it. With one event
      // already there, the wait is for index 1, the second.
      const { length } = view.events();
      if (type === 'drop') drag(field, 'drop', transfer);
      else
        field.dispatchEvent(new ClipboardEvent('paste', { clipboardData: transfer, bubbles: true, cancelable: true }));
      return vi.waitUntil(() => view.events()[length]);
    }
    return { ...view, field, receive };
  }
  return { ...sample, held, receiver };
}

function carrying(texts: Readonly<Record<string, string>>, ...files: File[]): DataTransfer {
  const transfer = new DataTransfer();
  for (const [type, text] of Object.entries(texts)) transfer.setData(type, text);
  for (const file of files) transfer.items.add(file);
  return transfer;
}

/**
 * clientY matters for row drops alone, where the height of the pointer chooses the position.
 */
function drag(target: Element, type: string, dataTransfer = new DataTransfer(), clientY = 0): DataTransfer {
  target.dispatchEvent(new DragEvent(type, { dataTransfer, clientY, bubbles: true, cancelable: true }));
  return dataTransfer;
}

describe('from outside', () => {
  // The slash and the colon are there to be removed: the plugin is shown "abc.txt".
  const note = new File(['note'], 'a/b:c.txt', { type: 'text/plain' });
  // An empty file without a type plays the folder, and is expected to come out as a RootRef.
  const folder = new File([], 'folder');

  test('files and folders cross as refs, which end with the call; what is too large is left out', async () => {
    const { receiver, held, refs } = start();
    const { receive } = await receiver('drop', ['Files'], { ...FILES, directories: true });
    const large = new File(['x'.repeat(200)], 'large');
    // The large file is first, so it is reported as index 0 and the other three keep their order.
    // Each "я" takes two bytes in UTF-8, so the 127 that remain of the last name make 254 bytes.
    const { data, requestId } = await receive(carrying({}, large, folder, note, new File(['long'], 'я'.repeat(200))));
    expect(data.transfer!.dropped).toEqual([{ index: 0, reason: 'too-large' }]);
    expect(data.transfer!.items.map((item) => [item.displayName, item.refKind, held.get(item.ref!.handle)])).toEqual([
      ['folder', 'RootRef', 'root folder'],
      ['abc.txt', 'ResourceRef', 'note'],
      ['я'.repeat(127), 'ResourceRef', 'long'],
    ]);
    // The refs were bound to the request when the drop was posted, so ending that call must empty
    // the map.
    refs.closeRetentionScope('call', requestId);
    expect(held.size).toBe(0);
  });

  test('a file for an upload is a source, and never the picked file itself', async () => {
    const { receiver, held, refs } = start();
    const bound = { sidecarId: 'ssh', operationId: 'put', slotId: 'body' };
    const { receive } = await receiver('drop', ['Files'], {
      types: ['files'],
      files: { type: 'transfer-source', ...bound },
    });
    const { ref } = (await receive(carrying({}, note))).data.transfer!.items[0]!;
    // The adopted file is the one entry held. The plugin's ref has another handle, and the picked
    // handle is found only in the payload on the host's side.
    expect(held.has(ref!.handle)).toBe(false);
    expect(refs.resolve('TransferSourceRef', ref).payload).toMatchObject({
      bound,
      picked: { handle: [...held.keys()][0] },
    });
  });

  test('a pasted image, a long text and its addresses each come in their own form', async () => {
    const { receiver, held } = start();
    const { receive } = await receiver('paste', [], { ...FILES, types: ['files', 'image', 'plain-text', 'uri'] });
    // Of these five lines one becomes an item: the comment, the blank line, the file address and
    // the address with a user name are all passed over.
    const addresses = '# a comment\r\nhttps://example.test\r\n\r\nfile:///etc/passwd\r\nhttps://me@example.test/';
    const text = 'x'.repeat(70_000);
    const png = new File(['png'], 'shot.png', { type: 'image/png' });
    const { data } = await receive(carrying({ 'text/plain': text, 'text/uri-list': addresses }, png, note));
    expect(data.clipboardText).toHaveLength(65_536);
    expect(data.transfer!.items.map(({ type, ref, uri }) => [type, uri ?? held.get(ref!.handle)])).toEqual([
      ['files', 'note'],
      ['image', 'png'],
      ['plain-text', text],
      ['uri', 'https://example.test/'],
    ]);
    // A short text needs no ref and comes inline. Though it begins with an address, it yields no
    // uri item, since that address is not in the list type.
    const short = await receive(carrying({ 'text/plain': 'https://example.test and more' }));
    expect(short.data.transfer!.items).toMatchObject([{ delivery: 'inline', text: 'https://example.test and more' }]);
  });

  test('a listener without an acceptance hears a refusal for files, and a plain drop for text', async () => {
    const { receive } = await start().receiver('drop', ['Files', 'text/plain']);
    // Files are offered even when none is accepted, so the plugin hears why. Text that isn't
    // accepted falls back to a plain drop with its dragValue.
    expect((await receive(carrying({}, note))).data.transfer).toMatchObject({ refusal: 'transfer_no_accepted_item' });
    const { data } = await receive(carrying({ 'text/plain': 'words' }));
    expect([data.dragValue, data.transfer]).toEqual(['words', undefined]);
  });

  test('when one ref can not be made, the others are given back', async () => {
    // The folder fails while the file can be copied and the long text needs room of its own, so
    // both of those must be released again.
    const { receiver, held, refs } = start('sample', { adoptRoot: async () => null });
    const { receive } = await receiver('drop', ['Files'], {
      ...FILES,
      types: ['files', 'plain-text'],
      directories: true,
    });
    const { data } = await receive(carrying({ 'text/plain': 'x'.repeat(70_000) }, note, folder));
    expect(data.transfer).toMatchObject({ refusal: 'ref_capacity_exhausted', items: [] });
    expect([held.size, refs.hasLiveCapacityHandle]).toEqual([0, false]);
  });

  test('a view that closes meanwhile gets nothing and holds nothing', async () => {
    const closeResource = vi.fn<TransferIo['closeResource']>();
    const { receiver, host, refs } = start('sample', { closeResource });
    const { field, viewId, events } = await receiver('drop', ['Files'], FILES);
    drag(field, 'drop', carrying({}, note));
    // Unmounted in the same turn as the drop, before the copy can be finished. The refs then
    // arrive for a closed view and must be closed once, with no event posted.
    host.unmount(viewId);
    await vi.waitFor(() => expect(closeResource).toHaveBeenCalledOnce());
    expect([events(), refs.hasLiveCapacityHandle]).toEqual([[], false]);
  });

  test('leaving spares what was retained; any other reason spares nothing', () => {
    // All three are marked retained, and RootRef counts as revoked already, so neither plan
    // revokes it again. A TransferSourceRef is revoked even on leaving.
    const minted = ['ResourceRef', 'TransferSourceRef', 'RootRef'].map((kind) => ({ id: kind, kind, retained: true }));
    const plan = (reason: string) => planPluginTransferRevocation({ minted, revoked: ['RootRef'], reason });
    expect(plan('leave')).toMatchObject({ revoke: ['TransferSourceRef'], retained: ['ResourceRef'], settled: false });
    expect(plan('other')).toMatchObject({ reason: 'cancel', revoke: ['ResourceRef', 'TransferSourceRef'] });
  });
});

// The receiver is always "sample". Its own documents need no export, another plugin's do, and a
// drag that was redeclared or has ended is refused even for its own plugin. The last column is
// either the text received or the refusal.
test.each([
  ['sample', false, 'declared', 'text'],
  ['other', true, 'declared', 'text'],
  ['other', false, 'declared', 'transfer_document_not_exported'],
  ['sample', true, 'declared anew', 'transfer_stale_source'],
  ['sample', true, 'ended', 'transfer_document_undeclared'],
])('a document of %s, exportable %s, its drag %s', async (pluginId, exportable, state, outcome) => {
  // Builds a new op at each call, so applying it again during the drag gives an equal declaration
  // that is nonetheless another one.
  const declare = (): PluginViewOp => {
    return { op: 'drag', id: 1, dragType: DOCUMENT, value: '', document: { key: 'k', text: 'text', exportable } };
  };
  const source = await start(pluginId).mount(...child(1, 'div'), declare());
  const { receiver, held } = start();
  const { receive } = await receiver('drop', [DOCUMENT], { types: ['internal-document'] });
  drag(source.surface.element(1), 'dragstart');
  if (state === 'declared anew') await source.apply(declare());
  if (state === 'ended') drag(source.surface.element(1), 'dragend');
  // The transfer object says "forged", yet no outcome contains it: the text must come from the
  // declaration.
  const { refusal, items } = (await receive(carrying({ [DOCUMENT]: 'forged' }))).data.transfer!;
  expect(refusal ?? held.get(items[0]!.ref!.handle)).toBe(outcome);
});

describe('reordering', () => {
  const ROW = 'application/x-row';
  // Element ids by row key, kept apart from 1 and 2, which are the two lists.
  const IDS: Readonly<Record<string, number>> = { a: 11, b: 12, c: 13 };

  function row(key: string, parent: number): PluginViewOp[] {
    const id = IDS[key]!;
    return [
      ...child(id, 'div', parent, key),
      { op: 'drag', id, dragType: ROW, value: key, reorder: { zone: 'z', key } },
    ];
  }

  /** The rows a, b and c in "todo", and the empty "done". */
  async function board(positions?: Acceptance['positions'], sample = start()) {
    const list = (id: number, key: string): PluginViewOp[] => {
      const acceptTransfer: Acceptance = {
        types: ['internal-reorder'],
        zones: ['z'],
        key,
        ...(positions && { positions }),
      };
      return [...child(id, 'div'), { op: 'listen', id, type: 'drop', options: { acceptDrag: [ROW], acceptTransfer } }];
    };
    const view = await sample.mount(
      ...list(1, 'todo'),
      ...list(2, 'done'),
      ...['a', 'b', 'c'].flatMap((key) => row(key, 1)),
    );
    const moves = () =>
      view.events('drop').map(({ nodeId, data: { transfer } }) => {
        const [move] = transfer!.items;
        return transfer!.refusal ?? `${nodeId}: ${move!.sourceKey} ${move!.position} ${move!.targetKey}`;
      });
    return { ...view, moves, rowOf: (key: string) => view.surface.element(IDS[key]!) };
  }

  const press = (target: Element, key: string) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key, altKey: true, bubbles: true, cancelable: true }));

  test.each<[string, string, Acceptance['positions'], string[]]>([
    ['a', 'ArrowUp', undefined, []],
    ['c', 'ArrowDown', ['inside'], []],
    ['a', 'ArrowLeft', undefined, []],
    ['b', 'ArrowDown', undefined, ['1: b after c']],
    ['b', 'ArrowUp', undefined, ['1: b before a']],
    ['a', 'ArrowDown', ['before'], ['1: a before c']],
    ['b', 'ArrowDown', ['inside'], ['1: b inside todo']],
    ['b', 'ArrowRight', undefined, ['2: b inside done']],
    ['b', 'ArrowRight', ['after'], []],
  ])('%s by Alt+%s, where %j is allowed', async (key, arrow, positions, expected) => {
    const { rowOf, moves } = await board(positions);
    press(rowOf(key), arrow);
    expect(moves()).toEqual(expected);
  });

  // High on a row means before it and low means after it, unless only one of these is allowed.
  // Dropped on itself, "a" has no other row as target, so the list is used with "inside", or the
  // drop is refused where that isn't allowed.
  test.each<[string, number, Acceptance['positions'], string]>([
    ['c', 0.2, undefined, '1: a before c'],
    ['c', 0.8, undefined, '1: a after c'],
    ['c', 0.2, ['after'], '1: a after c'],
    ['a', 0.2, undefined, '1: a inside todo'],
    ['a', 0.2, ['after'], 'transfer_no_accepted_item'],
  ])('a dropped on %s at %d of its height, where %j is allowed', async (key, share, positions, expected) => {
    const { rowOf, moves } = await board(positions);
    const { top, height } = rowOf(key).getBoundingClientRect();
    drag(rowOf('a'), 'dragstart');
    // For a row with its top at 100 and a height of 20, a share of 0.2 gives 104 and 0.8 gives
    // 116.
    drag(rowOf(key), 'drop', carrying({ [ROW]: 'a' }), top + height * share);
    expect(moves()).toEqual([expected]);
  });

  test("another view's row is refused, and only the same plugin learns its value", async () => {
    const sample = start();
    const { rowOf, moves, events } = await board(undefined, sample);
    // The first source is a second view of the same plugin, the other a view of another plugin.
    // Both are foreign to the receiving view, but the first may still show its value.
    for (const source of [await board(undefined, sample), await board(undefined, start('other'))]) {
      drag(source.rowOf('a'), 'dragstart');
      drag(rowOf('b'), 'drop', carrying({ [ROW]: 'a' }));
    }
    expect(moves()).toEqual(['transfer_foreign_source', 'transfer_foreign_source']);
    expect(events('drop').map(({ data }) => data.dragValue)).toEqual(['a', undefined]);
  });

  test('a row that is drawn anew keeps the focus, unless the person has gone elsewhere', async () => {
    const { rowOf, apply } = await board();
    rowOf('b').focus();
    // Removing and drawing the row in one batch replaces its element, so the focus has to be moved
    // to the new one.
    await apply({ op: 'remove', id: 12 }, ...row('b', 2));
    expect(document.activeElement).toBe(rowOf('b'));
    // A dispatched pointerdown doesn't move the focus by itself. It only signals that the person
    // went elsewhere, after which the redrawn row must not take the focus back.
    document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    await apply({ op: 'remove', id: 12 }, ...row('b', 1));
    expect(document.activeElement).toBe(document.body);
  });
});
