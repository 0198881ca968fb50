/** The way of the port from the host to the realm in which a package's `migrate` runs. */
export const PLUGIN_MIGRATION_PORT_CHANNEL = 'vorn.migration.port';
export const PLUGIN_MIGRATION_PORT_MESSAGE = 'vorn-migration-port';

export const PLUGIN_MIGRATION_SCRIPTS = Object.freeze({
  bridge: 'migration-bridge.js',
  page: 'migration-page.js',
  realm: 'migration-realm.js',
});
