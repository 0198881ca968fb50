import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';

/** What all containers together may be reading at once. */
export const PLUGIN_CONTAINER_ASSET_READS = Object.freeze({
  /** The runtime has four threads for files, which the person's own work needs too. */
  parallelism: 3,
  /** Two of the largest modules. */
  bytes: 2 * PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes,
});
