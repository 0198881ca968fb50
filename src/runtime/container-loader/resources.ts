import { pluginContainerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import type { LoaderPrimitives, LoaderSource, LoaderWorker } from './contract.ts';

/** The text of a source whose bytes have the length and the digest that it names, and are UTF-8; else null. */
export async function verifiedSource(
  { bytes, length, digest }: LoaderSource,
  primitives: Pick<LoaderPrimitives, 'sha256'>,
): Promise<string | null> {
  if (bytes.byteLength !== length || (await primitives.sha256(bytes)) !== digest) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** A verified text that also loads no other module. */
export async function admittedSource(
  source: LoaderSource,
  primitives: LoaderPrimitives,
  builtinStd: string | undefined,
): Promise<string | null> {
  const text = await verifiedSource(source, primitives);
  return text !== null && pluginContainerSourceViolation(text, builtinStd) === null ? text : null;
}

export function closePorts(ports: readonly MessagePort[]): void {
  for (const port of ports) regardless(() => port.close());
}

export function stopWorker(worker: LoaderWorker): void {
  worker.onmessage = worker.onmessageerror = worker.onerror = null;
  regardless(() => worker.terminate());
}

function regardless(step: () => void): void {
  try {
    step();
  } catch {
    // It is gone already, and the other steps of the clean-up must still run.
  }
}
