/** Reads a credential out of a file, with the person's consent and without the plugin seeing it. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSecretSlot } from '#contracts/plugin-api/secrets/slots.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { SecretImportFacts } from '../permissions/questions.ts';
import { assertPluginCallCurrent } from '../runtime/broker/contract.ts';
import { wipe, type PluginSecretActor, type PluginSecretCoordinate, type PluginSecretValue } from './contract.ts';
import { PluginSecretError } from './errors.ts';
import { PLUGIN_SECRET_IMPORT_MAX_BYTES } from './limits.ts';

export interface PluginSecretImportPorts {
  /** The bytes are the importer's to wipe. */
  resourceBytes(
    resource: PluginRef,
    maxBytes: number,
    actor: PluginSecretActor,
  ): Promise<{ readonly bytes: Buffer; readonly displayName: string }>;
  /**
   * An answer of false ends the import with 'secret_import_declined'.
   */
  confirm(facts: SecretImportFacts, actor: PluginSecretActor): Promise<boolean>;
}

const empty = () => new PluginSecretError('secret_empty', 'an empty file is not a credential');
const malformed = (text: string) => new PluginSecretError('secret_import_format_invalid', text);

/**
 * Decoding is fatal: a bad byte sequence is refused, where a lenient decoder would put replacement
 * characters into the credential.
 */
export function strictText(bytes: Uint8Array, what: 'file' | 'draft'): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: what === 'file' }).decode(bytes);
  } catch {
    throw malformed(`that ${what} is not UTF-8 text`);
  }
}

export function importedSecretText(bytes: Uint8Array, format: PluginSecretSlot['importTextFormat']): string {
  const whole = strictText(bytes, 'file');
  if (whole.includes('\0')) throw malformed('that file holds a NUL');
  const isToken = format === 'single-line-token';
  // Just one line end is taken off: "abc\n" becomes "abc", while "abc\n\n" keeps a break and is
  // refused below. Other text keeps its line ends.
  const text = isToken ? whole.replace(/\r?\n$/, '') : whole;
  if (isToken && /[\u0000-\u001f\u007f]/.test(text)) {
    throw malformed('a single-line token holds a line break or control');
  }
  // The byte count cannot catch this case: a token file with a single line feed has length 1 and
  // becomes empty only here.
  if (text === '') throw empty();
  return text;
}

/** Waits no longer than the signal allows. `late` gets a result that comes after that. */
async function waitImport<Value>(operation: Promise<Value>, signal: AbortSignal, late?: (value: Value) => void) {
  const aborted = Promise.withResolvers<never>();
  const onAbort = (): void => aborted.reject(signal.reason);
  signal.addEventListener('abort', onAbort);
  // A signal that has already been aborted fires no event for a new listener, so it is checked by
  // hand.
  if (signal.aborted) onAbort();
  try {
    return await Promise.race([aborted.promise, operation]);
  } catch (error) {
    // After an abort the operation still runs. Its late result goes to `late`, and the empty
    // handler keeps a late failure from becoming an unhandled rejection.
    operation.then(late, () => {});
    throw error;
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

/** A malformed file is refused before the person is asked. Bytes are wiped once `use` has settled. */
export async function withPluginImportedSecret<Answer>(
  actor: PluginSecretActor,
  { slot }: PluginSecretCoordinate,
  resource: PluginRef,
  ports: PluginSecretImportPorts,
  use: (value: PluginSecretValue) => Answer | Promise<Answer>,
): Promise<Answer> {
  const { pluginId, signal } = actor;
  assertPluginCallCurrent(actor);
  const isText = slot.kind === 'utf8-text';
  // Checked before the read, so a text slot without a format never causes the file to be opened.
  if (isText && !slot.importTextFormat) {
    throw new PluginSecretError('secret_write_unsupported', 'that slot declares no import format');
  }
  const reading = ports.resourceBytes(resource, PLUGIN_SECRET_IMPORT_MAX_BYTES, actor);
  // When the call is aborted during the read, the `finally` below is never entered, so bytes that
  // arrive late are wiped here.
  const { bytes, displayName } = await waitImport(reading, signal, (late) => wipe(late.bytes));
  try {
    // The call may have ended during the wait, so it is checked again after each one.
    assertPluginCallCurrent(actor);
    if (bytes.length === 0) throw empty();
    if (bytes.length > Math.min(PLUGIN_SECRET_IMPORT_MAX_BYTES, slot.maxBytes)) {
      throw new PluginSecretError('resource_too_large', 'that file is larger than the slot');
    }
    // For a byte slot the value is the very buffer wiped below, so `use` must copy what it wants
    // to keep.
    const value = isText ? importedSecretText(bytes, slot.importTextFormat) : bytes;
    const slotTitle = resolveLocalizedText(slot.title) || slot.id;
    const facts = { pluginId, slotTitle, resourceName: displayName, bytes: bytes.length };
    const agreed = await waitImport(ports.confirm(facts, actor), signal);
    assertPluginCallCurrent(actor);
    if (!agreed) throw new PluginSecretError('secret_import_declined', 'the person declined the import');
    // The `await` matters: without it the `finally` would wipe the bytes while an asynchronous
    // `use` still works with them.
    return await use(value);
  } finally {
    wipe(bytes);
  }
}
