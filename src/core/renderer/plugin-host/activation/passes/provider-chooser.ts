/*
 * Turns a held activation into a question and carries the answer through. The candidates are
 * labelled from the plugin list, the person picks one, and the choice is stored either by the
 * native chooser or in the window's selection journal. Enabled plugins are then synchronised and
 * the held action is repeated. After the list, after the pick and before the repeat, the
 * generation must still be live, or the method ends quietly.
 */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { PluginHostPorts } from '../../feature.ts';
import type { PluginHostInternals } from '../../internals.ts';
import type { PluginFailureReporter } from '../../workers/runtime/contract.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';

export interface ServiceProviderChooserPorts {
  readonly lifecycle: Pick<PluginLifecycleCoordinator, 'currentGeneration' | 'isLive'>;
  readonly internals: Pick<PluginHostInternals, 'pick' | 'notify'>;
  readonly selections: Pick<PluginServiceSelectionJournal, 'choose' | 'settled'>;
  readonly reportFailure: PluginFailureReporter;
  list(): Promise<readonly PluginPackageEntry[]>;
  chooseNative(): PluginHostPorts['chooseNative'];
  syncEnabled(): Promise<void>;
}

/** Asks the person which plugin should serve a requirement for which a consumer is held. */
export class ServiceProviderChooser {
  readonly #ports: ServiceProviderChooserPorts;
  readonly #open = new Set<string>();

  constructor(ports: ServiceProviderChooserPorts) {
    this.#ports = ports;
  }

  /** `resume` repeats the action that was held. Never fails. */
  async choose(pluginId: string, { service, selection }: PluginActivationHold, resume: () => unknown): Promise<void> {
    if (!selection) return;
    const ports = this.#ports;
    const { lifecycle, internals, selections } = ports;
    const { consumerId: consumer, requirementId: id, digest, revision, candidates } = selection;
    // The separator keeps pairs apart that would otherwise join alike: `ab` with `c` and `a` with
    // `bc` give different keys. While a key is open, another request for the same consumer and
    // requirement returns without asking and without running its `resume`.
    const key = `${consumer}\0${id}`;
    if (this.#open.has(key)) return;
    this.#open.add(key);
    const generation = lifecycle.currentGeneration;
    try {
      const entries = await ports.list();
      if (!lifecycle.isLive(generation)) return;
      const options = candidates.map(({ pluginId: provider, coordinate }) => {
        // A candidate without a listed manifest name is shown by its plugin id.
        const name = entries.find((entry) => entry.id === provider)?.manifest?.name;
        return { value: coordinate, label: name ? resolveLocalizedText(name) : provider, hint: coordinate };
      });
      const chosen = await internals.pick(t('plugins.chooseServiceProvider', { service }), options);
      // Null means that nothing was picked: no choice is stored and the held action is not
      // repeated.
      if (chosen === null || !lifecycle.isLive(generation)) return;
      const chooseNative = ports.chooseNative();
      if (chooseNative) {
        // The revision seen when the activation was held goes along with the choice on both paths,
        // not one read after the person answered.
        await chooseNative(consumer, id, chosen, revision);
      } else {
        selections.choose({ consumer, id, digest, mode: 'user' }, chosen, null, revision);
        // Waits for the journal to settle this selection, so that the synchronisation below
        // follows it.
        await selections.settled('service', consumer, id);
      }
      await ports.syncEnabled();
    } catch (error) {
      internals.notify(t('plugins.serviceSelectionStale'), true);
      const message = 'Service provider selection failed';
      ports.reportFailure(pluginId, 'service.selection.choose', 'service_selection_stale', message, error);
      return;
    } finally {
      this.#open.delete(key);
    }
    // Runs after `finally` has freed the key, so if the repeated action is held again, the same
    // question can be asked anew.
    if (lifecycle.isLive(generation)) await resume();
  }
}
