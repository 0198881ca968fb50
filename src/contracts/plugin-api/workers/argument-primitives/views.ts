/** Mounting a plugin's view, and the images that go into and come out of one. */
import { isRootRefValue } from '../../contracts/refs.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS } from '../../views/documents/limits.ts';
import { isPluginViewRuntimeId } from '../../views/ids.ts';
import {
  pluginViewRecordIdDisclosure,
  pluginViewStateIssue,
  type PluginViewParams,
  type PluginViewState,
} from '../../views/state.ts';
import { PLUGIN_VIEW_RASTER_LIMITS } from '../limits.ts';
import { isIdentifier, isRecord } from './primitives.ts';
import { either, having, oneOf, optional, recordOf, shape, wholeNumber, type Tested } from './shapes.ts';

export const isViewRevision = wholeNumber();

/** The parameters of a live view may hold refs; what is stored is judged more strictly where it is stored. */
export function isViewStateValue(value: unknown): value is PluginViewState {
  return pluginViewStateIssue(value, { allowRefs: true }) === null;
}

const hasInstanceForm = shape({
  documents: optional(recordOf(isIdentifier, isRootRefValue, PLUGIN_DOCUMENT_BUFFER_LIMITS.slotsPerTemplate)),
  restore: either(
    shape({ enabled: oneOf(false) }),
    shape({ enabled: oneOf(true), revision: isViewRevision, state: isViewStateValue }),
  ),
  viewId: isPluginViewRuntimeId,
  params: (value: unknown): value is PluginViewParams => isRecord(value) && isViewStateValue(value),
  paramsRevision: isViewRevision,
});
export type PluginViewMountInstance = Tested<typeof hasInstanceForm>;

/** What a mounted view learns of itself. Its durable record id is nowhere in it. */
export function isPluginViewMountInstance(value: unknown, viewId: unknown): value is PluginViewMountInstance {
  return hasInstanceForm(value) && value.viewId === viewId && pluginViewRecordIdDisclosure(value) === null;
}

const side = wholeNumber(1, PLUGIN_VIEW_RASTER_LIMITS.rasterSize);

export const isRasterizeOptions = having(
  shape({ width: side, height: side, to: optional(oneOf('data', 'clipboard')) }),
  ({ width, height }) => width * height <= PLUGIN_VIEW_RASTER_LIMITS.rasterPixels,
);

/** The ceilings of loading an image: of its file, of its pixels, and up to which it may be sampled and copied. */
export const isImageLimits = shape({
  maxBytes: wholeNumber(1),
  maxPixels: wholeNumber(1),
  samplePixels: wholeNumber(1),
  clipboardPixels: wholeNumber(1),
});
