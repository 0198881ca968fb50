/*
 * Builds the helper script into a temporary folder and hands out publishers that use it. The hooks
 * are registered by the call itself, so it belongs at the top level of a test file.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import { buildConfigFilePublisher } from '../../../../../../../bin/config-file-publisher.mjs';
import { type ConfigFilePublisherOptions, PluginConfigFilePublisher } from './publisher.ts';

/** The real publisher, built once for a test file. */
export function builtConfigFilePublisher() {
  const built = mkdtempSync(path.join(tmpdir(), 'vorn-config-publisher-'));
  const executable = path.join(built, 'config-file-publisher/vorn-config-file-publisher.mjs');
  let expectedDigest = '';
  beforeAll(async () => {
    expectedDigest = await buildConfigFilePublisher(built);
  });
  afterAll(() => rmSync(built, { recursive: true }));
  return {
    executable,
    // Reads the digest when called, so it must run inside a test, after beforeAll has set it.
    publisherIn: (folder: string, changes: Partial<ConfigFilePublisherOptions> = {}) =>
      new PluginConfigFilePublisher({
        executable,
        expectedDigest,
        privateRoot: path.join(folder, 'private'),
        ...changes,
      }),
  };
}
