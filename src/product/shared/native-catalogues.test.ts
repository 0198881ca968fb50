/*
 * Holds the product's native rows against the code that admits them and against the table of
 * projectors. One valid composition is admitted whole, then copies with a single bad member must
 * each be refused, and last the projector table is checked for agreement with itself and with the
 * entity types.
 */
import { expect, test } from 'vitest';
import { PLUGIN_NATIVE_ENTITY_TYPES } from '#contracts/plugin-api/native/entities.ts';
import { withMember } from '#contracts/plugin-api/packages/testing.ts';
import { admittedNativeCatalogues } from '#core/shared/plugin-api/native/catalogues.ts';
import { PLUGIN_NATIVE_PROJECTORS } from '#core/shared/plugin-api/native/projectors/table.ts';
import { PRODUCT_NATIVE_CATALOGUES } from './native-catalogues.ts';

test("the product's rows are admitted once, and use every projector", () => {
  const admitted = admittedNativeCatalogues({ pluginHostComposition: PRODUCT_NATIVE_CATALOGUES });
  // `toBe` asks for the same object, so a second call with these rows must return the first
  // result.
  expect(admittedNativeCatalogues({ pluginHostComposition: PRODUCT_NATIVE_CATALOGUES })).toBe(admitted);
  // Equal sets bind both ways: a row with an unknown projector fails, and so does a projector that
  // no row uses.
  expect(new Set(admitted.output.map(({ projectorId }) => projectorId))).toEqual(
    new Set(Object.keys(PLUGIN_NATIVE_PROJECTORS)),
  );
  expect(Object.values(admittedNativeCatalogues({ pluginHostComposition: {} }))).toEqual([[], [], [], []]);
});

const again = (row: unknown) => row;
// The sidecar list ends at index 2, so path 3 lies just behind it. "toString" and "constructor"
// are names that every plain object inherits: a lookup that followed the prototype would wrongly
// find them.
test.each<[string, unknown, string]>([
  ['nativeNetworkSidecarCatalogue.3', again, 'native_network_catalogue_invalid: duplicate'],
  ['nativeNetworkProcessCatalogue.0.extractor', 'toString', 'native_network_catalogue_invalid: extractor'],
  ['nativeOutputCatalogue.0', [], 'native_output_catalogue_invalid: row'],
  ['nativeOutputCatalogue.0.operation', '1st', 'native_output_catalogue_invalid: operation'],
  ['nativeOutputCatalogue.0.coordinate', 'process.exec.other', 'native_output_catalogue_invalid: coordinate'],
  ['nativeOutputCatalogue.0.projectorId', 'constructor', 'native_output_catalogue_invalid: projectorId'],
  ['legacyCredentialPathRows.0', null, 'legacy_credential_path_row_invalid'],
  ['legacyCredentialPathRows.0.catalogs.0', 'a'.repeat(129), 'legacy_credential_path_row_invalid: catalogs'],
  ['legacyCredentialPathRows.0.relink.value', 'kept', 'legacy_credential_path_row_invalid: relink'],
])('a bad %s refuses the whole composition', (path, value, message) => {
  const owner = { pluginHostComposition: withMember(PRODUCT_NATIVE_CATALOGUES, path, value) };
  // An error object compares the whole message, where a plain string would also accept a part of
  // it.
  expect(() => admittedNativeCatalogues(owner)).toThrow(new Error(message));
});

test('a projector declares exactly the sets and counters that its nodes name, and lists the entities bound from it', () => {
  // Collects the names from the JSON text of the root, at whatever depth they stand.
  const named = (id: string, member: string) =>
    new Set(
      [...JSON.stringify(PLUGIN_NATIVE_PROJECTORS[id]?.root).matchAll(new RegExp(`"${member}":"([^"]+)"`, 'g'))].map(
        ([, name]) => name,
      ),
    );
  for (const { id, protected: sets, truncations } of Object.values(PLUGIN_NATIVE_PROJECTORS)) {
    // The id is compared along with the sets, so that a failure shows which projector it concerns.
    expect([id, named(id, 'set'), named(id, 'truncation')]).toEqual([
      id,
      new Set(Object.keys(sets)),
      new Set(truncations),
    ]);
  }
  for (const { kind, projectors } of Object.values(PLUGIN_NATIVE_ENTITY_TYPES)) {
    for (const id of projectors) expect(named(id, 'kind')).toEqual(new Set([kind]));
  }
});
