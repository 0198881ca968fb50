/** The project directory that one call of a tool works in. It is told by its place on the disk, never by a path alone. */
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import {
  captureDirectoryIdentity,
  checkDirectoryIdentity,
  directoryEntryPath,
  type DirectoryErrors,
  type DirectoryIdentity,
} from '../../platform/paths/directory-identity.ts';

export type IdeToolRoot = DirectoryIdentity;

export const IDE_DIRECTORY_ERRORS: DirectoryErrors = {
  unavailable: () => new IdeToolError('ide_directory_changed', 'The directory is not the one that the call began with'),
  outside: () => new IdeToolError('ide_path_outside_project', 'The path leaves the project'),
  linked: () => new IdeToolError('ide_path_linked', 'The path passes a link'),
};

export function captureIdeToolRoot(directory: string): Promise<IdeToolRoot> {
  return captureDirectoryIdentity(directory, IDE_DIRECTORY_ERRORS);
}

export function checkIdeToolRoot(root: IdeToolRoot): Promise<void> {
  return checkDirectoryIdentity(root, IDE_DIRECTORY_ERRORS);
}

/** The absolute path of a file inside the root. One that does not exist fails with "ENOENT". */
export function ideToolFile(root: IdeToolRoot, relative: string): Promise<string> {
  return directoryEntryPath(root, relative, IDE_DIRECTORY_ERRORS);
}

export function isSameDirectory(one: DirectoryIdentity, other: DirectoryIdentity): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}
