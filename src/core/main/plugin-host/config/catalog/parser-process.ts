/** Has configuration texts read and edited in restricted processes, and believes nothing but an answer of exact form. */
import { PLUGIN_CONFIG_CST_LIMITS as LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import {
  decodeConfigText,
  encodePluginConfigCstPlanTask,
  encodePluginConfigInspectionTask,
  PLUGIN_CONFIG_CST_PLANNER_OPERATION,
  PLUGIN_CONFIG_PARSER_DEADLINE_MS,
  PLUGIN_CONFIG_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/parser-tasks.ts';
import {
  encodePluginConfigProductInspectionTask,
  encodePluginConfigProductPlanTask,
  PLUGIN_CONFIG_PLANNER_OPERATION,
  PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/product-tasks.ts';
import { utilityRefusal } from '#contracts/plugin-api/utility/protocol.ts';
import { hasExactKeys } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { UtilityPoolOptions } from '../../runtime/workers/contract.ts';
import type { PluginUtilityProcessPool } from '../../runtime/workers/pool.ts';
import { createPluginUtilityProcessPool } from '../../runtime/workers/pools.ts';
import { codedError, type HostCodec, type HostCodecResult, type HostCodecTask } from '../../services/contract.ts';
import type {
  CapturedConfigDescriptor,
  ConfigChange,
  ConfigCodecFor,
  ConfigCstPlanInput,
  ConfigEditPlan,
  ConfigInspectionInput,
  ConfigInspectionState,
  ConfigParser,
  ConfigProductPlanInput,
} from './contract.ts';
import { MAX_CONFIG_PARSER_PROCESSES } from './limits.ts';

type Pool = Pick<PluginUtilityProcessPool, 'run' | 'stop'>;
type ProviderForAdapter = (adapterId: string) => CapturedConfigDescriptor | null;
type Successful = Extract<HostCodecResult, { readonly ok: true }>;

/**
 * unsupported is not among these, so an inspection that reports it ends as unavailable.
 */
const isState = oneOf('configured', 'different', 'malformed', 'too-large', 'unavailable');
const isOutcome = oneOf('unchanged', 'edited');
const isProductChange = oneOf('add', 'update', 'remove', 'unchanged');
/**
 * Translates the worker's words for a change into those of ConfigChange. A word outside the map
 * gives undefined, which voids the plan. Product codecs use the target words directly and skip
 * this step.
 */
const CST_CHANGES: ReadonlyMap<unknown, ConfigChange> = new Map([
  ['insert', 'add'],
  ['replace', 'update'],
  ['remove', 'remove'],
  ['none', 'unchanged'],
]);

const refused = (state: 'too-large' | 'unavailable' | 'unsupported') => Object.freeze({ ok: false, state } as const);
const UNAVAILABLE = refused('unavailable');

/**
 * A text has at least as many UTF-8 bytes as UTF-16 units, so the cheap test comes first and
 * settles very long texts without counting. The count is still needed: ключ is 4 units but 8
 * bytes.
 */
function isTooLarge(text: string): boolean {
  return text.length > LIMITS.bytes || utf8Length(text) > LIMITS.bytes;
}

/**
 * Sends texts out in two ways: to its own pool for the built-in formats, or to a product codec
 * found by adapter id. Both ways share runWiped, and plans from either go through readPlan, so a
 * failed run becomes a state or a refusal instead of a rejection.
 */
export class PluginConfigParserProcess implements ConfigParser {
  readonly #pool: Pool;
  #product: { readonly forProvider: ConfigCodecFor; readonly providerForAdapter: ProviderForAdapter } | undefined;

  constructor(pool: Pool) {
    this.#pool = pool;
  }

  /** Once. Until then everything about a product's own format is unavailable. */
  bindProductCodecFor(forProvider: ConfigCodecFor, providerForAdapter: ProviderForAdapter): void {
    // Checked first, so a second call throws and leaves the first binding in place.
    if (this.#product) throw codedError('config_product_codec_already_bound');
    this.#product = { forProvider, providerForAdapter };
  }

  /**
   * Looks up descriptor and codec anew on each call and ties the returned codec to the descriptor
   * it found. Gives undefined when nothing is bound, the adapter is unknown or its codec is
   * missing.
   */
  productCodec(adapterId: string): HostCodec | undefined {
    const descriptor = this.#product?.providerForAdapter(adapterId);
    const codec = descriptor && this.#product?.forProvider(descriptor.pluginId, descriptor.codecId);
    if (!descriptor || !codec) return undefined;
    return Object.freeze<HostCodec>({
      async run(task) {
        // Throws to the caller if the descriptor is already retired, and the codec does not see
        // the task. Within this class runWiped turns that into no result.
        descriptor.assertCurrent();
        const result = await codec.run(task);
        try {
          // The descriptor may be retired while the codec works, so the check is repeated before
          // the answer is let out.
          descriptor.assertCurrent();
          return result;
        } catch {
          // The caller gets the refusal and not these bytes, so this is the last place that can
          // clear them.
          if (result.ok) result.bytes.fill(0);
          return utilityRefusal('utility_task_rejected', 'The configuration descriptor was retired');
        }
      },
    });
  }

  async inspect(input: ConfigInspectionInput): Promise<ConfigInspectionState> {
    const { text, owner } = input;
    // Comes before encoding, so an oversized text costs no buffer and no process.
    if (isTooLarge(text)) return 'too-large';
    // An adapter id selects the product codec; without one, format and path describe the place.
    const result =
      input.adapterId === undefined
        ? await this.#runOwn(PLUGIN_CONFIG_PARSER_OPERATION, () =>
            encodePluginConfigInspectionTask(text, input.format, input.path, owner),
          )
        : await this.#runProduct(input.adapterId, PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION, () =>
            encodePluginConfigProductInspectionTask(text, input.adapterId, owner),
          );
    if (!result) return 'unavailable';
    const { facts, bytes } = result;
    // An inspection answers with a state alone. Bytes beside it void the answer, and are still
    // cleared.
    const isEmpty = bytes.length === 0;
    bytes.fill(0);
    return isEmpty && hasExactKeys(facts, ['state']) && isState(facts['state']) ? facts['state'] : 'unavailable';
  }

  async planCst(input: ConfigCstPlanInput): Promise<ConfigEditPlan> {
    const { text, format, path, owner, operation, value, secret } = input;
    if (isTooLarge(text)) return refused('too-large');
    const result = await this.#runOwn(PLUGIN_CONFIG_CST_PLANNER_OPERATION, () =>
      encodePluginConfigCstPlanTask(text, format, path, owner, operation, value, secret),
    );
    return readPlan(result, (facts) => {
      const change = CST_CHANGES.get(facts['change']);
      // Either boolean is accepted here and passed on as reported, unlike in planProduct.
      const isSecret = facts['secret'];
      return change && typeof isSecret === 'boolean' ? { change, secret: isSecret } : undefined;
    });
  }

  async planProduct(input: ConfigProductPlanInput): Promise<ConfigEditPlan> {
    const { text, adapterId, owner, operation, endpoint, token } = input;
    if (isTooLarge(text)) return refused('too-large');
    const result = await this.#runProduct(adapterId, PLUGIN_CONFIG_PLANNER_OPERATION, () =>
      encodePluginConfigProductPlanTask(text, adapterId, owner, operation, endpoint, token),
    );
    // A product plan must call itself secret. With secret false it does not become an open plan
    // but an unavailable one.
    return readPlan(result, ({ change, secret }) =>
      isProductChange(change) && secret === true ? { change, secret } : undefined,
    );
  }

  stop(): void {
    this.#pool.stop();
  }

  #runOwn(operation: string, encode: () => Uint8Array): Promise<Successful | undefined> {
    return runWiped(encode, (bytes) =>
      this.#pool.run({ operation, bytes, deadlineMs: PLUGIN_CONFIG_PARSER_DEADLINE_MS }),
    );
  }

  #runProduct(adapterId: string, operation: string, encode: () => Uint8Array): Promise<Successful | undefined> {
    return runWiped(encode, async (bytes) => {
      const task: HostCodecTask = {
        operation,
        bytes,
        deadlineMs: PLUGIN_CONFIG_PARSER_DEADLINE_MS,
        options: { adapterId },
      };
      // A missing codec resolves to undefined, which runWiped treats like a failed run.
      return this.productCodec(adapterId)?.run(task);
    });
  }
}

/** Nothing for whatever fails. The task's bytes hold the whole text, so they are wiped on every way out. */
async function runWiped(
  encode: () => Uint8Array,
  run: (bytes: Uint8Array) => Promise<HostCodecResult | undefined>,
): Promise<Successful | undefined> {
  let bytes: Uint8Array | undefined;
  try {
    // Encoding sits inside the try, so an input the encoder rejects gives undefined too. bytes is
    // then still unset, hence the optional call in finally.
    bytes = encode();
    // Must be awaited here: if the promise were returned instead, finally would zero the buffer
    // while the task is still using it.
    const result = await run(bytes);
    return result?.ok ? result : undefined;
  } catch {
    return undefined;
  } finally {
    bytes?.fill(0);
  }
}

function readPlan(
  result: Successful | undefined,
  readChange: (facts: Successful['facts']) => { readonly change: ConfigChange; readonly secret: boolean } | undefined,
): ConfigEditPlan {
  if (!result) return UNAVAILABLE;
  const { facts, bytes } = result;
  try {
    const { state, outcome } = facts;
    // A refusal to edit carries no text, so one that comes with bytes is not believed.
    if (state === 'unsupported') return bytes.length === 0 ? refused('unsupported') : UNAVAILABLE;
    const change = readChange(facts);
    // Exactly four facts, and an edited text held to the same byte limit as the input.
    const isPlan =
      state === 'planned' &&
      hasExactKeys(facts, ['state', 'outcome', 'change', 'secret']) &&
      isOutcome(outcome) &&
      bytes.length <= LIMITS.bytes;
    if (!isPlan || !change) return UNAVAILABLE;
    // Decoded before finally clears the buffer. Bytes that are not UTF-8 end as unavailable.
    return Object.freeze({ ok: true, outcome, ...change, text: decodeConfigText(bytes) });
  } catch {
    return UNAVAILABLE;
  } finally {
    // Runs on the refusing paths too, as a rejected answer may still hold configuration text.
    bytes.fill(0);
  }
}

export function createPluginConfigParserProcess(
  options: { readonly pool: Pool } | Pick<UtilityPoolOptions, 'script' | 'spawn' | 'onDiagnostic'>,
): PluginConfigParserProcess {
  // A ready pool is used as given, with its own settings; the tests pass a stub this way.
  if ('pool' in options) return new PluginConfigParserProcess(options.pool);
  // The fixed settings follow the spread, so they win over options of the same name. One task per
  // process, with retirement after it, asks for a fresh process for each text. Product operations
  // are not on the list because they go to the codec's own run.
  return new PluginConfigParserProcess(
    createPluginUtilityProcessPool({
      ...options,
      allowedOperations: [PLUGIN_CONFIG_PARSER_OPERATION, PLUGIN_CONFIG_CST_PLANNER_OPERATION],
      serviceName: 'vorn-config-parser',
      maxProcesses: MAX_CONFIG_PARSER_PROCESSES,
      maxTasksPerProcess: 1,
      maxQueuedTasks: 16,
      retireAfterEachTask: true,
      taskDeadlineMs: PLUGIN_CONFIG_PARSER_DEADLINE_MS,
    }),
  );
}
