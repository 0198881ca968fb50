/*
 * Builds the object through which the bridge reaches the host and the page's main world. Calls and
 * messages go over the host connection, while exposed values go to the main world. For a file's
 * path, the file is put into a global map under a number, and the host gets only that number.
 */
import type { BridgeSide, Clone } from '#contracts/shared/shell/index.ts';
import type { HostConnection } from './host-connection.ts';
import type { MainWorld } from './main-world.page.ts';
import { FILE_PATH } from '../wire/notes.ts';
import type { PageSetup } from './setup.ts';

/** Files whose path the host is asked for, where it finds them. */
const FILES_GLOBAL = 'shellFiles';

export function createBridgeSide(setup: PageSetup, connection: HostConnection, mainWorld: MainWorld): BridgeSide {
  const files = new Map<number, object>();
  Object.assign(globalThis, { [FILES_GLOBAL]: files });
  let lastFile = 0;

  return {
    arguments: setup.bridgeArguments,
    invoke: (channel, ...values) => connection.invoke(channel, values, 'in order'),
    invokeBulk: (channel, ...values) => connection.invoke(channel, values, 'in pieces'),
    send: (channel, ...values) => connection.send(channel, values),
    on: (channel, listener) => connection.on(channel, listener),
    expose: (name, value) => mainWorld.expose(name, value),
    async pathOf(file) {
      // Each call has its own number, so overlapping questions about the same file don't delete
      // each other's entry.
      const number = ++lastFile;
      files.set(number, file);
      try {
        // Without the await, the entry would be deleted before the host had answered.
        return (await connection.invoke(FILE_PATH, [number] satisfies Clone[], 'in order')) as string | null;
      } finally {
        files.delete(number);
      }
    },
  };
}
