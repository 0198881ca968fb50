/** How the capacity view names and draws a process and a diagnostic. */
import type {
  PluginContainerCapacityDiagnostic,
  PluginContainerCapacityRow,
  PluginContainerState,
} from '#contracts/plugin-api/workers/container-reports.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { badge, collapsible, type Tone } from './parts.ts';

export type PluginNames = (pluginId: string) => string;

/**
 * The record type demands a tone for each state, so a state added to the contract does not compile
 * until it has one here.
 */
const TONES: Readonly<Record<PluginContainerState, Tone>> = {
  starting: 'v-info',
  warming: 'v-info',
  ok: 'v-ok',
  shedding: 'v-warn',
  unresponsive: 'v-err',
};
const NO_FIGURE = '—';

function nameIn(
  domain: PluginContainerCapacityRow['domain'],
  pluginIds: readonly string[],
  nameOf: PluginNames,
): string {
  if (domain === 'product') return t('plugins.capacityProduct');
  // An empty list joins to an empty string, and the general text takes over.
  return pluginIds.map(nameOf).join(', ') || t('plugins.capacityUnnamed');
}

export function containerName(
  { domain, plugins, thisWindow }: PluginContainerCapacityRow,
  nameOf: PluginNames,
): string {
  const name = nameIn(
    domain,
    plugins.map(({ pluginId }) => pluginId),
    nameOf,
  );
  // The name itself stays the same for a process of another window; it is only placed inside a
  // text that says so.
  return thisWindow ? name : t('plugins.capacityOtherWindow', { name });
}

export function renderProcessRow(
  row: PluginContainerCapacityRow,
  nameOf: PluginNames,
  open: boolean,
  stop: HTMLElement,
): HTMLElement {
  const { containerId, pid, cpuPercent, memoryMiB, state, plugins } = row;
  const members = plugins.map(({ pluginId, holds }) => {
    // The same hold listed twice is named once. A plugin without holds is shown as idle.
    const held = [...new Set(holds)].map((hold) => t(`plugins.capacityHold.${hold}`)).join(', ');
    return element('li', {}, nameOf(pluginId), element('small', {}, held || t('plugins.capacityIdle')));
  });
  // Null means that there is no figure and gives a dash, whereas 0 is shown as a number. Their
  // order must follow the Pid, Cpu and Memory headings in the view.
  const figures = [
    pid === null ? NO_FIGURE : String(pid),
    cpuPercent === null ? NO_FIGURE : `${cpuPercent.toLocaleString(currentLanguage(), { maximumFractionDigits: 1 })}%`,
    memoryMiB === null ? NO_FIGURE : t('plugins.capacityMebibytes', { size: Math.round(memoryMiB) }),
  ];
  const list = element('ul', { class: 'plugin-capacity-members' }, ...members);
  // The view reads `data-container-details` back from open rows before it redraws, so this
  // attribute must keep the container id.
  return element(
    'tr',
    {},
    element('td', {}, collapsible(containerName(row, nameOf), { open, 'data-container-details': containerId }, list)),
    ...figures.map((figure) => element('td', { class: 'v-num' }, figure)),
    element('td', {}, badge(t(`plugins.capacityState.${state}`), TONES[state])),
    element('td', {}, stop),
  );
}

/**
 * Here `plugins` holds plain ids, not objects as in a process row. The title turns them into
 * names, while the last line prints the ids as they are.
 */
export function renderDiagnostic(diagnostic: PluginContainerCapacityDiagnostic, nameOf: PluginNames): HTMLElement {
  const { at, code, domain, plugins, message } = diagnostic;
  return element(
    'div',
    { class: 'v-card v-warn', 'data-container-diagnostic': code, 'data-container-diagnostic-domain': domain },
    element(
      'div',
      { class: 'v-card-head' },
      element('span', { class: 'plugin-meta' }, new Date(at).toLocaleTimeString(currentLanguage())),
      element('span', { class: 'v-card-title' }, nameIn(domain, plugins, nameOf)),
    ),
    element('p', { class: 'plugin-description' }, message),
    element('p', { class: 'v-hint' }, t('plugins.capacityAffected', { plugins: plugins.join(', ') })),
  );
}
