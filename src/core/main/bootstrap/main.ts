import path from 'node:path';
import { isAutomationRun } from '#contracts/shared/channels/bridge-arguments.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { startShell } from '#shell/index.ts';
import { guessFirstWindow } from '../windows/first-window.ts';
import { keepProjectsOffSearchPath } from '../platform/process/tools/search-path.ts';
import { BUILD_FACTS, PRODUCT_VERSION } from '../platform/build-facts.ts';
import { automationPath } from './start/automation-run.ts';
import { outliveOutputReaders } from './start/closed-output.ts';
import { fallBackToAccountHome, leaveFolderOfStart, startRefusalOf } from './start/home-folder.ts';
import type { HostProduct, RunningHost } from './host.ts';
import { prepareStart, systemLanguage } from './start/prepare-start.ts';
import { MainStartupMetrics } from './start/startup-metrics.ts';

/**
 * Starts the shell and the host. `built` is the folder with the host, the page, the bridge and the shell's scripts.
 * `loadProduct` is called once the browser starts, and what it throws refuses the start.
 */
export async function startMainApplication(built: string, loadProduct: () => Promise<HostProduct>): Promise<void> {
  const application = path.dirname(built);
  const automation = isAutomationRun(process.argv, process.env);
  // With these an automated run behaves as a packaged build.
  const packagedResources = automationPath(automation, process.env['VORN_E2E_PACKAGED_RESOURCES']);

  outliveOutputReaders();
  const metrics = new MainStartupMetrics();
  const shell: Shell = startShell({
    name: 'Vorn',
    version: PRODUCT_VERSION,
    packaged: BUILD_FACTS.packaged || packagedResources !== undefined,
    app: application,
    resources: packagedResources ?? path.join(application, 'resources'),
    pageScripts: path.join(built, 'shell'),
    styleSheet: path.join(built, 'page/workbench.css'),
    icon: path.join(built, 'page/icon.svg'),
    browser: process.env['VORN_BROWSER'],
    firstWindow: () => guessFirstWindow(shell),
    automation,
    exit: (status) => process.exit(status),
  });

  let host: RunningHost;
  try {
    // For a refusal that comes before the settings are read.
    setLanguage(systemLanguage());
    fallBackToAccountHome(process.env);
    keepProjectsOffSearchPath(process.env);
    const options = { shell, built, commandLine: process.argv, environment: process.env, metrics };
    const prepared = prepareStart(options);
    await shell.ready();
    leaveFolderOfStart(shell.getPath('home'));
    const [{ startHost }, product] = await Promise.all([import('./host.ts'), loadProduct()]);
    host = await startHost({ ...options, product }, prepared);
  } catch (error) {
    console.error(startRefusalOf(error) ?? error);
    process.exit(1);
  }

  // One feature's failure must not take the windows, terminals and unsaved text of all others with it.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => {
      host.reportFailure({
        ownerId: 'main:application',
        operationId: 'application.run',
        code: 'main_unhandled_failure',
        message: 'A failure in the background was handled by nobody',
        error,
      });
      const reported = host.captureError(error);
      // Nobody could end an application without windows.
      if (shell.windows().length === 0) void reported.finally(() => process.exit(1));
    });
  }
}
