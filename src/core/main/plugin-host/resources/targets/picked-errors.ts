import { errorCode } from '../../../filesystem/file-errors.ts';
import { PluginTargetError } from '../errors.ts';

const PICKED_FILE_ERRORS = {
  picked_file_not_found: { causes: ['ENOENT', 'ENOTDIR'], message: 'the picked file is not there any more' },
  picked_file_changed: {
    causes: ['ESTALE', 'resource_source_changed'],
    message: 'the picked file changed while it was read',
  },
  picked_file_not_regular: { causes: ['EISDIR', 'ELOOP', 'EMLINK'], message: 'what was picked is not a regular file' },
};
type PickedFileCode = keyof typeof PICKED_FILE_ERRORS;

export function pickedFileError(code: PickedFileCode): PluginTargetError {
  return new PluginTargetError(code, PICKED_FILE_ERRORS[code].message);
}

/** What a plugin is told when the file that was picked for it can't be read. Other errors stay as they are. */
export function pickedSnapshotError(error: unknown): unknown {
  const codes = Object.keys(PICKED_FILE_ERRORS) as PickedFileCode[];
  const code = codes.find((known) => PICKED_FILE_ERRORS[known].causes.includes(errorCode(error) ?? ''));
  return code === undefined ? error : pickedFileError(code);
}
