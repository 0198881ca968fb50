/** Puts plugin packages where the application under test finds them. */
import { cpSync, mkdirSync, readFileSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeBuiltinDeployment } from '#product/main/declarations/builtin-deployment.ts';

/** A copy of the build in `place` that ships and has signed these packages. Answers its "dist". */
export function buildWithPackages(root: string, place: string, packageFolders: readonly string[]): string {
  const dist = join(realpathSync(place), 'dist');
  // Two thirds of it are for debuggers.
  cpSync(join(root, 'dist'), dist, { recursive: true, filter: (path) => !path.endsWith('.map') });
  for (const name of ['node_modules', 'resources', 'scripts', 'package.json']) {
    symlinkSync(join(root, name), join(dist, '..', name));
  }
  writeBuiltinDeployment(dist, packageFolders);
  return dist;
}

/** Copies each package to the folder of its id, as an installation leaves it. It is not switched on. */
export function placeInstalledPackages(userData: string, packageFolders: readonly string[]): void {
  mkdirSync(join(userData, 'plugins'), { recursive: true, mode: 0o700 });
  for (const folder of packageFolders) {
    const { id } = JSON.parse(readFileSync(join(folder, 'plugin.json'), 'utf8')) as { id: string };
    cpSync(folder, join(userData, 'plugins', id), { recursive: true });
  }
}
