/** The schemes of the isolated pages beside the containers. The shell takes schemes only before it is ready. */
export const PLUGIN_VISUAL_SCHEME = 'vorn-plugin-visual';
export const PLUGIN_DECODER_SCHEME = 'vorn-plugin-decoder';
export const PLUGIN_MIGRATION_SCHEME = 'vorn-plugin-migration';
