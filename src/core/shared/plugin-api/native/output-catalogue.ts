/** Which operations of the product's plugins have their output projected, and by which projector. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { admitCatalogue, isCatalogueId } from './catalogue-rows.ts';
import { PLUGIN_NATIVE_PROJECTORS } from './projectors/table.ts';

export interface PluginNativeOutputRow {
  readonly packageId: string;
  readonly operation: string;
  readonly coordinate: string;
  readonly projectorId: string;
}

function isProjectorId(value: unknown): value is string {
  return ownRow(PLUGIN_NATIVE_PROJECTORS, value) !== undefined;
}

/** The host, the window and the projector's worker each admit their own copy. */
export function admitPluginNativeOutputCatalogue(rows?: readonly unknown[]): readonly PluginNativeOutputRow[] {
  return admitCatalogue(rows, {
    code: 'native_output_catalogue_invalid',
    members: ({ operation }) => ({
      packageId: isCatalogueId,
      operation: isCatalogueId,
      coordinate: oneOf<string>(`process.exec.${typeof operation === 'string' ? operation : ''}`),
      projectorId: isProjectorId,
    }),
    key: ['packageId', 'operation', 'projectorId'],
  });
}
