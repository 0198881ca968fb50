/*
 * Bundles the freight sample so that its panel can reach a given test store. The store's origin
 * and the handshake travel as default values of two settings, which the panel reads when it opens.
 */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { SAMPLE_LISTENER, sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { bundleSamplePlugin, type BundledSample } from '../bundle.ts';
import { HANDSHAKE } from '../processes/package.ts';
import type { TestStore } from './store.ts';

/** The sample with a profile for this machine, and told of a store. */
export function bundleFreight(
  { origin }: Pick<TestStore, 'origin'>,
  changes: Partial<PluginManifest> = {},
): Promise<BundledSample> {
  // Both values have to be strings, so the handshake is turned into JSON here and parsed again in
  // the panel.
  const settings = Object.entries({ store: origin, handshake: JSON.stringify(HANDSHAKE) }).map(([key, value]) => ({
    key,
    title: key,
    type: 'string' as const,
    default: value,
  }));
  const profile = sampleNativeProfile(
    { id: 'service.start', surface: 'sidecar', platform: process.platform as 'linux' },
    { output: { stdout: 'domain-text', stderr: 'domain-text' }, listener: SAMPLE_LISTENER },
  );
  const views = [{ id: 'freight', surface: 'panel', title: 'Freight', icon: 'database' }];
  const contributes = { views, settings } as unknown as PluginManifest['contributes'];
  // The changes come last and replace whole entries: a given contributes drops the view and both
  // settings.
  return bundleSamplePlugin('freight', makeFolder({}), {
    nativeProfiles: [profile],
    ...(contributes && { contributes }),
    ...changes,
  });
}
