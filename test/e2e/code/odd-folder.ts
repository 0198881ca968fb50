import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication } from '../../driver/application.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { endingWith } from '../../driver/start-once.ts';

const ODD_NAME = 'w é(1)+@';

/** For `startOnce`: a project with these files, whose folder has an awkward name and is opened through a link. */
export async function startInOddFolder(files: Readonly<Record<string, string>>) {
  const parent = makeFolder(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [join(ODD_NAME, name), text])),
  );
  const folder = join(parent, 'link');
  symlinkSync(join(parent, ODD_NAME), folder);
  const application = await startApplication({ folder });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, parent) };
}
