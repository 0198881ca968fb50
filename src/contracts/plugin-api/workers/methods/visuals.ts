import { isRenderOptions } from '../../resources/host-requests.ts';
import { isPluginVisualId } from '../../views/visuals/declarations.ts';
import { PLUGIN_VISUAL_LIMITS } from '../../views/visuals/limits.ts';
import { argumentList, optional } from '../argument-primitives/shapes.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** Judged by the visual's own contract. */
const isInput = (_input: unknown): boolean => true;

export const visuals = {
  /** Has one of the plugin's visuals draw out of sight. Answers `{resource, mediaType, bytes}`. */
  'visual.render': method({
    detachable: true,
    refs: ['ResourceRef'],
    deadlineMs: PLUGIN_VISUAL_LIMITS.renderDeadlineMs + DEFAULT_BROKER_DEADLINE_MS,
    args: argumentList(isPluginVisualId, isPluginVisualId, isInput, optional(isRenderOptions)),
  }),
};
