import { visiblePluginSettings } from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { isPluginActivationCandidate } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../kit/element.ts';
import type { SettingsSection } from '../contract.ts';
import { redraw } from '../redraw.ts';
import type { PluginSettingOrigins, PluginSettingsSource, PluginSettingStore } from './contract.ts';
import { markPluginSettingOrigins, renderPluginSettingRows } from './plugin-setting-rows.ts';

interface ListedPlugin {
  readonly id: string;
  readonly name: string;
  readonly manifest: PluginManifest;
  readonly origins: PluginSettingOrigins;
}

/** What the drawings of one screen share. */
interface Drawings {
  /** Grows when a drawing is left: its late answers are dropped. */
  generation: number;
  listed?: readonly ListedPlugin[] | undefined;
}

/** The section with the settings that the running plugins declare. */
export function pluginSettingsSection(source: PluginSettingsSource): SettingsSection {
  const drawings: Drawings = { generation: 0 };
  return {
    id: 'plugins',
    title: 'settings.sectionPlugins',
    render: (form, parent) =>
      void renderPluginSettingsSection(source, parent, () => form.rowsChanged(parent), form.notify, drawings),
    leave: () => void (drawings.generation += 1),
  };
}

/**
 * Lists the plugins and fills the section. Every change of a value draws the screen anew, so the last listing stands in
 * until the new one has come: focus and scroll position stay, and nothing flickers.
 */
export async function renderPluginSettingsSection(
  source: PluginSettingsSource,
  parent: HTMLElement,
  ready: () => void,
  notify: (message: string, isError: boolean) => void,
  drawings: Drawings = { generation: 0 },
): Promise<void> {
  const { generation, listed: before } = drawings;
  parent.replaceChildren(...(before ? rowsOf(source, before) : [hint('settings.pluginSettingsLoading')]));
  try {
    const listed = await listPlugins(source);
    if (generation !== drawings.generation) return;
    drawings.listed = listed;
    redraw(parent, '.settings-row', () => {
      // A field in which the person has begun to type is not replaced by its like.
      if (JSON.stringify(listed) !== JSON.stringify(before)) parent.replaceChildren(...rowsOf(source, listed));
      ready();
    });
  } catch (error) {
    if (generation !== drawings.generation) return;
    drawings.listed = undefined;
    parent.replaceChildren(hint('settings.pluginSettingsUnavailable'));
    notify(failureText(error), true);
  }
}

async function listPlugins(source: PluginSettingsSource): Promise<ListedPlugin[]> {
  const plugins = (await source.list()).flatMap((entry) => {
    const { id, manifest, enabled } = entry;
    if (!manifest || !enabled || !isPluginActivationCandidate(entry)) return [];
    if (visiblePluginSettings(manifest).length === 0) return [];
    return [{ id, manifest, name: resolveLocalizedText(manifest.name) || id }];
  });
  const listed: ListedPlugin[] = [];
  for (const plugin of plugins.toSorted((one, other) => one.name.localeCompare(other.name, currentLanguage()))) {
    listed.push({ ...plugin, origins: await originsOf(source, plugin.id) });
  }
  return listed;
}

function originsOf(source: PluginSettingsSource, id: string): Promise<PluginSettingOrigins> {
  return source.origins(id).catch((error: unknown) => {
    console.error(`[settings] the origins of the settings of ${id} are not known:`, error);
    return {};
  });
}

function rowsOf(source: PluginSettingsSource, plugins: readonly ListedPlugin[]): HTMLElement[] {
  if (plugins.length === 0) return [hint('settings.pluginSettingsEmpty')];
  return plugins.flatMap(({ id, name, manifest, origins }) => {
    const store: PluginSettingStore = {
      getSetting: (...values) => source.getSetting(...values),
      setSetting(...values) {
        source.setSetting(...values);
        // The value has moved to its own layer. The controls stay: the person may be on the way to the next one.
        void originsOf(source, id).then((now) => markPluginSettingOrigins(rows, manifest, now));
      },
    };
    const rows = renderPluginSettingRows(store, id, manifest, origins);
    return [element('h3', { class: 'settings-subsection' }, name), ...rows];
  });
}

function hint(key: MessageKey): HTMLElement {
  return element('p', { class: 'settings-hint' }, t(key));
}
