/*
 * Bundles the dialler with only the http sidecar and the service.start profile from the processes
 * sample, leaving out that sidecar's list of operations. The sidecar's script is copied in after
 * bundling, since only then is the folder known that has to hold it.
 */
import { cpSync } from 'node:fs';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { bundleSamplePlugin } from '../bundle.ts';
import { PROCESSES_FILES, PROCESSES_MANIFEST } from '../processes/package.ts';

/** The package with a sidecar that repeats what it is sent. Answers its folder. */
export async function bundleDialler(parent: string): Promise<string> {
  const { sidecars, nativeProfiles } = PROCESSES_MANIFEST;
  const changes = {
    sidecars: sidecars.filter(({ id }) => id === 'http').map((sidecar) => ({ ...sidecar, operations: undefined })),
    nativeProfiles: nativeProfiles.filter(({ id }) => id === 'service.start'),
  };
  const { folder } = await bundleSamplePlugin('dialler', parent, changes as unknown as PluginManifest);
  cpSync(makeFolder({ 'sidecars/http.mjs': PROCESSES_FILES['sidecars/http.mjs']! }), folder, { recursive: true });
  return folder;
}
