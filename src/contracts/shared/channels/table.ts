import { closeChannels } from './close.ts';
import { secretsChannels, settingsChannels } from './settings.ts';

/** The families whose members stand directly on the host API object. Add yours here, one line. */
export const channelFamilies = {
  close: closeChannels,
  settings: settingsChannels,
  secrets: secretsChannels,
};
