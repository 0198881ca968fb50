/*
 * Joins two groups of channels to the host: code intelligence over a project's source files, and
 * knowledge requests that may ask the person before a runtime query is used. Both are handed the
 * same `rootOf`, which turns a requested folder into an open workspace root or throws. Settings
 * and consents are read through closures at each call, so nothing here keeps an old copy of them.
 * Files are listed by one `FileSearch` for all windows, while symbols come from the language
 * manager of the page that asks. The returned steps pass a window's new roots on and dispose the
 * file search at shutdown.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { languageIdForPath } from '#core/shared/lsp/document-language.ts';
import { createIndexStorage } from '../../developer/intelligence/index-storage.ts';
import { createLspIndexPort } from '../../developer/intelligence/lsp-index-port.ts';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import { FileSearch } from '../../filesystem/search/file-search.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import { registerIdeIntelligenceIpc } from '../../ipc/developer/register-intelligence-ipc.ts';
import { registerIdeKnowledgeIpc } from '../../ipc/developer/register-knowledge-ipc.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { GENERATION_FENCED } from '../../filesystem/access/workspace-frame.ts';
import type { LanguageServicesFeature } from '../compose-language-services.ts';
import type { HostFeature, HostServices } from '../feature.ts';
import { runtimeConsentOf, settingsFolderOf } from '../project-consents.ts';

/** They hold data and texts, and their servers see a symbol in every key. */
const WITHOUT_CODE: ReadonlySet<string> = new Set([
  'json',
  'jsonc',
  'yaml',
  'toml',
  'xml',
  'html',
  'css',
  'scss',
  'less',
  'markdown',
]);

/**
 * Falls back to the key itself when the catalogue has no entry, so the dialog still gets something
 * to show.
 */
const bothLanguages = (key: MessageKey) => findMessage(key) ?? key;

/** What the windows' code intelligence asks of the host. */
export function composeIntelligence(host: HostServices, languages: LanguageServicesFeature): HostFeature {
  const { access, channels, contexts, settings, rooms, questions, processes, person } = host;
  const files = new FileSearch(host.worker('search'));

  // Settings are kept under the folder that this answers, which need not be the root. Reads and
  // the write of a consent must all go through it, or a stored consent would not be found again.
  const settingsFolder = (root: string) => settingsFolderOf(host, root);
  const settingsOf = (root: string) => settings.getFor(settingsFolder(root));
  const consentsOf = (root: string) => settings.getProjectLayerFor(settingsFolder(root));
  const runtimeConsent = (root: string) => runtimeConsentOf(host, root);
  // Has three outcomes: an open root as `access` knows it, the fenced error for a folder that may
  // be opened but is not open now, and a refusal for the rest. `mayOpenFolder` is asked only after
  // `workspaceRoot` has answered null, as being allowed to open a folder does not make it a root
  // of this window.
  function rootOf(requested: string): string {
    const root = access.workspaceRoot(requested);
    if (root !== null) return root;
    // The host moves to another project before the window does, which may still ask for the one that it leaves.
    if (access.mayOpenFolder(requested)) throw new Error(GENERATION_FENCED);
    throw new Error(t('ipcErrors.folderNotAuthorized', { path: requested }));
  }
  const authorize = (file: string): string => access.assert(file, 'read');

  const intelligence = registerIdeIntelligenceIpc(channels, {
    access,
    rootOf,
    settings: settingsOf,
    runtimeConsent,
    setRuntimeConsent: (root, value) => settings.setProjectFor(settingsFolder(root), { 'ai.runtimeContext': value }),
    // A project with no stored list has consented to nothing, so each id answers false until the
    // list names it.
    externalConsent: (root, id) => consentsOf(root)['ai.semanticIndex.externalConsent']?.includes(id) ?? false,
    secrets: host.secrets,
    resourcesFor: (page) => rooms.resourcesFor(page),
    resourcesOf: (page) => rooms.resourcesOf(page),
    assertCurrent: () => contexts.assertCurrent(),
    execute: processes.executeProcess,
    environment: person.variables,
    dataDirectory: host.userDataDirectory,
    storage: createIndexStorage(host.worker('index-document')),
    fetch: (...request) => fetch(...request),
    // The exclude patterns are read anew for each listing, so a changed setting counts from the
    // next one. Ignore files apply whatever the settings say.
    listFiles(root, signal) {
      const patterns = settingsOf(root);
      const policy = {
        root,
        filesExclude: patterns['files.exclude'],
        searchExclude: patterns['search.exclude'],
        useIgnoreFiles: true,
      };
      return files.listSourceFiles(root, { signal, policy });
    },
    // A path that maps to `css` answers false, and so does one that maps to no language. The
    // mapping uses `settings.get()`, as `documentOf` does, so both agree on a file's language.
    isIndexed(filePath) {
      const language = languageIdForPath(filePath, settings.get().languageServers);
      return language !== null && !WITHOUT_CODE.has(language);
    },
    // The manager is passed as a function, so it is looked up for this page when the port needs it
    // and not when the port is made.
    createSymbols: (page: Page, root: string) =>
      createLspIndexPort(() => languages.managerFor(page), {
        documentOf(filePath, text): LspDocument | null {
          const languageId = languageIdForPath(filePath, settings.get().languageServers);
          if (languageId === null) return null;
          // `a\r\nb` becomes `a\nb`: line numbers stay the same, but offsets after the first break
          // differ from those in the file on disk.
          return { filePath, languageId, text: text.replaceAll('\r\n', '\n'), workspaceFolders: [root] };
        },
        // The read is checked by `authorize` and bounded by `fileBytes`. Bytes that are not valid
        // UTF-8 turn into replacement characters and do not throw.
        async readText(filePath) {
          const { bytes } = await readAuthorizedFileBounded(filePath, authorize, IDE_INTELLIGENCE_LIMITS.fileBytes);
          return bytes.toString('utf8');
        },
      }),
  });
  registerIdeKnowledgeIpc(channels, {
    rootOf,
    contexts,
    resourcesFor: (page) => rooms.resourcesFor(page),
    services: () => host.plugins.applicationServices(),
    runtimeConsent,
    // Shows the person the query itself as indented JSON. Only the answer `once` counts as a yes,
    // so dismissing the question is a no, and nothing is remembered here for the next query.
    previewRuntime: async (page, query, signal) => {
      const choice = await contexts.capture(page).run(() =>
        questions.ask(
          {
            title: bothLanguages('workspaceDialogs.knowledgeTitle'),
            hint: bothLanguages('workspaceDialogs.knowledgeHint'),
            detail: JSON.stringify(query, null, 2),
            options: [{ id: 'once', label: bothLanguages('workspaceDialogs.knowledgeOnce') }],
            dismissId: 'cancel',
            dismissLabel: bothLanguages('workspaceDialogs.knowledgeCancel'),
          },
          signal,
        ),
      );
      return choice === 'once';
    },
  });
  return {
    project: { syncRoots: ({ page }, roots) => intelligence.retain(page, roots.map(realPathOrParent)) },
    shutdown: { lifecycle: () => files.dispose() },
  };
}
