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
  // To ask a formatter would load all that it knows of dates, before there is a browser.
  const code = navigator.language.slice(0, 2);
  return isLanguageCode(code) ? code : 'en';
}

/**
 * All that the shell must know before it starts its browser. Keep its imports few: the product and the rest of the host
 * are loaded while the browser starts.
 */
export function prepareStart({
  shell,
  commandLine,
  environment,
}: Pick<HostOptions, 'shell' | 'commandLine' | 'environment'>): PluginStartup {
  registerSandboxSchemes(shell);
  const home = selectE2EHomeDirectory(commandLine, environment);
  if (home !== '') shell.setPath('home', home);
  const pluginStartup = initializePluginStartup(isolatedHomeEnvironment, commandLine, (isolate, argv) =>
    initializePluginDevelopmentApplication({ shell, variables: environment }, isolate, argv),
  );
  prepareUserData(shell.getPath('home'), shell.getPath('userData'));
  return pluginStartup;
}
