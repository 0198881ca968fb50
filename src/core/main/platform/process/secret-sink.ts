import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import { PLUGIN_SECRET_SINK_LIMITS } from './limits.ts';

/** Secrets can't be handed to a process. The message never holds any part of them. */
export class PluginSecretSinkError extends Error {
  override readonly name = 'PluginSecretSinkError';
  readonly code = 'secret_binding_invalid';
}

/**
 * Watches the output of a process for the secrets that it was given, and erases its copies of them
 * when the process is done.
 */
export class PluginSecretSinkLease {
  readonly #secrets: Buffer[] = [];
  readonly #tails = new Map<string, Buffer>();
  readonly #tailLength: number;

  constructor(secrets: readonly string[]) {
    const { secrets: maxSecrets, secretBytes } = PLUGIN_SECRET_SINK_LIMITS;
    if (secrets.length > maxSecrets) throw new PluginSecretSinkError('too many secrets for one process');
    for (const secret of secrets) {
      const size = Buffer.byteLength(secret);
      if (size === 0 || size > secretBytes) {
        this.dispose();
        throw new PluginSecretSinkError('a secret is empty or too large for a process sink');
      }
      for (const form of secretForms(secret)) this.#secrets.push(Buffer.from(form));
    }
    this.#tailLength = Math.max(0, ...this.#secrets.map((secret) => secret.length - 1));
  }

  /** Whether a chunk, with the end of the stream before it, holds a secret. */
  observe(stream: string, chunk: Uint8Array): boolean {
    if (this.#secrets.length === 0 || chunk.length === 0) return false;
    const tail = this.#tails.get(stream);
    const joined = Buffer.concat(tail ? [tail, chunk] : [chunk]);
    tail?.fill(0);
    const found = this.#isIn(joined);
    this.#tails.set(stream, Buffer.from(joined.subarray(Math.max(0, joined.length - this.#tailLength))));
    joined.fill(0);
    return found;
  }

  /** Whether a text that is about to leave the host holds a secret. */
  contains(text: string): boolean {
    if (this.#secrets.length === 0) return false;
    const bytes = Buffer.from(text);
    const found = this.#isIn(bytes);
    bytes.fill(0);
    return found;
  }

  dispose(): void {
    for (const bytes of [...this.#secrets, ...this.#tails.values()]) bytes.fill(0);
    this.#secrets.length = 0;
    this.#tails.clear();
  }

  #isIn(bytes: Buffer): boolean {
    const { minMatchBytes } = PLUGIN_SECRET_SINK_LIMITS;
    return this.#secrets.some((secret) => secret.length >= minMatchBytes && bytes.includes(secret));
  }
}
