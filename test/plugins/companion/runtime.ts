/** A registry on loopback that has the runtime of agents, for a build whose release has published one. */
import { cpSync, createReadStream, globSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { packRuntime } from '#product/main/managed-runtime/testing.ts';
import { startSecureService } from '../../driver/secure-service.ts';

/** `atEnd` is told how to end it. */
export async function startRuntimeRegistry(atEnd: (end: () => void) => void) {
  const asked: unknown[] = [];
  let file = '';
  const { origin, certificate } = await startSecureService((request, response) => {
    asked.push(request.url);
    createReadStream(file).pipe(response);
  }, atEnd);

  /** Makes the build know the runtime that is installed in a folder. */
  function publish(dist: string, installed: string): void {
    const packed = packRuntime(installed, origin);
    ({ file } = packed);
    const scripts = join(dist, '../scripts');
    const own = realpathSync(scripts);
    rmSync(scripts);
    cpSync(own, scripts, { recursive: true });
    writeFileSync(join(scripts, 'managed-runtimes/packages.catalog.json'), JSON.stringify(packed.catalogue));
    const unpublished = 'registryOrigin: null';
    const modules = globSync(join(dist, 'host/*.js')).filter((path) =>
      readFileSync(path, 'utf8').includes(unpublished),
    );
    expect(modules).toHaveLength(1);
    const text = readFileSync(modules[0]!, 'utf8');
    writeFileSync(modules[0]!, text.replace(unpublished, `registryOrigin: ${JSON.stringify(origin)}`));
  }
  return { certificate, asked, publish };
}
