/** The runtime of a plugin's worker. The loader's first message brings the init and the two lanes. */
import { toServedUrl } from '#contracts/shared/shell/scheme-addresses.ts';
import type { PluginWorkerStart } from '../contract.ts';
import { PluginRealm } from '../plugin-realm.ts';

onmessage = ({ data: start, ports: [data, control] }: MessageEvent<PluginWorkerStart>) => {
  if (!data || !control) return;
  onmessage = null;
  const realm = new PluginRealm(start, { data, control }, (address) => import(toServedUrl(address)));
  addEventListener('unhandledrejection', (event) => realm.report(event.reason));
  void realm.activate();
};
