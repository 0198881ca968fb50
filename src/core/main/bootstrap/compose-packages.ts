import { packageChannels } from '#contracts/shared/channels/lsp.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** Library packages for builtin plugins. No plugin is known as builtin, so none gets or holds a lease. */
export function composePackages({ channels }: HostServices): HostFeature {
  channels.handle(packageChannels.pkgEnsure, () => Promise.reject(new Error(t('ipcErrors.packageBuiltinOnly'))));
  channels.handle(packageChannels.pkgClose, () => {});
  return {};
}
