/** Has a tool's raw output projected in a process that serves only this once, and believes nothing of its answer. */
import type { NativeProjectionContent, NativeProjectionRefusal } from '#contracts/plugin-api/native/results.ts';
import { PLUGIN_NATIVE_PROJECTOR_OPERATION, type UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import {
  hasExactKeys,
  isRecord,
  isWholeNumber,
  membersOf,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  PLUGIN_NATIVE_PROTECTED_CLASSES,
  type PluginNativeProjector,
} from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import {
  PLUGIN_NATIVE_PROJECTOR_DEADLINE_MS,
  PLUGIN_NATIVE_PROJECTOR_LIMITS as LIMITS,
} from '#core/shared/plugin-api/native/projectors/limits.ts';
import type { UtilityPoolOptions } from './contract.ts';
import type { PluginUtilityProcessPool } from './pool.ts';
import { createPluginUtilityProcessPool } from './pools.ts';

/**
 * Both members carry `ok`, which callers use to tell content from refusal.
 */
type Projection = NativeProjectionContent | NativeProjectionRefusal;
type Pool = Pick<PluginUtilityProcessPool, 'run' | 'stop'>;

/**
 * The worker's own codes go out to callers, so their form is bounded: `projection_` and then 1 to
 * 48 lowercase letters or underscores. `projection_unknown` passes; a code with a digit, a space
 * or a capital does not.
 */
const WORKER_CODE = /^projection_[a-z_]{1,48}$/;
/**
 * Frozen, because `INVALID` is one object shared by all the answers that use it.
 */
const refusal = (code: string): NativeProjectionRefusal => Object.freeze({ ok: false, code });
const INVALID = refusal('projection_reply_invalid');

export class PluginNativeProjectorProcess {
  readonly #pool: Pool;

  constructor(pool: Pool) {
    this.#pool = pool;
  }

  /** Never rejects. */
  async project(projector: PluginNativeProjector, stdout: string): Promise<Projection> {
    // Counts UTF-8 bytes, not characters, and does so before encoding, so an oversized output
    // costs neither a copy nor a process.
    if (Buffer.byteLength(stdout) > LIMITS.inputBytes) return refusal('projection_too_large');
    // A copy of the output that this method owns and can overwrite afterwards. The string itself
    // cannot be wiped.
    const bytes = new TextEncoder().encode(stdout);
    try {
      const outcome = await this.#pool.run({
        operation: PLUGIN_NATIVE_PROJECTOR_OPERATION,
        bytes,
        deadlineMs: PLUGIN_NATIVE_PROJECTOR_DEADLINE_MS,
        options: { projector: projector.id },
      });
      // `ok` here says only that the worker answered. Whether it projected, refused or sent
      // nonsense is for `readProjection` to find out.
      if (outcome.ok) return readProjection(projector, outcome);
      // Only a missed deadline keeps a meaning of its own. All other failures of the pool, thrown
      // or answered, become `projection_unavailable`.
      return refusal(outcome.code === 'utility_task_deadline' ? 'projection_deadline' : 'projection_unavailable');
    } catch {
      return refusal('projection_unavailable');
    } finally {
      // Runs on success, refusal and throw alike, but only after the awaited run has settled, so
      // the bytes are not zeroed while the pool may still need them.
      bytes.fill(0);
    }
  }

  stop(): void {
    this.#pool.stop();
  }
}

/**
 * A given pool is used as it is, with its own bounds, and `stop` on the client stops that pool for
 * its other users too. Otherwise the client gets a pool that allows this one operation and gives
 * each task a fresh process.
 */
export function createPluginNativeProjectorProcess(
  options: { readonly pool: Pool } | Pick<UtilityPoolOptions, 'script' | 'spawn' | 'onDiagnostic'>,
): PluginNativeProjectorProcess {
  if ('pool' in options) return new PluginNativeProjectorProcess(options.pool);
  return new PluginNativeProjectorProcess(
    createPluginUtilityProcessPool({
      ...options,
      allowedOperations: [PLUGIN_NATIVE_PROJECTOR_OPERATION],
      serviceName: 'vorn-native-output-projector',
      maxTasksPerProcess: 1,
      retireAfterEachTask: true,
      taskDeadlineMs: PLUGIN_NATIVE_PROJECTOR_DEADLINE_MS,
    }),
  );
}

function readProjection(projector: PluginNativeProjector, { facts, bytes }: UtilityAnswer): Projection {
  const { state, code } = facts;
  try {
    // A refusal needs no matching projector id, so it is handled first. A code that is not text or
    // does not fit `WORKER_CODE` becomes `projection_failed`, and the worker's wording goes no
    // further.
    if (state === 'refused')
      return refusal(typeof code === 'string' && WORKER_CODE.test(code) ? code : 'projection_failed');
    // The worker must name the projector it used. An answer for another projector is invalid even
    // when its content is well formed.
    if (state !== 'projected' || facts['projector'] !== projector.id) return INVALID;
    // With `fatal`, broken UTF-8 throws instead of turning into replacement characters. That error
    // and a JSON syntax error both end in the `catch` as `INVALID`.
    return checkedProjection(projector, JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)));
  } catch {
    return INVALID;
  } finally {
    // By now the parsed value holds strings of its own, so clearing the raw answer takes nothing
    // from the result.
    bytes.fill(0);
  }
}

/**
 * An empty list passes, so a set without values is sound.
 */
function areTexts(values: unknown): values is string[] {
  return Array.isArray(values) && values.every((value) => typeof value === 'string');
}

/**
 * The name and class must be those declared, and the class must also be a known one, so a
 * projector that declares an unknown class never gets a sound answer. `maxBytes` bounds the whole
 * set, not each value: two values of "é" count as 4 bytes.
 */
function isDeclaredSet(set: unknown, [name, declared]: [string, PluginNativeProjector['protected'][string]]): boolean {
  const { name: givenName, class: givenClass, values } = membersOf(set);
  return (
    givenName === name &&
    givenClass === declared.class &&
    PLUGIN_NATIVE_PROTECTED_CLASSES.includes(declared.class) &&
    areTexts(values) &&
    values.length <= LIMITS.setLeaves &&
    values.reduce((sum, value) => sum + Buffer.byteLength(value), 0) <= declared.maxBytes
  );
}

/**
 * Hidden members may have any names, but their values must be text: `{ a: 1 }` fails. `kind` and
 * `displayName` go through the same check.
 */
function isEntity(entity: unknown): boolean {
  const { kind, displayName, hidden } = membersOf(entity);
  return isRecord(hidden) && areTexts([kind, displayName, ...Object.values(hidden)]);
}

/** The value itself when it has the form that the projector declares. Its `dto` is the caller's to judge. */
export function checkedProjection(projector: PluginNativeProjector, value: unknown): Projection {
  // The keys must match exactly, so an extra member such as `raw` makes the whole answer invalid
  // instead of being dropped or passed on.
  if (!isRecord(value) || !hasExactKeys(value, ['dto', 'entities', 'ok', 'sets', 'truncated'])) return INVALID;
  const { ok, sets, entities, truncated } = value;
  const declared = Object.entries(projector.protected);
  // Sets are compared with the declarations by position, so the right sets in another order fail.
  // The equal lengths checked before that rule out a surplus set, which the walk over the
  // declarations would not notice.
  const isSound =
    ok === true &&
    Array.isArray(sets) &&
    sets.length === declared.length &&
    declared.every((set, index) => isDeclaredSet(sets[index], set)) &&
    Array.isArray(entities) &&
    entities.length <= LIMITS.entities &&
    entities.every(isEntity) &&
    isRecord(truncated) &&
    hasExactKeys(truncated, projector.truncations) &&
    Object.values(truncated).every((count) => isWholeNumber(count));
  return isSound ? (value as unknown as NativeProjectionContent) : INVALID;
}
