/** Answers one task about one configuration text. No answer but a planned edit says anything of the text. */
import {
  decodePluginConfigCstPlanTask,
  decodePluginConfigInspectionTask,
  PLUGIN_CONFIG_CST_PLANNER_OPERATION,
  PLUGIN_CONFIG_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/parser-tasks.ts';
import {
  checkUtilityRequest,
  failureReply,
  NO_BYTES,
  rejection,
  successReply,
} from '#contracts/plugin-api/utility/program.ts';
import type { UtilityAnswer, UtilityReply } from '#contracts/plugin-api/utility/protocol.ts';
import { keyOf } from './document.ts';
import { inspectPluginConfigCst, planPluginConfigCstEdit } from './edits.ts';

/**
 * Inspection and planning are the only operations passed to the request check.
 */
const OPERATIONS = [PLUGIN_CONFIG_PARSER_OPERATION, PLUGIN_CONFIG_CST_PLANNER_OPERATION];

/** Never throws. */
export function handlePluginConfigParserTask(request: unknown): UtilityReply {
  let checked;
  try {
    checked = checkUtilityRequest(request, OPERATIONS);
  } catch {
    // The error is dropped and the wording fixed, so nothing of the request gets into the message.
    return failureReply(request, rejection('The config parser request is invalid'));
  }
  try {
    const { operation, bytes } = checked;
    // The task is decoded inside this try as well, so a throw while decoding gets the same
    // rejection as one from the scanners.
    return successReply(request, operation === PLUGIN_CONFIG_PARSER_OPERATION ? inspected(bytes) : planned(bytes));
  } catch {
    return failureReply(request, rejection('The config parser could not inspect the snapshot'));
  }
}

function inspected(bytes: Uint8Array): UtilityAnswer {
  const { text, format, path, owner } = decodePluginConfigInspectionTask(bytes);
  const inspection = inspectPluginConfigCst(text, format);
  if (!inspection.ok) {
    // Any refusal other than 'too-large' is reported as 'malformed', so the caller can't tell a
    // syntax error from, say, a duplicate key.
    return { facts: { state: inspection.code === 'too-large' ? 'too-large' : 'malformed' }, bytes: NO_BYTES };
  }
  // Two path arrays are never equal by identity, so their keys are compared.
  const entry = inspection.entries.find((candidate) => keyOf(candidate.path) === keyOf(path));
  // An absent entry answers 'different', just like one that belongs to somebody else.
  return { facts: { state: entry?.owner === owner ? 'configured' : 'different' }, bytes: NO_BYTES };
}

function planned(bytes: Uint8Array): UtilityAnswer {
  const task = decodePluginConfigCstPlanTask(bytes);
  const plan = planPluginConfigCstEdit(task.text, task.format, task);
  if (!plan.ok) return { facts: { state: 'unsupported' }, bytes: NO_BYTES };
  const facts = { state: 'planned', outcome: plan.outcome, ...plan.diff };
  // The whole new text travels as bytes, while the facts carry the outcome and the diff.
  return { facts, bytes: new TextEncoder().encode(plan.text) };
}
