/** The decoder's table of operations, and the one reply to each request. */
import { checkUtilityRequest, failureReply, rejection, successReply } from '#contracts/plugin-api/utility/program.ts';
import {
  PLUGIN_UTILITY_OPERATIONS,
  type UtilityAnswer,
  type UtilityReply,
} from '#contracts/plugin-api/utility/protocol.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { blobPart, stagePut, takeStaged, type TaskOptions } from './stores.ts';

type Runner = (input: Uint8Array, options: TaskOptions) => UtilityAnswer | Promise<UtilityAnswer>;

/** Of each kind of input, how an operation comes by it. */
const INPUTS = {
  bytes(bytes: Uint8Array): Uint8Array {
    if (bytes.length === 0) throw rejection('Image bytes missing');
    return bytes;
  },
  // A token in the options wins over bytes sent with the task, and using it takes the source out
  // of the store. Without a token the task's own bytes are the input.
  staged: (bytes: Uint8Array, { staged }: TaskOptions) => (staged === undefined ? bytes : takeStaged(staged)),
  none: (bytes: Uint8Array) => bytes,
};

export interface DecoderProvider {
  /** The name of each of its operations begins with this and a full stop. */
  readonly id: string;
  readonly operations: Readonly<Record<string, { readonly input: keyof typeof INPUTS; readonly run: Runner }>>;
}

const MAX_ECHOED_OPERATION = 64;
/**
 * The operations set here get the task's bytes as they came; those of a provider pass through
 * `INPUTS` first.
 */
const runners = new Map<string, Runner>([
  ['stage.put', stagePut],
  ['blob.part', (_bytes, options) => blobPart(options)],
]);
let isRegistrationClosed = false;

/**
 * Each registration puts a new frozen list here. Importers see it through the live binding, but a
 * list that was copied to a variable earlier stays as it was.
 */
export let PLUGIN_DECODER_CONTAINER_OPERATIONS: readonly string[] = Object.freeze([...runners.keys()]);

/** Adds all of a provider's operations, or none. */
export function registerDecoderProvider(provider: DecoderProvider): void {
  const { id, operations } = membersOf(provider);
  const entries = Object.entries(membersOf(operations));
  const isSound =
    !isRegistrationClosed &&
    typeof id === 'string' &&
    /^[a-z][a-z0-9-]{0,63}$/.test(id) &&
    entries.length > 0 &&
    entries.every(([name, entry]) => {
      const { input, run } = membersOf(entry);
      // With the id `pdf`, a name such as `image.render` fails on its prefix. A name that is
      // already in the table fails as well, so no provider can replace another's operation.
      const isFree = name.startsWith(`${id}.`) && PLUGIN_UTILITY_OPERATIONS.includes(name) && !runners.has(name);
      return isFree && typeof input === 'string' && Object.hasOwn(INPUTS, input) && typeof run === 'function';
    });
  // Every entry has been judged before the first one is added, which is what makes it all or none.
  if (!isSound) throw rejection('Invalid decoder provider');
  for (const [name, { input, run }] of Object.entries(provider.operations)) {
    // The input is fetched when the task runs, so a missing source fails that one task and `run`
    // is not called.
    runners.set(name, (bytes, options) => run(INPUTS[input](bytes, options), options));
  }
  PLUGIN_DECODER_CONTAINER_OPERATIONS = Object.freeze([...runners.keys()]);
}

/**
 * Cannot be undone: from here on every registration is refused as invalid.
 */
export function closeDecoderRegistration(): void {
  isRegistrationClosed = true;
}

export function validateRequest(request: unknown): { operation: string; bytes: Uint8Array; options: TaskOptions } {
  const checked = checkUtilityRequest(request, PLUGIN_DECODER_CONTAINER_OPERATIONS, MAX_ECHOED_OPERATION);
  const options = checked.options ?? {};
  const needsBytes = ['image.decode', 'svg.sanitize'].includes(checked.operation);
  // For these two operations, a task with neither bytes nor a staged token fails here, before any
  // runner is called.
  if (needsBytes && membersOf(options)['staged'] === undefined) INPUTS.bytes(checked.bytes);
  if (!isRecord(options)) throw rejection('Task options are a flat record');
  return { ...checked, options };
}

/** Never rejects. */
export async function handleDecoderTask(request: unknown): Promise<UtilityReply> {
  try {
    const { operation, bytes, options } = validateRequest(request);
    // The operation was checked against a list made from the keys of `runners`, so the lookup
    // finds one. The `await` has to stay inside the `try`, or a runner's rejected promise would
    // escape the failure reply.
    return successReply(request, await runners.get(operation)!(bytes, options));
  } catch (error) {
    return failureReply(request, error);
  }
}
