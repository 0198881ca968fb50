/** The admission of "contributes.views" and "contributes.sidePanels". What their readers would drop is refused here. */
import { isContributionId } from '../../contracts/identity.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { pluginValueSchemaIssue } from '../../contracts/value-schema.ts';
import { isPluginViewInstances, isPluginViewSurface, viewStateDeclarationIssue } from '../../views/declarations.ts';
import { pluginDocumentSlotsIssue } from '../../views/documents/slots.ts';
import { pluginIconIssue } from '../../views/icons.ts';
import { isPluginViewTemplateId } from '../../views/ids.ts';
import { isBoolean, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import type { PluginManifestRecord } from '../manifest-reading.ts';
import { isRepeat, optionalListIssue } from './rows.ts';

/** Declarations of each kind. How many views may be open is bounded in the window. */
const MAX_DECLARED_VIEWS = 64;

/**
 * Also spread into VIEW_FIELDS, so a name added here is admitted on views as well as on side
 * panels.
 */
const PANEL_FIELDS = ['id', 'title', 'icon', 'prewarm'];
const VIEW_FIELDS = [
  ...PANEL_FIELDS,
  'surface',
  'instances',
  'paramsSchema',
  'maxInstances',
  'documentSlots',
  'restoreSchema',
  'restoreSchemaVersion',
  'resultSchema',
];
/**
 * Fields that make sense on one surface alone, each with that surface. A field missing from this
 * table is not tied to a surface by placementIssue.
 */
const SURFACE_OF_FIELD = { maxInstances: 'tab', documentSlots: 'tab', prewarm: 'panel' };

/**
 * The id is settled first because the later issues name the view by it. The checks then run in a
 * chain of "??", so the first one to return an issue ends the row and the others are not run.
 */
export function pluginViewContributionIssue(views: unknown): PluginManifestIssue | null {
  const ids = new Set<string>();
  return optionalListIssue(views, { invalid: 'viewsArray', tooLong: 'viewsLimit', max: MAX_DECLARED_VIEWS }, (view) => {
    if (!isRecord(view) || !isPluginViewTemplateId(view['id'])) return manifestIssue('viewId');
    const { id } = view;
    if (isRepeat(ids, id)) return manifestIssue('viewDuplicate', { id });
    return (
      unknownFieldIssue(view, VIEW_FIELDS, 'contributes.views[]') ??
      placementIssue(view) ??
      contentIssue(view) ??
      viewStateDeclarationIssue(view)
    );
  });
}

/**
 * Title, surface and instances are tested in that order, and the surface must be known to be valid
 * before the fields that depend on it are compared with it.
 */
function placementIssue(view: PluginManifestRecord): PluginManifestIssue | null {
  const { id, title, surface, instances, maxInstances, prewarm, icon } = view;
  if (!isLocalizedText(title)) return manifestIssue('viewTitle', { id });
  if (!isPluginViewSurface(surface)) return manifestIssue('viewSurface', { id });
  if (instances !== undefined && !isPluginViewInstances(instances)) return manifestIssue('viewInstances', { id });
  // Only undefined counts as absent, so "prewarm: false" on a tab is refused just as true would
  // be. A panel with "maxInstances: 4" gets viewSurfaceField with field "maxInstances" and surface
  // "tab", whatever the number is.
  for (const [field, owner] of Object.entries(SURFACE_OF_FIELD)) {
    if (view[field] === undefined || surface === owner) continue;
    return manifestIssue('viewSurfaceField', { id, field, surface: owner });
  }
  // Reached with a value only for a tab, since the loop above has turned away every other surface
  // that sets it.
  if (maxInstances !== undefined && !isWholeNumber(maxInstances, 1)) return manifestIssue('viewMaxInstances', { id });
  if (prewarm !== undefined && !isBoolean(prewarm)) return manifestIssue('panelPrewarm', { id });
  return icon === undefined ? null : pluginIconIssue(icon);
}

/**
 * Slots are handed over even when undefined, so accepting their absence is left to
 * pluginDocumentSlotsIssue. A bad paramsSchema is reported under the viewStateSchema key, with the
 * field's name put before the reason to tell it from other schemas.
 */
function contentIssue({ id, paramsSchema, documentSlots }: PluginManifestRecord): PluginManifestIssue | null {
  const schemaReason = paramsSchema === undefined ? null : pluginValueSchemaIssue(paramsSchema);
  if (schemaReason) return manifestIssue('viewStateSchema', { id, reason: `paramsSchema ${schemaReason}` });
  const reason = pluginDocumentSlotsIssue(documentSlots);
  return reason ? manifestIssue('viewDocumentSlots', { id, reason }) : null;
}

/** Adds each panel's id to `chromeIds`. */
export function pluginSidePanelContributionIssue(panels: unknown, chromeIds: Set<string>): PluginManifestIssue | null {
  // The limit is the one for views, but the two lists are counted apart.
  const rule = { invalid: 'sidePanelsArray', tooLong: 'sidePanelsLimit', max: MAX_DECLARED_VIEWS } as const;
  return optionalListIssue(panels, rule, (panel) => {
    if (!isRecord(panel) || !isContributionId(panel['id'])) return manifestIssue('sidePanelId');
    const { id, title, icon, prewarm } = panel;
    // The set belongs to the caller, so an id that is already in it before the first panel is
    // refused as a duplicate too. The id is recorded before the title is tested, and so stays in
    // the set even if this panel is then refused.
    if (isRepeat(chromeIds, id)) return manifestIssue('sidePanelDuplicate', { id });
    if (!isLocalizedText(title)) return manifestIssue('sidePanelTitle', { id });
    if (prewarm !== undefined && !isBoolean(prewarm)) return manifestIssue('panelPrewarm', { id });
    // Unknown fields come last here, while a view is tested for them straight after its id: a
    // panel with both a bad title and a stray field reports the title.
    return unknownFieldIssue(panel, PANEL_FIELDS, 'contributes.sidePanels[]') ?? pluginIconIssue(icon);
  });
}
