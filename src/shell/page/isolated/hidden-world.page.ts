// Runs before a hidden page's first script, in the world that only the shell and the bridge script share.
import { carryPorts } from '../ports.ts';
import { type HiddenSetup, isIsolatedDocument } from '../setup.ts';
import { offerBridgeSide } from './bridge-side.ts';

declare const setup: HiddenSetup;

if (isIsolatedDocument(setup)) {
  // Opened while the document is still empty: its first element forbids every further connection.
  const socket = new WebSocket(`ws://127.0.0.1:${setup.port}`, setup.token);
  socket.binaryType = 'arraybuffer';
  const ports = carryPorts(setup.meeting, (frame) => socket.send(frame));
  socket.addEventListener('message', ({ data }: MessageEvent<ArrayBuffer>) => ports.accept(new Uint8Array(data)));
  socket.addEventListener('close', () => ports.close());
  offerBridgeSide(setup, ports);
  // The host refuses every request for another document, but some addresses ask for none.
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', (event) => event.preventDefault());
}
