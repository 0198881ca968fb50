/** Where older versions of the product's plugins kept the path of a credential file, which the person must relink. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf, text, textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { admitCatalogue, isCatalogueId } from './catalogue-rows.ts';

export interface LegacyCredentialPathRow {
  readonly packageId: string;
  /** Files of connections in the plugin's data directory. */
  readonly catalogs: readonly string[];
  readonly field: string;
  /** The member that takes its place. */
  readonly relink: { readonly key: string; readonly value: 'relink-required' };
}

const MAX_CATALOGS_PER_ROW = 8;
const CATALOG_FIELD = /^[A-Za-z]\w*$/;
const code = 'legacy_credential_path_row_invalid';

const isField = textLike(CATALOG_FIELD, 64);

function isRelink(relink: unknown): relink is LegacyCredentialPathRow['relink'] {
  const { key, value } = membersOf(relink);
  return isField(key) && value === 'relink-required';
}

export function admitLegacyCredentialPathRows(rows?: readonly unknown[]): readonly LegacyCredentialPathRow[] {
  const members = {
    packageId: isCatalogueId,
    catalogs: listOf(text(1, 128), 1, MAX_CATALOGS_PER_ROW),
    field: isField,
    relink: isRelink,
  };
  const admitted = admitCatalogue(rows, { code, notRecord: code, members: () => members, key: ['packageId', 'field'] });
  if (admitted.length === 0) return admitted;
  return freezeTree(
    admitted.map(({ catalogs, relink: { key, value }, ...row }) => ({
      ...row,
      catalogs: [...catalogs],
      relink: { key, value },
    })),
  );
}
