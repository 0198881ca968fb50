/** What a request holds while it carries secrets: its place among those in flight, and the means to see an echo. */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { secretForms } from '#contracts/shared/boundary/secret-forms.ts';
import type { PluginSecretHolder } from './contract.ts';
import { PluginSecretError } from './errors.ts';
import { SecretHoldings } from './holdings.ts';
import { HTTP_SLOTS_PER_APPLICATION, HTTP_SLOTS_PER_GENERATION, MAX_SECRET_LEASES_PER_PLUGIN } from './limits.ts';

export interface SecretPatterns {
  inText(text: string): boolean;
  /** One for each stream. `push` answers whether a secret has appeared so far, also across chunks. */
  byteScanner(): { push(chunk: Uint8Array): boolean };
}

export interface PluginSecretLease {
  /** They go on answering after the close: an answer that comes late is judged all the same. */
  readonly patterns: SecretPatterns;
  close(): void;
}

export function secretPatterns(values: readonly string[]): SecretPatterns {
  const texts = [...new Set(values.flatMap(secretForms))];
  return {
    inText: (text) => texts.some((secret) => text.includes(secret)),
    byteScanner() {
      const needles = texts.map((text) => Buffer.from(text));
      const overlap = Math.max(1, ...needles.map(({ length }) => length)) - 1;
      let tail = Buffer.alloc(0);
      let seen = false;
      return {
        push(chunk) {
          if (seen || needles.length === 0) return seen;
          const bytes = Buffer.concat([tail, chunk]);
          seen = needles.some((needle) => bytes.includes(needle));
          tail = bytes.subarray(Math.max(0, bytes.length - overlap));
          return seen;
        },
      };
    },
  };
}

export class PluginSecretLeases {
  readonly #sinks = new SecretHoldings<string>();

  open(request: PluginSecretHolder & { readonly sink: string; readonly values: readonly string[] }): PluginSecretLease {
    const holder = { ownerId: request.ownerId, pluginId: request.pluginId };
    if (this.#sinks.entries(holder).length >= MAX_SECRET_LEASES_PER_PLUGIN) {
      throw new PluginSecretError('secret_binding_capacity', 'too many secrets are in use');
    }
    const handle = mintPluginRefHandle();
    this.#sinks.add(holder, handle, request.sink);
    return { patterns: secretPatterns(request.values), close: () => this.#sinks.remove(holder, handle) };
  }

  forget(ownerId: string, pluginId?: string): void {
    this.#sinks.forget(ownerId, pluginId);
  }
}

/** Answers `takeHttpSlot`, whose key is a window's owner id, a NUL and the plugin id. A release works once. */
export function createHttpSlots(): (key: string) => () => void {
  const slots = new Set<{ readonly key: string }>();
  return (key) => {
    const own = [...slots].filter((slot) => slot.key === key).length;
    if (own >= HTTP_SLOTS_PER_GENERATION || slots.size >= HTTP_SLOTS_PER_APPLICATION) {
      throw new PluginSecretError('ref_capacity_exhausted', 'too many requests are in flight');
    }
    const slot = { key };
    slots.add(slot);
    return () => void slots.delete(slot);
  };
}
