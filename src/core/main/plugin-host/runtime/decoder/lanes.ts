/** The decoder's two pools, and how an input of any size reaches them. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { PLUGIN_DECODER_LIMITS } from '#contracts/plugin-api/decoder/limits.ts';
import { isDecoderToken } from '#contracts/plugin-api/decoder/records.ts';
import { NO_BYTES } from '#contracts/plugin-api/utility/program.ts';
import {
  MAX_PLUGIN_UTILITY_TASK_BYTES,
  PLUGIN_DECODER_OPERATION_KINDS,
  PLUGIN_DECODER_OPERATIONS,
  utilityRefusal,
  type UtilityOptions,
  type UtilityOutcome,
  type UtilityRefusal,
  type UtilityRunner,
  type UtilityTask,
} from '#contracts/plugin-api/utility/protocol.ts';
import type { UtilityPoolBounds, UtilityPoolSettings } from '../workers/contract.ts';
import type { PluginUtilityProcessPool } from '../workers/pool.ts';
import { createPluginUtilityProcessPool } from '../workers/pools.ts';

type LaneKind = 'utility' | 'container';
type LaneOptions = Partial<UtilityPoolBounds> & Pick<UtilityPoolSettings, 'script' | 'spawn'>;
type OnDiagnostic = UtilityPoolSettings['onDiagnostic'];

export function createLane(kind: LaneKind, options: LaneOptions, onDiagnostic: OnDiagnostic): PluginUtilityProcessPool {
  const { processesPerKind, jobsPerProcess, deadlineMs } = PLUGIN_DECODER_LIMITS;
  return createPluginUtilityProcessPool({
    allowedOperations: PLUGIN_DECODER_OPERATIONS.filter((name) => PLUGIN_DECODER_OPERATION_KINDS[name] === kind),
    maxProcesses: processesPerKind,
    maxTasksPerProcess: jobsPerProcess,
    maxQueuedTasks: jobsPerProcess,
    taskDeadlineMs: deadlineMs,
    ...options,
    serviceName: 'vorn-decoder-utility',
    onDiagnostic: ({ code, message }) => onDiagnostic({ code, message: `[decoder:${kind}] ${message}` }),
  });
}

/** The bytes and options for the task that consumes an input: the input itself, or the name it was staged under. */
export async function place(
  runner: UtilityRunner,
  bytes: Uint8Array,
): Promise<{ readonly ok: true; readonly bytes: Uint8Array; readonly options: UtilityOptions } | UtilityRefusal> {
  if (bytes.length <= MAX_PLUGIN_UTILITY_TASK_BYTES) return { ok: true, bytes, options: {} };
  let token = '';
  for (let start = 0; start < bytes.length; start += MAX_PLUGIN_UTILITY_TASK_BYTES) {
    const chunk = new Uint8Array(bytes.subarray(start, start + MAX_PLUGIN_UTILITY_TASK_BYTES));
    const outcome = await runner.run({
      operation: 'stage.put',
      bytes: chunk,
      options: { total: bytes.length, ...(token && { token }) },
    });
    if (!outcome.ok) return outcome;
    const named = outcome.facts['token'];
    if (!isDecoderToken(named)) return utilityRefusal('utility_reply_invalid', 'The decoder staged without a token');
    token = named;
  }
  return { ok: true, bytes: NO_BYTES, options: { staged: token } };
}

/** Runs any of the decoder's operations in its lane. Nothing starts before the first task. */
export class PluginDecoderLanes implements UtilityRunner {
  readonly #lanes: Readonly<Record<LaneKind, PluginUtilityProcessPool>>;

  constructor(options: Readonly<Record<LaneKind, LaneOptions>>, onDiagnostic: OnDiagnostic) {
    this.#lanes = {
      utility: createLane('utility', options.utility, onDiagnostic),
      container: createLane('container', options.container, onDiagnostic),
    };
  }

  /** The bytes may be more than one task holds. */
  async run(task: UtilityTask): Promise<UtilityOutcome> {
    const { utility, container } = this.#lanes;
    if (ownRow(PLUGIN_DECODER_OPERATION_KINDS, task.operation) !== 'container') {
      return utility.run({ ...task, bytes: task.bytes.subarray(0, MAX_PLUGIN_UTILITY_TASK_BYTES) });
    }
    const placed = await place(container, task.bytes);
    const outcome = placed.ok
      ? await container.run({ ...task, bytes: placed.bytes, options: { ...task.options, ...placed.options } })
      : placed;
    const isFull = !outcome.ok && outcome.code === 'utility_capacity_exceeded';
    return isFull ? utilityRefusal('decoder_capacity_exceeded', outcome.message) : outcome;
  }

  stop(): void {
    for (const lane of Object.values(this.#lanes)) lane.stop();
  }
}
