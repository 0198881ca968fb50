// The program that publishes other tools' configuration files: one file that the host knows by its digest.
import { build } from 'esbuild';
import { createHash } from 'node:crypto';
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Answers the digest. */
export async function buildConfigFilePublisher(built) {
  const outfile = join(built, 'config-file-publisher', 'vorn-config-file-publisher.mjs');
  await build({
    absWorkingDir: fileURLToPath(new URL('..', import.meta.url)),
    entryPoints: ['src/core/native/config-file-publisher/main.ts'],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'esnext',
    logLevel: 'warning',
    legalComments: 'none',
  });
  chmodSync(outfile, 0o755);
  return createHash('sha256').update(readFileSync(outfile)).digest('hex');
}
