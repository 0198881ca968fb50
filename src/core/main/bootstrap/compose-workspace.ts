/*
 * Registers the channels for folders, sessions, files, history and search, and builds the ports
 * through which a window's project is activated. An activation gets its own turn, and the newest
 * turn of a page outdates the ones before it, so a slow opening can't finish over a later one.
 * Folder permissions live in the shared file access, while the roots are kept per page here. The
 * returned feature releases file rooms, questions and contexts, and settles the history at the
 * end.
 */
import { stat } from 'node:fs/promises';
import { readOpenFolderArgument } from '#contracts/shared/channels/bridge-arguments.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { settingsChannels } from '#contracts/shared/channels/settings.ts';
import { workspaceChannels } from '#contracts/shared/channels/workspace.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { FileSearch } from '../filesystem/search/file-search.ts';
import { registerSearchChannels } from '../filesystem/search/register-search.ts';
import { registerFileChannels } from '../ipc/filesystem/register-file-channels.ts';
import { registerHistoryChannels } from '../ipc/workspace/history-channels.ts';
import { registerSessionChannels } from '../ipc/workspace/session-channels.ts';
import { registerWorkspaceChannels } from '../ipc/workspace/workspace-channels.ts';
import { isSameFsPath } from '../platform/paths/comparable-path.ts';
import { endObservationTurn } from '../platform/paths/observations.ts';
import { addRecentDirectory, forgetGoneDirectory, recentDirectoriesOf } from '../settings/recent-directories.ts';
import type { WorkbenchWindowRegistry } from '../windows/registry.ts';
import type { ActivationPorts } from '../workspace/activation.ts';
import type { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import { GENERATION_FENCED } from '../filesystem/access/workspace-frame.ts';
import { SavedVersions } from '../workspace/history/saved-versions.ts';
import { WindowQuestions } from '../filesystem/access/window-questions.ts';
import type { AdoptionPorts } from '../workspace/store/adoption.ts';
import type { HostFeature, HostServices, ProjectSteps } from './feature.ts';
import { onProjectActivated, pickOpenFolder } from './plugin-ports.ts';
import { allowProjectCode } from './project-consents.ts';

/** The host's questions to the window whose call is running. */
export function createWindowQuestions(
  contexts: WindowWorkspaceContexts,
  registry: WorkbenchWindowRegistry,
): WindowQuestions {
  // Questions are filed under the identity of the current window. `composeWorkspace` cancels them
  // by the identity of the page it releases, so both must come from the same contexts.
  return new WindowQuestions({
    owner: () => contexts.currentWindowIdentity(),
    send(question) {
      const page = contexts.sender();
      // False tells the caller that the question was not sent: no page is asking, the page has no
      // registered window, or the context captured for this call is no longer the current one.
      // Without the last check, a question of an earlier project could show up in the next one.
      if (!page || !registry.windowFor(page) || !contexts.isCapturedCurrent()) return false;
      sendEvent(page, workspaceChannels.onHostQuestion, question);
      return true;
    },
  });
}

/**
 * A key without a catalogue entry stands for itself, so the dialog still has some text.
 */
const bothLanguages = (key: MessageKey) => findMessage(key) ?? key;

/** Asks whether a folder is a project that used to be elsewhere. */
export function confirmAdoption(questions: WindowQuestions): AdoptionPorts['confirmAdoption'] {
  return async ({ folder, from }) => {
    const choice = await questions.ask({
      title: bothLanguages('workspaceDialogs.adoptTitle'),
      hint: bothLanguages('workspaceDialogs.adoptHint'),
      detail: `${from}\n→ ${folder}`,
      options: [{ id: 'yes', label: bothLanguages('workspaceDialogs.adoptYes'), primary: true }],
      dismissId: 'no',
      dismissLabel: bothLanguages('workspaceDialogs.adoptNo'),
    });
    // Adoption needs an explicit yes. Dismissing the question answers "no", and any other id
    // counts as a refusal too.
    return choice === 'yes';
  };
}

/** Gives the file access what the enabled plugins declare, for the asking window's project. */
export function applyPluginReadPaths({ access, plugins }: Pick<HostServices, 'access' | 'plugins'>): void {
  access.setPluginPaths(plugins.pathDeclarations());
}

/** Files, folders and sessions of the windows' projects. */
export function composeWorkspace(
  host: HostServices,
  project: ProjectSteps,
  filesChanged: NonNullable<HostFeature['onFilesChanged']>,
): HostFeature {
  const { shell, contexts, registry, channels, settings, secrets, announcer, workspaces, history, questions, access } =
    host;
  access.allowFolder(settings.activeWorkspace ?? '');
  // Reads the list anew at each call. It adds permissions and takes none away, so a folder that
  // has dropped off the list is not revoked here.
  const allowRecentFolders = (): void => recentDirectoriesOf(settings).forEach((folder) => access.allowFolder(folder));

  // The roots last synced for each page. Weak keys let a page that is gone be collected without a
  // cleanup step.
  const roots = new WeakMap<Page, readonly string[]>();
  /** The latest activation of each window, which overtakes the earlier ones. */
  const latest = new WeakMap<Page, object>();
  // Each call starts a new activation and thereby outdates the previous one of the same page. Call
  // it once per attempt to open a folder, and not merely to read something from the ports.
  const activation = (page: Page): ActivationPorts => {
    const window = { page, ownerId: host.windowOwnerId(page) };
    // The empty object serves as a token that is compared by identity. If A starts and B follows
    // on the same page, `latest` holds B's token, so A's next `assertProjectCurrent` throws while
    // B's passes. Another window has its own entry and is not affected.
    const turn = {};
    latest.set(page, turn);
    // Another process may have opened some since.
    allowRecentFolders();
    return {
      access,
      store: settings,
      secrets,
      workspaces,
      roots: {
        list: () => roots.get(page) ?? [],
        // The list is stored before the project steps run, so a step that asks for the roots sees
        // the new ones.
        sync(next) {
          roots.set(page, next);
          project.syncRoots(window, next);
        },
        forgetProducts: () => project.forgetProductRoots(window),
      },
      beginProjectTransition: () => project.beginProjectTransition(window),
      revokeProjectSessions: () => project.revokeProjectSessions(window),
      applyPluginReadPaths: () => applyPluginReadPaths(host),
      onProjectActivated: () => project.onProjectActivated(window),
      isSameFolder: isSameFsPath,
      // To be called again after each wait of an activation, as the page may have been destroyed
      // or another activation begun meanwhile.
      assertProjectCurrent() {
        if (page.destroyed || latest.get(page) !== turn) throw new Error(GENERATION_FENCED);
      },
      endObservationTurn,
      rewatchProjectSettings: () => announcer.rewatch(),
      // The folder is read from the settings, so they must already name the new one when this
      // runs.
      onActivated() {
        const { activeWorkspace } = settings;
        try {
          if (activeWorkspace !== null) addRecentDirectory(settings, activeWorkspace);
        } catch (error) {
          // A damaged settings file keeps nobody from opening a folder.
          console.error(`[workspace] ${activeWorkspace} is not among the recent folders:`, error);
        }
        // Stands outside the `try`, so the change is announced even when the recent folders could
        // not be written.
        announcer.changed();
      },
      refuse: (folder) => new Error(t('ipcErrors.folderNotAuthorized', { path: folder })),
      // Returns quietly for a directory. Any failure of `stat` counts like a missing folder, and a
      // plain file is refused as well.
      async assertFolder(folder) {
        const status = await stat(folder).catch(() => null);
        if (status?.isDirectory()) return;
        // Forgetting the folder comes first but can't hide the real answer: if it fails, that is
        // logged and the caller still gets the error that this is not a folder.
        await forgetGoneDirectory(settings, folder).catch((error: unknown) =>
          console.error(`[workspace] ${folder} stays among the recent folders:`, error),
        );
        throw new Error(t('ipcErrors.notAFolder', { path: folder }));
      },
    };
  };

  registerWorkspaceChannels(channels, {
    shell,
    windowFor: (page) => registry.windowFor(page),
    access,
    questions,
    currentFolder: () => contexts.current()?.folder ?? null,
    requestedFolder: readOpenFolderArgument(host.commandLine),
    pickOpenFolder: pickOpenFolder(host),
    activation,
  });
  registerSessionChannels(channels, { store: workspaces, ownerOf: host.windowOwnerId });
  channels.handle(settingsChannels.allowProjectCode, () => allowProjectCode(host));
  // A function, because the history channels and the saved versions below both ask it later.
  // Switching the setting thus affects both without composing them again.
  const keepsHistory = (): boolean => settings.get().localHistory;
  registerHistoryChannels(channels, {
    store: history,
    access,
    roomOf: (page) => host.rooms.resourcesFor(page),
    enabled: keepsHistory,
  });
  // Not awaited, so the composition doesn't wait for old entries to be cleared. The retention days
  // are read once here, and a change takes effect at the next sweep.
  void history.sweep(Date.now(), settings.get().localHistoryRetentionDays);
  const fileRooms = registerFileChannels(channels, {
    access,
    contexts,
    shell,
    questions,
    externalFiles: {
      alwaysAllowed: () => settings.get().allowExternalFiles,
      rememberAlways: () => void settings.set({ allowExternalFiles: true }),
    },
    versions: new SavedVersions({ store: history, access, enabled: keepsHistory }),
    pluginOf: host.plugins.resolvePluginPrincipal,
    retainFilePermission: host.plugins.retainFilePermission,
    onDispatchedEffect: host.plugins.onDispatchedEffect,
    filesChanged,
  });
  registerSearchChannels(channels, {
    files: new FileSearch(host.worker('search')),
    authorize: (_call, root, right) => void access.assert(root, right),
    // The patterns are read for each search, so an edited exclude setting applies from the next
    // one.
    walkPolicy(_call, root) {
      const patterns = settings.get();
      return {
        root,
        filesExclude: patterns['files.exclude'],
        searchExclude: patterns['search.exclude'],
        useIgnoreFiles: patterns['search.useIgnoreFiles'],
      };
    },
  });
  return {
    release: {
      // The identity is asked for before the context is retired, as the questions to cancel are
      // found by it.
      workspaceContext({ page, ownerId }) {
        questions.cancelOwner(contexts.windowIdentity(page));
        contexts.retire(page);
        // A page that lives on, as when its context is merely replaced, keeps what the workspaces
        // hold for its owner. That is let go once the page is destroyed.
        if (page.destroyed) workspaces.releaseOwner(ownerId);
      },
    },
    releaseWindow: (page) => fileRooms.release(page),
    revoke: { fileStreams: ({ page, pluginId }) => fileRooms.revokePlugin(page, pluginId) },
    project: { onProjectActivated: ({ ownerId }) => onProjectActivated(host, ownerId) },
    // Lets the caller wait for the history to finish what it still has to write.
    flushHistory: () => history.settle(),
  };
}
