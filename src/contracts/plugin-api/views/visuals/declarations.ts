/** The rows of "contributes.visuals". */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isPortableArtifactName } from '../../packages/artifacts/inventory.ts';
import { manifestProperty } from '../../packages/manifest-reading.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { isPluginViewContractDigest } from '../ids.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS } from './limits.ts';
import { PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';

/** The id of a visual, and of a resource slot, an event or a render operation of its contract. */
export const isPluginVisualId = isPluginLocalId;

export interface PluginVisualDeclaration {
  readonly id: string;
  /** The page. */
  readonly entry: string;
  /** A JSON file of the package, pinned by the digest of its bytes. */
  readonly contract: string;
  /**
   * Only its form is checked in this module; the bytes of the file are not at hand here.
   */
  readonly contractDigest: string;
  /**
   * Counts as 1 when absent.
   */
  readonly maxInstances?: number;
}

const FIELDS = ['id', 'entry', 'contract', 'contractDigest', 'maxInstances'];

/**
 * Goes through the rows in order and returns the first fault, or null. An absent field is valid
 * and means no visuals.
 */
export function pluginVisualDeclarationIssue(rows: unknown): PluginVisualRefusal | null {
  if (rows === undefined) return null;
  if (!Array.isArray(rows)) return visualRefusal(CODES.declarationInvalid, 'visuals');
  // Comes before the loop, so a list that is too long is refused by its length without a look at
  // its rows.
  if (rows.length > LIMITS.visuals) return visualRefusal(CODES.declarationLimit, rows.length);
  const invalid = (detail: unknown) => visualRefusal(CODES.declarationInvalid, detail);
  const ids = new Set<string>();
  for (const row of rows) {
    // Read before the row is known to be a record, so that a refusal can carry the id.
    const id = manifestProperty(row, 'id') ?? '';
    if (!isRecord(row) || !hasOnlyKeys(row, FIELDS) || !isPluginVisualId(id)) return invalid(id);
    // Ids are compared only once they are well formed. Of two rows named `chart`, the second is
    // the one refused.
    if (ids.has(id)) return visualRefusal(CODES.declarationDuplicate, id);
    ids.add(id);
    const { entry, contract, contractDigest, maxInstances = 1 } = row;
    if (!isPortableArtifactName(entry) || !isPortableArtifactName(contract)) return invalid(`${id}.entry`);
    if (!isPluginViewContractDigest(contractDigest)) return invalid(`${id}.contractDigest`);
    // Zero is refused: a visual that is declared must be allowed at least one instance.
    if (!isWholeNumber(maxInstances, 1, LIMITS.maxInstances)) return invalid(`${id}.maxInstances`);
  }
  return null;
}
