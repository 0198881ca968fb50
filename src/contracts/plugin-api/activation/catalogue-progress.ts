/** The host tells a window of each plugin with panels before the whole catalogue is ready, so that docks fill early. */
import type { LocalizedText } from '../../shared/i18n/localized-text.ts';
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginId, PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { isLocalizedText } from '../contracts/localized-text.ts';
import { MAX_PLUGIN_VIEWS } from '../packages/limits.ts';
import { pluginIconIssue } from '../views/icons.ts';
import { isIdentifier, isRecord, isString } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from './limits.ts';

/** A UUID that the window minted. */
export const isPluginCatalogueRequestId = textLike(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 36);

/** No longer than the manifest that it came from could be. */
export function boundedCatalogueText(value: unknown): value is LocalizedText {
  // A plain string has one length to bound. A record has many members, so the lines below add them
  // up, or many short ones could pass the limit together.
  if (!isRecord(value)) return isString(value, PLUGIN_MANIFEST_MAX_BYTES) && isLocalizedText(value);
  // Keys count as well as values: { en: 'Notes' } comes to 2 + 5 = 7. A value that is no string
  // counts as Infinity, which pushes the sum over any limit and refuses the record.
  const lengths = Object.entries(value).flatMap((member) =>
    member.map((part) => (typeof part === 'string' ? part.length : Infinity)),
  );
  // This sum is in UTF-16 units, not in bytes. The byte limit is tested once, on the whole event.
  return lengths.reduce((sum, length) => sum + length, 0) <= PLUGIN_MANIFEST_MAX_BYTES && isLocalizedText(value);
}

const isPanel = shape({
  id: isIdentifier,
  title: boundedCatalogueText,
  icon: having(text(0, PLUGIN_MANIFEST_MAX_BYTES), (icon) => pluginIconIssue(icon) === null),
});

/**
 * The last test measures the event as it is sent, since fields that each keep their own limit can
 * still be too much together, and 600,000 letters "ж" take 1,200,000 bytes. A plugin's panels may
 * be an empty list, but no two may share an id.
 */
export const isPluginCatalogueProgress = having(
  shape({
    requestId: isPluginCatalogueRequestId,
    sequence: wholeNumber(1, PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests),
    entry: shape({
      id: isPluginId,
      name: boundedCatalogueText,
      panels: distinct(listOf(isPanel, 0, MAX_PLUGIN_VIEWS), ({ id }) => id),
    }),
  }),
  (event) => utf8Length(JSON.stringify(event)) <= PLUGIN_MANIFEST_MAX_BYTES,
);
export type PluginCatalogueProgress = Tested<typeof isPluginCatalogueProgress>;
