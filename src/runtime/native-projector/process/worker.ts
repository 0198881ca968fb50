import { createPluginNativeProjectorHandler, type projectorCatalogue } from '../handler.ts';

/** The product's entry calls this with its catalogue, and with the documents that the host uses without a row. */
export function startPluginNativeProjectorWorker(...sources: Parameters<typeof projectorCatalogue>): void {
  const handle = createPluginNativeProjectorHandler(...sources);
  process.on('message', (request) => process.send?.(handle(request)));
}
