import { isPluginWorkerRpcValue, type PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { CredentialHttpRecipe } from './recipe.ts';

/** A response could not be let go of. `errors` holds what had failed before, and then that. */
export class CredentialHttpCleanupError extends AggregateError {
  override readonly name = 'CredentialHttpCleanupError';
}

type Limits = Pick<CredentialHttpRecipe, 'assertCurrent'> & {
  readonly asset: { readonly response: { readonly maxBytes: number } };
};

/** The sink's answer, given up as soon as it passes its limit. `accepted` is told once the body is this function's. */
export async function readBoundedJson(
  response: Pick<Response, 'body'>,
  recipe: Limits,
  accepted: () => void,
): Promise<PluginWorkerValue> {
  if (!response.body) return null;
  const reader: ReadableStreamDefaultReader<Uint8Array> = response.body.getReader();
  // The same failure reaches the read that meets it.
  reader.closed.catch(() => {});
  const failures: unknown[] = [];
  let value: unknown = null;
  try {
    value = JSON.parse(await readText(reader, recipe, accepted));
    if (!isPluginWorkerRpcValue(value)) throw new Error('Unsafe response value');
  } catch (error) {
    failures.push(error);
  }
  try {
    reader.releaseLock();
  } catch (error) {
    throw new CredentialHttpCleanupError([...failures, error], 'Credential HTTP reader retirement failed');
  }
  if (failures.length > 0) throw failures[0];
  return value as PluginWorkerValue;
}

async function readText(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  recipe: Limits,
  accepted: () => void,
): Promise<string> {
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    accepted();
    for (;;) {
      const chunk = await reader.read();
      recipe.assertCurrent();
      if (chunk.done) return Buffer.concat(chunks).toString('utf8');
      total += chunk.value.length;
      if (total > recipe.asset.response.maxBytes) throw new Error('Response exceeded its byte limit');
      chunks.push(chunk.value);
    }
  } catch (error) {
    await reader.cancel().catch((failure: unknown) => {
      // A stream that has failed answers its cancellation with that very failure.
      if (failure === error) return;
      throw new CredentialHttpCleanupError([error, failure], 'Credential HTTP response read and cancellation failed');
    });
    throw error;
  }
}
