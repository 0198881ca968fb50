/** Which operations of the product's plugins have their output projected, and by which projector. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { admitCatalogue, isCatalogueId } from './catalogue-rows.ts';
import type { PluginNativeProjector } from './projectors/descriptor.ts';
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

/** The row of a package's operation, with its projector; null when it has none. */
export function pluginNativeOutputProjector(
  packageId: string,
  operation: string,
  catalogue: readonly PluginNativeOutputRow[],
): (PluginNativeOutputRow & { readonly projector: PluginNativeProjector }) | null {
  const row = catalogue.find((one) => one.packageId === packageId && one.operation === operation);
  const projector = ownRow(PLUGIN_NATIVE_PROJECTORS, row?.projectorId);
  return row && projector ? Object.freeze({ ...row, projector }) : null;
}
