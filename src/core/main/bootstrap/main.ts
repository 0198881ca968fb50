import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { isAutomationRun } from '#contracts/shared/channels/bridge-arguments.ts';
import { startShell } from '#shell/index.ts';
import { startHost } from './host.ts';
import { MainStartupMetrics } from './startup-metrics.ts';

/** The built host lies in `dist/host`, beside the page, the bridge and the shell's own scripts. */
const built = fileURLToPath(new URL('..', import.meta.url));
const application = path.dirname(built);

const metrics = new MainStartupMetrics();
const shell = startShell({
  name: 'Vorn',
  version: '0.1.0',
  packaged: false,
  app: application,
  resources: path.join(application, 'resources'),
  pageScripts: path.join(built, 'shell'),
  styleSheet: path.join(built, 'page/workbench.css'),
  browser: process.env['VORN_BROWSER'],
  automation: isAutomationRun(process.argv, process.env),
  exit: (status) => process.exit(status),
});

await startHost({ shell, built, commandLine: process.argv, environment: process.env, metrics });
