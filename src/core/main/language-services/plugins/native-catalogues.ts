/*
 * Checks the rows in which the product names executables, and answers frozen copies that later
 * changes to the input do not reach. Servers and adapters go through the same check, which differs
 * in the id field and in the text of the refusal.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isTextList } from '../client/server-capabilities.ts';
import type { NativeCatalogueRow } from './contract.ts';

/** One bad row refuses all. */
function admitCatalogue<IdField extends string>(
  rows: readonly unknown[],
  idField: IdField,
  refusal: string,
): readonly NativeCatalogueRow<IdField>[] {
  const required = ['packageId', idField, 'command'];
  const admit = (row: unknown): NativeCatalogueRow<IdField> => {
    // Anything but a record becomes an empty one and fails the check of names. The optional prefix
    // is taken out so that the remaining keys can be counted.
    const { argvPrefix, ...named } = isPlainRecord(row) ? row : {};
    const isNamed = required.every((key) => typeof named[key] === 'string' && named[key] !== '');
    // Once the three required keys are present, an equal count rules out others: a row with an
    // added `env` has four and is refused.
    if (
      !isNamed ||
      Object.keys(named).length !== required.length ||
      !(argvPrefix === undefined || isTextList(argvPrefix))
    )
      throw new Error(refusal);
    const prefix = argvPrefix && { argvPrefix: Object.freeze([...argvPrefix]) };
    return Object.freeze({ ...named, ...prefix }) as NativeCatalogueRow<IdField>;
  };
  return Object.freeze(rows.map(admit));
}

export function admitNativeLanguageServerCatalogue(
  rows: readonly unknown[],
): readonly NativeCatalogueRow<'serverId'>[] {
  return admitCatalogue(rows, 'serverId', 'native_language_server_catalogue_row');
}

export function admitNativeDebugAdapterCatalogue(rows: readonly unknown[]): readonly NativeCatalogueRow<'adapterId'>[] {
  return admitCatalogue(rows, 'adapterId', 'native_debug_adapter_catalogue_row');
}
