/** Which plugin reads and writes the notebooks of each file extension. */
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { manifestContribution, manifestRows, manifestValues } from '../manifest-reading.ts';
import { isPluginNotebookExtension, isPluginNotebookType, type PluginNotebookDeclaration } from './file-types.ts';

export interface PluginNotebookClaim {
  readonly pluginId: string;
  readonly type: string;
  readonly extension: string;
}

export interface PluginNotebookSelection {
  readonly selected: readonly PluginNotebookClaim[];
  /** Each loss as it happened, with the winner of that moment. */
  readonly refused: readonly (PluginNotebookClaim & { readonly winnerId: string })[];
}

export function pluginDeclaredNotebooks(manifest: unknown): PluginNotebookDeclaration[] {
  return manifestRows(manifestContribution(manifest, 'notebooks')).flatMap(({ type, extensions: written }) => {
    const extensions = manifestValues(written).filter(isPluginNotebookExtension);
    return isPluginNotebookType(type) && extensions.length > 0 ? [freezeTree({ type, extensions })] : [];
  });
}

/** Of two claims the plugin whose id sorts first wins, whatever the order of the entries. */
export function selectPluginNotebookSerializers(
  entries: readonly { readonly pluginId: string; readonly manifest: unknown }[],
): PluginNotebookSelection {
  const claims = entries.flatMap(({ pluginId, manifest }) =>
    pluginDeclaredNotebooks(manifest).flatMap(({ type, extensions }) =>
      extensions.map((extension) => ({ pluginId, type, extension })),
    ),
  );
  const owners = new Map<string, PluginNotebookClaim>();
  const refused: PluginNotebookSelection['refused'][number][] = [];
  for (const claim of claims) {
    const held = owners.get(claim.extension);
    const [winner, loser] = held && held.pluginId.localeCompare(claim.pluginId) <= 0 ? [held, claim] : [claim, held];
    owners.set(claim.extension, winner);
    if (loser) refused.push({ ...loser, winnerId: winner.pluginId });
  }
  return freezeTree({ selected: [...owners.values()], refused });
}
