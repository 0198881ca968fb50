/*
 * Joins the controller of guarded documents to a window. It turns three calls of the host API into
 * the port that the controller talks to, and the window's tabs, notices and confirm dialog into
 * the functions it calls. One factory takes a ready port and question; the other makes both from
 * the host API and the real dialog, then hands them to the first.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../../ui/dialogs/confirm-dialog.ts';
import type { GroupManager } from '../../../workbench/tabs/contract.ts';
import { ProtectedConfigEditorController, type ProtectedConfigHostPort } from './protected-config-editors.ts';
import type { ProtectedConfigCallbacks, ProtectedConfigPayload } from './protected-config-tab.ts';

export type ProtectedConfigHostApi = Pick<
  HostApi,
  'pluginConfigProtectedEdit' | 'pluginConfigProtectedSave' | 'pluginConfigProtectedClose'
>;

export interface ProtectedConfigWorkbench {
  readonly groups: GroupManager;
  readonly editorTabs: {
    openProtectedConfig(payload: ProtectedConfigPayload, callbacks: ProtectedConfigCallbacks): void;
  };
  readonly notify: (message: string, isError: boolean) => void;
}

export function protectedConfigHostPort(api: ProtectedConfigHostApi): ProtectedConfigHostPort {
  return {
    edit: (...values) => api.pluginConfigProtectedEdit(...values),
    save: (...values) => api.pluginConfigProtectedSave(...values),
    close: (...values) => api.pluginConfigProtectedClose(...values),
  };
}

/** The protected documents of a window, with their tabs and notices. */
export function createProtectedConfigEditors(
  ports: ProtectedConfigWorkbench & { readonly host: ProtectedConfigHostPort; confirmInvalid(): Promise<boolean> },
): ProtectedConfigEditorController {
  const { groups, editorTabs, host, notify } = ports;
  return new ProtectedConfigEditorController({
    host,
    tabs: {
      open: (payload, callbacks) => editorTabs.openProtectedConfig(payload, callbacks),
      // The tab is looked up by its document id at each call and not kept, so the answer is right
      // even after the tab was closed or moved to another group.
      exists: (documentId) => groups.findTab(documentId) !== undefined,
      activate: (documentId) => void groups.activateTab(documentId),
      // Without a tab the lookup ends in undefined and nothing is marked, so an answer that comes
      // after the tab was closed does no harm.
      setDirty: (documentId, dirty) => groups.findTab(documentId)?.group.tabManager.setDirty(documentId, dirty),
    },
    confirmInvalid: () => ports.confirmInvalid(),
    recoveryUnavailable: () => notify(t('editor.protectedRecoveryUnavailable'), true),
    conflict: () => notify(t('editor.protectedConflict'), true),
    notSaved: (name) => notify(t('editor.protectedNotSaved', { name }), true),
  });
}

export function createProtectedConfigEditorsFromHost(
  ports: ProtectedConfigWorkbench & { readonly hostApi: ProtectedConfigHostApi },
): ProtectedConfigEditorController {
  // The spread stands first, so that the port and the question made here win over fields of the
  // same names in `ports`.
  return createProtectedConfigEditors({
    ...ports,
    host: protectedConfigHostPort(ports.hostApi),
    confirmInvalid: () =>
      confirmDialog(() => t('editor.protectedInvalidConfirmTitle'), {
        hint: () => t('editor.protectedInvalidConfirmHint'),
        ok: () => t('editor.protectedInvalidConfirmOk'),
        danger: true,
      }),
  });
}
