/**
 * Calls between the page's own world and the one of the bridge, which share the document but no script
 * object. Each side hands functions over as numbers and gets functions back that call across; both
 * sides answer at once. Plain values are copied by the browser.
 *
 * The road is a pair of events on a node that only the two sides know. Page code may have changed any
 * shared prototype and reads `window.event`, so everything used on the node is taken before the page's
 * first script, and the node lies in a shadow tree, whose events `window.event` never shows.
 */
const { apply, getPrototypeOf } = Reflect;
const { keys, prototype: recordPrototype } = Object;
const { isArray } = Array;
const { addEventListener, dispatchEvent } = EventTarget.prototype;
const { then } = Promise.prototype;
const NativePromise = Promise;
const NativeError = Error;
const NativeEvent = CustomEvent;
const readDetail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => unknown;
const errorTypes = { __proto__: null, TypeError, RangeError, SyntaxError } as unknown as Record<
  string,
  ErrorConstructor
>;

const DEEPEST = 500;

export type AnyFunction = (...values: unknown[]) => unknown;
type Table<T> = Record<number, T>;

/** A value that copying would lose, by its place in the copied one. */
type Hole = readonly [
  path: readonly (string | number)[],
  kind: 'function' | 'promise' | 'error' | 'custom',
  detail: unknown,
];
type Packed = readonly [tree: unknown, holes: readonly Hole[]];
type Outcome = readonly [ok: boolean, value: Packed];
type Crossed =
  | readonly ['call', id: number, values: Packed]
  | readonly ['answer', outcome: Outcome]
  | readonly ['settle', id: number, outcome: Outcome]
  | readonly ['release', id: number];

/** A kind of value of its own, such as long texts. */
export interface CustomValues {
  /** The number that stands for the value on the way, or null for any other value. */
  numberOf(value: unknown): number | null;
  valueOf(number: number): unknown;
}

export const NO_CUSTOM_VALUES: CustomValues = { numberOf: () => null, valueOf: () => undefined };

export interface Crossing {
  /** Gives the first function of this side to the other, which calls it with `callRoot`. */
  setRoot(root: AnyFunction): void;
  callRoot(...values: unknown[]): unknown;
}

const ROOT = 0;
const DONE: Outcome = [true, [undefined, []]];
const NOT_COPIED = "These values can't be passed on";

export function createCrossing(node: Node, inward: string, outward: string, custom: CustomValues): Crossing {
  const functions = emptyTable<AnyFunction>();
  const promises = emptyTable<(outcome: Outcome) => void>();
  const released = new FinalizationRegistry((id: number) => post(['release', id]));
  const register = released.register.bind(released);
  let lastId = ROOT;
  let answer: Outcome | null = null;

  function post(crossed: Crossed): void {
    apply(dispatchEvent, node, [new NativeEvent(outward, { __proto__: null, detail: crossed } as CustomEventInit)]);
  }

  function call(id: number, values: unknown[]): unknown {
    answer = null;
    post(['call', id, pack(values)]);
    const outcome = answer as Outcome | null;
    answer = null;
    if (!outcome) throw new TypeError(NOT_COPIED);
    const value = unpack(outcome[1]);
    if (!outcome[0]) throw value;
    return value;
  }

  function run(id: number, values: Packed): Outcome {
    try {
      return [true, pack(apply(functions[id] as AnyFunction, undefined, unpack(values) as unknown[]))];
    } catch (error) {
      return [false, pack(error)];
    }
  }

  function receive(event: Event): void {
    const crossed = apply(readDetail, event, []) as Crossed | null;
    // Without an answer the caller learns that its values could not be copied.
    if (!crossed) return;
    switch (crossed[0]) {
      case 'call':
        post(['answer', run(crossed[1], crossed[2])]);
        break;
      case 'answer':
        answer = crossed[1];
        break;
      case 'settle': {
        const settle = promises[crossed[1]];
        delete promises[crossed[1]];
        post(['answer', DONE]);
        settle?.(crossed[2]);
        break;
      }
      case 'release':
        delete functions[crossed[1]];
    }
  }

  function pack(value: unknown): Packed {
    const holes: Hole[] = [];
    const path: (string | number)[] = [];

    function hole(kind: Hole[1], detail: unknown): undefined {
      const place: (string | number)[] = [];
      for (let index = 0; index < path.length; index++) place[index] = path[index] as string | number;
      holes[holes.length] = [place, kind, detail];
    }

    function visit(item: unknown): unknown {
      if (typeof item === 'function') {
        functions[++lastId] = item as AnyFunction;
        return hole('function', lastId);
      }
      const number = custom.numberOf(item);
      if (number !== null) return hole('custom', number);
      if (typeof item !== 'object' || item === null) return item;
      if (item instanceof NativePromise) return hole('promise', follow(item));
      if (item instanceof NativeError) return hole('error', errorRecord(item));
      const prototype = getPrototypeOf(item);
      if (!isArray(item) && prototype !== null && prototype !== recordPrototype) return item;
      return visitMembers(item as Record<string | number, unknown>);
    }

    function visitMembers(record: Record<string | number, unknown>): unknown {
      if (path.length > DEEPEST) throw new TypeError("A value nested this deeply can't be passed on");
      const names = isArray(record) ? null : keys(record);
      const count = names ? names.length : (record as unknown as readonly unknown[]).length;
      const depth = path.length;
      let copy: Record<string | number, unknown> | null = null;
      for (let index = 0; index < count; index++) {
        const name = names ? (names[index] as string) : index;
        const before = record[name];
        // Answers of language servers hold numbers by the million.
        if (typeof before === 'number') continue;
        path[depth] = name;
        const after = visit(before);
        if (after !== before && !copy)
          copy = (isArray(record) ? copyItems(record) : { ...record }) as Record<string | number, unknown>;
        if (copy) copy[name] = after;
      }
      path.length = depth;
      return copy ?? record;
    }

    return [visit(value), holes];
  }

  function unpack([tree, holes]: Packed): unknown {
    let root = tree;
    for (let index = 0; index < holes.length; index++) {
      const [path, kind, detail] = holes[index] as Hole;
      const value = fill(kind, detail);
      const last = path.length - 1;
      if (last < 0) root = value;
      else {
        let parent = root as Record<string | number, unknown>;
        for (let step = 0; step < last; step++) parent = parent[path[step] as string] as typeof parent;
        parent[path[last] as string] = value;
      }
    }
    return root;
  }

  function fill(kind: Hole[1], detail: unknown): unknown {
    switch (kind) {
      case 'function': {
        const id = detail as number;
        const across = (...values: unknown[]): unknown => call(id, values);
        register(across, id);
        return across;
      }
      case 'promise':
        return new NativePromise((resolve, reject) => {
          promises[detail as number] = ([ok, value]) => (ok ? resolve : reject)(unpack(value));
        });
      case 'error':
        return errorFrom(detail as ErrorRecord);
      case 'custom':
        return custom.valueOf(detail as number);
    }
  }

  /** The other side has its promise before this one can settle: reactions run later. */
  function follow(promise: Promise<unknown>): number {
    const id = ++lastId;
    const settled = (ok: boolean) => (value: unknown) => {
      answer = null;
      try {
        post(['settle', id, [ok, pack(value)]]);
      } catch (error) {
        post(['settle', id, [false, pack(error)]]);
      }
      if (!answer) post(['settle', id, [false, pack(new TypeError(NOT_COPIED))]]);
      answer = null;
    };
    void apply(then, promise, [settled(true), settled(false)]);
    return id;
  }

  apply(addEventListener, node, [inward, receive]);
  return {
    setRoot(root) {
      functions[ROOT] = root;
    },
    callRoot: (...values) => call(ROOT, values),
  };
}

interface ErrorRecord {
  readonly type: string;
  readonly message: string;
  readonly code: unknown;
}

function errorRecord(error: Error & { code?: unknown }): ErrorRecord {
  const { code } = error;
  return {
    type: error.name,
    message: error.message,
    code: typeof code === 'string' || typeof code === 'number' ? code : null,
  };
}

function errorFrom({ type, message, code }: ErrorRecord): Error {
  const error = new (errorTypes[type] ?? NativeError)(message);
  if (!errorTypes[type] && type !== 'Error') error.name = type;
  if (code !== null) (error as Error & { code: unknown }).code = code;
  return error;
}

function copyItems(items: readonly unknown[]): unknown[] {
  const copy: unknown[] = [];
  for (let index = 0; index < items.length; index++) copy[index] = items[index];
  return copy;
}

function emptyTable<T>(): Table<T> {
  return { __proto__: null } as unknown as Table<T>;
}
