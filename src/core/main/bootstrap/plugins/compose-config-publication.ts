/*
 * Builds the whole way by which a change reaches another tool's configuration file: journal,
 * recovery store, native publisher, text publication and the editor for protected documents.
 * Plugins' changes and the person's own saves share one publication, so both go through the same
 * journal and the same store for recovery. Where there is no native publisher, the parts that
 * write are left out or replaced by an unavailable one, while journal, recovery and documents are
 * still made. The authority, the shared `ports` and the host receive the finished parts, and
 * recovery runs once the host has started.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginConfigChannels } from '#contracts/shared/channels/plugins/config.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { transactMachineSecrets } from '../../settings/secrets/secrets-file.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';
import {
  protectedConfigSaveOwner,
  unavailableDisplacedImagePublisher,
} from '../../plugin-host/config/catalog/target-ports.ts';
import { PluginConfigProtectedDocumentRegistry } from '../../plugin-host/config/documents/document-registry.ts';
import { PluginConfigProtectedDraftStore } from '../../plugin-host/config/documents/draft-store.ts';
import {
  type ProtectedConfigPresenter,
  PluginConfigProtectedEditorService,
} from '../../plugin-host/config/documents/editor-service.ts';
import { createProtectedSavePublisher } from '../../plugin-host/config/documents/save-publisher.ts';
import { PluginConfigApplyManyCoordinator } from '../../plugin-host/config/publication/apply-many-coordinator.ts';
import { PluginConfigApplySurface } from '../../plugin-host/config/publication/apply-surface.ts';
import { PluginConfigMutationJournal } from '../../plugin-host/config/publication/journal/mutation-journal.ts';
import { createPluginConfigMutationJournalStore } from '../../plugin-host/config/publication/journal/store.ts';
import { createNativePluginConfigApplyManyPorts } from '../../plugin-host/config/publication/native/apply-many-ports.ts';
import {
  defaultConfigFilePublisher,
  type PluginConfigFilePublisher,
} from '../../plugin-host/config/publication/native/publisher.ts';
import { OwnedFilesLedger } from '../../plugin-host/config/publication/staging/ledger.ts';
import {
  createPluginConfigApplyManyPreparationPorts,
  createSignedConfigOwners,
} from '../../plugin-host/config/publication/staging/preparation.ts';
import { createTextPublication } from '../../plugin-host/config/publication/text-publication.ts';
import { createConfigTextPublisher } from '../../plugin-host/config/publication/text-publisher.ts';
import type { ConfigApplyPresenter } from '../../plugin-host/config/publication/window-presenters.ts';
import { PluginConfigRecoveryComposition } from '../../plugin-host/config/recovery/recovery-composition.ts';
import { askForConfigRecovery } from '../../plugin-host/config/recovery/recovery-question.ts';
import { PluginConfigRecovery } from '../../plugin-host/config/recovery/recovery-service.ts';
import {
  type PluginConfigRecoveryStore,
  RECOVERY_STORE_DIRECTORY,
} from '../../plugin-host/config/recovery/recovery-store.ts';
import { reportMainPluginConfigStartupRecovery } from '../../plugin-host/config/recovery/startup-report.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginConfiguration } from './compose-configuration.ts';
import type { PluginHostServices } from './feature.ts';

/** What the applier and the automations build on. */
export interface ConfigPublicationFeature extends HostFeature {
  readonly journal: PluginConfigMutationJournal;
  /** Null on a platform without an atomic exchange, and without a build. */
  readonly publisher: PluginConfigFilePublisher | null;
  /**
   * Also blocks targets: the owners ask it before a change, so the automations must use this
   * instance and not make their own.
   */
  readonly recovery: PluginConfigRecovery;
  readonly owners: ReturnType<typeof createSignedConfigOwners>;
}

const DRAFTS_DIRECTORY = 'plugin-config-drafts';

/**
 * What the authority passes along as an untyped owner; the protected editor casts it back to reach
 * the page.
 */
interface PageOwner {
  readonly page: Page;
  readonly ownerId: string;
}

/**
 * A key that the catalogue does not know is shown as it stands, so a question never has an empty
 * label.
 */
const bothLanguages = (key: MessageKey) => findMessage(key) ?? key;

/**
 * Ties the protected editor to one page: the document is opened by an event to it, and the choice
 * about a kept draft is put as a question.
 */
function windowPresenter(page: Page, questions: Pick<WindowQuestions, 'ask'>): ProtectedConfigPresenter {
  return {
    async open(payload) {
      // The window may close while the document is being read. The event would then reach nobody,
      // so the editor is told that the opening failed.
      if (page.destroyed) return { outcome: 'unavailable' };
      sendEvent(page, pluginConfigChannels.onPluginConfigProtectedOpen, payload);
      return { outcome: 'opened' };
    },
    async offerDraft({ title, hasFileChanged, others }) {
      const details = [
        title,
        hasFileChanged && t('configQuestions.draftFileChanged'),
        others > 0 && t('configQuestions.draftOthers', { count: others }),
      ];
      // Conditions that do not hold leave `false` in the details, which the filter drops before
      // joining. With an unchanged file and 2 other drafts the text has two lines: the title and
      // the count.
      const choice = await questions.ask({
        title: bothLanguages('configQuestions.draftTitle'),
        hint: bothLanguages('configQuestions.draftHint'),
        detail: details.filter(Boolean).join('\n'),
        options: [
          { id: 'restore', label: bothLanguages('configQuestions.draftRestore'), primary: true },
          { id: 'discard', label: bothLanguages('configQuestions.draftDiscard') },
        ],
        dismissId: 'keep',
        dismissLabel: bothLanguages('configQuestions.close'),
      });
      // Any answer other than the two options, including a dismissal, counts as `keep`, so a draft
      // is discarded just on an explicit choice.
      return choice === 'restore' || choice === 'discard' ? choice : 'keep';
    },
  };
}

/** Publishes plugins' changes to other tools' configuration, and the person's own edits of it. */
export function composeConfigPublication(
  host: PluginHostServices,
  { catalogue, gateway, parser, ports }: PluginConfiguration,
): ConfigPublicationFeature {
  const { manager, instances, userDataDirectory, reportFailure, plugins } = host;
  const { authority } = manager;
  const { vault } = host.shell;
  // Shared by the journal and the recovery, so failures of either come out under the same code.
  const reportRecovery = (error: unknown): void =>
    reportFailure({
      ownerId: 'main:plugins:config-recovery',
      operationId: 'plugin.config.recover',
      code: 'plugin_config_journal_unavailable',
      message: 'The journal of external configuration changes cannot be used',
      error,
    });
  const journal = new PluginConfigMutationJournal({
    store: createPluginConfigMutationJournalStore(userDataDirectory),
    instances,
    onFailure: reportRecovery,
  });
  const composition = new PluginConfigRecoveryComposition({
    userDataDirectory: () => userDataDirectory,
    transact: transactMachineSecrets,
    vault,
  });
  const publisher = defaultConfigFilePublisher(userDataDirectory, host.built);
  const recovery = new PluginConfigRecovery({
    journal,
    // Passed as a function, so composing the recovery does not open the store.
    getStore: () => composition.getStore(),
    // Looks just for the directory, so it can be learnt whether anything was ever stored without
    // opening the store.
    hasStore: () => existsSync(path.join(userDataDirectory, RECOVERY_STORE_DIRECTORY)),
    publisher,
    // An installation that no plugin belongs to any more counts as removed.
    isInstalled: (installationId) => manager.pluginForInstallation(installationId) !== null,
    onFailure: reportRecovery,
  });
  // The key is made, and the vault asked, with the first change.
  const opened = async (): Promise<PluginConfigRecoveryStore> => {
    // A store that cannot be opened becomes an exception here, because `put` and `remove` have no
    // result in which to carry the code.
    const result = await composition.getStore();
    if (!result.ok) throw new Error(`config recovery store is ${result.code}`);
    return result.store;
  };
  // Has the shape of a store but opens the real one with each call, so the publications below can
  // be built without touching the vault.
  const store = {
    put: async (record: Parameters<PluginConfigRecoveryStore['put']>[0]) => (await opened()).put(record),
    remove: async (receipt: Parameters<PluginConfigRecoveryStore['remove']>[0]) => (await opened()).remove(receipt),
  };

  const ledger = new OwnedFilesLedger(userDataDirectory);
  const onDispatchedEffect = (pluginId: string): void => plugins.onDispatchedEffect(pluginId);
  const admittedGenerationFor = (pluginId: string) => authority.admittedGenerationFor(pluginId);
  // A plugin without an installation id counts as blocked: with no id, nobody can tell whether a
  // recovery is still open for the target. With an id, the recovery decides for this one target.
  const isBlocked = (pluginId: string, localId: string): boolean => {
    const installationId = authority.installationIdFor(pluginId);
    return installationId === null || recovery.isBlocked(installationId, localId);
  };
  // The last argument must stay a function that looks up `publishText` when called. That constant
  // is defined further down and itself depends on these owners, so naming it directly here would
  // throw during composition.
  const owners = createSignedConfigOwners(
    catalogue,
    gateway.hostSources,
    admittedGenerationFor,
    isBlocked,
    async (...change) => publishText(...change),
  );
  // The sources and the ledger of owned files travel together, so the preparation sees the same
  // sources as the owners above.
  const owned = { sources: gateway.hostSources, ledger };
  const preparation = createPluginConfigApplyManyPreparationPorts(
    owners.ports,
    owners.planner,
    parser,
    undefined,
    owned,
  );
  // Null whenever the publisher is null; everything below that writes hangs on this value.
  const native = publisher && createNativePluginConfigApplyManyPorts(preparation, publisher, onDispatchedEffect);

  // Undefined without a native publisher. The journal and the store are the same ones that the
  // coordinator for many changes gets.
  const publish =
    native && publisher
      ? createTextPublication(journal, store, {
          ...native,
          // Wrapped so that `cleanup` is still called as a method of `native`; `probe` below is
          // added from the publisher itself.
          cleanup: (stage) => native.cleanup!(stage),
          probe: (...args) => publisher.probe(...args),
        })
      : undefined;
  // The second argument gathers the identity under which a text is published, at the time of
  // publishing. An update of the package or the catalogue in between is therefore seen.
  const publishText = publish
    ? createConfigTextPublisher(publish, (pluginId) => {
        const installationId = authority.installationIdFor(pluginId);
        const packageDigest = manager.packageDigest(pluginId);
        const catalogueDigest = catalogue.digest();
        // Each of the three facts is required. A plugin that has just been removed has no
        // installation id, and null is returned in place of a partial identity.
        if (!installationId || !packageDigest || !catalogueDigest) return null;
        return { pluginId, installationId, packageDigest, catalogueDigest };
      })
    : unavailableDisplacedImagePublisher;
  // The person's saves use the same publication as plugins' texts but name their owner in their
  // own way. Without a publication this stays undefined, and the editor is built without a
  // publisher.
  const savePublisher =
    publish &&
    createProtectedSavePublisher(
      publish,
      protectedConfigSaveOwner(
        catalogue,
        admittedGenerationFor,
        (pluginId) => authority.installationIdFor(pluginId),
        (pluginId) => manager.packageDigest(pluginId),
      ),
    );
  const documents = new PluginConfigProtectedEditorService({
    catalogue,
    admittedGenerationFor,
    registry: new PluginConfigProtectedDocumentRegistry(),
    drafts: new PluginConfigProtectedDraftStore(path.join(userDataDirectory, DRAFTS_DIRECTORY), vault, instances),
    parser,
    publisher: savePublisher,
  });
  // A document belongs to a window and to one lifecycle of its page. The lifecycle is read anew at
  // each call, so after a reload the same window is a different owner.
  const ownerOf = (page: Page) => ({
    windowId: host.windowOwnerId(page),
    lifecycleId: host.rooms.resourcesFor(page).lifecycleId,
  });

  authority.useConfiguration({
    // Gives null without native ports; the surface below accepts that in place of a coordinator.
    createConfigApplyMany: () => native && new PluginConfigApplyManyCoordinator(journal, store, native),
    // The authority knows these arguments just by wider types, so the casts restore what the code
    // here and its callers agree on.
    createConfigApplySurface: (coordinator, presenter, isCurrent) =>
      new PluginConfigApplySurface(
        coordinator as PluginConfigApplyManyCoordinator | null,
        presenter as ConfigApplyPresenter,
        isCurrent,
      ),
    configRecovery: {
      open: (installationId, questions) => askForConfigRecovery(recovery, installationId, questions as WindowQuestions),
    },
    configRecoveryBlocker: recovery,
    protectedConfigDocuments: documents,
    // Made per request, but each editor works on the one `documents` service, so an open document
    // is found again by later edits and saves.
    createConfigProtectedEditor: () => ({
      open(pluginId, manifest, owner, localId, questions) {
        const { page } = owner as PageOwner;
        const presenter = windowPresenter(page, questions as WindowQuestions);
        return documents.open(pluginId, manifest, ownerOf(page), localId, presenter);
      },
      revokeLifecycle: (windowId, lifecycleId) => documents.revokeLifecycle(windowId, lifecycleId),
    }),
  });
  // Lets code that holds just the shared ports look up an earlier change by its installation and
  // idempotency key.
  ports.getMutation = (installationId, idempotencyKey) => journal.get(installationId, idempotencyKey);
  ports.protectedDocuments = () => documents;

  return {
    journal,
    publisher,
    recovery,
    owners,
    async onStarted() {
      // Awaited to its end before the sweep begins, so the two do not work on files at the same
      // time. If recovery throws, neither the sweep nor the report follows.
      const unfinished = await recovery.recoverAtStart();
      // Without a publisher there is nothing to sweep, and the report still goes out.
      await publisher?.sweep();
      await reportMainPluginConfigStartupRecovery(
        {
          protectedStorage: vault.available() ? 'available' : 'unavailable',
          agentGateway: manager.composition.gateway?.source ? gateway : null,
          recovery: unfinished,
        },
        reportFailure,
      );
    },
    provides: {
      // The owner is worked out from the calling page, not taken from the request. The expected
      // revision goes along, so the service can tell an edit that was based on an older state.
      editProtectedConfig: async ({ page, documentId, expectedRevision }, content) =>
        documents.edit(ownerOf(page), documentId, expectedRevision, content),
      saveProtectedConfig: ({ page, documentId, expectedRevision }, options) =>
        documents.save(ownerOf(page), documentId, expectedRevision, options),
      closeProtectedConfig: async ({ page, documentId, expectedRevision }) =>
        documents.close(ownerOf(page), documentId, expectedRevision),
      // Reads from the recovery alone, so the list works without a publisher too.
      listConfigRecovery: async () => recovery.list(),
      actOnConfigRecovery: (installationId, idempotencyKey, action) =>
        recovery.act(installationId, idempotencyKey, action),
    },
    release: {
      // Two scopes of release: this one ends the documents of a single page lifecycle, as on a
      // reload, and goes through the authority.
      protectedDocumentsOfLifecycle: ({ ownerId, lifecycleId }) =>
        authority.revokeProtectedConfigLifecycle(ownerId, lifecycleId),
      // Ends the documents of the whole window, whatever lifecycle they were opened in, and asks
      // the service directly.
      protectedDocuments: ({ ownerId }) => documents.revokeWindow(ownerId),
    },
  };
}
