/*
 * Shows whether the login may be used and lets the person withdraw it. The settings screen first
 * asks the host whether the section applies, and only then offers a block that draws it. Drawing
 * reads the grant, and a withdrawal ends by drawing again, so the text and button follow the
 * host's answer rather than a local copy.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { WindowFeature, WorkbenchServices } from '#core/renderer/bootstrap/features/contract.ts';
import type { SettingsForm } from '#core/renderer/ui/settings/contract.ts';
import { confirmDialog } from '#core/renderer/ui/dialogs/confirm-dialog.ts';
import { element } from '#core/renderer/ui/kit/element.ts';
import { kitButton } from '#core/renderer/ui/kit/kit-button.ts';

type Api = Pick<HostApi, 'zuzuCredentialGranted' | 'zuzuCredentialRevoke'>;

/** Whether a plugin may use the login of the Zuzu tool, and the way to end that. */
export function renderProductCompatibilitySettings(
  form: Pick<SettingsForm, 'notify' | 'rowsChanged'>,
  parent: HTMLElement,
  api: Api,
): void {
  const content = element('div', { class: 'settings-recovery-list' });
  parent.append(
    element('h3', { class: 'settings-label settings-subsection' }, t('settings.zuzuCredentialAccess')),
    content,
  );

  async function revoke(button: HTMLButtonElement): Promise<void> {
    const isConfirmed = await confirmDialog(() => t('settings.zuzuCredentialRevokeTitle'), {
      hint: () => t('settings.zuzuCredentialRevokeWarning'),
      ok: () => t('settings.zuzuCredentialRevoke'),
      danger: true,
    });
    if (!isConfirmed) return;
    // Stops a second click while the host works. The button isn't enabled again: the redraw makes
    // a new one if the grant still stands.
    button.disabled = true;
    // A rejected call and an answer of false are both reported as a failure.
    const isRevoked = await api.zuzuCredentialRevoke('revoke-zuzu-credential').catch(() => false);
    form.notify(t(isRevoked ? 'settings.zuzuCredentialRevoked' : 'settings.zuzuCredentialRevokeFailed'), !isRevoked);
    await render();
  }

  async function render(): Promise<void> {
    // A failed query is drawn as not granted, so no button appears.
    const isGranted = await api.zuzuCredentialGranted().catch(() => false);
    const hint = t(isGranted ? 'settings.zuzuCredentialGranted' : 'settings.zuzuCredentialNotGranted');
    const button: HTMLButtonElement = kitButton({
      label: t('settings.zuzuCredentialRevoke'),
      variant: 'danger',
      onClick: () => void revoke(button),
    });
    // Replaces the old content in one go, so repeated draws don't pile up.
    content.replaceChildren(element('p', { class: 'settings-hint' }, hint), ...(isGranted ? [button] : []));
    // Told after the replacement, when the new rows are in place.
    form.rowsChanged(parent);
  }
  void render();
}

/** The section is there only while a package of the product reads the quota so. */
export function composeCompatibilitySettings({ hostApi }: Pick<WorkbenchServices, 'hostApi'>): WindowFeature {
  return {
    async settingsScreen() {
      if (!(await hostApi.pluginsPresent())) return {};
      // The answer itself doesn't matter, only that there is one: true and false both show the
      // section, and a rejection hides it.
      const isProvided = await hostApi.zuzuCredentialGranted().then(
        () => true,
        () => false,
      );
      if (!isProvided) return {};
      return {
        blocks: [
          {
            section: 'product',
            render: (form, parent) => renderProductCompatibilitySettings(form, parent, hostApi),
          },
        ],
      };
    },
  };
}
