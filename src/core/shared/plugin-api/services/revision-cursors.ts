import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { shape, textLike, wholeNumber } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';

export interface ServiceRevisions {
  readonly selectionRevision: number;
  readonly availabilityRevision: number;
}

export interface ServiceRevisionCursor extends ServiceRevisions {
  readonly token: string;
}

const FORMAT = 'vorn-service-revision-cursor@1';
const BLOCK_BYTES = 64;
const isCursor = shape({
  selectionRevision: wholeNumber(),
  availabilityRevision: wholeNumber(),
  token: textLike(/^[\w-]{43}$/, 43),
});

/** HMAC-SHA-256 under a key of at most 64 bytes. A page's own is asynchronous. */
export function hmac(key: Uint8Array, message: Uint8Array): Uint8Array {
  const digest = (pad: number, content: Uint8Array): Uint8Array => {
    const input = new Uint8Array(BLOCK_BYTES + content.length);
    for (let index = 0; index < BLOCK_BYTES; index += 1) input[index] = (key[index] ?? 0) ^ pad;
    input.set(content, BLOCK_BYTES);
    return Uint8Array.fromHex(sha256Hex(input));
  };
  return digest(0x5c, digest(0x36, message));
}

/** Tells a worker which decision about a requirement it was shown, in a form that only this instance can make. */
export class PluginServiceRevisionCursors {
  readonly #key = crypto.getRandomValues(new Uint8Array(32));

  token(localId: string, selectionRevision: number, availabilityRevision: number): string {
    const message = new TextEncoder().encode(
      JSON.stringify([FORMAT, localId, selectionRevision, availabilityRevision]),
    );
    return hmac(this.#key, message).toBase64({ alphabet: 'base64url', omitPadding: true });
  }

  mint(localId: string, selectionRevision: number, availabilityRevision: number): ServiceRevisionCursor {
    const token = this.token(localId, selectionRevision, availabilityRevision);
    return Object.freeze({ selectionRevision, availabilityRevision, token });
  }

  /** A cursor that passes is ours, and of this requirement. It may be an older one. */
  verify(localId: string, value: unknown, current: ServiceRevisions): asserts value is ServiceRevisionCursor {
    const isValid =
      isCursor(value) &&
      value.selectionRevision <= current.selectionRevision &&
      value.availabilityRevision <= current.availabilityRevision &&
      this.#isSigned(localId, value);
    if (!isValid) throw pluginMainServiceRefused('service_revision_invalid', 'Invalid service revision cursor');
  }

  dispose(): void {
    this.#key.fill(0);
  }

  /** Takes as long wherever the tokens differ. */
  #isSigned(localId: string, { selectionRevision, availabilityRevision, token }: ServiceRevisionCursor): boolean {
    const expected = this.token(localId, selectionRevision, availabilityRevision);
    let differences = 0;
    for (let index = 0; index < expected.length; index += 1)
      differences |= expected.charCodeAt(index) ^ token.charCodeAt(index);
    return differences === 0;
  }
}
