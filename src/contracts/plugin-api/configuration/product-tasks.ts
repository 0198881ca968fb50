/** How the host asks a product package's codec about a text in that product's own format. The codec reads them so too. */
import { isByteArray } from '../media/image-headers.ts';
import { textLike } from '../workers/argument-primitives/shapes.ts';
import {
  isPluginConfigOwner,
  MAX_PLUGIN_CONFIG_OWNER_LENGTH as MAX_OWNER_BYTES,
  PLUGIN_CONFIG_CST_LIMITS as LIMITS,
  PLUGIN_CONFIG_CST_OPERATIONS as PLAN_OPERATIONS,
  type PluginConfigCstOperation,
} from './formats.ts';
import { bytesOf, decodeConfigText, joinAndWipe, snapshotBytes } from './parser-tasks.ts';

export const PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION = 'config-target.inspect';
export const PLUGIN_CONFIG_PLANNER_OPERATION = 'config-target.plan';
export const PLUGIN_CONFIG_MATERIALIZE_OPERATION = 'config-target.materialize';

/** An adapter's input travels in the place of the token, and this in that of the endpoint. */
export const PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT = 'adapter-input';

/**
 * Each kind of task has its own magic, so a decoder refuses the other kind.
 */
const INSPECTION_MAGIC = new TextEncoder().encode('VCI1');
const PLAN_MAGIC = new TextEncoder().encode('VCP1');
/**
 * Bytes 0 to 3 are the magic, 5 the operation, 6 the owner's length, 8 and 10 the 16-bit lengths
 * of endpoint and token, 12 the 32-bit length of the text. Bytes 4 and 7 stay zero.
 */
const PLAN_HEADER_BYTES = 16;
const MAX_ENDPOINT_BYTES = 2048;
/** An adapter's input of the largest length fits. */
const MAX_TOKEN_BYTES = 8192;

export const isPluginConfigAdapterId = textLike(/^[a-z][A-Za-z0-9._-]*$/, 128);

export interface PluginConfigProductInspectionTask {
  readonly owner: string;
  readonly text: string;
}

export interface PluginConfigProductPlanTask extends PluginConfigProductInspectionTask {
  readonly operation: PluginConfigCstOperation;
  readonly endpoint: string;
  readonly token: string;
}

/** The adapter's id travels in the options of the run. */
function validAdapter(adapterId: unknown): void {
  if (!isPluginConfigAdapterId(adapterId)) throw new Error('config adapter is invalid');
}

/**
 * The adapter's id is checked but not written. After the magic comes one byte with the owner's
 * length, then the owner, then the text up to the end: for my.tool the text starts at 4 + 1 + 7 =
 * 12.
 */
export function encodePluginConfigProductInspectionTask(
  text: unknown,
  adapterId: unknown,
  owner: unknown,
): Uint8Array<ArrayBuffer> {
  validAdapter(adapterId);
  const ownerBytes = bytesOf(owner, MAX_OWNER_BYTES, 'config owner');
  return joinAndWipe([Uint8Array.of(...INSPECTION_MAGIC, ownerBytes.length), ownerBytes, snapshotBytes(text)]);
}

export function decodePluginConfigProductInspectionTask(bytes: unknown): PluginConfigProductInspectionTask {
  const start = INSPECTION_MAGIC.length + 1;
  // startsWith demands more bytes than the magic has, so the length byte exists when it is read.
  if (!startsWith(bytes, INSPECTION_MAGIC) || bytes.length < start + bytes[start - 1]!) throw malformed();
  const textStart = start + bytes[start - 1]!;
  return checkedProductTask(decodeConfigText(bytes.subarray(start, textStart)), bytes.subarray(textStart));
}

export function encodePluginConfigProductPlanTask(
  text: unknown,
  adapterId: unknown,
  owner: unknown,
  operation: unknown,
  endpoint: unknown,
  token: unknown,
): Uint8Array<ArrayBuffer> {
  validAdapter(adapterId);
  // The position in the list is what travels ("replace-owned" is 1), so reordering the operations
  // would change the meaning of encoded tasks.
  const operationIndex = PLAN_OPERATIONS.indexOf(operation as PluginConfigCstOperation);
  if (operationIndex < 0) throw new Error('config operation is unknown');
  // Endpoint and token can't be empty, whatever the operation: bytesOf refuses that for
  // "remove-owned" too.
  const endpointBytes = bytesOf(endpoint, MAX_ENDPOINT_BYTES, 'gateway endpoint');
  const tokenBytes = bytesOf(token, MAX_TOKEN_BYTES, 'gateway token');
  if (typeof text !== 'string') throw new Error('config snapshot must be text');
  const ownerBytes = bytesOf(owner, MAX_OWNER_BYTES, 'config owner');
  const textBytes = snapshotBytes(text);
  // A new array is all zeros, which gives bytes 4 and 7 the value that the decoder insists on.
  const header = new Uint8Array(PLAN_HEADER_BYTES);
  header.set(PLAN_MAGIC);
  header[5] = operationIndex;
  header[6] = ownerBytes.length;
  // DataView writes big-endian unless told otherwise; the decoder relies on the same default.
  const view = new DataView(header.buffer);
  view.setUint16(8, endpointBytes.length);
  view.setUint16(10, tokenBytes.length);
  view.setUint32(12, textBytes.length);
  return joinAndWipe([header, ownerBytes, endpointBytes, tokenBytes, textBytes]);
}

export function decodePluginConfigProductPlanTask(bytes: unknown): PluginConfigProductPlanTask {
  // The header has to be complete before the lengths are read, or DataView would throw a
  // RangeError of its own.
  if (!startsWith(bytes, PLAN_MAGIC) || bytes.length < PLAN_HEADER_BYTES || bytes[4] !== 0 || bytes[7] !== 0) {
    throw malformed();
  }
  const operation = PLAN_OPERATIONS[bytes[5]!];
  // The bytes may be a view into a larger buffer, so their offset is passed on.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const lengths = [bytes[6]!, view.getUint16(8), view.getUint16(10), view.getUint32(12)];
  // The lengths have to add up to the whole task exactly, so both a cut task and trailing bytes
  // are refused.
  if (!operation || lengths.reduce((sum, length) => sum + length, PLAN_HEADER_BYTES) !== bytes.length)
    throw malformed();
  let offset = PLAN_HEADER_BYTES;
  // `map` runs in order and moves `offset` along, so the names must stand in the order in which
  // the parts were joined.
  const [owner, endpoint, token, text] = lengths.map((length) => bytes.subarray(offset, (offset += length)));
  return Object.freeze({
    ...checkedProductTask(decodeConfigText(owner!), text!),
    operation,
    endpoint: decodeConfigText(endpoint!),
    token: decodeConfigText(token!),
  });
}

function startsWith(bytes: unknown, magic: Uint8Array): bytes is Uint8Array {
  // Strictly longer than the magic: a task of the magic alone is refused.
  return isByteArray(bytes) && bytes.length > magic.length && magic.every((byte, index) => bytes[index] === byte);
}

function malformed(): Error {
  return new Error('config product task is malformed');
}

function checkedProductTask(owner: string, text: Uint8Array): PluginConfigProductInspectionTask {
  // The size is tested in bytes, before any of the text is decoded.
  if (!isPluginConfigOwner(owner) || text.length > LIMITS.bytes) throw malformed();
  return Object.freeze({ owner, text: decodeConfigText(text) });
}
