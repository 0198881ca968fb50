/*
 * Serves the store on the worker's side: a numbered request is applied to the store method it
 * names and answered with the result or a failure text, while a closing request disposes of the
 * store and signals that through shared memory.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { failureText } from '#core/shared/text/failure-text.ts';
import { type TerminalHistoryPlaces, TerminalHistoryStore } from './history-store.ts';
import type { HistoryReport, HistoryRequest } from './history-thread.ts';

const port = parentPort!;
const report = (message: HistoryReport): void => port.postMessage(message);
const store = new TerminalHistoryStore({
  ...(workerData as TerminalHistoryPlaces),
  publish: (published) => report({ published }),
});

port.on('message', (request: HistoryRequest) => {
  if ('closed' in request) {
    store.dispose();
    // Comes after the dispose, since the other thread goes on once it sees the change.
    Atomics.store(request.closed, 0, 1);
    Atomics.notify(request.closed, 0);
    port.close();
    return;
  }
  const { id, method, args } = request;
  // Promise.try turns a synchronous throw into a rejection, so that is reported like a failed
  // promise.
  Promise.try((): unknown => Reflect.apply(store[method], store, args)).then(
    (answer) => report({ id, answer }),
    (error: unknown) => report({ id, error: failureText(error) }),
  );
});
