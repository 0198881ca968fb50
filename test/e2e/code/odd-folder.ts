import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { type ApplicationOptions, startApplication } from '../../driver/application.ts';
import { projectsInTurn } from '../../driver/projects.ts';

type Files = Readonly<Record<string, string>>;

const ODD_NAME = 'w é(1)+@';

/** Of each list of files one, so that whoever names it once more gets the same project. */
const placed = new WeakMap<Files, Files>();

/** `projectsInTurn` for projects whose folder has an awkward name and is opened through a link. */
export function oddProjectsInTurn(options: ApplicationOptions = {}) {
  const openProject = projectsInTurn((folder) => startApplication({ ...options, folder }));
  return (files: Files, prepare?: (folder: string) => void) => {
    if (!placed.has(files))
      placed.set(files, Object.fromEntries(Object.entries(files).map(([name, text]) => [join(ODD_NAME, name), text])));
    return openProject(placed.get(files)!, (parent) => {
      const link = join(parent, 'link');
      symlinkSync(join(parent, ODD_NAME), link);
      prepare?.(link);
      return link;
    });
  };
}
