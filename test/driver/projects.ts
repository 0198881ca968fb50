import { realpathSync, rmSync } from 'node:fs';
import type { Application } from './application.ts';
import { makeFolder } from './fixture.ts';
import { startOnce } from './start-once.ts';

export interface OpenProject {
  readonly application: Application;
  /** As the application has it, which may be a link. */
  readonly folder: string;
}

/**
 * One application for tests that have a project each: every test opens its own in place of the last one's. Whoever names
 * the same files once more gets the same project. They are removed with the application, which would miss its folder.
 *
 *     const openProject = projectsInTurn((folder) => startApplication({ folder }));
 *     it('is there', async () => {
 *       const { application, folder } = await openProject({ 'a.txt': 'text' });
 *
 * `prepare` makes what is more than files, and answers the folder to open when it isn't the project's own.
 */
export function projectsInTurn(start: (folder: string) => Promise<Application>) {
  const made = new Map<object, { readonly files: string; readonly folder: string }>();
  let next = '';
  const running = startOnce(async () => {
    const application = await start(next);
    const end = async (): Promise<void> => {
      await application[Symbol.asyncDispose]();
      for (const { files } of made.values()) rmSync(files, { recursive: true, force: true, maxRetries: 5 });
      made.clear();
    };
    return { application, [Symbol.asyncDispose]: end };
  });
  return async (
    files: Readonly<Record<string, string>>,
    prepare?: (folder: string) => string | void,
  ): Promise<OpenProject> => {
    if (!made.has(files)) {
      const project = realpathSync(makeFolder(files));
      made.set(files, { files: project, folder: prepare?.(project) ?? project });
    }
    const { folder } = made.get(files)!;
    next = folder;
    const { application } = await running();
    await application.changeProject(folder);
    return { application, folder };
  };
}
