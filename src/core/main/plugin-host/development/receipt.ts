/*
 * Puts a development session's receipt into `receipt.json` as one line of JSON. `receiptText`
 * first shortens the message until the whole text meets the byte limit, and the store then gets
 * that text with the same limit and the contract's own check as its schema. An answer from the
 * store that isn't ok becomes an error.
 */
import path from 'node:path';
import {
  isPluginDevSessionReceipt,
  PLUGIN_DEV_SESSION_SCHEMA_VERSION,
  type PluginDevSessionReceipt,
} from '#contracts/plugin-api/development/session.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';

const MAX_RECEIPT_BYTES = 8192;
const MAX_MESSAGE_CHARS = 4096;

type Receipt = Omit<PluginDevSessionReceipt, 'schemaVersion'>;

/** The message is cut until the file fits: a character may take six bytes. */
function receiptText({ message, ...receipt }: Receipt): string {
  const textWith = (shown: string | undefined): string =>
    `${JSON.stringify({ schemaVersion: PLUGIN_DEV_SESSION_SCHEMA_VERSION, ...receipt, message: shown })}\n`;
  // With 4096 control characters and 200 bytes of other members the text has 24,776 bytes, 16,584
  // too many: length falls by 2764 to 1332, and 1332 × 6 + 200 is exactly 8192.
  for (let length = MAX_MESSAGE_CHARS; ;) {
    // A cut between the halves of a surrogate pair leaves one alone, which toWellFormed replaces.
    const text = textWith(message?.slice(0, length).toWellFormed());
    const excess = Buffer.byteLength(text) - MAX_RECEIPT_BYTES;
    if (excess <= 0) return text;
    length -= Math.ceil(excess / 6);
  }
}

/** Answers the author's tool. `beforePublish` may throw to leave the last receipt as it is. */
export async function publishReceipt(directory: string, receipt: Receipt, beforePublish: () => void): Promise<void> {
  const file = path.join(directory, 'receipt.json');
  const store = new VersionedDocumentStore({
    file,
    mode: 0o600,
    maxBytes: MAX_RECEIPT_BYTES,
    ensureDirectory: false,
    beforePublish,
    authorize(target) {
      if (target !== file) throw new Error('plugin_dev_receipt_path_refused');
      return target;
    },
    schema: {
      version: PLUGIN_DEV_SESSION_SCHEMA_VERSION,
      parse(text) {
        const value: unknown = JSON.parse(text);
        return isPluginDevSessionReceipt(value) ? value : null;
      },
    },
  });
  if (!(await store.publish(receiptText(receipt))).ok) throw new Error('plugin_dev_receipt_invalid');
}
