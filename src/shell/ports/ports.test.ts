/*
 * Tests a pair of ports on its own, then two port tables that face each other as host and page do.
 * The tables' frames land in arrays, so a test decides when they cross and can look at them on the
 * way. Ports deliver in microtasks, which is why each check first waits for a turn with
 * `nextTurn`.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { describe, expect, test, vi } from 'vitest';
import type { Port } from '#contracts/shared/shell/index.ts';
import { listenTo } from '../testing/ports.ts';
import { binaryFrame, PORT_ALONG, PORT_LAST, PORT_PART } from '../wire/frames.ts';
import { PORT_AHEAD_BYTES } from '../wire/limits.ts';
import { PortTable } from '../wire/port-table.ts';
import { createChannel, HostPort } from './host-port.ts';

describe('a channel', () => {
  test('keeps copies until it is started, and tells of a close once, behind them, at the other end only', async () => {
    const [one, other] = createChannel();
    const heard: unknown[] = [];
    for (const port of [one, other]) {
      port.onMessage((value) => heard.push(value));
      port.onClose(() => heard.push('closed'));
    }
    const value = { count: 1 };
    one.start();
    one.post(value);
    // The change comes after the post and must not show at the other end, since the value was
    // encoded at once.
    value.count++;
    expect(() => one.post(new Map())).toThrow("can't be sent");
    one.close();
    other.post('too late');
    await nextTurn();
    // `other` has a close listener but isn't started, and its waiting message holds the news of
    // the close back. `one` closed itself and so hears nothing.
    expect(heard).toEqual([]);
    other.start();
    await nextTurn();
    other.start();
    await nextTurn();
    expect(heard).toEqual([{ count: 1 }, 'closed']);
  });

  test('closes the ports that can no longer arrive', async () => {
    const [[one, other], [first, waiting], [second, late]] = [createChannel(), createChannel(), createChannel()];
    // Nobody starts `other`, so `waiting` lies in its queue until the close, which closes the
    // queued ports too. `late` is posted when `one` has no other end left and is closed right
    // away.
    one.post(null, [waiting]);
    other.close();
    one.post(null, [late]);
    await Promise.all([listenTo(first).closed, listenTo(second).closed]);
  });
});

describe('ports on a connection', () => {
  /** Two tables whose frames wait until a test carries them. */
  function connect() {
    const [[hostFirst, hostEnd], [pageFirst, pageEnd]] = [createChannel(), createChannel()];
    const toPage: Uint8Array[] = [];
    const toHost: Uint8Array[] = [];
    const host = new PortTable('host', HostPort.kind, hostFirst, (frame) => toPage.push(frame));
    const page = new PortTable('page', HostPort.kind, pageFirst, (frame) => toHost.push(frame));
    const deliveries = listenTo(pageEnd);
    async function settle(): Promise<void> {
      // Runs until a turn brings no new frame, because accepting one may make either table send
      // more.
      for (await nextTurn(); toPage.length + toHost.length > 0; await nextTurn()) {
        for (const frame of toPage.splice(0)) page.accept(frame);
        for (const frame of toHost.splice(0)) host.accept(frame);
      }
    }
    async function open() {
      const [own, handed] = createChannel();
      // `handed` must not be started yet, or `post` refuses it. It crosses both tables and comes
      // out as the newest port in `deliveries`, while `own` stays with the host.
      hostEnd.post(null, [handed]);
      await settle();
      return [listenTo(own), listenTo(deliveries.ports.at(-1) as Port)] as const;
    }
    return { host, page, toPage, settle, open };
  }

  test('a congested port has little on its way, and its close and its ports stay behind its messages', async () => {
    const { open, toPage, page, settle } = connect();
    const [data, dataEnd] = await open();
    const [control, controlEnd] = await open();
    const [own, along] = createChannel();
    // Waits in the queue of `along` and has to survive the handing over that follows.
    own.post('early');
    data.port.post('я'.repeat(1e6));
    data.port.post('last', [along]);
    data.port.close();
    control.port.post('passes');
    await nextTurn();
    // The sum takes in the frames of both ports, so the short message of `control` has to fit in
    // as well.
    expect(toPage.reduce((sum, frame) => sum + frame.length, 0)).toBeLessThan(PORT_AHEAD_BYTES + 100);
    for (const frame of toPage.splice(0)) page.accept(frame);
    await nextTurn();
    // One batch brings the short message whole, while the long one is still in pieces: a port's
    // backlog doesn't hold up another port.
    expect([controlEnd.values, dataEnd.values]).toEqual([['passes'], []]);

    await settle();
    await dataEnd.closed;
    expect(dataEnd.values.map((value) => (value as string).length)).toEqual([1e6, 4]);
    expect(await listenTo(dataEnd.ports[0] as Port).next()).toBe('early');
  });

  test.each([
    ['a frame of another kind', binaryFrame(1, 1, [])],
    ['a short piece', binaryFrame(PORT_PART, 1, [Uint8Array.of(1)])],
    ['a port with a number of the host’s', binaryFrame(PORT_ALONG, 1, [Uint8Array.of(0, 0, 0, 3)])],
    ['the same port twice', binaryFrame(PORT_ALONG, 1, [Uint8Array.of(0, 0, 0, 2, 0, 0, 0, 2)])],
  ])('%s is refused', async (_, frame) => {
    // The open port makes number 1 a known one, so it is the content of the frame that gets
    // refused.
    const { host, open } = connect();
    await open();
    expect(() => host.accept(frame)).toThrow('Malformed');
  });

  test('a message that can’t be read closes its port at both ends, and no other', async () => {
    // `HostPort` logs a message it can't decode, and the log would clutter the test's output.
    const said = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { host, open, settle } = connect();
    const [[broken, brokenEnd], [whole, wholeEnd]] = [await open(), await open()];
    // `accept` takes this frame without throwing. The decoding fails later, when the port delivers
    // the message, and ends that port alone.
    host.accept(binaryFrame(PORT_LAST, 1, [Uint8Array.of(0, 0, 0, 1, 123)]));
    wholeEnd.port.post('lives');
    await settle();
    await Promise.all([broken.closed, brokenEnd.closed]);
    expect([broken.values, whole.values]).toEqual([[], ['lives']]);
    said.mockRestore();
  });
});
