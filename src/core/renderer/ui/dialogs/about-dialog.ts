/*
 * Builds the about dialog from the data handed in and leaves the clipboard to the caller's `copy`.
 * The summary is composed once, before the dialog opens, so the copied text stays the same in each
 * language, while the tagline and the system caption are rewritten after a change of language. The
 * promise settles when the dialog closes; copying leaves it open.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { openDialog } from './open-dialog.ts';

export interface AboutInfo {
  readonly version: string;
  readonly commit: string;
  /** Shell, web engine and script runtime, each under its own product name. */
  readonly components: readonly { readonly name: string; readonly version: string }[];
  readonly platform: string;
  readonly architecture: string;
}

/** What this program is. `copy` puts a one-line summary on the clipboard, for reports. */
export function aboutDialog(info: AboutInfo, copy: (summary: string) => void): Promise<void> {
  const version = `${info.version} (${info.commit})`;
  const system = `${info.platform} ${info.architecture}`;
  const parts = info.components.map((component) => `${component.name} ${component.version}`);
  // Version 1.0, commit abc and one component on linux x64 give "Vorn 1.0 (abc) · Chromium 150 ·
  // linux x64".
  const summary = [`Vorn ${version}`, ...parts, system].join(' · ');
  return openDialog<void>({ title: () => t('menu.about'), cancelled: undefined }, (dialog) => {
    const { answer, button, box, onLanguageChange } = dialog;
    const tagline = element('p', { class: 'app-modal-hint' });
    const systemCaption = element('dt');
    onLanguageChange(() => {
      tagline.textContent = t('app.tagline');
      systemCaption.textContent = t('about.system');
    });
    const rows = info.components.flatMap((component) => [
      element('dt', {}, component.name),
      element('dd', {}, component.version),
    ]);
    box.append(
      element('p', { class: 'app-modal-product' }, 'Vorn ', element('span', {}, version)),
      tagline,
      element('dl', { class: 'app-modal-facts' }, ...rows, systemCaption, element('dd', {}, system)),
    );
    const ok = button(
      () => t('about.ok'),
      () => answer(),
      'app-primary',
    );
    dialog.addActions(
      button(
        () => t('about.copy'),
        () => copy(summary),
      ),
      ok,
    );
    // Enter thus closes the box; with the focus on the copy button it would copy instead.
    ok.focus();
  });
}
