/** One operation of a service contract, in its normal form. */
import { isBoolean, isIdentifier, isRecord, hasOnlyKeys } from '../workers/argument-primitives/primitives.ts';
import {
  either,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  wholeNumber,
  type AnyTest,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { MAX_PLUGIN_SERVICE_ARGUMENTS } from '../contracts/service-names.ts';
import { isPluginWorkerRpcValue, type PluginWorkerValue } from '../workers/values.ts';

/**
 * From 1 upwards without an upper bound; a limit of 0 bytes is refused.
 */
export const isPositiveServiceLimit = wholeNumber(1);

/** Timers take no longer delay. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

/**
 * Positions count from 0, hence the 1 taken off: the last argument of the longest permitted call
 * is still within range.
 */
const argument = wholeNumber(0, MAX_PLUGIN_SERVICE_ARGUMENTS - 1);
/**
 * May be left out of a contract; the normal form then says false.
 */
const required = optional(isBoolean);
const isLimits = shape({ requestBytes: isPositiveServiceLimit, responseBytes: isPositiveServiceLimit });
/**
 * Each mode has its own shape, so a signal that sits inside an argument must also say under which
 * property.
 */
const isCancellation = either(
  shape({ mode: oneOf('none') }),
  shape({ mode: oneOf('abort-signal'), argument, required }),
  shape({ mode: oneOf('abort-signal-property'), argument, property: isIdentifier, required }),
);
const isRootRefPosition = shape({ argument, property: isIdentifier, delegation: optional(isIdentifier) });

/**
 * The normal form, in which "required" is always set, although the input may omit it.
 */
export type PluginServiceCancellation =
  | { readonly mode: 'none' }
  | { readonly mode: 'abort-signal'; readonly argument: number; readonly required: boolean }
  | {
      readonly mode: 'abort-signal-property';
      readonly argument: number;
      readonly property: string;
      readonly required: boolean;
    };

export interface PluginServiceEvent {
  /** The argument of the operation that takes the callback. */
  readonly argument: number;
  readonly validate: (event: unknown) => boolean;
  readonly maxBytes: number;
}

export interface PluginServiceOperation {
  readonly validateRequest: (args: readonly unknown[]) => boolean;
  readonly validateResponse: (response: unknown) => boolean;
  /**
   * Derived from the test, so the type and the check at run time can't drift apart.
   */
  readonly limits: Tested<typeof isLimits>;
  readonly timeoutMs: number;
  readonly cancellation: PluginServiceCancellation;
  /**
   * Never absent after normalizing: an operation without events has an empty list.
   */
  readonly events: readonly PluginServiceEvent[];
  /** "plugin-principal": the provider acts as the calling plugin. */
  readonly invocation?: 'none' | 'plugin-principal';
  /** What an operation that mints service handles says of them; plain data, as it enters the digest. */
  readonly handle?: PluginWorkerValue;
  readonly opensLocation?: boolean;
  readonly delegatedEffect?: string | null;
  /** Where in the request root refs stand. */
  readonly rootRefs?: readonly Tested<typeof isRootRefPosition>[];
}

function isFunction(value: unknown): boolean {
  return typeof value === 'function';
}

/**
 * Typed by the interface's keys, so a member added there doesn't compile until it has a test here.
 * The keys also serve as the list of permitted members. For events only the array and its length
 * are checked at this point; normalizeServiceEvent checks the elements.
 */
const OPERATION_MEMBERS: Readonly<Record<keyof PluginServiceOperation, AnyTest>> = {
  validateRequest: isFunction,
  validateResponse: isFunction,
  limits: isLimits,
  timeoutMs: wholeNumber(1, MAX_TIMEOUT_MS),
  cancellation: optional(isCancellation),
  events: optional((value: unknown) => Array.isArray(value) && value.length <= MAX_PLUGIN_SERVICE_ARGUMENTS),
  invocation: optional(oneOf('none', 'plugin-principal')),
  handle: optional(isPluginWorkerRpcValue),
  opensLocation: optional(isBoolean),
  delegatedEffect: optional(nullable(isIdentifier)),
  rootRefs: optional(listOf(isRootRefPosition, 0, MAX_PLUGIN_SERVICE_ARGUMENTS)),
};

/** Without `cancellation` it can't be cancelled, and without `events` it has none. Shares no data with its input. */
export function normalizeServiceOperation(value: unknown, name: string): PluginServiceOperation {
  // Unknown members are refused, not ignored, so a misspelt optional member can't pass for an
  // absent one.
  if (!isRecord(value) || !hasOnlyKeys(value, Object.keys(OPERATION_MEMBERS))) {
    throw new Error(`Invalid contract for service operation ${name}`);
  }
  // A missing member is tested as undefined. Tests wrapped in "optional" accept that, while for
  // instance a missing timeoutMs is reported as invalid.
  for (const [member, test] of Object.entries(OPERATION_MEMBERS)) {
    if (!test(value[member])) throw new Error(`Service operation ${name} has invalid ${member}`);
  }
  // Functions don't survive the JSON copy below, so the validators and the events that carry them
  // are taken out first and put back afterwards. What remains in "data" has to be plain data.
  const {
    validateRequest,
    validateResponse,
    events = [],
    cancellation,
    ...data
  } = value as Partial<PluginServiceOperation>;
  // False both for an absent cancellation and for mode "none", so the two end in the same form.
  const cancels = cancellation && cancellation.mode !== 'none';
  // A cancellation { mode: 'abort-signal', argument: 1 } becomes { mode: 'abort-signal', argument:
  // 1, required: false }. Optional members given as undefined vanish in the copy. Array.from also
  // visits the holes of a sparse list, so a hole reaches the event check as undefined and is
  // refused.
  return Object.freeze({
    ...frozenCopy({
      ...data,
      cancellation: cancels ? { ...cancellation, required: cancellation.required === true } : { mode: 'none' },
    }),
    validateRequest,
    validateResponse,
    events: Object.freeze(Array.from(events, (event) => normalizeServiceEvent(event, name))),
  }) as PluginServiceOperation;
}

/**
 * The reviver is called for inner members before the object that holds them, and for the root
 * last, so the whole copy is frozen at every depth. Primitives pass through Object.freeze
 * unchanged.
 */
function frozenCopy(data: object): object {
  return JSON.parse(JSON.stringify(data), (_key, member: unknown) => Object.freeze(member));
}

const SERVICE_EVENT_KEYS = ['argument', 'validate', 'maxBytes'];

/**
 * Builds a new frozen object, so later changes to the caller's event have no effect here. The
 * validator is the same function, not a copy. All three members are required.
 */
export function normalizeServiceEvent(value: unknown, operation: string): PluginServiceEvent {
  if (!isRecord(value) || !hasOnlyKeys(value, SERVICE_EVENT_KEYS)) {
    throw new Error(`Invalid event contract for service operation ${operation}`);
  }
  const { argument: position, validate, maxBytes } = value;
  if (!wholeNumber()(position)) {
    throw new Error(`Service operation ${operation} event argument must be a non-negative integer`);
  }
  if (!isFunction(validate)) throw new Error(`Service operation ${operation} event requires a runtime validator`);
  if (!isPositiveServiceLimit(maxBytes)) {
    throw new Error(`Service operation ${operation} event maxBytes must be a positive integer`);
  }
  return Object.freeze({ argument: position, validate: validate as PluginServiceEvent['validate'], maxBytes });
}
