/*
 * Builds the migration realm around the port that comes with the worker's first message, then
 * feeds it what that port receives.
 */
import { createMigrationRealm } from '../realm.ts';

function start({ ports: [port] }: MessageEvent<unknown>): void {
  if (!port) return;
  const receive = createMigrationRealm({
    post: port.postMessage.bind(port),
    load: (source) => import(URL.createObjectURL(new Blob([source], { type: 'text/javascript' }))),
  });
  // Assigning `onmessage` also starts the port.
  port.onmessage = ({ data }) => receive(data);
}

self.addEventListener('message', start, { once: true });
