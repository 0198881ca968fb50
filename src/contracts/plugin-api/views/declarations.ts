/**
 * The views and side panels of a manifest, as every other part reads them. Malformed rows and members are left out.
 * Callers compare the answers by their JSON text, so the order of the members is fixed.
 */
import type { LocalizedText } from '../../shared/i18n/localized-text.ts';
import { isLocalizedText } from '../contracts/localized-text.ts';
import { pluginValueSchemaRefUse } from '../contracts/value-matching.ts';
import { isPluginValueSchema, pluginValueSchemaIssue, type PluginValueSchema } from '../contracts/value-schema.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import {
  manifestContribution,
  manifestProperty,
  manifestRows,
  type PluginManifestRecord,
} from '../packages/manifest-reading.ts';
import { isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { oneOf, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isPluginDocumentSlots, type PluginDocumentSlot } from './documents/slots.ts';
import { isPluginViewTemplateId } from './ids.ts';

export const isPluginViewSurface = oneOf('tab', 'panel', 'dialog');
export const isPluginViewInstances = oneOf('single', 'multiple');
export const MAX_PLUGIN_VIEW_RESTORE_SCHEMA_VERSION = 1_000_000;

export interface PluginDeclaredView {
  readonly id: string;
  readonly title: LocalizedText;
  readonly surface: Tested<typeof isPluginViewSurface>;
  readonly instances: Tested<typeof isPluginViewInstances>;
  readonly paramsSchema?: PluginValueSchema;
  /** Of a tab. */
  readonly maxInstances?: number;
  /** Of a tab. */
  readonly documentSlots?: readonly PluginDocumentSlot[];
  readonly icon?: string;
  /** Of a panel: prepare it in idle time. */
  readonly prewarm?: boolean;
  /** Of a tab; with its version or not at all. */
  readonly restoreSchema?: PluginValueSchema;
  readonly restoreSchemaVersion?: number;
  /** Of a dialog. */
  readonly resultSchema?: PluginValueSchema;
}

/** A row of "contributes.views". */
export type PluginViewDeclaration = Omit<PluginDeclaredView, 'instances'> &
  Partial<Pick<PluginDeclaredView, 'instances'>>;

export interface PluginDeclaredPanel {
  readonly id: string;
  readonly title: LocalizedText;
  readonly icon: string;
  readonly prewarm?: boolean;
}

export function pluginDeclaredViews(manifest: unknown): PluginDeclaredView[] {
  return manifestRows(manifestContribution(manifest, 'views')).flatMap((row) => declaredView(row) ?? []);
}

function declaredView(row: PluginManifestRecord): PluginDeclaredView | null {
  const { id, title, surface, instances, paramsSchema, maxInstances, documentSlots, icon, prewarm } = row;
  const { restoreSchema, restoreSchemaVersion, resultSchema } = row;
  if (!isPluginViewTemplateId(id) || !isLocalizedText(title) || !isPluginViewSurface(surface)) return null;
  const isTab = surface === 'tab';
  return {
    id,
    title,
    surface,
    instances: isPluginViewInstances(instances) ? instances : 'single',
    ...(isPluginValueSchema(paramsSchema) && { paramsSchema }),
    ...(isTab && isWholeNumber(maxInstances, Number.MIN_SAFE_INTEGER) && { maxInstances }),
    ...(isTab && isPluginDocumentSlots(documentSlots) && { documentSlots: documentSlots.map(copySlot) }),
    ...(typeof icon === 'string' && icon !== '' && { icon }),
    ...(surface === 'panel' && typeof prewarm === 'boolean' && { prewarm }),
    ...(isTab &&
      isWholeNumber(restoreSchemaVersion, 1) &&
      isPluginValueSchema(restoreSchema) && { restoreSchema, restoreSchemaVersion }),
    ...(surface === 'dialog' && isPluginValueSchema(resultSchema) && { resultSchema }),
  };
}

function copySlot({ id, languages, defaultLanguage, maxBytes, dirty, recovery }: PluginDocumentSlot) {
  return { id, languages: [...languages], defaultLanguage, maxBytes, dirty, recovery };
}

/** The side panel rows as they are, then the panel views that have an icon and an id of their own. */
export function pluginDeclaredPanels(manifest: unknown): PluginDeclaredPanel[] {
  const panels: PluginDeclaredPanel[] = manifestRows(manifestContribution(manifest, 'sidePanels')).filter(isPanel);
  const taken = new Set(panels.map(({ id }) => id));
  for (const { id, title, surface, icon, prewarm } of pluginDeclaredViews(manifest)) {
    if (surface !== 'panel' || icon === undefined || taken.has(id)) continue;
    taken.add(id);
    panels.push({ id, title, icon, ...(prewarm !== undefined && { prewarm }) });
  }
  return panels;
}

function isPanel(row: PluginManifestRecord): row is PluginManifestRecord & PluginDeclaredPanel {
  return typeof row['id'] === 'string' && isLocalizedText(row['title']) && typeof row['icon'] === 'string';
}

/** What is wrong with the restore and result schemas of one view. */
export function viewStateDeclarationIssue(view: unknown): PluginManifestIssue | null {
  const reason = restoreReason(view) ?? resultReason(view);
  return reason === null ? null : manifestIssue('viewStateSchema', { id: manifestProperty(view, 'id'), reason });
}

function restoreReason(view: unknown): string | null {
  const schema = manifestProperty(view, 'restoreSchema');
  const version = manifestProperty(view, 'restoreSchemaVersion');
  if (schema === undefined && version === undefined) return null;
  if (manifestProperty(view, 'surface') !== 'tab') return 'only a tab declares restore state';
  if (schema === undefined || version === undefined) {
    return 'restoreSchema and restoreSchemaVersion are declared together';
  }
  if (!isWholeNumber(version, 1, MAX_PLUGIN_VIEW_RESTORE_SCHEMA_VERSION)) {
    return 'restoreSchemaVersion is a positive integer';
  }
  return stateSchemaReason('restoreSchema', schema);
}

function resultReason(view: unknown): string | null {
  const schema = manifestProperty(view, 'resultSchema');
  if (schema === undefined) return null;
  if (manifestProperty(view, 'surface') !== 'dialog') return 'only a dialog declares resultSchema';
  return stateSchemaReason('resultSchema', schema);
}

/** State is refused when it holds a ref, so a schema that asks for one could never be met. */
function stateSchemaReason(field: string, schema: unknown): string | null {
  const issue = pluginValueSchemaIssue(schema);
  if (issue) return `${field} ${issue}`;
  return pluginValueSchemaRefUse(schema).size > 0 ? `${field} admits a ref, which view state may not hold` : null;
}
