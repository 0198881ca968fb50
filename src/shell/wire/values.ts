/**
 * JSON for values that JSON alone would change: absent values, numbers it doesn't know, byte arrays
 * and texts that travel apart. Each becomes a record whose only key is `MARK`; a record that has this
 * key itself is wrapped. Most messages hold nothing of the kind and are parsed without a walk.
 */
const MARK = '\u0000';
const DEEPEST = 500;

type Marked =
  | readonly ['absent']
  | readonly ['number', string]
  | readonly ['bytes', number]
  | readonly ['buffer', number]
  | readonly ['text', number]
  | readonly ['record', unknown];

export interface PackedValue {
  /** What `JSON.stringify` takes. */
  readonly json: unknown;
  /** Whether `unpackValue` has anything to do. */
  readonly marked: boolean;
  readonly bytes: readonly Uint8Array[];
  /** Long texts that are sent ahead in pieces, in the order in which they are numbered. */
  readonly texts: readonly unknown[];
}

/** `isText` tells the long texts among values. */
export function packValue(
  value: unknown,
  isText: (value: unknown) => boolean,
  mostMembers = Number.POSITIVE_INFINITY,
): PackedValue {
  const bytes: Uint8Array[] = [];
  const texts: unknown[] = [];
  let marked = false;
  let members = 0;

  function mark(...content: Marked): unknown {
    marked = true;
    return { [MARK]: content };
  }

  function pack(item: unknown, depth: number): unknown {
    if (isText(item)) return mark('text', texts.push(item) - 1);
    switch (typeof item) {
      case 'string':
      case 'boolean':
        return item;
      case 'undefined':
        return mark('absent');
      case 'number':
        return Number.isFinite(item) && !Object.is(item, -0)
          ? item
          : mark('number', Object.is(item, -0) ? '-0' : `${item}`);
      case 'object':
        break;
      default:
        throw new TypeError(`A ${typeof item} can't be sent`);
    }
    if (item === null) return null;
    if (item instanceof Uint8Array) return mark('bytes', bytes.push(item) - 1);
    if (item instanceof ArrayBuffer) return mark('buffer', bytes.push(new Uint8Array(item)) - 1);
    if (depth > DEEPEST) throw new TypeError("A value nested this deeply, or that holds itself, can't be sent");
    if (Array.isArray(item)) return packItems(item, depth);
    if (!isRecord(item)) throw new TypeError(`A ${Object.prototype.toString.call(item).slice(8, -1)} can't be sent`);
    return packMembers(item, depth);
  }

  function count(more: number): void {
    members += more;
    if (members > mostMembers) throw new RangeError("A value with this many members can't be sent");
  }

  /** The list itself as long as nothing in it needs a mark. */
  function packItems(items: readonly unknown[], depth: number): unknown {
    count(items.length);
    let copy: unknown[] | null = null;
    for (let index = 0; index < items.length; index++) {
      const packed = pack(items[index], depth + 1);
      if (packed !== items[index]) copy ??= items.slice();
      if (copy) copy[index] = packed;
    }
    return copy ?? items;
  }

  function packMembers(record: Record<string, unknown>, depth: number): unknown {
    let copy: Record<string, unknown> | null = null;
    const keys = Object.keys(record);
    count(keys.length);
    for (const key of keys) {
      const packed = pack(record[key], depth + 1);
      if (packed !== record[key]) copy ??= { ...record };
      if (copy) setOwn(copy, key, packed);
    }
    const packed = copy ?? record;
    return Object.hasOwn(record, MARK) ? mark('record', packed) : packed;
  }

  const json = pack(value, 0);
  return { json, marked, bytes, texts };
}

/** Puts back, in place, what `packValue` marked. */
export function unpackValue(json: unknown, bytes: readonly Uint8Array[], texts: readonly unknown[]): unknown {
  function unpack(item: unknown): unknown {
    if (typeof item !== 'object' || item === null) return item;
    if (Array.isArray(item)) {
      for (let index = 0; index < item.length; index++) item[index] = unpack(item[index]);
      return item;
    }
    const record = item as Record<string, unknown>;
    if (!Object.hasOwn(record, MARK)) return unpackMembers(record);
    const marked = record[MARK] as Marked;
    switch (marked[0]) {
      case 'absent':
        return undefined;
      case 'number':
        return Number(marked[1]);
      case 'bytes':
        return found(bytes[marked[1]]);
      case 'buffer':
        return found(bytes[marked[1]]).buffer;
      case 'text':
        return found(texts[marked[1]]);
      case 'record':
        return unpackMembers(marked[1] as Record<string, unknown>);
    }
    throw new TypeError('Malformed message');
  }

  function unpackMembers(record: Record<string, unknown>): unknown {
    for (const key of Object.keys(record)) {
      const before = record[key];
      const after = unpack(before);
      if (after !== before) setOwn(record, key, after);
    }
    return record;
  }

  return unpack(json);
}

function found<T>(value: T | undefined): T {
  if (value === undefined) throw new TypeError('Malformed message');
  return value;
}

/** Instances of classes count as the records of their own members. */
function isRecord(value: object): value is Record<string, unknown> {
  return Object.prototype.toString.call(value) === '[object Object]';
}

/** Assignment, but a member named "__proto__" stays a member. */
function setOwn(record: Record<string, unknown>, key: string, value: unknown): void {
  if (key === '__proto__')
    Object.defineProperty(record, key, { value, enumerable: true, configurable: true, writable: true });
  else record[key] = value;
}
