/** The only script of a migration's page: it starts one realm and hands it the port. */
import {
  PLUGIN_MIGRATION_PORT_MESSAGE,
  PLUGIN_MIGRATION_SCRIPTS,
} from '#contracts/plugin-api/updates/migration-port.ts';

function start({ data, source, ports }: MessageEvent<unknown>): void {
  if (source !== window || data !== PLUGIN_MIGRATION_PORT_MESSAGE || ports.length !== 1) return;
  window.removeEventListener('message', start);
  new Worker(new URL(PLUGIN_MIGRATION_SCRIPTS.realm, location.href)).postMessage(null, [...ports]);
}

window.addEventListener('message', start);
