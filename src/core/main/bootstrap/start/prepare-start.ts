import { isLanguageCode, type LanguageCode } from '#contracts/shared/i18n/languages.ts';
import { initializePluginDevelopmentApplication } from '../../plugin-host/development/application-setup.ts';
import { selectE2EHomeDirectory } from './automation-run.ts';
import { prepareUserData } from './home-folder.ts';
import type { HostOptions } from '../host.ts';
import {
  initializePluginStartup,
  isolatedHomeEnvironment,
  type PluginStartup,
  registerSandboxSchemes,
} from './plugin-startup.ts';

export function systemLanguage(): LanguageCode {
  const code = Intl.DateTimeFormat().resolvedOptions().locale.slice(0, 2);
  return isLanguageCode(code) ? code : 'en';
}

/**
 * All that the shell must know before it starts its browser. Keep its imports few: the rest of the host is loaded
 * while the browser starts.
 */
export function prepareStart({ shell, commandLine, environment, product }: HostOptions): PluginStartup {
  registerSandboxSchemes(shell);
  const home = selectE2EHomeDirectory(commandLine, environment);
  if (home !== '') shell.setPath('home', home);
  const pluginStartup = initializePluginStartup(
    isolatedHomeEnvironment,
    commandLine,
    product?.pluginHost,
    (isolate, argv) => initializePluginDevelopmentApplication({ shell, variables: environment }, isolate, argv),
  );
  prepareUserData(shell.getPath('home'), shell.getPath('userData'));
  return pluginStartup;
}
