/** What an updated plugin must have done once before its update counts as healthy. */
import { oneOf } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_UPDATE_WORK_SURFACES = Object.freeze([
  'action',
  'view',
  'provider',
  'service',
  'schedule',
] as const);
export type PluginUpdateWorkSurface = (typeof PLUGIN_UPDATE_WORK_SURFACES)[number];
export const isPluginUpdateWorkSurface = oneOf(...PLUGIN_UPDATE_WORK_SURFACES);

/** Work that a plugin asked of itself proves nothing. */
export const PLUGIN_UPDATE_WORK_ORIGINS = Object.freeze(['user', 'host'] as const);
export type PluginUpdateWorkOrigin = (typeof PLUGIN_UPDATE_WORK_ORIGINS)[number];
export const isPluginUpdateWorkOrigin = oneOf(...PLUGIN_UPDATE_WORK_ORIGINS);
