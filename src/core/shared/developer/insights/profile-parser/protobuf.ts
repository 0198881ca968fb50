/*
 * Splits the bytes of a protocol buffers message into tagged fields and leaves their meaning to
 * the caller. Nested messages stay as slices, to be given to a new `ProtoReader`, and `repeated`
 * reads packed numbers in the same way. Each reader holds a position that only moves forward, so
 * its fields can be read once.
 */
import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import { profileLimit } from './fields.ts';

export interface ProtoField {
  readonly tag: number;
  /** A slice shares the message's bytes. */
  readonly value: bigint | Uint8Array;
}

/**
 * Wire types 3 and 4, the old groups, have no entry, so `fields` refuses them.
 */
const WIRE = { varint: 0, fixed64: 1, delimited: 2, fixed32: 5 };

/** Reads one message of protocol buffers, without knowing its schema. */
export class ProtoReader {
  readonly #bytes: Uint8Array;
  #position = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  get left(): number {
    return this.#bytes.length - this.#position;
  }

  /**
   * Each byte carries seven bits, the lowest first, and its top bit says that more follow. 0xac
   * 0x02 gives 44 + (2 << 7) = 300.
   */
  varint(): bigint {
    let value = 0n;
    for (let index = 0; ; index += 1) {
      const byte = this.#bytes[this.#position++];
      profileLimit(byte !== undefined, 'truncated protobuf');
      // Nine bytes fill 63 bits, which leaves a single bit for the tenth. This also ends the loop
      // on endless continuation bytes.
      profileLimit(index < 9 || byte <= 1, 'protobuf 64-bit varint range');
      value |= BigInt(byte & 0x7f) << BigInt(7 * index);
      if (byte < 0x80) return value;
    }
  }

  /** Fields of a fixed width are passed over. */
  fields(): ProtoField[] {
    const fields: ProtoField[] = [];
    for (let count = 0; this.left > 0; count += 1) {
      // Counts the fields passed over as well, so they can't prolong the loop beyond the limit.
      profileLimit(count < LIMITS.edges, 'protobuf field limit');
      const key = this.varint();
      profileLimit(key <= 0xff_ff_ff_ffn, 'protobuf field key range');
      // The low three bits are the wire type and the rest is the tag: key 10 is tag 1 with wire
      // type 2.
      const [tag, wire] = [Number(key >> 3n), Number(key & 7n)];
      profileLimit(tag !== 0, 'protobuf field zero');
      if (wire === WIRE.varint) {
        fields.push({ tag, value: this.varint() });
      } else if (wire === WIRE.delimited) {
        const length = Number(this.varint());
        fields.push({ tag, value: this.#take(length, 'protobuf length') });
      } else {
        profileLimit(wire === WIRE.fixed64 || wire === WIRE.fixed32, 'protobuf wire type');
        this.#take(wire === WIRE.fixed64 ? 8 : 4, 'protobuf fixed field truncation');
      }
    }
    return fields;
  }

  #take(length: number, refusal: string): Uint8Array {
    // `subarray` would silently shorten a slice that runs past the end, so the length is checked
    // first.
    profileLimit(length <= this.left, refusal);
    this.#position += length;
    return this.#bytes.subarray(this.#position - length, this.#position);
  }
}

/** The numbers of a repeated field, packed or not. */
export function repeated(fields: readonly ProtoField[], tag: number): bigint[] {
  const values: bigint[] = [];
  for (const { tag: ownTag, value } of fields) {
    if (ownTag !== tag) continue;
    if (typeof value === 'bigint') {
      values.push(value);
      continue;
    }
    for (const packed = new ProtoReader(value); packed.left > 0;) {
      // A number that isn't packed costs a field, which `fields` has counted already. Packed ones
      // can take a single byte each, so they need a limit here.
      profileLimit(values.length < LIMITS.nodes, 'protobuf packed length');
      values.push(packed.varint());
    }
  }
  return values;
}
