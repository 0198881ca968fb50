/*
 * Reads and writes a plugin's settings through the host, under the id in that plugin's manifest. A
 * key the manifest declares is read through its declaration, and one it doesn't declare comes from
 * the config's own row. A write is checked, then stored, and then told back to the caller as the
 * value that a fresh read gives.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  declaredSettings,
  pluginSettingScope,
  readPluginSettingValue,
} from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { BrokerCall, BrokerHandlers } from '../contract.ts';

function declarationOf({ manifest }: BrokerCall, key: string) {
  return declaredSettings(manifest).find((setting) => setting.key === key);
}

function currentValue(call: BrokerCall, key: string): unknown {
  const config = call.host.internals.getPluginConfig(call.manifest.id);
  const declared = declarationOf(call, key);
  return declared ? readPluginSettingValue(declared, config) : ownRow(config, key);
}

/** A plugin's own settings, and no other's. */
export const settings: BrokerHandlers = {
  'settings.get': (call, [key]) => currentValue(call, key),
  async 'settings.set'(call, [key, value]) {
    const { manifest, principal, host } = call;
    const declared = declarationOf(call, key);
    // The reader that serves gets runs here over a config with just this key, so a value it would
    // change is refused instead of being stored and read back differently. A key without a
    // declaration skips the check.
    if (declared && readPluginSettingValue(declared, { [key]: value }) !== value) {
      throw new Error(`Setting ${key} of plugin ${manifest.id} does not take this value`);
    }
    await host.internals.setPluginConfig(manifest.id, key, value, pluginSettingScope(manifest, key), principal);
    // This comes after the awaited write, so a failed write announces nothing.
    call.onSettingChanged(key, currentValue(call, key));
  },
};
