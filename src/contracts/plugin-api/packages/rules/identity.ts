import { isPluginId, PLUGIN_ID_MAX_LENGTH } from '../../contracts/identity.ts';
import { isString } from '../../workers/argument-primitives/primitives.ts';
import { manifestIssue } from '../manifest-issue.ts';
import type { PluginManifestRule } from './rule.ts';

/** The version travels in the message that starts the plugin's worker, which takes no longer one. */
const MAX_VERSION_LENGTH = 128;
const MAX_PERSON_LENGTH = 256;

export const identityRule: PluginManifestRule = {
  issue(manifest) {
    const { id, version, api } = manifest;
    if (!isPluginId(id)) return manifestIssue('manifestId', { max: PLUGIN_ID_MAX_LENGTH });
    if (!isString(version, MAX_VERSION_LENGTH) || version.trim() === '') {
      return manifestIssue('manifestText', { field: 'version', max: MAX_VERSION_LENGTH });
    }
    // Which generations run is for the admission to say: a retired plugin is still listed, with the reason.
    if (!Number.isSafeInteger(api)) return manifestIssue('manifestApi');
    const field = ['author', 'publisher'].find(
      (name) => manifest[name] !== undefined && !isString(manifest[name], MAX_PERSON_LENGTH),
    );
    return field === undefined ? null : manifestIssue('manifestText', { field, max: MAX_PERSON_LENGTH });
  },
};
