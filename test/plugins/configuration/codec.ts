/**
 * The codec of a sample that keeps entries in files of our own formats. An adapter's id says the place: "toml.mcp.vorn"
 * is the key "vorn" of the table "mcp". What it writes is the parameter "text", or what the host's sources hold.
 */
import { decodeConfigMaterializationTask } from '#contracts/plugin-api/configuration/materialization.ts';
import {
  decodePluginConfigProductInspectionTask,
  decodePluginConfigProductPlanTask,
  PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT,
  PLUGIN_CONFIG_MATERIALIZE_OPERATION,
  PLUGIN_CONFIG_PLANNER_OPERATION,
  PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/product-tasks.ts';
import { checkUtilityRequest, failureReply, NO_BYTES, successReply } from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer } from '#contracts/plugin-api/utility/protocol.ts';
import { inspectPluginConfigCst, planPluginConfigCstEdit } from '#runtime/config-parser/edits.ts';

/**
 * Translates the planner's words for a change into those of the answer.
 */
const CHANGES = { insert: 'add', replace: 'update', remove: 'remove', none: 'unchanged' };

interface Place {
  readonly format: string;
  readonly path: readonly string[];
}

/**
 * The keys are the operations that the listener below accepts. A handler returns what it can judge
 * as a state; whatever it throws becomes a failure reply there.
 */
const OPERATIONS: Record<string, (bytes: Uint8Array, place: Place) => UtilityAnswer> = {
  [PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION](bytes, { format, path }) {
    const { text, owner } = decodePluginConfigProductInspectionTask(bytes);
    const inspection = inspectPluginConfigCst(text, format);
    // Text that can't be parsed is a finding about the file, not a failure of the codec, so it is
    // answered with a state.
    if (!inspection.ok) return { facts: { state: 'malformed' }, bytes: NO_BYTES };
    const entry = inspection.entries.find((candidate) => candidate.path.join('.') === path.join('.'));
    // An absent entry has no owner and so answers `different`, just like an entry that belongs to
    // someone else.
    return { facts: { state: entry?.owner === owner ? 'configured' : 'different' }, bytes: NO_BYTES };
  },
  [PLUGIN_CONFIG_PLANNER_OPERATION](bytes, { format, path }) {
    const { text, owner, operation, endpoint, token } = decodePluginConfigProductPlanTask(bytes);
    // For the adapter's input the value is the token alone; otherwise an endpoint E and a token T
    // are stored as "E#T".
    const value = endpoint === PLUGIN_CONFIG_ADAPTER_INPUT_ENDPOINT ? token : `${endpoint}#${token}`;
    const plan = planPluginConfigCstEdit(text, format, { operation, owner, path, value });
    if (!plan.ok) return { facts: { state: 'unsupported' }, bytes: NO_BYTES };
    const facts = { state: 'planned', outcome: plan.outcome, change: CHANGES[plan.diff.change], secret: true };
    return { facts, bytes: new TextEncoder().encode(plan.text) };
  },
  [PLUGIN_CONFIG_MATERIALIZE_OPERATION](bytes) {
    const { operation, params, hostSources } = decodeConfigMaterializationTask(bytes);
    // Only the first of the host's sources is used. Without one, the parameter "text" is written,
    // and "on" if that is missing too.
    const [given] = Object.values(hostSources) as { gateway?: object; adapterInput?: string }[];
    const result = { operation, ...(given ?? { adapterInput: String(params['text'] ?? 'on') }) };
    return { facts: {}, bytes: new TextEncoder().encode(JSON.stringify(result)) };
  },
};

process.on('message', (request) => {
  try {
    // Only names from the table are let through, which is why the lookup below needs no check of
    // its own.
    const { operation, bytes, options } = checkUtilityRequest(request, Object.keys(OPERATIONS));
    // "toml.mcp.vorn" gives the format "toml" and the path ["mcp", "vorn"]; an id without a dot
    // gives an empty path.
    const [format = '', ...path] = (options as { adapterId: string }).adapterId.split('.');
    process.send?.(successReply(request, OPERATIONS[operation]!(bytes, { format, path })));
  } catch (error) {
    process.send?.(failureReply(request, error));
  }
});
