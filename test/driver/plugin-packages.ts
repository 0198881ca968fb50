/** Puts plugin packages where the application under test finds them. */
import {
  copyFileSync,
  cpSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import { writeBuiltinDeployment } from '#product/main/declarations/builtin-deployment.ts';

/** What no test writes to: the copy shares its files with the build. */
const SHARED_FOLDERS = ['page', 'runtime', 'js-debug'];

function shareFiles(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) shareFiles(source, target);
    else if (isNeeded(source)) {
      try {
        linkSync(source, target);
      } catch {
        // The folder of temporary files is on another disk.
        copyFileSync(source, target);
      }
    }
  }
}

/** Two thirds of the build are for debuggers. */
const isNeeded = (path: string): boolean => !path.endsWith('.map');

/** A copy of the build in `place` that ships and has signed these packages. Answers its "dist". */
export function buildWithPackages(root: string, place: string, packageFolders: readonly string[]): string {
  const [built, dist] = [join(root, 'dist'), join(realpathSync(place), 'dist')];
  const shared = SHARED_FOLDERS.map((name) => join(built, name));
  cpSync(built, dist, { recursive: true, filter: (path) => isNeeded(path) && !shared.includes(path) });
  for (const name of SHARED_FOLDERS) shareFiles(join(built, name), join(dist, name));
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
