/*
 * Starts the window in one chain: the host is claimed, the themes are loaded, and the settings and
 * then the app are built on them. An error inside the `try` is logged and takes the place of the
 * page.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { initRendererTelemetry } from '../application/reporting/renderer-telemetry.ts';
import { createPageAppearance } from '../settings/page-appearance.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { followUserThemes } from '../settings/user-themes.ts';
import { claimHostApi } from '../ui/adapters/host/claim.ts';
import { guardKeyboard } from '../ui/kit/keyboard.ts';
import '../ui/kit/styles.ts';
import { App } from './app.ts';
import { EMPTY_RENDERER_PRODUCT_OPTIONS } from './product-options.ts';
import { reportBootstrapFailure, showStartupFailure } from './startup-failure.ts';
import { StartupMetrics } from './startup-metrics.ts';
import { keepTypingOn } from './typing-on.ts';

/** Starts the workbench of this window. Whatever fails on the way is told in the window. */
export async function startRendererApplication(product = EMPTY_RENDERER_PRODUCT_OPTIONS): Promise<void> {
  let app: App | undefined;
  // Comes before the first `await`, so that keys are held as early as possible. `app` is still
  // undefined now; the callback reads it only when the held text is handed over.
  keepTypingOn(() => app?.runtime.current?.status.notify(t('session.typedMeanwhile')));
  try {
    const hostApi = claimHostApi();
    // Not awaited, so the start doesn't wait for telemetry.
    void initRendererTelemetry(hostApi.telemetryEnabled, hostApi.homeDir, hostApi.telemetryCapture);
    guardKeyboard();
    const startupMetrics = new StartupMetrics();
    const appearance = createPageAppearance(document.documentElement);
    const themes = new ThemeCatalogue();
    // Settings get the same catalogue, so this step finishes its work on it first.
    await followUserThemes(hostApi, themes);
    const settings = new SettingsService({ host: hostApi, appearance, themes });
    app = new App({ hostApi, product, startupMetrics, settings });
    // Without this `await` a rejected `init` would slip past the `catch`.
    await app.init();
  } catch (error) {
    reportBootstrapFailure(error);
    showStartupFailure(t('editor.startupFailed', { error: failureText(error) }));
  }
}
