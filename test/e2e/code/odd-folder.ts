import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication } from '../../driver/application.ts';
import { makeProject } from '../../driver/fixture.ts';
import { projectsInTurn } from '../../driver/projects.ts';

type Files = Readonly<Record<string, string>>;

const ODD_NAME = 'w é(1)+@';

const place = (files: Files): Files =>
  Object.fromEntries(Object.entries(files).map(([name, text]) => [join(ODD_NAME, name), text]));

function linkIn(parent: string): string {
  const link = join(parent, 'link');
  symlinkSync(join(parent, ODD_NAME), link);
  return link;
}

/** A project whose folder has an awkward name and is opened through a link. */
export const makeOddProject = (files: Files): string => linkIn(makeProject(place(files)));

/** Of each list of files one, so that whoever names it once more gets the same project. */
const placed = new WeakMap<Files, Files>();

/** Makes what opens projects open such ones. */
export function inOddFolder(openProject: ReturnType<typeof projectsInTurn>) {
  return (files: Files, prepare?: (folder: string) => void) => {
    if (!placed.has(files)) placed.set(files, place(files));
    return openProject(placed.get(files)!, (parent) => {
      const link = linkIn(parent);
      prepare?.(link);
      return link;
    });
  };
}

/** `projectsInTurn` for such projects. */
export const oddProjectsInTurn = () => inOddFolder(projectsInTurn((folder) => startApplication({ folder })));
