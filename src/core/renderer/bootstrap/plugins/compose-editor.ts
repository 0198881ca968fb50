/*
 * Builds for each plugin worker an editor bridge, a problems bridge, a spool for generated
 * resources and a tab port, and returns them as that worker's ports. Lookups go from a path or the
 * active tab through `groups` to an editor in `sessions`, so a document counts as open only while
 * it has an editor. Both bridges and the Git status reset belong to the worker's `scope` and end
 * with it. Mirrors of the active document are bound only if workspace access is neither undeclared
 * nor denied.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { publishGeneratedResources, type ResourceOwner } from '../../plugin-host/api/documents/generated-resources.ts';
import { bindPluginEditorMirrors } from '../../plugin-host/editor/document-sync.ts';
import { WorkerEditorBridge } from '../../plugin-host/editor/editor-bridge.ts';
import type { MintPaste } from '../../plugin-host/editor/paste.ts';
import { workReporter } from '../../plugin-host/workers/work-reports.ts';
import { WorkerProblemsBridge } from '../../plugin-host/editor/problems-bridge.ts';
import type { PluginHostFeature, PluginWorkerRecord } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { PluginWorkerPorts } from '../../plugin-host/workers/request.ts';
import { workerLinkOf } from '../../plugin-host/workers/worker-link.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import type { PluginNeighbours } from './features.ts';

/** Gives each running plugin its way to the editors, the open documents, the tabs and the problems. */
export function composeEditor(
  services: WorkbenchServices,
  host: PluginHost,
  { code }: PluginNeighbours,
): PluginHostFeature {
  const { hostApi, tabs } = services;
  const { groups, sessions } = tabs;
  const { internals, contributions } = host;

  services.join({
    code: {
      // Also when the document gets another path.
      documentClosed(_tabId, path) {
        // The scope key is the path, the same one that `pasteMint` publishes under, so refs minted
        // for pasted files end with the document they were pasted into. All workers are asked,
        // since several plugins may hold refs for one path.
        for (const { refs } of host.runtimes.workers.values()) refs.closeRetentionScope('document', path);
      },
    },
  });

  function active() {
    const tab = groups.activeTab;
    const editor = tab?.kind === 'file' ? sessions.getEditor(tab.id) : undefined;
    // A tab that is not a file, or a file tab without an editor, gives null just as no tab does:
    // callers get both together or nothing.
    return tab && editor ? { tab, editor } : null;
  }

  function editorOf(path: string) {
    const tab = groups.findFileTab(path)?.tab;
    return tab?.kind === 'file' ? sessions.getEditor(tab.id) : undefined;
  }

  function pasteMint(spool: ResourceOwner): MintPaste {
    return (files, path) => {
      const sources = files.map((file) => ({
        byteLength: file.size,
        // The size is known at once, but the content is read only when `bytes` is called.
        bytes: async () => new Uint8Array(await file.arrayBuffer()),
      }));
      // The last argument throws once no editor has this path. Bytes are read asynchronously, so
      // the document can close during a paste, and `documentClosed` may by then have closed the
      // scope that these refs would belong to.
      return publishGeneratedResources(spool, sources, { payload: {}, scope: path, retention: 'document' }, () => {
        if (!editorOf(path)) throw new Error('invalid_document_ref: that document is not open any more');
      });
    };
  }

  function tabsOf(
    { id: pluginId, principal, ports }: PluginWorkerRecord,
    editor: WorkerEditorBridge,
  ): NonNullable<PluginWorkerPorts['tabs']> {
    return {
      facts: () =>
        groups.allTabs().map(({ tab }) => {
          // Fields are picked by name, so a new field on a tab does not reach plugins unless it is
          // added here.
          const { id, kind, title, filePath, ownerPluginId, dirty } = tab;
          return { id, kind, title, filePath, ownerPluginId, dirty, active: tab === groups.activeTab };
        }),
      activateWorkbenchTab: (tabId) => groups.activateTab(tabId),
      closeWorkbenchTab: (tabId) => tabs.closing.request(tabId),
      openWorkbenchFile: (path) => tabs.editorTabs.openFilePath(path),
      // Once the plugin's views are disposed the answer is 'cancel' without a dialog. Dismissing
      // the dialog also gives 'cancel', so 'keep' comes only from its button.
      confirmDirtyDocuments: async (count) =>
        ports.views?.disposed
          ? 'cancel'
          : internals.choose<'keep' | 'cancel'>(() => t('pluginTabs.dirtyTitle'), {
              hint: () => t('pluginTabs.dirtyHint', { id: pluginId, count }),
              options: [{ id: 'keep', label: () => t('pluginTabs.dirtyKeep'), primary: true }],
              dismissId: 'cancel',
            }),
      rootLocation: (root) => hostApi.workspaceRootLocation(root, principal),
      resolveIn: (root, path) => hostApi.resolveInWorkspaceRoot(root, path, principal),
      documentRevision(path) {
        // Watching is asked for before the revision is read, and on every call, even for a path
        // that is not open. Such a path then yields undefined instead of a revision.
        editor.watchRevisions();
        return editorOf(path) && editor.revisionOf(path);
      },
    };
  }

  return {
    worker(worker) {
      const { id: pluginId, manifest, scope, refs: registry, principal } = worker;
      const link = workerLinkOf(worker);
      const spool = { registry, api: hostApi, principal };
      const editor = scope.own(
        new WorkerEditorBridge({
          ...link,
          pluginId,
          internals,
          platform: hostApi.platform,
          clock: systemClock,
          previewRules: (manifest.contributes?.markdown?.rules ?? [])
            .filter((rule) => rule.hoverPreview)
            .map(({ id }) => id),
          mintPaste: pasteMint(spool),
          onWorkSucceeded: () => workReporter(hostApi, principal)('provider', 'host'),
        }),
      );
      const problems = scope.own(
        new WorkerProblemsBridge({
          pluginId,
          // The server id is made from the plugin's id, `plugin:lint` for `lint`, which keeps one
          // plugin's diagnostics apart from another's for the same file.
          publish: (id, filePath, diagnostics) =>
            code.hub.diagnosticPublications.publish({ filePath, serverId: `plugin:${id}`, diagnostics }),
        }),
      );
      // When the scope ends, empty lists replace whatever Git status the plugin had set, so its
      // marks do not outlive it.
      scope.own(() => internals.setGitStatus(pluginId, { modified: [], added: [] }));
      const ports = { editor, problems, spool, tabs: tabsOf(worker, editor) };
      // Without a declaration there is no `editorDocumentSync` at all, whereas a denied plugin
      // gets one that ignores its messages.
      if (worker.workspaceAccess === 'undeclared') return { ports };
      // To ask for what it declared is no fault of the plugin's: it goes on running, and hears nothing.
      if (worker.workspaceAccess === 'denied') return { ports, editorDocumentSync: () => undefined };
      const mirrors = bindPluginEditorMirrors({
        ...link,
        active,
        // Compares the record, not the id: a restarted plugin has the same id but another record,
        // and the old mirrors must then count as outdated.
        current: () => host.runtimes.workers.get(pluginId) === worker,
        subscribe: (kind, listener) => contributions.subscribeTo(pluginId, kind, ({ payload }) => listener(payload)),
        own: (subscription) => scope.own(subscription),
      });
      // The mirrors are bound before activation but start only in `activated`.
      return { ports, editorDocumentSync: (control) => mirrors.sync.accept(control), activated: () => mirrors.start() };
    },
  };
}
