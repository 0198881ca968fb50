/*
 * Joins the automation of plugin configuration to the plugin authority, the windows and the
 * installation. The authority gets the means to inspect targets; the runtime takes its plans from
 * the catalogue, works on a frame of the current workspace and applies changes through the
 * authority. The shared `ports` object is filled in along the way, so the composition must already
 * have put its own `adoptDescriptors` there. A single abort signal ends frames and pauses at
 * shutdown.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginConfigChannels } from '#contracts/shared/channels/plugins/config.ts';
import { delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import { recordConfigAutomationAudit } from '../../plugin-host/config/automation/audit.ts';
import { PluginConfigAutomationComposition } from '../../plugin-host/config/automation/composition.ts';
import { PluginConfigAutomationConsentStore } from '../../plugin-host/config/automation/consent-store.ts';
import { resolveProductConfigAutomationConsentSubject } from '../../plugin-host/config/automation/consent-subject.ts';
import { createProjectAutomationContexts } from '../../plugin-host/config/automation/project-context.ts';
import { composeProjectConfigAutomationRuntime } from '../../plugin-host/config/automation/runtime.ts';
import { PluginConfigMutationCoordinator } from '../../plugin-host/config/mutations/mutation-coordinator.ts';
import { PluginConfigTargetApplier } from '../../plugin-host/config/mutations/target-applier.ts';
import type { PluginInstallation } from '../../plugin-host/manager/installation.ts';
import type { HostFeature } from '../feature.ts';
import type { ConfigPublicationFeature } from './compose-config-publication.ts';
import type { PluginConfiguration } from './compose-configuration.ts';
import type { PluginHostServices } from './feature.ts';

/** Inspects plugins' targets, changes single ones, and carries out the automations that the person has agreed to. */
export function composeConfigAutomation(
  host: PluginHostServices,
  { catalogue, gateway, parser, ports }: PluginConfiguration,
  { journal, publisher, owners }: ConfigPublicationFeature,
  installation: PluginInstallation,
): HostFeature {
  const { manager, contexts, settings, userDataDirectory } = host;
  const { authority } = manager;
  const { hostSources } = gateway;
  const automation = new PluginConfigAutomationComposition({ userDataDirectory: () => userDataDirectory });
  authority.useConfiguration({
    configAutomation: automation,
    // The automation's budget goes to the applier just when its owners could be opened. Otherwise
    // the applier is built without that field, so inspecting still works.
    createConfigMutations() {
      const answer = automation.getOwners();
      const applier = new PluginConfigTargetApplier(owners.ports, {
        configInspector: parser,
        inspectionFacts: (pluginId) => hostSources.inspectionFacts(pluginId),
        ...(answer.ok ? { automationBudget: answer.owners.budget } : {}),
      });
      const coordinator = new PluginConfigMutationCoordinator(applier, journal, owners.planner);
      return {
        inspect: (...question) => coordinator.inspect(...question),
        // Says whether this platform and build have a publisher at all, not whether a certain
        // target can be written.
        publisherAvailable: () => publisher !== null,
      };
    },
  });

  const ending = new AbortController();
  // A null frame stands for no workspace to work on: either shutdown has begun or the captured
  // context is no longer the current one. The signal is asked first, so no workspace is captured
  // after the end.
  const frame = () =>
    !ending.signal.aborted && contexts.isCapturedCurrent() ? settings.captureWorkspaceFrame() : null;
  /** By project: the person hears once of each state that an automation comes to there. */
  const told = new Set<string>();
  const runtime = composeProjectConfigAutomationRuntime(authority, host, {
    frame,
    plans: () => catalogue.automationPlans(),
    context: createProjectAutomationContexts({
      frame,
      automation: (...names) => manager.configAutomationSubject(...names),
      admittedGenerationFor: (pluginId) => authority.admittedGenerationFor(pluginId),
      catalogue,
      sources: hostSources,
    }),
    semantic: (pluginId) => ({
      inspect: async (localIds) => manager.inspectConfigTargets(pluginId, localIds),
      // The manifest is fetched at the time of applying, so the change is judged by what is
      // admitted then, not when the plan was made.
      async apply({ subject, requests }, idempotencyKey) {
        const manifest = manager.admittedManifest(pluginId);
        return authority.applyConfigTargetsInternal(pluginId, manifest, subject, requests, idempotencyKey);
      },
    }),
    audit: { commit: (entry) => recordConfigAutomationAudit(entry, host.diagnostics) },
    notify: {
      show({ key, automationId, outcome, reason }) {
        const page = contexts.sender();
        // The null character keeps the two parts apart: workspace `a` with key `bc` and workspace
        // `ab` with key `c` would otherwise both give `abc`.
        const shown = `${settings.activeWorkspace}\0${key}`;
        // Nothing new in the file is no news.
        if (outcome === 'unchanged' || !page || page.destroyed || told.has(shown)) return;
        // Marked after the checks above, so a notice that found no living page is not taken as
        // told and may still be shown later.
        told.add(shown);
        const recipes = catalogue.automationPlans().map(({ recipe }) => recipe);
        // An automation that has left the catalogue since then yields no targets, and the notice
        // goes out with an empty list of labels.
        const targets = recipes.find(({ id }) => id === automationId)?.targets ?? [];
        sendEvent(page, pluginConfigChannels.onPluginConfigAutomationNotice, {
          targets: targets.map(({ label }) => label),
          outcome,
          ...(reason === undefined ? {} : { reason }),
        });
      },
    },
    // The shutdown signal cuts the wait short. The rejection is swallowed, so the runtime goes on
    // as after a full pause and then finds a null frame.
    pause: (milliseconds) => delay(systemClock, milliseconds, ending.signal).catch(() => {}),
  });
  ports.resolveAutomationSubject = resolveProductConfigAutomationConsentSubject;
  ports.driveAutomation = () => runtime.drive();
  // The earlier function is taken out before its place is filled again; calling it through `ports`
  // inside the new one would recurse without end.
  const { adoptDescriptors } = ports;
  ports.adoptDescriptors = async (sources) => {
    const known = catalogue.digest();
    const adoption = await adoptDescriptors(sources);
    // The windows have opened their projects before anybody knew of automations.
    if (catalogue.digest() !== known) {
      // Each announcement runs in the context of its own window, since the call takes no page and
      // would otherwise not know which project is meant. An unchanged digest skips this, so
      // adopting the same descriptors again causes no new round.
      for (const { page } of host.registry.list()) contexts.run(page, () => host.plugins.announceGatewayProject());
    }
    return adoption;
  };
  ports.forgetAutomations = (installationId) => {
    const answer = automation.getOwners();
    if (!answer.ok || answer.owners.consent.uninstall(installationId)) return;
    host.reportFailure({
      ownerId: 'main:plugins:config-automation',
      operationId: 'plugin.uninstall',
      code: 'config_automation_consent_kept',
      message: 'The decisions on a removed plugin’s automations could not be forgotten',
      error: new Error('config_automation_consent_kept'),
    });
  };
  const consents = new PluginConfigAutomationConsentStore(userDataDirectory);
  installation.usePorts({
    automations() {
      const read = consents.transaction((entries) => ({ value: entries }));
      // Throws instead of returning an empty list, which would look as if the person had agreed to
      // nothing.
      if (!read.ok) throw new Error('config_automation_consents_unreadable');
      return read.value;
    },
  });
  // Aborting ends a running pause at once and makes each later frame null, which stops further
  // work without waiting for it.
  return { shutdown: { lifecycle: () => ending.abort() } };
}
