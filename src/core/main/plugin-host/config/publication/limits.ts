import { MAX_PLUGIN_CONFIG_APPLY_TARGETS } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES } from '#contracts/plugin-api/configuration/protected-document.ts';

/** Of one file that is kept to undo a change. Journals that are stored rely on it. */
export const PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES = PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES;

/** A change may leave three images of each target. */
export const PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET = 3;

const LARGEST_RESERVATION =
  MAX_PLUGIN_CONFIG_APPLY_TARGETS * PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET * PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES;

export interface PluginConfigMutationJournalLimits {
  readonly recordsPerApplication: number;
  readonly recordsPerInstallation: number;
  /** Records as they are stored, and the room for images of those that aren't settled. */
  readonly bytesPerApplication: number;
  readonly bytesPerInstallation: number;
  /** How long a settled change is remembered. */
  readonly retentionMs: number;
}

export const PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS: PluginConfigMutationJournalLimits = Object.freeze({
  recordsPerApplication: 4096,
  recordsPerInstallation: 1024,
  bytesPerApplication: 16 * LARGEST_RESERVATION,
  bytesPerInstallation: 4 * LARGEST_RESERVATION,
  retentionMs: 24 * 60 * 60 * 1000,
});

export const MAX_PLUGIN_CONFIG_MUTATION_JOURNAL_BYTES = 16 * 1024 * 1024;
