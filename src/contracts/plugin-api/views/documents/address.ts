/** Which buffer: one slot of one tab, of one installation in one project. */
import { isContributionId } from '../../contracts/identity.ts';
import { isNonEmptyString } from '../../workers/argument-primitives/primitives.ts';
import { isPluginViewRecordId } from '../ids.ts';
import { MAX_PLUGIN_DOCUMENT_NAME_LENGTH } from './limits.ts';

export const ADDRESS_FIELDS = Object.freeze(['installationId', 'projectSessionId', 'viewRecordId', 'slotId'] as const);

export interface PluginDocumentAddress {
  /** The installation's view tag, not its id. */
  readonly installationId: string;
  readonly projectSessionId: string;
  readonly viewRecordId: string;
  readonly slotId: string;
}

/** Other members are not looked at, so a buffer and a recovery record are addresses too. */
export function pluginDocumentAddressIssue(address: unknown): string | null {
  if (typeof address !== 'object' || address === null) return 'an address is four names in an object';
  const names: Partial<Record<keyof PluginDocumentAddress, unknown>> = address;
  const unnamed = ADDRESS_FIELDS.find((field) => !isNonEmptyString(names[field], MAX_PLUGIN_DOCUMENT_NAME_LENGTH));
  if (unnamed) return `${unnamed} is not a name`;
  if (!isPluginViewRecordId(names.viewRecordId)) return 'viewRecordId is not a durable view record id';
  return isContributionId(names.slotId) ? null : 'slotId is not a declared contribution id';
}

/** The four names alone, in the order in which buffers and records carry them. */
export function pluginDocumentAddressOf(holder: PluginDocumentAddress): PluginDocumentAddress {
  const { installationId, projectSessionId, viewRecordId, slotId } = holder;
  return { installationId, projectSessionId, viewRecordId, slotId };
}

/** Equal for two addresses exactly when their four names are. */
export function pluginDocumentBufferKey(address: PluginDocumentAddress): string {
  return JSON.stringify(ADDRESS_FIELDS.map((field) => address[field]));
}
